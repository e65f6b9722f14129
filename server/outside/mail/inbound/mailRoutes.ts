/*
 * Builds a Fastify plugin that serves the HTTP API around inbound mail: the switch of the service,
 * the settings and codes of each workspace, the task history and the monitoring pages. All its
 * routes sit in one child scope, where a hook first turns away everybody but the owner. Routes
 * that carry the `inbound` options then answer 409 while inbound mail is off; both status pages of
 * the service and the connection test do without them. Handlers await loadRoad only once they run,
 * so mounting the routes doesn't load it.
 */
import type { FastifyInstance, FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { contentDispositionFor } from '../../../base/http/contentDisposition.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Routines } from '../../../office/routines/index.ts'
import { workspaceTitle } from '../../../office/work/reports/workNames.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { refusal } from '../errors.ts'
import type { CoordinatorStatus } from './coordinator.ts'
import type { FindWorkspace } from './findWorkspace.ts'
import type { InboundRoad } from './inboundRoad.ts'
import { isMailInboundEnabled } from './isMailInboundEnabled.ts'
import type { MailboxSettings } from './mailboxSettings.ts'

export interface MailRoutesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  identity: Pick<Identity, 'isOwner'>
  routines: Pick<Routines, 'isRoutineHostingAvailable'>
}

/**
 * loadRoad is a function rather than a ready value, because the routes are mounted also where
 * inbound mail is off and nothing of the road is needed.
 */
interface Parts {
  settings: MailboxSettings
  findWorkspace: FindWorkspace
  loadRoad(): Promise<InboundRoad>
}

/**
 * The code is there just in the two routes whose path holds :code; the others get undefined in
 * spite of this type.
 */
interface OfWorkspace {
  Params: { workspaceId: string; code: string }
}
interface OfTask {
  Params: { taskId: string }
}
interface OfThread {
  Params: { threadId: string }
}

/**
 * Sent as a plain body with status 409 and not thrown, so it doesn't pass through the error
 * answers.
 */
const DISABLED = {
  success: false,
  code: 'MAIL_INBOUND_DISABLED',
  error: '收信功能当前未开启(第一期只支持以本人邮箱发信)',
}

/**
 * Takes the place of the coordinator's status while inbound mail is off, so that the status route
 * answers with the same fields without loading the road.
 */
const NOT_RUNNING: CoordinatorStatus = {
  isRunning: false,
  stats: { totalEmails: 0, processedEmails: 0, failedEmails: 0, lastCheckTime: null },
  taskStats: null,
  lastCheckTime: null,
  lastError: null,
}

/** Like the number at the beginning of a text; another one for everything else. */
const wholeNumber = (usual: number) =>
  z
    .string()
    .catch('')
    .transform((given) => {
      // parseInt gives NaN for a text without a number, and NaN >= 0 is false, so one test covers
      // that and negative numbers. With a usual value of 20, '12abc' gives 12, '-5' gives 20 and
      // '0' stays 0.
      const number = Number.parseInt(given, 10)
      return number >= 0 ? number : usual
    })
/**
 * Each field has something to fall back on, so a bad query is answered with the usual page and not
 * refused: limit=-5 and offset=x become 20 and 0.
 */
const page = { limit: wholeNumber(20), offset: wholeNumber(0), search: z.string().catch('') }
const taskListing = z.object({ ...page, status: z.string().catch('all'), workspace: z.string().catch('') })
const inboxListing = z.object(page)
const starting = z.object({ interval: z.coerce.number().catch(60_000) })
/**
 * A description that is too long or isn't text becomes empty and is not cut off, whereas an
 * expiresAt that isn't an ISO date and time is refused. It may be null or left out, and may end in
 * Z or in an offset such as +08:00.
 */
const newCode = z.object({
  description: z.string().max(1000).catch(''),
  expiresAt: z.iso.datetime({ offset: true }).nullish(),
})
const emailIds = z.array(z.string()).min(1)

const badRequest = (message: string) => new AppError('BAD_REQUEST', message, { statusCode: 400 })
const noTask = () => new AppError('TASK_NOT_FOUND', 'Task not found', { statusCode: 404 })

