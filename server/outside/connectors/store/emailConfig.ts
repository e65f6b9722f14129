/*
 * Turns loosely typed input about a mailbox into a complete configuration and a complete policy.
 * normalizeEmailConfig merges new input over the stored configuration, settles on a provider and
 * fills the gaps in the servers from that provider's preset. The fields about whose mailbox it is
 * are worked out separately; they decide whether it is read at all, and so whether it has an IMAP
 * server. The policy is normalized on its own and knows nothing of the configuration. Nothing here
 * keeps state or refuses a missing host, so callers have to check for what they need.
 */
import { isJsonObject, listOf, textOf } from '../../../base/data/jsonValues.ts'

interface MailServer {
  host: string
  port: number
  /** Encrypted from the first byte; otherwise as soon as the server has greeted. */
  secure: boolean
}

export interface EmailConfig {
  providerType: string
  label: string
  address: string
  /** Null for a mailbox that is only sent from. */
  imap: MailServer | null
  smtp: MailServer
  runtime: { enabled: boolean; checkInterval: number }
  metadata: { lastTestAt: string | null; lastSuccessAt: string | null }
  /** The employee's own, who alone gives its password, or one that the installation shares. */
  kind: 'personal' | 'service'
  capabilities: { read: boolean; send: boolean }
  displayName?: string
  allowedDomains: string[]
  /** What an address has to be: the one with which the person signs in, or one of the allowed domains. */
  ownership?: 'login_email' | 'allowed_domain'
  expectedAddress?: string
  blockedReason?: string
  templateKey?: string
  templateVersion?: number
  mailPolicy?: Record<string, unknown>
}

export interface EmailPolicy {
  mode: 'readonly' | 'readwrite'
  allowRead: boolean
  allowSend: boolean
  requireConfirmationForSend: boolean
}

interface ProviderPreset {
  label: string
  imap: MailServer
  smtp: MailServer
}

const server = (host: string, port: number, secure = true): MailServer => ({ host, port, secure })

const PRESETS = {
  'qq-exmail': {
    label: '腾讯企业邮箱',
    imap: server('imap.exmail.qq.com', 993),
    smtp: server('smtp.exmail.qq.com', 465),
  },
  gmail: { label: 'Gmail', imap: server('imap.gmail.com', 993), smtp: server('smtp.gmail.com', 465) },
  outlook: {
    label: 'Outlook',
    imap: server('outlook.office365.com', 993),
    smtp: server('smtp.office365.com', 587, false),
  },
  'qq-mail': { label: 'QQ 邮箱', imap: server('imap.qq.com', 993), smtp: server('smtp.qq.com', 465) },
  custom: { label: '自定义邮箱', imap: server('', 993), smtp: server('', 465) },
} satisfies Record<string, ProviderPreset>

/**
 * A type without a preset gets the custom one, so an unfamiliar provider name still yields ports
 * and a label.
 */
export const getEmailProviderPreset = (providerType: string): ProviderPreset =>
  (PRESETS as Record<string, ProviderPreset>)[providerType] ?? PRESETS.custom

/**
 * The hosts decide, except that Outlook is also recognised by the address. With no hosts given, a
 * hotmail.com address gives 'outlook', while a gmail.com one gives 'custom'.
 */
function inferEmailProviderType(address: string, imapHost: string, smtpHost: string): string {
  const [imap, smtp] = [imapHost.toLowerCase(), smtpHost.toLowerCase()]
  const either = (part: string) => imap.includes(part) || smtp.includes(part)
  if (either('exmail.qq.com')) return 'qq-exmail'
  if (imap.includes('imap.gmail.com') || smtp.includes('smtp.gmail.com')) return 'gmail'
  if (either('office365.com') || /@(outlook|hotmail|live)\.com$/i.test(address)) return 'outlook'
  if (imap.includes('imap.qq.com') || smtp.includes('smtp.qq.com')) return 'qq-mail'
  return 'custom'
}

