/*
 * Signs in at a mailbox's servers to see whether it works, and picks the mailbox whose incoming
 * mail is fetched. Both tests run through `check`, which refuses an incomplete configuration
 * before any server is contacted and turns a server's failure into MAIL_SERVER_FAILED. The test of
 * a saved connector records the outcome on it, while the test of a loose configuration leaves the
 * connector as it was.
 */
import { textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { Ownership } from '../../../host/identity/index.ts'
import { refusal } from '../refusal.ts'
import { type ConnectorActor, isMailbox, preferredMailbox } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import { type EmailConfig, normalizeEmailConfig } from '../store/emailConfig.ts'
import { type ConnectorInput, passwordGoesTo, passwordOf } from '../store/recordChanges.ts'
import { CREDENTIAL_ERRORS, classifyMailError, verifyEmailConfig } from './mailServers.ts'

export interface MailboxChecksNeeds {
  identity: Pick<Ownership, 'isMigrationPending'>
}

/** A mailbox that people write to, with everything that is needed to fetch their mail. It stays in the server. */
export interface InboundMailbox extends EmailConfig {
  password: string
  source: 'connector'
  connectorInstanceId: string
  /**
   * True only with an address, a password and both hosts. A mailbox that can only send has no IMAP
   * part, so it stays false.
   */
  configured: boolean
  secretConfigured: boolean
}

/** Finds out whether mailboxes can be used, and which one people write to. */
export function createMailboxChecks(
  { log }: Pick<Environment, 'log'>,
  needs: MailboxChecksNeeds,
  store: ConnectorStore,
) {
  async function check(config: EmailConfig, password: string) {
    const { address, imap, smtp, providerType } = config
    // Without an IMAP part none is missed; with one, its host must be there.
    if (!address || !password || !smtp.host || (imap && !imap.host)) {
      throw refusal(
        imap ? '请先补全邮箱地址、客户端专用密码以及 IMAP / SMTP 地址' : '请先补全邮箱地址与应用专用密码',
      )
    }
    const startedAt = Date.now()
    try {
      await verifyEmailConfig(config, password)
    } catch (error) {
      throw mailFailure(error)
    }
    const hosts = imap ? `${imap.host} / ${smtp.host}` : smtp.host
    return {
      ok: true as const,
      data: { address, providerType, imap: imap !== null, smtp: true, connection: `${address} via ${hosts}` },
      meta: { executionTimeMs: Date.now() - startedAt },
    }
  }

  const testedAs = { connectorType: 'email', connectorFamily: 'email' }

  return {
    /** A configuration that may not be saved yet. What isn't given comes from the saved connector that it names. */
    async testEmailConfig(input: ConnectorInput, actor: ConnectorActor = {}) {
      // The id is optional, but one that leads nowhere is refused rather than tested as if it were
      // new.
      const id = textOf(input.connectorInstanceId)
      const saved = id ? await store.getInstance(id) : null
      if (id && !saved) throw refusal('连接记录不存在或已被删除，请刷新连接列表后重新添加。', 404)
      const config = normalizeEmailConfig(input.config ?? input.email ?? input, saved?.config)
      // A saved password is for the saved servers, whoever asks.
      const isSamePlace =
        saved &&
        isMailbox(saved) &&
        passwordGoesTo({ connectorType: 'email', config }) === passwordGoesTo(saved)
      // A typed password comes first, then the saved one if it would go to the same place. With a
      // changed server and no typed password this ends as an empty string, which `check` refuses,
      // so the saved password isn't sent to the new server.
      const password = passwordOf(input) || (isSamePlace && (await store.getSecret(saved))) || ''
      const result = await check(config, password)
      const { address, providerType } = config
      // Reached after a successful check only, since a failed one has thrown by now.
      await store.appendAuditEvent({
        action: 'email.config.test',
        connectorInstanceId: id || 'transient_email_config',
        ...testedAs,
        actor,
        ok: true,
        durationMs: result.meta.executionTimeMs,
        metadata: { providerType, address },
      })
      return result
    },

    async testEmailConnection(id: string, actor: ConnectorActor = {}) {
      const mailbox = await store.getInstance(id)
      if (!mailbox) throw refusal('Connector instance not found', 404)
      if (!isMailbox(mailbox)) throw refusal('Only email connectors are supported by this runtime')
      const about = { action: 'connector.test', connectorInstanceId: id, ...testedAs, actor }
      try {
        // A missing secret becomes an empty string, so `check` refuses it and the connector's
        // status stays as it is.
        const result = await check(mailbox.config, (await store.getSecret(mailbox)) ?? '')
        await store.setStatus(id, 'connected')
        const { address, providerType } = mailbox.config
        const metadata = { providerType, address, testedAt: new Date().toISOString() }
        await store.appendAuditEvent({
          ...about,
          ok: true,
          durationMs: result.meta.executionTimeMs,
          metadata,
        })
        return result
      } catch (error) {
        // Otherwise no server has been asked, as with an incomplete configuration.
        if (!(error instanceof AppError) || error.code !== 'MAIL_SERVER_FAILED') throw error
        // The cause is classified, not the wrapper: response codes such as 535 are on the original
        // error alone.
        await store.markEmailCredentialError(id, classifyMailError(error.cause), messageOf(error))
        await store.appendAuditEvent({ ...about, ok: false, error: messageOf(error) })
        throw error
      }
    },

    /** Null when there is none, or nobody knows yet whose it is. */
    async resolveEmailConnectorConfig(): Promise<InboundMailbox | null> {
      if (needs.identity.isMigrationPending()) {
        log.warn('[EmailRuntime] 组织边界迁移未完成，邮件连接器暂不可用')
        return null
      }
      // Only mailboxes that can be read are candidates.
      const chosen = preferredMailbox(await store.listInstances(), ({ capabilities }) => capabilities.read)
      if (!chosen) return null
      const { config } = chosen
      // A secret of nothing but spaces counts as none, which makes both flags below false.
      const password = (await store.getSecret(chosen))?.trim() ?? ''
      return {
        ...config,
        password,
        source: 'connector',
        connectorInstanceId: chosen.id,
        configured: Boolean(config.address && password && config.imap?.host && config.smtp.host),
        secretConfigured: password !== '',
      }
    },
  }
}

/** What a mail server said, with what to do about it. */
function mailFailure(error: unknown): AppError {
  const { responseText } = error as { responseText?: unknown }
  // The server's own words are preferred to the driver's message. A response code of 535, for
  // instance, gives the text for auth_failed with those words in brackets.
  const said = textOf(responseText) || messageOf(error)
  const message = `${CREDENTIAL_ERRORS[classifyMailError(error)]}（${said}）`
  // The code and the cause are what testEmailConnection goes by, so both have to stay.
  return new AppError('MAIL_SERVER_FAILED', message, { statusCode: 400, cause: error })
}
