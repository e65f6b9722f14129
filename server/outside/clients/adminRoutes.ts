/*
 * Lets a signed-in user list, make and revoke their keys for a workspace, and read or switch its
 * client service. Each handler first resolves the workspace for that user, then goes on with the
 * name or folder found rather than with the text of the URL. Keys and settings are registered
 * apart because their errors are answered in different forms.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import type { ClientKeys } from './store/keys.ts'

export interface AdminNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName' | 'loadServiceConfig' | 'setClientServiceEnabled'>
}

/**
 * Only the delete path carries a keyId; the other handlers must not read it.
 */
interface OfWorkspace {
  Params: { workspaceId: string; keyId: string }
}

const PATH = '/api/client-service'
/**
 * A label may have up to 200 characters. Scopes pass through unchecked in shape, and
 * createClientApiKey has to make sense of them.
 */
const newKey = z.looseObject({ label: z.string().max(200).optional(), scopes: z.unknown().optional() })

/** For the page: who makes keys and switches the service on. Everybody sees their own keys alone. */
export function createAdminRoutes(
  { log }: Environment,
  needs: AdminNeeds,
  keys: ClientKeys,
): FastifyPluginAsync {
  // Every handler awaits this before it touches keys or settings, so a failed lookup ends the
  // request with nothing changed.
  const find = (workspaceId: string, user: RequestUser) =>
    needs.catalogue.getProjectByName(workspaceId, user.id)

  return async (app) => {
    // The same under both of the names by which pages know them.
    await app.register(async (routes) => {
      answerErrors(routes, 'plain', log)
      for (const path of [`${PATH}/:workspaceId/client-keys`, `${PATH}/workspace/:workspaceId/keys`]) {
        routes.get<OfWorkspace>(path, async ({ params, user }) => {
          const { name: workspaceId } = await find(params.workspaceId, user)
          return { items: keys.listClientApiKeys({ workspaceId, userId: user.id }) }
        })
        routes.post<OfWorkspace>(path, async ({ params, user, body }, reply) => {
          const { label = '', scopes } = parseInput(newKey, body)
          const { name: workspaceId } = await find(params.workspaceId, user)
          const key = keys.createClientApiKey({ workspaceId, userId: user.id, label, scopes })
          return reply.code(201).send(key)
        })
        routes.delete<OfWorkspace>(`${path}/:keyId`, async ({ params, user }) => {
          const { name: workspaceId } = await find(params.workspaceId, user)
          // The id arrives as text and is turned into a number. A key that couldn't be revoked for
          // this user and workspace is answered with 404.
          if (!keys.revokeClientApiKey({ workspaceId, userId: user.id }, Number(params.keyId))) {
            throw new AppError('CLIENT_KEY_NOT_FOUND', 'Client key not found', { statusCode: 404 })
          }
          return { success: true }
        })
      }
    })

    await app.register(async (routes) => {
      answerErrors(routes, 'settings', log)
      const path = `${PATH}/workspace/:workspaceId`
      routes.get<OfWorkspace>(`${path}/config`, async ({ params, user }) => {
        const { name: workspaceId, fullPath } = await find(params.workspaceId, user)
        // The configuration is taken apart and put together again, so that the codes stay behind
        // and all other settings reach the page as they are.
        const { services, ...config } = await needs.catalogue.loadServiceConfig(fullPath)
        // Whoever has one of its codes may write mails to the workspace.
        const { authCodes: _, ...email } = services.email
        return { success: true, workspaceId, config: { ...config, services: { ...services, email } } }
      })
      // Each pair makes one route. The action is its last path segment and also the stem of the
      // message: "enable" gives "Client service enabled".
      for (const [action, enabled] of [
        ['enable', true],
        ['disable', false],
      ] as const) {
        routes.post<OfWorkspace>(`${path}/${action}`, async ({ params, user }) => {
          const { fullPath } = await find(params.workspaceId, user)
          await needs.catalogue.setClientServiceEnabled(fullPath, enabled)
          return { success: true, message: `Client service ${action}d` }
        })
      }
    })
  }
}