/** What is given counts, then what was there, then what the provider has published. It never holds a password. */
export function normalizeEmailConfig(given: unknown, existing: unknown = {}): EmailConfig {
  const config = isJsonObject(given) ? given : {}
  const before = isJsonObject(existing) ? existing : {}
  // A null or missing value falls back to the stored one, but an empty string counts as given.
  const pick = (name: string) => config[name] ?? before[name]
  // Merges one level deep. Blank new values are dropped first, so input with just a port keeps the
  // stored host; 0 and false remain and do override.
  const partOf = (name: string) => ({ ...objectOf(before[name]), ...withoutNothing(objectOf(config[name])) })
  // The names must stand in the same order as the variables they are unpacked into.
  const [imap, smtp, runtime, metadata] = ['imap', 'smtp', 'runtime', 'metadata'].map(partOf) as [
    Part,
    Part,
    Part,
    Part,
  ]
  const address = textOf(pick('address'))

  // A stored 'custom' is worked out anew, since it is also the answer when nothing was recognised:
  // once the host is a Gmail one, the type becomes 'gmail'. A type in the new input goes before
  // all of this.
  const known = textOf(before.providerType)
  const providerType =
    textOf(config.providerType) ||
    (known && known !== 'custom'
      ? known
      : inferEmailProviderType(address, textOf(imap.host), textOf(smtp.host)))
  const preset = getEmailProviderPreset(providerType)
  // Unlike with pick, a key that is present wins even when its value is null. That is how a stored
  // mailPolicy or templateVersion can be removed.
  const binding = normalizeMailBindingFields((name) => (name in config ? config[name] : before[name]))
  // What another kind of mailbox could do says nothing about this one.
  const isOfKind = !('kind' in config) || config.kind === before.kind
  // A service mailbox stored with read false stays that way when an update mentions neither kind
  // nor capabilities. A personal one that becomes 'service' ignores its stored false and is read
  // from then on.
  const { read } = objectOf(config.capabilities ?? (isOfKind ? before.capabilities : undefined))
  // This can take reading away but not grant it: read: true changes nothing for a personal
  // mailbox.
  if (read === false) binding.capabilities.read = false
  return {
    providerType,
    label: textOf(pick('label')) || preset.label,
    address,
    imap: binding.capabilities.read ? toServer(imap, preset.imap) : null,
    smtp: toServer(smtp, preset.smtp),
    runtime: {
      enabled: runtime.enabled === true,
      checkInterval: Number.parseInt(String(runtime.checkInterval), 10) || 60_000,
    },
    metadata: {
      lastTestAt: textOf(metadata.lastTestAt) || null,
      lastSuccessAt: textOf(metadata.lastSuccessAt) || null,
    },
    ...binding,
  }
}

type Part = Record<string, unknown>

const objectOf = (value: unknown): Part => (isJsonObject(value) ? value : {})
/**
 * Keeps 0 and false, which are real settings.
 */
const withoutNothing = (part: Part) =>
  Object.fromEntries(
    Object.entries(part).filter(([, value]) => value !== undefined && value !== null && value !== ''),
  )

/**
 * Each field falls back by itself. Port "993" becomes 993, while 0, 70000 and a missing port give
 * the preset's; secure has to be a real boolean, so the text "false" is ignored.
 */
function toServer({ host, port, secure }: Part, preset: MailServer): MailServer {
  const number = Number(port)
  return {
    host: textOf(host) || preset.host,
    port: Number.isInteger(number) && number > 0 && number < 65_536 ? number : preset.port,
    secure: typeof secure === 'boolean' ? secure : preset.secure,
  }
}

/**
 * Whatever isn't exactly 'personal' counts as 'service', and an unknown ownership is left out.
 * Optional fields without a usable value get no key at all.
 */
function normalizeMailBindingFields(pick: (name: string) => unknown) {
  const kind = pick('kind') === 'personal' ? ('personal' as const) : ('service' as const)
  const ownership = (['login_email', 'allowed_domain'] as const).find((each) => each === pick('ownership'))
  const domains = pick('allowedDomains')
  // Number(null) would be 0 and pass as a version; NaN makes the field drop out below.
  const templateVersion = Number(pick('templateVersion') ?? Number.NaN)
  const mailPolicy = pick('mailPolicy')
  const texts = {
    displayName: textOf(pick('displayName')),
    expectedAddress: textOf(pick('expectedAddress')).toLowerCase(),
    blockedReason: textOf(pick('blockedReason')),
    templateKey: textOf(pick('templateKey')),
  }
  return {
    kind,
    // People read their own mail where they always do.
    capabilities: { read: kind === 'service', send: true },
    allowedDomains: listOf(domains)
      .map((domain) => textOf(domain).toLowerCase())
      .filter(Boolean),
    ...(ownership && { ownership }),
    ...(Number.isFinite(templateVersion) && { templateVersion }),
    ...(isJsonObject(mailPolicy) && { mailPolicy }),
    ...withoutNothing(texts),
  }
}

/**
 * A readonly mode overrules the flag: { mode: 'readonly', allowSend: true } ends with allowSend
 * false. Missing flags count as true, and fields unknown here are passed on unchanged.
 */
export function normalizeEmailPolicy(given: unknown): EmailPolicy {
  const policy = { allowRead: true, allowSend: true, requireConfirmationForSend: true, ...objectOf(given) }
  const mode = (policy as Part).mode === 'readonly' ? 'readonly' : 'readwrite'
  return {
    ...policy,
    mode,
    allowRead: Boolean(policy.allowRead),
    allowSend: mode === 'readwrite' && Boolean(policy.allowSend),
    requireConfirmationForSend: Boolean(policy.requireConfirmationForSend),
  }
}
