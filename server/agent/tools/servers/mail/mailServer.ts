/*
 * Offers an agent three mail tools: one tells the state of the mailbox, one puts a draft into the
 * outbox, and one sends after the user has confirmed. Sending takes two passes through the same
 * handler. Without an approval it writes the draft and answers a preview with the outbox id; with
 * one it reads that id from the confirmation plan and sends the stored draft. The user thus
 * confirms the mail as stored. Refusals of the house become error answers with a code, and a log
 * line is written around each call.
 */
import { z } from 'zod'
import { AppError, codeOf, messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Mail } from '../../../../outside/mail/index.ts'
import type { Confirmations, ToolInput } from '../../../permissions/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { mcpToolName } from '../../registry/mcpToolName.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { createToolCallLog, READ_ONLY } from '../frame/toolCallLog.ts'

export interface MailServerNeeds {
  mail: Pick<Mail, 'describeOwnMailbox' | 'sendDraft' | 'showDraft' | 'writeDraft'>
  permissions: Pick<Confirmations, 'createConfirmationTool' | 'createTakeApproval' | 'readConfirmationPlan'>
}

const SERVER = 'mail'
const SEND = 'send_email'

const addresses = z.array(z.string())
/**
 * Shared by the draft and the send tool, so both take the same arguments. At least one address in
 * to is required; cc and attachments may be missing.
 */
const mail = {
  to: addresses.min(1).describe('One address each'),
  cc: addresses.optional(),
  subject: z.string(),
  body: z.string().describe('Plain text, exactly as it is to be sent'),
  attachments: z
    .array(z.string())
    .optional()
    .describe('Files of the workspace by their paths, or what was delivered as delivery:<id>@<revision>'),
}

const DRAFTED = '邮件已放进待发箱，没有发出。用户可以在那里查看、发出或丢弃它。'
/**
 * A mail that only some recipients were refused for still counts as sent. The text names them,
 * joined by 、, and tells the model not to send again, since those who were accepted would get the
 * mail twice.
 */
const sentTo = (rejected: readonly string[]) =>
  rejected.length > 0
    ? `邮件已发出，但服务器没有接受这些收件人：${rejected.join('、')}。其中只是暂时收不了信的，系统会单独再发给他们，不用重发；进展在待发箱里。`
    : '邮件已发出。'

/** Lets an agent write mails as the owner of the installation, who sees each before it leaves. */
export function createMailServer(log: Log, needs: MailServerNeeds): MakeTools {
  return (run) => {
    const { actor, turnRef } = run
    const { userId } = actor
    const calls = createToolCallLog(log, SERVER, run)
    const declare = needs.permissions.createConfirmationTool({ server: SERVER, actor })
    const takeApproval = needs.permissions.createTakeApproval(SERVER, actor)

    /** Where a mail comes from that is written now. */
    const origin = () => ({
      workspaceId: actor.projectName,
      workspacePath: actor.workspacePath,
      conversationId: sessionIdOf(turnRef) || null,
      runId: actor.confirmationContext?.runId ?? null,
      routineId: turnRef.request?.routineContext?.routineId ?? null,
    })

    // write is handed over as a function because only the preview may call it. Called on the
    // approved pass too, it would write a draft again although the approved one already lies in
    // the outbox.
    async function send(input: ToolInput, write: () => ReturnType<Mail['writeDraft']>): Promise<ToolAnswer> {
      if (!takeApproval(SEND, input)) {
        const { id: outboxId, from, to, cc, subject, attachments } = await write()
        return toolAnswer({
          ok: true,
          executed: false,
          stage: 'preview',
          requiresConfirmation: true,
          data: { action: SEND, outboxId, from, to, cc, subject, attachments },
        })
      }
      const { summary } = needs.permissions.readConfirmationPlan({
        input,
        toolName: mcpToolName(SERVER, SEND),
        context: actor.confirmationContext,
        states: ['executing'],
      })
      // The id comes from the plan and not from the input, so what leaves is the draft the plan
      // refers to, whatever the model passes along in the second call.
      const data = await needs.mail.sendDraft(userId, String(summary.outboxId))
      if (data.state === 'sent') {
        return toolAnswer({ ok: true, executed: true, data, message: sentTo(data.rejected) })
      }
      // Any state but sent ends here as an error; data goes along, so the model sees the state
      // itself too.
      const refusal = { ok: false, executed: false, code: data.errorCode, error: data.error, data }
      return toolAnswer(refusal, { isError: true })
    }

    /** What the house refuses is told with its code. */
    async function orRefuse(answer: () => Promise<ToolAnswer>): Promise<ToolAnswer> {
      try {
        // The await matters: without it a rejected promise would leave the try block before the
        // catch could see it.
        return await answer()
      } catch (error) {
        // Other errors are thrown on, and the log wrapper records their message before they reach
        // the model.
        if (!(error instanceof AppError)) throw error
        const refusal = { ok: false, executed: false, code: codeOf(error), error: messageOf(error) }
        return toolAnswer(refusal, { isError: true })
      }
    }

    const tools = [
      declare(
        'get_mail_status',
        'Tell whether mails can be sent from the mailbox of the user, and from which address.',
        {},
        () =>
          orRefuse(async () => toolAnswer({ ok: true, data: await needs.mail.describeOwnMailbox(userId) })),
        { annotations: READ_ONLY },
      ),
      declare(
        'draft_email',
        'Put a mail into the outbox of the user without sending it.',
        mail,
        (input) =>
          orRefuse(async () => {
            const data = await needs.mail.writeDraft(userId, input, origin())
            return toolAnswer({ ok: true, data, message: DRAFTED })
          }),
        { annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true } },
      ),
      declare(
        SEND,
        'Send a mail from the mailbox of the user. The first call sends nothing: it answers a confirmationPlanId. Call the tool again in the same turn with the same arguments and that id, and the user is asked.',
        mail,
        (input) => orRefuse(() => send(input, () => needs.mail.writeDraft(userId, input, origin()))),
        {
          // What the user says yes to is the mail as it lies there, and not what the model has written.
          planFacts: (_input, { outboxId }) => ({
            summary: { mail: needs.mail.showDraft(String(outboxId)) },
          }),
          annotations: {
            readOnlyHint: false,
            destructiveHint: false,
            idempotentHint: false,
            openWorldHint: true,
          },
        },
      ),
    ]
    return tools.map((tool) =>
      calls.wrap(tool, {
        // Only counts reach the log, no addresses. With two addresses in to and no cc, flat gives
        // both and an undefined, the filter drops the latter, and recipients is 2.
        input: ({ to, cc, attachments }) => ({
          recipients: [to, cc].flat().filter(Boolean).length,
          attachments: Array.isArray(attachments) ? attachments.length : 0,
        }),
        // A refusal is logged by its code, a mail that went out as sent; a preview, a draft or a
        // status answer has neither a code nor executed set to true and is logged as ok.
        end: ({ code, executed }) => ({
          outcome: typeof code === 'string' ? code : executed ? 'sent' : 'ok',
        }),
      }),
    )
  }
}
