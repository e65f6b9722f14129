import { codeOf, messageOf } from '../../../base/errors.ts'
import type { EmailConfig } from '../store/emailConfig.ts'

const TIMEOUT_MS = 10_000

/** Signs in at both servers of a mailbox, and sends nothing. Fails with what the server or its driver says. */
export async function verifyEmailConfig(config: EmailConfig, password: string): Promise<void> {
  if (config.imap) await verifyImap(config.address, config.imap, password)
  await verifySmtp(config, password)
}

async function verifyImap(
  user: string,
  { host, port, secure }: NonNullable<EmailConfig['imap']>,
  pass: string,
): Promise<void> {
  const { ImapFlow } = await import('imapflow')
  const client = new ImapFlow({
    host,
    port,
    secure,
    auth: { user, pass },
    // The password never goes over an open line.
    ...(!secure && { doSTARTTLS: true }),
    connectionTimeout: TIMEOUT_MS,
    greetingTimeout: TIMEOUT_MS,
    socketTimeout: TIMEOUT_MS,
    verifyOnly: true,
    logger: false,
  })
  // Whoever waits for the connection hears of it, and a late one harms nobody.
  client.on('error', () => {})
  try {
    await client.connect()
  } finally {
    client.close()
  }
}

/** The way out of a mailbox: over an encrypted line, and signed in. */
export async function openSmtp(
  { address, smtp }: Pick<EmailConfig, 'address' | 'smtp'>,
  password: string,
  { answerMs = TIMEOUT_MS } = {},
) {
  const { createTransport } = await import('nodemailer')
  const { host, port, secure } = smtp
  const options = {
    host,
    port,
    secure,
    requireTLS: !secure,
    auth: { user: address, pass: password },
    // With a server that offers no login, any password would be right.
    forceAuth: true,
    connectionTimeout: TIMEOUT_MS,
    greetingTimeout: TIMEOUT_MS,
    socketTimeout: answerMs,
  }
  return createTransport(options)
}

/** Of this mailbox alone it is known that it can send. */
export async function verifySmtp(config: EmailConfig, password: string): Promise<void> {
  const transport = await openSmtp(config, password)
  try {
    await transport.verify()
  } finally {
    transport.close()
  }
}

export type CredentialErrorCode = keyof typeof CREDENTIAL_ERRORS

export const CREDENTIAL_ERRORS = {
  auth_failed: '邮箱拒绝了登录：请检查地址，并使用邮箱设置里生成的应用专用密码，而不是登录密码。',
  smtp_disabled: '这个邮箱没有开启 SMTP 服务，请先在邮箱设置里开启。',
  timeout: '连接邮件服务器超时，请检查网络和服务器地址。',
  tls_failed: '无法与邮件服务器建立加密连接，密码没有发出。',
  send_failed: '邮件服务器没有接受这次连接。',
  address_mismatch: '这个地址不是组织为你登记的邮箱地址。',
  login_email_unverified: '你的登录邮箱还没有验证，请先在组织账号里完成验证。',
  invalid_address: '邮箱地址的格式不正确。',
} as const

/** Why a mail server didn't let somebody in. */
export function classifyMailError(error: unknown): CredentialErrorCode {
  const { responseCode, response = '', authenticationFailed } = error as Record<string, unknown>
  const code = codeOf(error) ?? ''
  const text = `${messageOf(error)} ${String(response)}`
  if (/5\.7\.139|smtpclientauthentication is disabled|smtp.{0,20}(disabled|not enabled)|未开启/i.test(text)) {
    return 'smtp_disabled'
  }
  // Too many logins, for instance: the password may be right.
  const isForNow = typeof responseCode === 'number' && responseCode >= 400 && responseCode < 500
  if (
    authenticationFailed ||
    (code === 'EAUTH' && !isForNow) ||
    responseCode === 535 ||
    /AUTHENTICATIONFAILED/i.test(text)
  ) {
    return 'auth_failed'
  }
  if (/TIMEDOUT|TIMEOUT|UPGRADE_TIMEOUT/i.test(code) || /timed? ?out|timeout/i.test(text)) return 'timeout'
  if (/TLS|CERT|SSL|SIGNATURE/i.test(`${code} ${text}`)) return 'tls_failed'
  return 'send_failed'
}
