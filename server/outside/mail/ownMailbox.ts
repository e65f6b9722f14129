import { EventEmitter } from 'node:events'
import { isDeepStrictEqual } from 'node:util'
import type { MailBindingState } from '../../../contracts/events/localEvents.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Accounts } from '../../host/accounts/index.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Cloud } from '../cloud/index.ts'
import type { Connectors, Mailbox } from '../connectors/index.ts'
import { isMailbox, preferredMailbox } from '../connectors/store/connectorInstance.ts'
import { refusal } from './errors.ts'

export interface OwnMailboxNeeds {
  accounts: { userDb: Pick<Accounts['userDb'], 'getLocalAccount'> }
  cloud: Pick<Cloud, 'isKavroOAuthConfigured'>
  connectors: Pick<Connectors, 'listInstances'>
  identity: Pick<Identity, 'boundUserFor' | 'isMigrationPending' | 'resolveBoundIdentity'>
}

/** The employee's own mailbox, as far as it is connected. */
export interface MailBinding {
  bindingId: string
  kind: 'personal'
  address: string
  displayName: string
  status: Exclude<MailBindingState, 'not_bound'>
  errorCode: string | null
  hasSecret: boolean
  /** The organisation's template from which it was made. */
  templateKey: string | null
  templateVersion: number | null
}

const STATES: readonly string[] = ['connected', 'error', 'revoked'] satisfies MailBinding['status'][]

export type OwnMailbox = ReturnType<typeof createOwnMailbox>

/** Whose mails this installation sends, and from which mailbox: the owner's own, never one that people share. */
export function createOwnMailbox({ log }: Pick<Environment, 'log'>, needs: OwnMailboxNeeds) {
  const mailBindingEvents = new EventEmitter<{ changed: [] }>()
  /** For those who can't wait. */
  let known: MailBinding | null = null

  async function findOwnMailbox(): Promise<Mailbox | null> {
    if (needs.identity.isMigrationPending()) return null
    return preferredMailbox(await needs.connectors.listInstances(), ({ kind }) => kind === 'personal')
  }

  async function resolveMailBinding(): Promise<MailBinding | null> {
    const mailbox = await findOwnMailbox()
    return mailbox && bindingOf(mailbox)
  }

  return {
    mailBindingEvents,
    resolveMailBinding,

    /** Says so when the mailbox has changed. */
    async followOwnMailbox(): Promise<void> {
      try {
        const present = await resolveMailBinding()
        if (isDeepStrictEqual(present, known)) return
        known = present
        mailBindingEvents.emit('changed')
      } catch (error) {
        known = null
        log.warn('[Mail] The own mailbox could not be looked up:', messageOf(error))
      }
    },

    /** Says nothing of who asks: that is the owner's mailbox alone. */
    isMailSendAvailableSync: (): boolean => isUsable(known) && !needs.identity.isMigrationPending(),
    loadMailReadyForSuggestions: async (): Promise<boolean> => isUsable(await resolveMailBinding()),

    async requireMailbox(): Promise<Mailbox> {
      const mailbox = await findOwnMailbox()
      if (mailbox && isUsable(bindingOf(mailbox))) return mailbox
      throw refusal('mailbox_not_connected')
    },

    /** Of any kind, and by its address once its record is gone: people remove a mailbox, and connect it again. */
    async findMailbox({ id, address }: { id: string; address: string }): Promise<Mailbox | null> {
      const connectors = await needs.connectors.listInstances()
      const known = connectors.find((connector) => connector.id === id)
      if (known) return isMailbox(known) ? known : null
      return preferredMailbox(connectors, (config) => config.address.toLowerCase() === address.toLowerCase())
    },

    /** The account to which the installation belongs now; the same person keeps it with and without the cloud. */
    ownerId(): number | null {
      const { resolveBoundIdentity, boundUserFor } = needs.identity
      const owner = needs.cloud.isKavroOAuthConfigured()
        ? boundUserFor(resolveBoundIdentity())
        : needs.accounts.userDb.getLocalAccount()
      return owner?.id ?? null
    },
  }
}

const isUsable = (binding: MailBinding | null) => binding?.status === 'connected' && binding.hasSecret

function bindingOf({ id, config, status, lastErrorCode, secretRef }: Mailbox): MailBinding {
  return {
    bindingId: id,
    kind: 'personal',
    address: config.address,
    displayName: config.displayName ?? '',
    // Whatever else may be missing, it is the employee's password that it waits for.
    status: (STATES.includes(status) ? status : 'pending_auth') as MailBinding['status'],
    errorCode: lastErrorCode ?? null,
    hasSecret: Boolean(secretRef),
    templateKey: config.templateKey ?? null,
    templateVersion: config.templateVersion ?? null,
  }
}
