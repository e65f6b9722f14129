/**
 * Works out who speaks to whom in a mail, from its address lists and the addresses of the user and
 * the mailbox. calculateEmailDirection gathers the facts and counts in Recipients, and directionOf
 * picks the first rule that fits them. Addresses are compared exactly, so a difference in case
 * would make a party count as somebody else.
 */
interface Addressed {
  from: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
}

export interface Recipients {
  isFromAI: boolean
  isFromUser: boolean
  toAI: boolean
  toUser: boolean
  toOthers: string[]
  totalCount: number
  primaryRecipients: number
  ccCount: number
  bccCount: number
}

export interface MailDirection {
  direction: 'inbound' | 'outbound' | 'unknown'
  directionReason: string
  directionCalculatedAt: string
  isGroupEmail: boolean
  recipients: Recipients
}

/** Who speaks to whom in a mail between a sender and the mailbox. All addresses are in lower case. */
export function calculateEmailDirection(mail: Addressed, user: string, service: string): MailDirection {
  // Repeats are kept: the mailbox in both `to` and `cc` gives a total of 2, which is no longer one
  // to one.
  const all = [...mail.to, ...mail.cc, ...mail.bcc]
  const recipients: Recipients = {
    isFromAI: mail.from === service,
    isFromUser: mail.from === user,
    toAI: all.includes(service),
    toUser: all.includes(user),
    toOthers: all.filter((address) => address !== service && address !== user),
    totalCount: all.length,
    primaryRecipients: mail.to.length,
    ccCount: mail.cc.length,
    bccCount: mail.bcc.length,
  }
  const [direction, directionReason] = directionOf(recipients)
  return {
    direction,
    directionReason,
    directionCalculatedAt: new Date().toISOString(),
    isGroupEmail: all.length > 1,
    recipients,
  }
}

/** The first that applies. */
function directionOf(it: Recipients): [MailDirection['direction'], string] {
  // The order matters. User to mailbox alone has total 1 and ends at the first rule; with one `cc`
  // the total is 2 and the third applies; with a second `to` instead, the fifth.
  const [fromUser, fromAI] = [it.isFromUser && it.toAI, it.isFromAI && it.toUser]
  if (fromUser && it.totalCount === 1) return ['inbound', '用户发送给AI（一对一）']
  if (fromAI && it.totalCount === 1) return ['outbound', 'AI发送给用户（一对一）']
  if (fromUser && it.ccCount > 0) return ['inbound', '用户发送给AI（抄送其他人）']
  if (fromAI && it.ccCount > 0) return ['outbound', 'AI发送给用户（抄送其他人）']
  if (fromUser) return ['inbound', '用户群发给AI和其他人']
  if (fromAI) return ['outbound', 'AI群发给用户和其他人']
  // A user who writes only to himself ends here, as unknown.
  if (it.toOthers.length === 0) return ['unknown', '']
  if (it.isFromAI) return ['outbound', 'AI发送给其他人（可能抄送用户）']
  return it.isFromUser ? ['inbound', '用户发送给其他人（可能抄送AI）'] : ['unknown', '']
}
