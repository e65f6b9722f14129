import { MAIL_SEND_AVAILABILITY_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf } from '../defineIntent.ts'
import { keywordPattern } from '../messagePatterns.ts'

export const EMAIL_ARBITER_CRITERION =
  '用户明确要求把内容用电子邮件发出去：发给、转发给或回复某个人、某个单位，而且没有指定微信、短信、接口等其他方式。只是起草、整理或讨论内容，或者要求把结果发给用户自己看，都不算。'

const MAILBOX_NOT_CONNECTED = 'mailbox_not_connected'

const MAIL_WORDS = keywordPattern(['email', 'emails', 'e-mail', 'mail', 'mailbox', '邮件', '邮箱'])

/** 发信 opens and closes other words: 发信息, 研发信贷系统. */
const SENDS_LETTER = /(?<![研开触沙])发封?信(?![息号用任贷托])/

/** Not a package with its version (react@18.2.0), an image (logo@2x.png) or a repository (git@host.com:path). */
const MAIL_ADDRESS = /(?<![\w.+-])[\w.+-]+@(?!\dx\.)[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}\b(?![-:]\w)/i

/**
 * Handing something to somebody other than the user. Each hit lets the run wait for a model, so words such as 发布
 * and 发票 must not count.
 */
const HANDS_OVER = [
  /(?:[发寄转]|发送)(?:一份|一下|过去)?给(?!我(?!们)|你)/,
  /给(?!我(?!们)|你)[^,，。;；\s]{1,10}[发寄](?![布现生票展起言版挥明表行动])/,
  /抄送|写信给|回信(?!息)/,
  /\b(?:send|forward)\b[^.,;\n]{1,60}\bto\b(?! me\b)/i,
]

const SEND_GUIDANCE =
  'To send an e-mail, call mcp__mail__send_email with the final recipients, subject and text. The first call sends nothing and returns a confirmationPlanId: call the tool again in the same turn with the same arguments and that confirmationPlanId, and the user is asked to approve the mail. Say that it was sent only when the result says so.'

const NO_MAILBOX_GUIDANCE =
  'Mail tools are NOT available in this run, because no mailbox of the user is connected. Say so, and that it can be authorised under 连接器 → 本人邮箱. Do not look for another way to send the mail.'

const NO_MAIL_GUIDANCE =
  'Mail tools are NOT available in this run. Say so, and do not look for another way to send the mail.'

/** Mail from the user's own mailbox. */
export const emailIntent = defineIntent({
  key: 'email',
  priority: 30,
  exposure: {
    mcpServer: 'mail',
    toolPack: 'mail',
    tools: toolsOf({ toolPack: 'mail' }),
    excludeActors: ['mivo'],
  },
  sources: {
    // Comes before all other sources, so nothing that an outsider writes can turn the tools on.
    channel: { email: { exposable: false, ratchet: false } },
    explicit: ['email', 'mail', 'mailbox', 'send_email'],
    fast: [MAIL_WORDS, SENDS_LETTER, MAIL_ADDRESS],
    recall: { hints: HANDS_OVER, criterion: EMAIL_ARBITER_CRITERION },
  },
  ratchet: { enabled: true, excludeMatchedBy: ['email_channel'] },
  trust: { untrustedChannel: 'deny' },
  arbiter: { blocking: true, maxTokens: 400 },
  availability: (readGate) => readGate(MAIL_SEND_AVAILABILITY_GATE),
  unavailableReason: MAILBOX_NOT_CONNECTED,
  guidance({ present, unavailableReason }) {
    if (present) return SEND_GUIDANCE
    if (unavailableReason === MAILBOX_NOT_CONNECTED) return NO_MAILBOX_GUIDANCE
    return unavailableReason && NO_MAIL_GUIDANCE
  },
  legacy: {
    matchedByAlias: { channel: 'email_channel', fast_pattern: 'message_keyword' },
    judgeSwitch: 'email-arbiter',
    projection: {
      field: 'view',
      candidateField: 'emailIntentCandidate',
      mcpServerKey: 'email',
      toolPackName: 'email',
    },
  },
})
