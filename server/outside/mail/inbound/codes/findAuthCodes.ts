/** Where the mails begin that are quoted below a new one. */
const QUOTED = [
  /^[ \t]*[-_]{2,}[ \t]*(?:Original Message|Forwarded message)[ \t]*[-_]{2,}[ \t]*$/im,
  /^[ \t]*On .+ wrote:[ \t]*$/im,
  /^[ \t]*在 .+ 写道：[ \t]*$/im,
  /^[ \t]*(?:发件人|From):.+$/im,
  /^[ \t]*-----邮件原件-----[ \t]*$/m,
]

/** What the sender has written anew: a code that is only quoted says nothing. */
export function extractFreshEmailBody(text: string): string {
  const ends = QUOTED.flatMap((line) => line.exec(text)?.index ?? [])
  return text.slice(0, Math.min(text.length, ...ends))
}

const CODE = /AUTH-(?:[A-F\d]{32}|[A-Z\d]{8})/

export const withoutAuthCodes = (text: string): string => text.replace(new RegExp(CODE, 'g'), '[授权码]')

const extractAuthCode = (text: string): string | null => CODE.exec(extractFreshEmailBody(text))?.[0] ?? null

/** The codes of a mail in the order in which they count. */
export const findAuthCodes = ({ body, subject }: { body: string; subject: string }): string[] => [
  ...new Set([body, subject].flatMap((text) => extractAuthCode(text) ?? [])),
]
