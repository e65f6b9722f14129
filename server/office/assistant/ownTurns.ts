import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ASSISTANT_NAME } from '../../../contracts/assistantName.ts'
import type { RunPayload } from '../../agent/runs/index.ts'
import { inSession } from '../../agent/runs/request/runRequest.ts'
import { createTurns } from '../../base/async/createTurns.ts'
import { splitFrontMatter } from '../../base/text/frontMatter.ts'
import type { RuntimeUserContext } from '../../host/identity/index.ts'
import type { Catalogue, Workspace } from '../../workspaces/catalogue/index.ts'
import { resolveMivoImplementationDir } from './implementationDir.ts'

export interface OwnTurnsNeeds {
  catalogue: Pick<Catalogue, 'createProjectAutomatically'>
}

interface OwnTurn {
  prompt: string
  userId: number
  userContext: RuntimeUserContext
  /** Also the client request id, by which the host grants the run its rights. */
  runId: string
  /** Under this id it can be stopped before the agent has named its session. */
  conversationId: string
  /** Where it goes on; null to begin anew. */
  session: string | null
}

/** What the assistant does without being asked, in its own workspace: nobody is there to answer it. */
export interface OwnTurns {
  /** The assistant's workspace, made when there is none yet. */
  prepareMivoProject(userId: number): Promise<Workspace>
  /** What it is told of such a job. */
  readGuide(file: string): Promise<{ version: string; text: string }>
  describeOwnTurn(project: Workspace, turn: OwnTurn): RunPayload
}

export function createOwnTurns(needs: OwnTurnsNeeds): OwnTurns {
  const inTurn = createTurns()
  return {
    prepareMivoProject: (userId) =>
      inTurn(() =>
        needs.catalogue.createProjectAutomatically(ASSISTANT_NAME, null, { type: 'mivo', userId }),
      ),

    async readGuide(file) {
      const text = await readFile(join(resolveMivoImplementationDir(), file), 'utf8')
      const { version, body } = splitFrontMatter(text)
      return { version: version ?? 'unknown', text: body.trim() }
    },

    describeOwnTurn: ({ name, fullPath }, { prompt, runId, session, ...turn }) => ({
      ...turn,
      command: prompt,
      userMessage: prompt,
      projectName: name,
      projectPath: fullPath,
      cwd: fullPath,
      ...inSession(session),
      clientRequestId: runId,
      runId,
      employeeId: 'none',
      interactionPolicy: { askUserQuestion: 'deny' },
    }),
  }
}
