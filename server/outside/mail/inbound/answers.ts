import { basename } from 'node:path'
import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { MailRefusal } from '../errors.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import type { MessageResult, SendMessage } from '../sending/sendMessage.ts'
import type { MailTask, TaskResult } from './tasks/mailTask.ts'

/** What an answer has to know of the mail that it answers. */
export interface Answered {
  from: string
  subject: string
  /** Null for a mail that has none. */
  messageId: string | null
  references: readonly string[]
  /** To which it was sent, and which answers. */
  mailbox: { id: string; address: string }
}

/** A mail in plain text that answers none. */
export interface Letter {
  subject: string
  content: string
}

export interface AnswerResult {
  /** With which a reply to the answer finds its thread; null when it hasn't left and won't. */
  messageId: string | null
  /** Why it hasn't certainly arrived, and won't by itself. */
  problem: string | null
}

interface Parts {
  sendMessage: SendMessage
  outbox: Pick<OutboxStore, 'get'>
}

const CONFIRMATIONS = [
  '收到！😊\n\n我正在看您的邮件，通常几分钟就能回复您。\n如果内容比较复杂可能需要多一点时间。\n\n稍等片刻~',
  '您好！\n\n邮件已收到，我这就处理。\n一般 1-3 分钟内会给您回复。',
  'Hi！\n\n看到您的邮件了，马上帮您处理。\n遇到复杂问题可能需要多思考一会儿，请稍候 😊',
]

const PROBLEMS = {
  AUTH_CODE_NOT_FOUND: ['授权码无效', '没有找到这个授权码，或者它已经停用。'],
  AUTH_CODE_EXPIRED: ['授权码已过期', '请向管理员索取新的授权码。'],
  VALIDATION_ERROR: ['授权码暂时无法校验', '请稍后重新发送这封邮件。'],
  BLOCKED_ATTACHMENTS: ['附件类型不被允许', ''],
  TOO_MANY_MAILS: ['邮件太多', '您在一小时内发来的邮件太多，请一小时后再试；在那之前的邮件不会处理。'],
  TASK_EXECUTION_FAILED: ['任务没有完成', '请稍后重新发送这封邮件。'],
  TASK_INTERRUPTED: ['任务没有完成', '处理过程中服务中断了，请重新发送这封邮件。'],
} as const

/** Somebody has removed it, and may connect it again. */
const NO_MAILBOX: MailRefusal = 'mailbox_not_connected'

export type MailProblem = keyof typeof PROBLEMS

export type Answers = ReturnType<typeof createAnswers>

/** What senders hear of the house. An answer that can't even be written down fails: its sender is still owed one. */
export function createAnswers({ log }: Pick<Environment, 'log'>, { sendMessage, outbox }: Parts) {
  async function sendReply(
    mail: Answered,
    body: string,
    more: Partial<Parameters<SendMessage>[0]> = {},
  ): Promise<AnswerResult> {
    const { from, subject, messageId, references, mailbox } = mail
    const threading = messageId && { inReplyTo: messageId, references: [...references, messageId] }
    const result = await sendMessage(
      { to: [from], subject: `Re: ${subject}`, body, mailbox, ...threading, ...more },
      { source: 'reply', approvalSource: 'system' },
    )
    if ('blocked' in result && result.hard.includes(NO_MAILBOX))
      throw new Error(`No mailbox: ${mailbox.address}`)
    const row = 'outboxId' in result ? outbox.get(result.outboxId) : null
    const isRetried = Boolean(row?.retry_at)
    const problem = isRetried ? null : problemOf(result)
    if (problem) log.warn('[Mail] An answer has not certainly gone out:', problem)
    const mayArrive = result.ok || isRetried || 'held' in result || problem === 'outcome_unknown'
    return { messageId: mayArrive && row ? row.message_id : null, problem }
  }

  return {
    /** Never fails: the answer itself says as much. */
    async sendImmediateConfirmation(mail: Answered): Promise<void> {
      const words = CONFIRMATIONS[Math.floor(Math.random() * CONFIRMATIONS.length)]!
      await sendReply(mail, words, { isOnlyForNow: true }).catch((error) =>
        log.warn('[Mail] Nobody was told that a mail has arrived:', messageOf(error)),
      )
    },

    /** About a workspace, with which it goes as long as it hasn't left. */
    sendLetter: (
      to: string,
      { subject, content }: Letter,
      mailbox: Answered['mailbox'],
      workspaceId: string,
    ) =>
      sendReply({ from: to, subject, messageId: null, references: [], mailbox }, content, {
        origin: { workspaceId },
      }),

    sendSuccessReply(mail: Answered, task: MailTask, openFolder: string) {
      const { workspace, id, threadId, conversationId } = task
      const result = task.result!
      const body = enhanceReplyContent(result) + generateEmailSignature(threadId)
      return sendReply(mail, body, {
        attachments: result.attachments,
        openFolder,
        origin: {
          workspaceId: workspace.projectName,
          workspacePath: workspace.workspacePath,
          conversationId,
          // By it a start knows that the mail was answered.
          runId: id,
        },
      })
    },

    sendErrorReply(mail: Answered, problem: MailProblem, details: string, arrivalId: string) {
      const [message, advice] = PROBLEMS[problem]
      const body = errorReply(message, details || advice)
      return sendReply(mail, body, { origin: { runId: arrivalId } })
    },
  }
}

