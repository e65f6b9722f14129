/*
 * Tries an employee's password at the mailbox's SMTP server before the store keeps it, and clears
 * it again on request. The address is settled first, by the ownership rule in the mailbox's
 * configuration; then comes the login, and only after its success setEmailCredential. An address
 * or login that fails ends in a 422 error with a code from CREDENTIAL_ERRORS, and a failed login
 * is also noted in the audit log.
 */
import { textOf } from '../../../base/data/jsonValues.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { refusal } from '../refusal.ts'
import {
  type ConnectorActor,
  isMailbox,
  isQuarantinedInstance,
  type Mailbox,
  SET_ASIDE,
} from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import { type EmailConfig, normalizeEmailConfig } from '../store/emailConfig.ts'
import { CREDENTIAL_ERRORS, type CredentialErrorCode, classifyMailError, verifySmtp } from './mailServers.ts'

/** Lets employees connect their own mailboxes: only with the right address, and a password that works. */
export function createMailboxAuthorisation(store: ConnectorStore) {
  async function requireMailbox(id: string): Promise<Mailbox> {
    const connector = await store.getInstance(id)
    // A connector of another type gets the same 404 as an unknown id.
    if (connector && isMailbox(connector)) return connector
    throw refusal('邮箱连接不存在', 404)
  }

  return {
    async authorizeMailbox(
      id: string,
      given: { password?: unknown; address?: unknown; displayName?: unknown },
      actor: ConnectorActor = {},
    ) {
      const mailbox = await requireMailbox(id)
      if (isQuarantinedInstance(mailbox)) throw refusal(SET_ASIDE, 403)
      const password = textOf(given.password)
      if (!password) throw refusal('请粘贴应用专用密码')
      const address = addressOf(mailbox.config, textOf(given.address))
      const { displayName } = given
      const credential = { password, address, ...(displayName !== undefined && { displayName }) }
      try {
        // Servers come from the saved configuration; the caller supplies no more than the address.
        // IMAP is not tried.
        await verifySmtp(normalizeEmailConfig({ address }, mailbox.config), password)
      } catch (error) {
        const errorCode = classifyMailError(error)
        await store.appendAuditEvent({
          action: 'email.credential.verify_failed',
          connectorInstanceId: id,
          ok: false,
          actor,
          connectorType: 'email',
          connectorFamily: 'email',
          metadata: { errorCode },
        })
        throw credentialError(errorCode, error)
      }
      return store.setEmailCredential(id, credential, actor)
    },

    async disconnectMailbox(
      id: string,
      options: Parameters<ConnectorStore['clearEmailCredential']>[1] = {},
      actor: ConnectorActor = {},
    ) {
      // No check for quarantine here: a mailbox that was set aside can still be disconnected.
      await requireMailbox(id)
      return store.clearEmailCredential(id, options, actor)
    },
  }
}

/** The address from which the mailbox may send. */
function addressOf(config: EmailConfig, given: string): string {
  const { ownership, expectedAddress, allowedDomains, blockedReason } = config
  const address = given || expectedAddress || config.address
  // Only the given side is lowercased, so expectedAddress has to be in lower case already. Without
  // a given address, the expected one is used and counts as a match.
  const isExpected = !given || given.toLowerCase() === expectedAddress
  if (ownership === 'login_email' && (!expectedAddress || !isExpected)) {
    const isUnverified = !expectedAddress && blockedReason === 'login_email_unverified'
    throw credentialError(isUnverified ? 'login_email_unverified' : 'address_mismatch')
  }
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw credentialError('invalid_address')
  // "MAIL.Org" is looked up as "mail.org". Subdomains must be listed themselves.
  const domain = address.slice(address.lastIndexOf('@') + 1).toLowerCase()
  if (ownership === 'allowed_domain' && !allowedDomains.includes(domain))
    throw credentialError('address_mismatch')
  return address
}

const credentialError = (errorCode: CredentialErrorCode, cause?: unknown) =>
  new AppError(errorCode, CREDENTIAL_ERRORS[errorCode], {
    statusCode: 422,
    details: { errorCode, ...(cause !== undefined && { reason: messageOf(cause) }) },
  })
