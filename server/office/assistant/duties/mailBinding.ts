/*
 * Turns the state of the user's mailbox into recorded facts and answers from them what the
 * assistant should know and say. `reconcile` resolves the present binding, compares it with what
 * was last recorded and records the result. The other methods read the latest fact and don't
 * resolve the mailbox again, so they are only as fresh as the last reconciling. `mustReason` names
 * why the user has to hear of it, while `inspect` and `noticeView` put the same fact into words.
 */
import {
  type LocalEvent,
  MAIL_BINDING_CHANGED,
  type MailBindingState,
} from '../../../../contracts/events/localEvents.ts'
import { isEnabled } from '../../../../contracts/routines/routine.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Routines } from '../../routines/index.ts'
import type { Agreements } from './agreements.ts'
import type { DutyWork, WakingDuty } from './duty.ts'
import type { Facts } from './facts.ts'

/** The mailbox from which the user's own mail goes out. */
interface MailBinding {
  bindingId: string
  address: string | null
  status: MailBindingState
  errorCode: string | null
}

export interface MailBindingNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  mail: {
    /** Null without one. */
    resolveMailBinding(): MailBinding | null | Promise<MailBinding | null>
    /** What a user reads of a failure, by its code. */
    AUTH_ERROR_MESSAGES: Readonly<Record<string, string>>
  }
  routines: Pick<Routines, 'listRoutines'>
}

type MailFact = Extract<LocalEvent, { type: typeof MAIL_BINDING_CHANGED }>

const MAIL_BINDING_DUTY = 'mail-binding'
const MOST_ROUTINES = 50
const MOST_NAME_CHARACTERS = 200

