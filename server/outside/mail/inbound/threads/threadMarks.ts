/** By what a mail tells to which thread it belongs. */

const REPLY_PREFIXES = ['Re:', 'RE:', 'Re：', 're:', '回复:', '回复：', 'Fw:', 'FW:', 'Fwd:', 'Fwd：']

const prefixOf = (subject: string) => REPLY_PREFIXES.find((prefix) => subject.startsWith(prefix))

export const hasReplyPrefix = (subject: string): boolean => prefixOf(subject.trim()) !== undefined

/** The subject before anybody has answered. */
export function extractOriginalSubject(subject: string): string {
  let rest = subject.trim()
  for (let prefix = prefixOf(rest); prefix; prefix = prefixOf(rest)) rest = rest.slice(prefix.length).trim()
  return rest
}

const MARKS = [
  /(?:对话|会话) *(?:ID|编号)[：:\s]*#QX-([a-z\d-]+)/i,
  /#QX-([a-z\d-]+)/i,
  /参考编号[：:]\s*#AT-([a-z\d-]+)/i,
  /#AT-([a-z\d-]+)/i,
]

/** Where the mails begin that are quoted below a new one. */
const QUOTED =
  /^(?:-{2,}\s*(?:Original Message|原始邮件|转发邮件)|On .*wrote:[ \t]*$|在 .*写道：|发件人[：:]|From:\s|>)/im

/** The thread whose mark stands in a mail. What was written anew counts before what is quoted. */
export function extractThreadIdFromSignature(body: string): string | null {
  const end = QUOTED.exec(body)?.index
  for (const text of end === undefined ? [body] : [body.slice(0, end), body]) {
    for (const mark of MARKS) {
      const [, id] = mark.exec(text) ?? []
      if (id) return id.toLowerCase()
    }
  }
  return null
}
