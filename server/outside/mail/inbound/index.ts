import { basename } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { atFirstUse } from '../../../base/async/atFirstUse.ts'
import { createTurns } from '../../../base/async/createTurns.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { type ContactRoutesNeeds, createContactRoutes } from '../contacts/contactRoutes.ts'
import { type ContactsNeeds, createContacts } from '../contacts/contacts.ts'
import type { Mail } from '../index.ts'
import { createOutboxStore } from '../outbox/outboxStore.ts'
import { createFindWorkspace, type FindWorkspaceNeeds } from './findWorkspace.ts'
import type { InboundRoadNeeds } from './inboundRoad.ts'
import { isMailInboundEnabled } from './isMailInboundEnabled.ts'
import { createMailboxSettings, type MailboxSettings, type MailboxSettingsNeeds } from './mailboxSettings.ts'
import { createMailRoutes, type MailRoutesNeeds } from './mailRoutes.ts'

export type InboundNeeds = ContactRoutesNeeds &
  ContactsNeeds &
  FindWorkspaceNeeds &
  InboundRoadNeeds &
  MailboxSettingsNeeds &
  MailRoutesNeeds & { mail: Pick<Mail, 'finishReply' | 'sendMessage'> }

const PATIENCE_MS = 2000

/** Mails that come in: whoever may gives a workspace something to do, and is answered in the thread. */
export interface Inbound
  extends Pick<
    MailboxSettings,
    'getEffectiveEmailRuntimeForClient' | 'saveEmailSettingsFromClient' | 'serializeEmailSettingsForClient'
  > {
  isMailInboundEnabled: typeof isMailInboundEnabled
  /** After every change of a mailbox: begins to look into it, goes on or ends. Answers at once, and never fails. */
  applyEmailRuntimeConfig(): Promise<object>
  getEmailEnvFallbackSnapshot(): null
  importEmailEnvSettings(): Promise<never>
  /** For a start. */
  startMailInbound(): Promise<void>
  /** For a stop, before the turns of the agents end. */
  stopMailInbound(): Promise<void>
  inboundRoutes: FastifyPluginAsync
}

export function createInbound(env: Environment, needs: InboundNeeds): Inbound {
  const { log, variables, arrivals, departures } = env
  const settings = createMailboxSettings(env, needs)
  const contacts = createContacts(env, needs)
  const findWorkspace = createFindWorkspace(needs)
  let isMade = false
  /** Between the start and the stop of the server. */
  let isOpen = false
  const loadRoad = atFirstUse(async () => {
    const { createInboundRoad } = await import('./inboundRoad.ts')
    isMade = true
    return createInboundRoad(env, needs, {
      contacts,
      findWorkspace,
      settings,
      mail: needs.mail,
      outbox: createOutboxStore(needs, () => new Date()),
    })
  })

  async function followMailbox(): Promise<object> {
    if (!isOpen) return { running: false, reason: 'inbound_disabled' }
    try {
      const effective = await settings.findInboundMailbox()
      if (effective?.runtime.enabled) {
        const { coordinator } = await loadRoad()
        if (isOpen) return { running: true, interval: coordinator.start(effective) }
      }
      // Nobody waits for what it has begun.
      if (isMade) void (await loadRoad()).coordinator.stop()
      return { running: false, reason: effective ? 'runtime_disabled' : 'not_configured' }
    } catch (error) {
      log.warn('[Mail] The mailbox to which people write could not be looked up:', messageOf(error))
      return { running: false, reason: 'not_readable' }
    }
  }
  const inTurn = createTurns()
  // The last change counts, however long it took to look up the one before.
  const applyEmailRuntimeConfig = () => inTurn(followMailbox)

  arrivals.workspace.add(async ({ projectName, folder, formerly }) => {
    if (!formerly) return
    const before = basename(formerly.folder)
    contacts.adoptFromName(before, projectName)
    const { handleMail, locations } = await loadRoad()
    handleMail.followWorkspace(formerly.folder, { projectName, folder })
    locations.followWorkspace(before, folder)
  })
  departures.workspace.add(async ({ projectName, folder }) => {
    const workspaceId = basename(folder)
    const listed = await needs.catalogue.listProjectsMetadata()
    // What stands under the folder's name may be that of another one elsewhere, whose filter has to hold.
    if (listed.some(({ id, fullPath }) => id === workspaceId && fullPath !== folder)) {
      return contacts.forgetWorkspace({ workspaceId: projectName, projectName })
    }
    contacts.forgetWorkspace({ workspaceId, projectName })
    ;(await loadRoad()).locations.forgetWorkspace(workspaceId)
  })
  departures.owner.add(settings.forgetLegacy)
  departures.owner.add(async () => {
    const { codes, locations, arrivals: arrived, handleMail, coordinator } = await loadRoad()
    await codes.forgetCodes()
    void coordinator.stop()
    arrived.finishAll()
    handleMail.letGo()
    await handleMail.removeOrphans()
    await locations.forgetInbox()
  })

  return {
    isMailInboundEnabled,
    getEffectiveEmailRuntimeForClient: settings.getEffectiveEmailRuntimeForClient,
    saveEmailSettingsFromClient: settings.saveEmailSettingsFromClient,
    serializeEmailSettingsForClient: settings.serializeEmailSettingsForClient,
    applyEmailRuntimeConfig,
    // Neither the environment nor an earlier release has ever held any.
    getEmailEnvFallbackSnapshot: () => null,
    async importEmailEnvSettings() {
      throw new AppError('NOTHING_TO_IMPORT', '没有可以导入的邮件环境变量配置', { statusCode: 400 })
    },

    async startMailInbound() {
      if (!isMailInboundEnabled(variables)) return
      const { displaySecurityWarning } = await import('./securityStatus.ts')
      displaySecurityWarning(env)
      isOpen = true
      await settings.migrateLegacy()
      await applyEmailRuntimeConfig()
    },
    async stopMailInbound() {
      isOpen = false
      if (!isMade) return
      const { coordinator, handleMail } = await loadRoad()
      handleMail.stop()
      // What it is reading is read again by the next process.
      await withTimeout(coordinator.stop(), PATIENCE_MS).catch((error) =>
        log.warn('[Mail] The mailbox is still being read:', messageOf(error)),
      )
    },
    async inboundRoutes(app) {
      await app.register(createMailRoutes(env, needs, { settings, findWorkspace, loadRoad }))
      await app.register(createContactRoutes(env, needs, { contacts, findWorkspace }))
    },
  }
}
