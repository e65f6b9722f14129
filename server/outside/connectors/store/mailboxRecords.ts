/*
 * Creates and changes mailbox records, and attaches passwords to them or detaches them. Each
 * change runs as a callback on the stored list, where the checks are made and the password is
 * handed to the secret store, so a refusal leaves the list as it was. Records go through the
 * normalizers for configuration and policy before they are stored. Apart from marking an error,
 * the methods write an audit entry once the change is through, and callers get the public form of
 * the record.
 */
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { refusal } from '../refusal.ts'
import {
  assertConnectorMutable,
  type ConnectorActor,
  type ConnectorInstance,
  isMailbox,
  isQuarantinedInstance,
  type Mailbox,
  newId,
  publicConnector,
} from './connectorInstance.ts'
import type { ConnectorRecords } from './connectorRecords.ts'
import { normalizeEmailConfig, normalizeEmailPolicy } from './emailConfig.ts'
import {
  type ConnectorInput,
  forItsOldAddressOnly,
  newRecord,
  passwordOf,
  publicOrNull,
  type Rights,
  updateRecord,
} from './recordChanges.ts'

/** The mailboxes among the connectors: there is one of each kind. */
export function createMailboxRecords({ stored, secrets, changeInstance, audit }: ConnectorRecords) {
  /** Changes a mailbox that a person has given a password, or taken it from. */
  const changeMailbox = (id: string, work: (mailbox: Mailbox) => Promise<Mailbox> | Mailbox) =>
    changeInstance(id, (connector) => {
      if (!isMailbox(connector)) throw refusal('只有邮箱连接器可以提交邮箱凭据')
      // The last failure is dropped before any work is done, so a new password clears it, and a
      // new failure without a message doesn't keep the text of an older one.
      const { lastError: _, lastErrorCode: __, ...mailbox } = connector
      return work(mailbox)
    })

  return {
    async createEmailInstance(input: ConnectorInput, actor: ConnectorActor = {}) {
      // The settings may be nested under config or email, or lie directly in the input.
      const config = normalizeEmailConfig(input.config ?? input.email ?? input)
      const password = passwordOf(input)
      // A personal mailbox may be created with neither address nor password. It waits as
      // 'pending_auth' until setEmailCredential supplies them.
      const isPersonal = config.kind === 'personal'
      if (!config.address && !isPersonal) throw refusal('Email address is required')
      // A mailbox that is just sent from has imap null, so the host is asked for only when there
      // is something to read.
      if (config.capabilities.read && !config.imap?.host) throw refusal('IMAP host is required')
      if (!config.smtp.host) throw refusal('SMTP host is required')
      if (!password && !isPersonal) throw refusal('Email password is required')
      const record: Mailbox = {
        id: newId('conn_email'),
        connectorType: 'email',
        connectorFamily: 'email',
        definitionId: textOf(input.definitionId) || 'email.imap-smtp',
        name: textOf(input.name) || config.address || config.label || '邮件连接',
        scope: 'global',
        config,
        policy: normalizeEmailPolicy(input.policy),
        status: isPersonal ? 'pending_auth' : 'requires_config',
        ...newRecord(input, actor),
      }
      await stored.change(async (connectors) => {
        // Checked against the list that is about to be changed, not one read earlier, and before
        // the password is written: a refused mailbox leaves no secret behind.
        assertOnlyOfKind(record, connectors)
        // Changes the record in place, because the audit entry and the answer below use the same
        // object. Fields from the secret store win over the starting ones.
        if (password) Object.assign(record, await secrets.writeEmailSecret(record, password))
        return [...connectors, record]
      })
      const { providerType } = config
      const metadata = { connectorFamily: 'email', providerType, scope: 'global', serviceAccount: true }
      await audit('connector.created', record, { actor, metadata })
      return publicConnector(record)
    },

    async updateEmailInstance(
      id: string,
      input: ConnectorInput,
      actor: ConnectorActor = {},
      rights: Rights = {},
    ) {
      const updated = await changeInstance(id, async (connector, all) => {
        assertConnectorMutable(connector, rights.allowCloudManaged)
        if (!isMailbox(connector)) throw refusal('Only mailboxes can be changed here')
        // While it was set aside, another mailbox of its kind may have taken its place.
        if (rights.revive && isQuarantinedInstance(connector)) assertOnlyOfKind(connector, all)
        const password = passwordOf(input)
        // These two are taken over just for those who may change managed connectors; from others
        // they are ignored.
        const delivered = ['installationId', 'policyVersion'].filter((name) => input[name] !== undefined)
        // The stored policy is merged in before normalizing, which would otherwise fill the gaps
        // with defaults: with allowSend false stored, an update of { allowRead: false } would
        // switch sending on again.
        const changed = {
          ...updateRecord(connector, input, rights),
          ...(rights.allowCloudManaged && Object.fromEntries(delivered.map((name) => [name, input[name]]))),
          ...(isJsonObject(input.config) && { config: normalizeEmailConfig(input.config, connector.config) }),
          ...(isJsonObject(input.policy) && {
            policy: normalizeEmailPolicy({ ...connector.policy, ...input.policy }),
          }),
        }
        // Without a new password the old one is kept only if the address, hosts and ports are the
        // same; otherwise the record loses it and needs a new one.
        if (!password) return forItsOldAddressOnly(changed, connector)
        return { ...changed, ...(await secrets.writeEmailSecret(connector, password)) }
      })
      if (updated) await audit('connector.updated', updated, { actor })
      return publicOrNull(updated)
    },

    /** The password has been tried already. The organisation's part of the record stays as it is. */
    async setEmailCredential(
      id: string,
      { password, address, displayName }: { password?: unknown; address?: unknown; displayName?: unknown },
      actor: ConnectorActor = {},
    ) {
      const given = textOf(password)
      const updated = await changeMailbox(id, async (mailbox) => {
        if (!given) throw refusal('请粘贴应用专用密码')
        // An empty address is ignored, but an empty displayName removes the stored name. An
        // undefined one must not become a key, as a key that is present counts as given.
        const changes = { ...(address ? { address } : {}), ...(displayName !== undefined && { displayName }) }
        return {
          ...mailbox,
          config: normalizeEmailConfig(changes, mailbox.config),
          status: 'connected',
          lastTestedAt: new Date().toISOString(),
          ...(await secrets.writeEmailSecret(mailbox, given)),
        }
      })
      if (updated && isMailbox(updated)) {
        const { secretBackend, config } = updated
        await audit('email.credential.connected', updated, {
          actor,
          metadata: { address: config.address, secretBackend },
        })
      }
      return publicOrNull(updated)
    },

    async clearEmailCredential(
      id: string,
      { status = 'revoked', errorCode = null, reason = null }: Withdrawal = {},
      actor: ConnectorActor = {},
    ) {
      // Takes the reference to the password out of the record, so that it no longer counts as
      // having one.
      const updated = await changeMailbox(id, ({ secretRef: _, secretBackend: __, ...mailbox }) => ({
        ...mailbox,
        status,
        ...(errorCode && { lastErrorCode: errorCode }),
        ...(reason && { lastError: reason }),
      }))
      if (updated) {
        // The status becomes part of the event's name, by default 'email.credential.revoked'.
        await audit(`email.credential.${status}`, updated, { actor, metadata: { errorCode, reason } })
      }
      return publicOrNull(updated)
    },

    /** The password stays: the next one replaces it. */
    async markEmailCredentialError(id: string, errorCode: string, message: string | null = null) {
      return publicOrNull(
        await changeMailbox(id, (mailbox) => ({
          ...mailbox,
          status: 'error',
          lastErrorCode: errorCode,
          ...(message && { lastError: message }),
          lastTestedAt: new Date().toISOString(),
        })),
      )
    },
  }
}

/** Fails for a mailbox in whose place there is another one. */
export function assertOnlyOfKind(connector: ConnectorInstance, all: readonly ConnectorInstance[]): void {
  // Mailboxes that are set aside don't count. The connector itself would, so this has to be called
  // before it joins the list or while it is still quarantined.
  if (!isMailbox(connector)) return
  const { kind } = connector.config
  if (!all.some((each) => isMailbox(each) && each.config.kind === kind && !isQuarantinedInstance(each)))
    return
  throw refusal(
    kind === 'personal'
      ? '本人邮箱只能绑定一个，请在现有连接上重新授权。'
      : '只能配置一个全局服务邮箱账号，请编辑现有 Email Connector。',
  )
}

interface Withdrawal {
  status?: string
  errorCode?: string | null
  reason?: string | null
}