/** The mailbox to which people write, and what has come of their mails: for the owner alone. */
export function createMailRoutes(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: MailRoutesNeeds,
  { settings, findWorkspace, loadRoad }: Parts,
): FastifyPluginAsync {
  // Returning the reply that has been sent ends the request here, and the handler doesn't run.
  // With undefined the request goes on. The variables are looked at for each request, not once
  // when the routes are mounted.
  async function requireMailInbound(_request: FastifyRequest, reply: FastifyReply) {
    if (!isMailInboundEnabled(variables)) return reply.code(409).send(DISABLED)
  }
  const inbound = { preHandler: requireMailInbound }

  function mountService(routes: FastifyInstance): void {
    routes.get('/api/email/status', async () => {
      const isEnabled = isMailInboundEnabled(variables)
      const status = isEnabled ? (await loadRoad()).coordinator.getStatus() : NOT_RUNNING
      // Takes over legacy settings first, so even this GET can change a connector. It gives null
      // unless the mailbox is fully configured, which is why the fields below fall back to false,
      // 'none' and null.
      const effective = await settings.resolveEffectiveEmailConfig()
      return {
        success: true,
        ...status,
        inboundEnabled: isEnabled,
        enabled: effective?.runtime.enabled ?? false,
        runtimeEnabled: effective?.runtime.enabled ?? false,
        connectionReady: effective !== null,
        configSource: effective?.source ?? 'none',
        emailAddress: effective?.address ?? null,
      }
    })

    routes.get('/api/email/security-status', async () => {
      const { checkPhase0SecurityStatus, getSecurityStatusBadge } = await import('./securityStatus.ts')
      const { completed, issues } = checkPhase0SecurityStatus(variables)
      return {
        success: true,
        phase0Completed: completed,
        securityBadge: getSecurityStatusBadge(variables),
        issues,
        recommendation: completed ? '安全检查通过，可以对外发布' : '⚠️ Phase 0 安全加固尚未完成，禁止对外发布',
        docsUrl: '/docs/email-upgrade-plan-optimized.md#phase-0-延后实施检查清单',
      }
    })

    // Starting means saving the switch and the interval; the coordinator isn't touched here. The
    // save refuses when there is neither a mailbox nor enough to create one, and the look
    // afterwards catches a mailbox that exists but isn't fully configured.
    routes.post('/api/email/start', inbound, async ({ body }) => {
      const { interval } = parseInput(starting, body)
      await settings.saveEmailSettingsFromClient({
        config: { runtime: { enabled: true, checkInterval: interval } },
      })
      if (!(await settings.resolveEffectiveEmailConfig())) {
        throw new AppError('MAILBOX_INCOMPLETE', '邮件服务尚未完成连接配置', { statusCode: 500 })
      }
      return { success: true, message: 'Email service started', interval }
    })
    routes.post('/api/email/stop', inbound, async () => {
      await settings.saveEmailSettingsFromClient({ config: { runtime: { enabled: false } } })
      return { success: true, message: 'Email service stopped' }
    })

    routes.post('/api/email/test-connection', async ({ body }, reply) => {
      // Those that only send can be tried without it.
      const isOpen = isMailInboundEnabled(variables) || !(await settings.emailConnectionTestReadsMail(body))
      return isOpen ? settings.testEmailConnection(body) : reply.code(409).send(DISABLED)
    })
  }

  function mountWorkspaces(routes: FastifyInstance): void {
    const PATH = '/api/email/workspace/:workspaceId'
    // Shared first step of the workspace routes. The workspace is looked up before the road is
    // loaded, so a rejected lookup ends the request early. `path` is what the codes are stored and
    // found by, while `mailed` holds the names for the mails.
    const open = async ({ params }: FastifyRequest<OfWorkspace>) => {
      const workspace = await findWorkspace(params.workspaceId)
      const { codes, codeMails } = await loadRoad()
      const mailed = { projectName: workspace.name, title: workspaceTitle(workspace) }
      return { mailed, path: workspace.fullPath, codes, codeMails }
    }

    routes.get<OfWorkspace>(`${PATH}/config`, inbound, async (request) => {
      const { path, codes } = await open(request)
      const { workspaceId } = request.params
      return { success: true, workspaceId, config: await codes.loadServiceConfig(path) }
    })
    routes.get<OfWorkspace>(`${PATH}/status`, inbound, async (request) => {
      const { path, codes } = await open(request)
      const { email } = (await codes.loadServiceConfig(path)).services
      // Only a real true counts as enabled; a missing flag or a text such as 'true' is off.
      return {
        success: true,
        workspaceId: request.params.workspaceId,
        enabled: email.enabled === true,
        authCodeCount: (await codes.getAuthCodes(path)).length,
        config: email,
      }
    })
    routes.post<OfWorkspace>(`${PATH}/enable`, inbound, async (request) => {
      const { mailed, path, codes, codeMails } = await open(request)
      // Has to be read before enabling, as afterwards it could no longer tell a change from a
      // repetition. The intro mail goes out when the service turns from off to on, and enabling it
      // twice sends one mail.
      const wasEnabled = (await codes.loadServiceConfig(path)).services.email.enabled === true
      const success = await codes.enableEmailService(path)
      if (success && !wasEnabled) {
        const automation = needs.routines.isRoutineHostingAvailable()
        await codeMails.sendWorkspaceIntroEmail(mailed, request.user.username, { automation })
      }
      // Spreading false adds nothing, so the message is there only on success.
      return { success, ...(success && { message: 'Email service enabled' }) }
    })
    routes.post<OfWorkspace>(`${PATH}/disable`, inbound, async (request) => {
      const { path, codes } = await open(request)
      const success = await codes.disableEmailService(path)
      return { success, ...(success && { message: 'Email service disabled' }) }
    })

    routes.get<OfWorkspace>(`${PATH}/auth-codes`, inbound, async (request) => {
      const { path, codes } = await open(request)
      return { success: true, authCodes: await codes.getAuthCodes(path) }
    })
    routes.post<OfWorkspace>(`${PATH}/auth-code`, inbound, async (request) => {
      const { mailed, path, codes, codeMails } = await open(request)
      const { description, expiresAt } = parseInput(newCode, request.body)
      const createdBy = String(request.user.id)
      const authCode = await codes.createAuthCode(path, { createdBy, description, expiresAt })
      // Counted after the new code was created: a length of 1 means that it is the only one and
      // gets the welcome mail, while 2 or more lead to the shorter path of sendAuthCodeEmail.
      const isFirst = (await codes.getAuthCodes(path)).length === 1
      // The function is taken off codeMails and called without it, so neither of the two may rely
      // on `this`.
      const send = isFirst ? codeMails.sendWelcomeEmail : codeMails.sendAuthCodeEmail
      await send(mailed, authCode.code, request.user.username)
      return { success: true, authCode }
    })
    // When nothing was changed the answer is still a 200, with success: false, so clients must
    // look at the body. The same holds for enabling below.
    routes.post<OfWorkspace>(`${PATH}/auth-code/:code/disable`, inbound, async (request) => {
      const { path, codes } = await open(request)
      const success = await codes.disableAuthCode(path, request.params.code)
      return { success, message: success ? 'Auth code disabled' : 'Failed to disable auth code' }
    })
    routes.post<OfWorkspace>(`${PATH}/auth-code/:code/enable`, inbound, async (request) => {
      const { path, codes } = await open(request)
      const success = await codes.enableAuthCode(path, request.params.code)
      return { success, message: success ? 'Auth code enabled' : 'Failed to enable auth code' }
    })
  }

  function mountTasks(routes: FastifyInstance): void {
    const PATH = '/api/email/tasks'
    routes.get(PATH, inbound, async ({ query }) => ({
      success: true,
      ...(await (await loadRoad()).history.getEmailTasks(parseInput(taskListing, query))),
    }))
    routes.get('/api/email/stats', inbound, async () => ({
      success: true,
      stats: await (await loadRoad()).history.getEmailStats(),
    }))
    routes.get<OfTask>(`${PATH}/:taskId`, inbound, async ({ params }) => {
      const task = await (await loadRoad()).history.getEmailTaskDetail(params.taskId)
      if (!task) throw noTask()
      return { success: true, task }
    })
    routes.delete<OfTask>(`${PATH}/:taskId`, inbound, async ({ params }) => {
      // The history reports by its return value whether there was something to delete; a falsy one
      // becomes the 404.
      if (!(await (await loadRoad()).history.deleteEmailTask(params.taskId))) throw noTask()
      return { success: true }
    })
    routes.get<OfTask>(`${PATH}/:taskId/export`, inbound, async ({ params: { taskId } }, reply) => {
      const task = await (await loadRoad()).history.getEmailTaskDetail(taskId)
      if (!task) throw new AppError('TASK_NOT_FOUND', `Task ${taskId} not found`, { statusCode: 500 })
      const { userEmail, subject, status, messageCount, createdAt, lastMessageAt, emails, participants } =
        task
      // Picked field by field, so that a field added to the task later doesn't slip into the
      // exported file unnoticed.
      const report = {
        taskId,
        workspace: task.workspaceName,
        userEmail,
        subject,
        status,
        messageCount,
        createdAt,
        lastMessageAt,
        emails,
        participants,
        metadata: { exportedAt: new Date().toISOString(), exportedBy: 'EmailSystem', version: '1.0' },
      }
      // The report is turned into text here to get an indent of two spaces. Fastify would send a
      // text as text/plain, hence the explicit type.
      return reply
        .type('application/json')
        .header('content-disposition', contentDispositionFor(`email-task-${taskId}.json`))
        .send(JSON.stringify(report, null, 2))
    })
  }

  function mountMonitoring(routes: FastifyInstance): void {
    const PATH = '/api/email-monitoring'
    // Object() turns a missing or null body into an empty object, so that it ends in the 400 below
    // and not in a TypeError. Ids given twice are kept, and count twice in the messages that name
    // ids.length.
    const idsIn = (body: unknown): string[] => {
      const given = emailIds.safeParse(Object(body).emailIds)
      if (given.success) return given.data
      throw badRequest('emailIds is required and must be a non-empty array')
    }

    routes.get(`${PATH}/threads`, inbound, async () => {
      const { locations } = await loadRoad()
      const workspaces = await needs.catalogue.listProjectsMetadata()
      // Looked up once for all items. A workspace that is no longer in the catalogue shows its id
      // in place of a title.
      const titles = new Map(workspaces.map((workspace) => [workspace.id, workspaceTitle(workspace)]))
      // The filter makes a new array, so sorting it in place leaves the one from list() as it was.
      // Later dates come first.
      const items = locations
        .list()
        .filter(({ location }) => location === 'workspace')
        .sort((one, other) => Date.parse(other.receivedAt) - Date.parse(one.receivedAt))
        .map((item) => ({ ...item, workspaceName: titles.get(item.workspaceId) ?? item.workspaceId }))
      return { success: true, items, total: items.length }
    })
    routes.get(`${PATH}/system-inbox`, inbound, async ({ query }) => {
      const { search, limit, offset } = parseInput(inboxListing, query)
      const { locations } = await loadRoad()
      // Search and paging happen in searchEmails, so `total` and `hasMore` must be taken from its
      // result and not from the length of this page.
      const found = await locations.searchEmails({
        status: 'unassigned',
        subjectContains: search,
        limit,
        offset,
      })
      // The sender's name is the part of the address before the @. A missing reason becomes null,
      // because undefined would drop the field from the JSON.
      const items = found.items.map(({ threadId, subject, userEmail, receivedAt, reason }) => ({
        id: threadId,
        subject,
        from: userEmail,
        fromName: userEmail.split('@')[0],
        receivedAt,
        hasAttachments: false,
        preview: subject,
        priority: 'medium',
        reason: reason ?? null,
      }))
      return { success: true, items, total: found.total, hasMore: found.hasMore }
    })
    routes.get(`${PATH}/stats`, inbound, async () => {
      const { getOverallStats } = await import('./locations/statistics.ts')
      // Renames the counts for the monitoring page: unassigned mails are its system inbox,
      // assigned ones count as processed by AI, and failed authentication as manual review. The
      // counts by workspace and by date aren't passed on.
      const stats = getOverallStats((await loadRoad()).locations.list())
      return {
        success: true,
        stats: {
          totalThreads: stats.totalEmails,
          systemInbox: stats.unassignedEmails,
          aiProcessed: stats.assignedEmails,
          manualReview: stats.authFailedEmails,
          avgQualityScore: stats.avgQualityScore,
          avgDecisionTime: stats.avgDecisionTime,
          totalOperations: stats.totalOperations,
          lastUpdate: stats.lastUpdated,
        },
      }
    })
    routes.post(`${PATH}/system-inbox/assign`, inbound, async ({ body }) => {
      const ids = idsIn(body)
      const { workspaceId } = Object(body)
      // Refuses each falsy value; a number other than 0 passes and is made a text below.
      if (!workspaceId) throw badRequest('workspaceId is required')
      const { locations, restoreThread } = await loadRoad()
      // One after the other, and before the move, so that mails which had been lost are back when
      // they are moved. restoreThread returns at once for an id that isn't lost and doesn't reject
      // when fetching fails, so one bad id doesn't hold up the rest.
      for (const id of ids) await restoreThread(id)
      const results = await locations.bulkMoveEmails(ids, String(workspaceId))
      const message = `Successfully assigned ${results.success} of ${ids.length} emails to ${workspaceId}`
      // One moved mail is enough for success: with 2 of 3 it is true, and the details are in
      // `results`.
      return { success: results.success > 0, message, results }
    })
    routes.delete(`${PATH}/system-inbox/bulk-delete`, inbound, async ({ body }) => {
      const ids = idsIn(body)
      const results = await (await loadRoad()).locations.bulkDeleteEmails(ids)
      const message = `Successfully deleted ${results.success} of ${ids.length} emails`
      return { success: results.success > 0, message, results }
    })
    routes.get<OfThread>(`${PATH}/email/:threadId`, inbound, async ({ params }) => {
      const { locations, restoreThread } = await loadRoad()
      // Comes before the search, so that the record is read after a lost mail has been put back.
      // If that fails, the search still goes ahead.
      await restoreThread(params.threadId)
      const { items } = await locations.searchEmails({ threadIds: [params.threadId] })
      const [record] = items
      if (!record) throw new AppError('MAIL_NOT_FOUND', 'Email not found', { statusCode: 404 })
      // A record may have no content. Then the sender comes from the record itself, and the fields
      // of the first mail get an empty value or 'unknown'.
      const first = record.content?.emails[0] ?? null
      const from = first?.from ?? record.userEmail
      return {
        success: true,
        email: {
          id: record.threadId,
          subject: record.subject,
          from,
          fromName: from.split('@')[0],
          to: first?.to.join(', ') ?? '',
          receivedAt: record.receivedAt,
          hasAttachments: record.hasAttachments,
          priority: 'medium',
          status: record.status,
          content: first,
          attachments: first?.attachments ?? [],
          emailSize: record.emailSize,
          threadId: record.threadId,
          location: record.location,
          workspaceId: record.workspaceId,
          threadUserEmail: record.userEmail,
          direction: first?.direction ?? 'unknown',
        },
      }
    })
  }

  return async (app) => {
    // The scope of its own keeps the error answers and the owner's hook to these routes.
    await app.register(async (routes) => {
      answerErrors(routes, 'settings', log)
      // Runs before the preHandler of a single route, so others get the refusal whether inbound
      // mail is on or off. It needs request.user to be set by then.
      routes.addHook('preHandler', async ({ user }) => {
        if (!needs.identity.isOwner(user)) throw refusal('not_the_owner')
      })
      for (const mount of [mountService, mountWorkspaces, mountTasks, mountMonitoring]) mount(routes)
    })
  }
}