/** The user hears when their mailbox has to be authorised, fails, or is gone while routines send through it. */
export function createMailBindingDuty(
  needs: MailBindingNeeds,
  parts: Pick<Facts, 'latestFact' | 'latestSubject' | 'recordLocalFact'> &
    Pick<Agreements, 'describeAgreements'> & { assertCurrentEpoch(epoch: string): unknown },
): WakingDuty {
  const latest = ({ localEpoch, catalogId }: Pick<DutyWork, 'localEpoch' | 'catalogId'>) =>
    parts.latestFact<MailFact>({ localEpoch, catalogId, dutyId: MAIL_BINDING_DUTY })

  // Lists the enabled routines whose output goes out by mail, alone or along with something else.
  // Every workspace is asked, one after another, and the result is cut to 50 only at the end.
  async function routinesUsingPersonalMail(): Promise<MailFact['data']['dependentRoutines']> {
    const found: MailFact['data']['dependentRoutines'] = []
    const named = (name: string) => firstCharacters(name, MOST_NAME_CHARACTERS)
    for (const { fullPath, displayName, name: key } of await needs.catalogue.listProjectsMetadata()) {
      const { tasks } = await needs.routines.listRoutines(fullPath)
      for (const task of tasks) {
        const isMailed = task.output?.type === 'email' || task.output?.type === 'both'
        if (!isEnabled(task) || !isMailed) continue
        found.push({ workspace: named(displayName || key), name: named(task.name || task.id) })
      }
    }
    return found.slice(0, MOST_ROUTINES)
  }

  // Fields not given stay null or empty. The key is made of state and error code alone: 'error'
  // with 'send_failed' gives 'error:send_failed', 'connected' gives 'connected:'. A different
  // address doesn't change it.
  function record(localEpoch: string, connectorId: string, known: Partial<MailFact['data']>): void {
    const data = {
      connectorId,
      templateKey: null,
      address: null,
      errorCode: null,
      dependentRoutines: [],
      ...known,
    }
    parts.recordLocalFact({
      dutyId: MAIL_BINDING_DUTY,
      type: MAIL_BINDING_CHANGED,
      subjectKind: 'mail-binding',
      subjectId: connectorId,
      dedupeKey: `${known.state}:${data.errorCode ?? ''}`,
      localEpoch,
      data,
    })
  }

  return {
    id: MAIL_BINDING_DUTY,
    version: 'mail-binding/1.0',
    displayName: '本人邮箱 · Oza',
    promptFile: 'mivo-duty-mail-binding.md',
    eventTypes: [MAIL_BINDING_CHANGED],
    defaultPrompt: '用户的本人邮箱状态有变化。请查询当前工作，看看影响了什么，再决定要不要告诉用户。',
    mustPrompt:
      '【本工作属于必达】用户的本人邮箱现在用不了，要他自己处理，或者有例行工作正等着用它发信。调查后选择 contact（已有约定时可 defer），不能选择 silent。',
    mustRejection:
      '本工作属于必达：用户的本人邮箱现在用不了，他需要知道。不能选择 silent，请选择 contact（已有约定时可选 defer）',

    async reconcile(localEpoch) {
      // `latestSubject` and the records below are tied to this epoch, so a stale one is refused
      // before the mailbox is asked.
      parts.assertCurrentEpoch(localEpoch)
      const binding = await needs.mail.resolveMailBinding()
      // The mailbox that the last facts were about. If that was 'a' and now 'b' is bound, 'a' is
      // recorded as not bound, and then 'b' is judged by its own history.
      const spokenOf = parts.latestSubject({ localEpoch, dutyId: MAIL_BINDING_DUTY })
      // It has vanished, or another one has taken its place.
      if (spokenOf && spokenOf !== binding?.bindingId) record(localEpoch, spokenOf, { state: 'not_bound' })
      // Comes after the check above, so that a mailbox that has vanished without a successor is
      // still recorded.
      if (!binding) return
      const { bindingId, address, status: state } = binding
      // Undefined for a mailbox with no fact yet. Once there is one, 'connected' is recorded too,
      // so that a trouble told earlier doesn't remain the latest state.
      const before = latest({ localEpoch, catalogId: bindingId })?.data.state
      // That all is well, or that there is none, is nothing to tell.
      if (!before && (state === 'connected' || state === 'not_bound')) return
      // A code is kept for the state 'error' only; in other states it would change the key without
      // a change that matters.
      const errorCode = state === 'error' ? codeOf(binding.errorCode) : null
      const isNewlyRevoked = state === 'revoked' && before !== 'revoked'
      // The search reads the routines of every workspace, so it is made only when the state turns
      // to 'revoked'.
      const dependentRoutines = isNewlyRevoked ? await routinesUsingPersonalMail() : []
      record(localEpoch, bindingId, { state, address, errorCode, dependentRoutines })
    },

    mustReason(work) {
      // Once the user has closed the work, its state no longer obliges anyone to speak.
      const fact = work.userClosedAt ? null : latest(work)
      if (!fact) return null
      const { state, dependentRoutines } = fact.data
      if (state === 'pending_auth' || state === 'error') return 'needs_action'
      // A revoked mailbox that no routine sends through is no must, and neither are 'connected'
      // and 'not_bound'.
      return state === 'revoked' && dependentRoutines.length > 0 ? 'blocked_work' : null
    },

    inspect(work) {
      parts.assertCurrentEpoch(work.localEpoch)
      const { address, state, errorCode, dependentRoutines } = latest(work)?.data ?? {}
      const texts = needs.mail.AUTH_ERROR_MESSAGES
      // An unknown code falls back to the text for 'send_failed', and to null if that is missing
      // as well.
      const errorText = errorCode ? (texts[errorCode] ?? texts.send_failed ?? null) : null
      return {
        work: { state: work.state, nextWakeAt: work.nextWakeAt },
        binding: state ? { state, address, errorText, dependentRoutines } : null,
        whereToAuthorize: '在“技能 → 连接器授权”里找到“本人邮箱”，按提示授权。',
        uses: ['例行工作把结果按时发到指定收件人', '对话里让员工代你发邮件（每封都要你确认）'],
        agreements: parts.describeAgreements(work.workKey),
      }
    },

    // Without a fact or an address the name is null, and the notice then leaves out the brackets.
    subjectName: (work) => firstCharacters(latest(work)?.data.address ?? '', 64) || null,

    // Two states have words of their own. The others, and a missing work or fact, get the general
    // line that mail can't be sent now.
    noticeView({ subjectName }, work) {
      const fact = work && latest(work)
      const what = {
        pending_auth: '还没有授权',
        revoked: '已经解除，有例行工作要用它发信',
      }[fact?.data.state as string]
      return {
        text: `本人邮箱${subjectName ? `（${subjectName}）` : ''}，${what ?? '现在发不了信'}`,
        actionLabel: '去处理',
        action: { kind: 'navigate', href: '/app/global/skills/connectors-auth' },
      }
    },
  }
}

/**
 * Makes a code fit for keys and lookups: 'SMTP Auth-Failed' becomes 'smtp_auth_failed'. A missing
 * one counts as 'auth_failed', and the length ends at 64.
 */
const codeOf = (code: string | null | undefined) =>
  (code || 'auth_failed')
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, '_')
    .slice(0, 64)
