/*
 * Serves one window of a stored query result to a project. The project name is resolved to a path
 * for the asking user, the ref to a query id, and rows go out only when both the result's recorded
 * workspace and its connector fit that path.
 */
import type { FastifyPluginAsync } from 'fastify'
import { queryIdOf } from '../../../../contracts/queryReference.ts'
import type { Environment } from '../../../base/environment.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { refusal } from '../refusal.ts'
import { normalizeWorkspacePath } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'

export interface ArtifactDataNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName'>
}

const ROWS = { usual: 500, most: 1000 }

/** The rows behind a table that shows only the first of them. */
export function createArtifactDataRoute(
  { log }: Environment,
  needs: ArtifactDataNeeds,
  store: ConnectorStore,
): FastifyPluginAsync {
  return async (app) => {
    answerErrors(app, 'plain', log)

    app.get<{ Params: { projectName: string }; Querystring: Partial<Record<string, string>> }>(
      '/api/projects/:projectName/artifact-data',
      async ({ params, query, user }) => {
        const { fullPath } = await needs.catalogue.getProjectByName(params.projectName, String(user.id))
        const ref = String(query.ref ?? '').trim()
        const queryId = queryIdOf(ref)
        if (!queryId) throw refusal('Unsupported dataRef; expected mivo-data://query/<queryId>')
        const result = await store.getQueryResult(queryId)
        if (!result) throw refusal('Query result not found or expired', 404)
        const { connectorInstanceId, workspacePath, columns, rows } = result
        // A result without a recorded workspace passes here and rests on the connector check
        // below. Trailing slashes don't matter on the recorded side: "/work/a/" equals "/work/a".
        const isHere = !workspacePath || normalizeWorkspacePath(workspacePath) === fullPath
        if (!isHere || !(await store.isInstanceAvailableInWorkspace(connectorInstanceId, fullPath))) {
          throw refusal('Connector is not available in this workspace', 403)
        }
        // A missing or unreadable offset parses to NaN and becomes 0, as does a negative one.
        const offset = Math.max(0, Number.parseInt(query.offset ?? '', 10) || 0)
        // A limit of 0 counts as missing and gives 500, while -5 is kept here and raised to 1
        // below.
        const wanted = Number.parseInt(query.limit ?? '', 10) || ROWS.usual
        const limit = Math.min(Math.max(1, wanted), ROWS.most)
        // Counts the stored rows, not the window. With 1200 rows, offset 0 and limit 500 are
        // truncated; offset 1000 is not.
        const rowCount = rows.length
        return {
          ok: true,
          ref,
          queryId,
          columns,
          rows: rows.slice(offset, offset + limit),
          rowCount,
          offset,
          limit,
          truncated: offset + limit < rowCount,
        }
      },
    )
  }
}
