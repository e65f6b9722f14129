/*
 * Serves the administration's requests about the organisation: where its folders lie, who did
 * what, and two changes to its workspaces. Query, path and body pass through the zod schemas
 * before the audit logger or the governance service gets them, and what these answer goes back
 * wrapped by success. The handlers that change something first ask for the permission and then
 * hand on who is acting. Nothing is kept here between requests.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import {
  ADMINISTRATION_PATH,
  actorOf,
  answerAdministration,
  permissionModeOf,
  requirePermission,
  success,
} from './administration.ts'
import type { MivoAuditLogger } from './mivoAuditLogger.ts'
import type { MivoGovernanceService } from './mivoGovernanceService.ts'

const Text = z.string().nullish()
const List = z.array(z.unknown()).nullish()

/**
 * Each field may be missing or null, so {} passes this check. Keys that aren't listed are dropped
 * by zod and don't reach the service.
 */
const Registration = z.object({
  id: Text,
  name: Text,
  path: Text,
  description: Text,
  status: Text,
  capabilities: List,
  owners: List,
  collaborators: List,
  profile: z.record(z.string(), z.unknown()).nullish(),
})

const WorkspaceId = z.object({ id: z.string() })
/**
 * A body without a status gives '', which goes on to the service like any other.
 */
const Status = z.object({ status: z.string().default('') })

const wholeNumber = (fallback: number) =>
  z
    .string()
    .optional()
    .transform((text) => {
      // parseInt takes the leading digits: "20abc" gives 20 and "-5" stays -5, while "abc" or a
      // missing text gives the fallback.
      const number = Number.parseInt(text ?? '', 10)
      return Number.isNaN(number) ? fallback : number
    })
const Page = z.object({ limit: wholeNumber(50), offset: wholeNumber(0) })

/** How the organisation stands, its workspaces, and who did what to it. */
export function createOrganisationRoutes(
  env: Environment,
  governance: MivoGovernanceService,
  auditLogger: MivoAuditLogger,
): FastifyPluginAsync {
  return async (app) => {
    answerAdministration(app, env)

    app.get(`${ADMINISTRATION_PATH}/status`, async (request) => {
      const { paths } = env
      return success({
        permissionMode: permissionModeOf(env, request),
        paths: {
          mivoDir: paths.getMivoDir(),
          skillsRepo: paths.getMivoSkillsRepoDir(),
          snapshots: paths.getMivoSnapshotsDir(),
          templates: paths.getMivoTemplatesDir(),
          cloud: paths.getMivoCloudDir(),
        },
      })
    })

    app.get(`${ADMINISTRATION_PATH}/audit`, async (request) =>
      success(await auditLogger.list(parseInput(Page, request.query))),
    )

    app.post(`${ADMINISTRATION_PATH}/workspaces/register`, async (request) => {
      // Comes before the parsing, so whoever lacks the permission is turned away before the body
      // is looked at. The result isn't used: only throwing can stop the request here.
      requirePermission(env, request, 'register_workspace')
      const registration = parseInput(Registration, request.body)
      return success(await governance.registerWorkspace(registration, { actor: actorOf(request) }))
    })

    app.post(`${ADMINISTRATION_PATH}/workspaces/:id/status`, async (request) => {
      requirePermission(env, request, 'register_workspace')
      const { id } = parseInput(WorkspaceId, request.params)
      const { status } = parseInput(Status, request.body)
      return success(await governance.updateWorkspaceStatus(id, status, { actor: actorOf(request) }))
    })
  }
}