function problemOf(result: MessageResult): string | null {
  if (result.ok) return null
  if ('held' in result) return result.holdReason
  return 'blocked' in result ? result.hard.join(', ') : result.errorCode
}

const errorReply = (message: string, details: string) => `您好，

处理您的邮件时遇到了问题：

${message}

${details}

请检查以下事项：
1. 邮件正文中是否包含正确的授权码（格式：AUTH- 加一串大写字母或数字）
2. 授权码是否有效且未过期
3. 邮件内容和附件是否符合要求

如需帮助，请联系管理员。

---
此邮件由 Sorvane AI 系统自动发送`

const SHORT = 200
const LONG = 500

function enhanceReplyContent({ replyContent, content, attachments, missing }: TaskResult): string {
  const text = replyContent || content || '任务处理完成。'
  let reply = text
  if (text.length >= LONG) {
    reply = `我仔细看了您的问题，写得比较详细，您看看是否解答了您的疑问：

${text}

---

内容比较多，如果有地方不清楚或需要展开讨论，
回复这封邮件继续聊就好 👍`
  } else if (text.length >= SHORT) {
    reply = `好的，我看了一下，这是我的分析：\n\n${text}\n\n如果还有疑问，直接回复我就行~`
  }
  if (!/希望|谢谢/.test(reply)) reply += '\n\n希望这能帮到您！有其他问题随时说 😊'
  if (attachments.length > 0) {
    const names = attachments.map((path) => basename(path)).join('、')
    reply += `\n\n📎 生成的文件：\n• ${names}\n\n文件我已经保存好了，有问题随时找我~`
  }
  return missing.length > 0 ? `${reply}\n\n没有随邮件附上：\n${missing.join('\n')}` : reply
}

/** By its mark a later reply finds the thread. */
function generateEmailSignature(threadId: string): string {
  const mark = `#QX-${threadId}`
  const thin = '─'.repeat(26)
  const signatures = [
    `${thin}
这封邮件由 ${ASSISTANT_NAME} 发送

有任何疑问直接回复就好，我会继续为您服务 😊

💬 对话 ID：${mark}
   (保留此编号，方便我们追踪对话历史)`,
    `${thin}
${ASSISTANT_NAME} · 您的工作伙伴

需要继续讨论？直接回复此邮件即可 👋

📌 会话编号：${mark}`,
    `${'━'.repeat(24)}
${ASSISTANT_NAME} · AI 助手
   随时为您服务，有问题直接回复即可

📨 会话 ID：${mark}
💼 Velmora - Making Work Smarter`,
  ]
  const isUsual = Math.random() < 0.7
  return `\n\n${isUsual ? signatures[0] : signatures[Math.floor(Math.random() * signatures.length)]}`
}
