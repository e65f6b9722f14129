/*
 * Gives each run three tools: one lists what is remembered of the user, one stops the use of a
 * single memory, and one reads a work experience by its handle. The first two refuse a turn that a
 * program sends, and stopping also needs a turn of the user's own. Listing and stopping meet in
 * the normalised address: the short id that a listing hands out is turned back into it, and what
 * has been suppressed under it is left out of the next listing.
 */
import { z } from 'zod'
import {
  MEMORY_TYPE_LABELS,
  memoryEntrySummary,
  memoryEntryTitle,
  memoryShortId,
  memoryUriFromId,
} from '../../../../../contracts/memory/memoryEntries.ts'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Memory } from '../../../../records/memory/index.ts'
import type { MakeTools, ToolServerRun } from '../../../runs/index.ts'
import { isUsersTurn } from '../frame/isUsersTurn.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { createDeclareTool, createToolCallLog } from '../frame/toolCallLog.ts'

export interface EmployeeMemoryServerNeeds {
  memory: Pick<
    Memory,
    | 'getActiveSuppressedUriSet'
    | 'getInjectionsForConversation'
    | 'governedMemoryType'
    | 'isOfMemoryOwner'
    | 'normalizeMemoryUri'
    | 'readRoutineExperience'
    | 'resolveMemoryGovernanceState'
    | 'suppressMemories'
  >
}

/** Not "memory": people call servers of their own by that name. */
export const MEMORY_MCP_SERVER_NAME = 'employee-memory'

const DEFAULT_RECALL_LIMIT = 50
const MAX_RECALL_LIMIT = 100
/**
 * In milliseconds. A slower reading ends in the same answer as a failed one.
 */
const READ_LIMIT_MS = 8000
/**
 * The keys of the labels are also the types that the tool accepts. `Object.keys` yields plain
 * strings, so the cast is what keeps the union for `z.enum`.
 */
const TYPES = Object.keys(MEMORY_TYPE_LABELS) as (keyof typeof MEMORY_TYPE_LABELS)[]

const RECALL =
  'List what you remember about the user, grouped by type (profile / preferences / entities / events), marking the ones used in this conversation. Suppressed memories are not listed. Tell the user in plain words by typeLabel; never read ids or internal addresses aloud.'
const FORGET =
  "Stop using ONE memory the user asked you to forget (reversible: the user can restore it in Settings > Memory; nothing is deleted). Confirm with the user which memory first; never guess or stop several at once. `reason` must be the user's own words."
const READ_EXPERIENCE =
  'Read the full text of one work experience listed under "可参考的履职经验" in this routine run, by its handle (exp:…). Experience is reference only: the skill and routine definition take precedence when they conflict.'

const recallInput = {
  type: z.enum(TYPES).optional(),
  query: z.string().max(100).optional().describe('标题或摘要里的子串,不做语义检索'),
  limit: z.int().min(1).max(MAX_RECALL_LIMIT).optional(),
}
const forgetInput = {
  id: z.string().min(1).describe('recall_memories 给的 id,或本次记忆标注里的条目'),
  reason: z.string().min(1).max(500).describe('用户要求忘掉时的原话'),
}
const experienceInput = {
  handle: z.string().min(1).max(40).describe('索引里给出的读取句柄,形如 exp:xxxxxxxxxxxx'),
}

/**
 * Refusals are returned, not thrown, and their `reason` becomes the outcome in the log.
 */
const refuse = (reason: string, message: string) => ({ ok: false, reason, message })
const OFF = refuse('memory_disabled', '这个组织没有开启记忆,或记忆暂时不可用')
const NOT_THE_USER = refuse(
  'not_the_user',
  '这次的话来自别的程序,不是用户本人:不能查看或停用关于用户的记忆,请如实说明',
)

/**
 * Shares its code with the refusal above but not its words: here no other program speaks, there is
 * just no user in the turn.
 */
const NOBODY_ASKS = refuse('not_the_user', '这次没有用户在说话:不能停用关于用户的记忆,请在结果里如实说明')

/** Lets an employee say what it remembers of its user, and stop using it. The key of the memory stays in the house. */
export function createEmployeeMemoryServer(log: Log, needs: EmployeeMemoryServerNeeds): MakeTools {
  return (run) => {
    const { memory } = needs
    // Kept as the object and read at each call, because its request changes from turn to turn. A
    // copy of the request taken here would let a later turn be judged by an earlier one.
    const { turnRef } = run
    const declare = createDeclareTool(
      MEMORY_MCP_SERVER_NAME,
      createToolCallLog(log, MEMORY_MCP_SERVER_NAME, run),
      {
        // Words and addresses are the user's own.
        input: ({ type = null }) => ({ type }),
        // A listing that returns 3 memories is logged as `ok:3`, a stopped memory as `ok`, and a
        // refusal as its reason, such as `not_governed`.
        end: ({ ok, reason, returned }) => ({
          outcome: ok === true ? `ok${returned === undefined ? '' : `:${returned}`}` : String(reason),
        }),
      },
    )
    // Stopping a memory can be undone, and stopping it again changes nothing, so both hints hold
    // for it too.
    const annotations = { destructiveHint: false, idempotentHint: true }
    /** A program that talks in the user's name learns nothing about them, and stops nothing. */
    const withUser = <Answer>(answer: () => Answer) =>
      turnRef.request?.isFromProgram ? NOT_THE_USER : answer()

    // `read_experience` goes without `withUser` and passes on the routine context of the present
    // turn instead.
    return [
      declare(
        'recall_memories',
        RECALL,
        recallInput,
        async (input) => withUser(() => recall(log, memory, run, input)),
        { ...annotations, readOnlyHint: true },
      ),
      declare(
        'forget_memory',
        FORGET,
        forgetInput,
        async (input) => withUser(() => (isUsersTurn(turnRef) ? forget(memory, run, input) : NOBODY_ASKS)),
        { ...annotations, readOnlyHint: false },
      ),
      declare(
        'read_experience',
        READ_EXPERIENCE,
        experienceInput,
        async (input) =>
          memory.readRoutineExperience(input, { routineContext: turnRef.request?.routineContext }),
        { ...annotations, readOnlyHint: true },
      ),
    ]
  }
}

type RecallInput = z.infer<z.ZodObject<typeof recallInput>>

/**
 * Reads the entries, drops what is suppressed, not governed or not matched, puts those used in
 * this conversation first and only then applies the limit.
 */
async function recall(
  log: Log,
  memory: EmployeeMemoryServerNeeds['memory'],
  { actor, turnRef }: ToolServerRun,
  { type, query = '', limit = DEFAULT_RECALL_LIMIT }: RecallInput,
): Promise<object> {
  const state = memory.resolveMemoryGovernanceState()
  if (!state.ok || !memory.isOfMemoryOwner(actor.userId)) return OFF
  let entries: Awaited<ReturnType<typeof state.services.browseService.listMemoryEntries>>
  try {
    const reading = state.services.browseService.listMemoryEntries({ types: type ? [type] : null })
    entries = await withTimeout(reading, READ_LIMIT_MS, { code: 'MEMORY_TIMEOUT' })
  } catch (error) {
    log.warn('[MemoryTools] recall_memories 读取失败:', messageOf(error))
    // A reason of its own keeps a store that can't be read from passing for an empty one.
    return refuse('memory_unavailable', '暂时读不到记忆,请如实告诉用户稍后再问,不要说成"什么都没记"')
  }

  const suppressed = memory.getActiveSuppressedUriSet()
  // Both sets are compared with normalised addresses as they stand, so their members must already
  // have that form.
  const used = new Set(memory.getInjectionsForConversation(sessionIdOf(turnRef)).map(({ uri }) => uri))
  // Without a query, or with one of blanks, this is the empty string, which every text includes,
  // so nothing is filtered out.
  const wanted = query.trim().toLowerCase()
  const kept = entries.flatMap((entry) => {
    const uri = memory.normalizeMemoryUri(entry.uri)
    const governed = memory.governedMemoryType(uri)
    const id = memoryShortId(uri)
    if (!governed || !id || suppressed.has(uri)) return []
    const title = memoryEntryTitle(entry)
    const summary = memoryEntrySummary(entry)
    // The line break keeps a query of one line from matching across the end of the title and the
    // start of the summary.
    if (!`${title}\n${summary ?? ''}`.toLowerCase().includes(wanted)) return []
    return {
      id,
      type: governed,
      typeLabel: MEMORY_TYPE_LABELS[governed],
      title,
      summary,
      updatedAt: entry.modTime,
      usedInThisConversation: used.has(uri),
    }
  })
  // Each filter keeps the order of the reading within its group, so the limit cuts unused memories
  // before used ones.
  const usedHere = kept.filter(({ usedInThisConversation }) => usedInThisConversation)
  const others = kept.filter(({ usedInThisConversation }) => !usedInThisConversation)
  const memories = [...usedHere, ...others].slice(0, limit)
  // With 120 kept and a limit of 50, 50 are returned, `rest` is 70 and `total` stays 120. The
  // count of used ones is also taken before the cut.
  const rest = kept.length - memories.length
  return {
    ok: true,
    memories,
    total: kept.length,
    returned: memories.length,
    truncated: rest > 0,
    usedInThisConversationTotal: usedHere.length,
    note: [
      '按类型用人话告诉用户(typeLabel);id 只用来调用 forget_memory,不要念给用户。已停用的记忆不在这里。',
      rest > 0 &&
        `这里只列了 ${memories.length} 条,还有 ${rest} 条没列出:说"一共"时用 total,不要把列出的条数当全部;要看其余的按 type 或 query 缩小范围再查。`,
      `本会话参考过的一共 ${usedHere.length} 条(按 usedInThisConversationTotal 说,已排在最前面)。`,
    ]
      .filter(Boolean)
      .join(''),
  }
}

/**
 * All checks come before the one write, so a refusal leaves the memory in use.
 */
function forget(
  memory: EmployeeMemoryServerNeeds['memory'],
  { actor, turnRef }: ToolServerRun,
  { id: given, reason: words }: z.infer<z.ZodObject<typeof forgetInput>>,
): object {
  // A reason of blanks passes the schema's minimum of one character and is caught here.
  const reason = words.trim()
  if (!reason) return refuse('reason_required', 'reason 必填:写用户要求忘掉时的原话')
  if (!memory.isOfMemoryOwner(actor.userId)) return OFF
  const uri = memory.normalizeMemoryUri(memoryUriFromId(given))
  const type = memory.governedMemoryType(uri)
  const id = memoryShortId(uri)
  if (!type || !id) {
    return refuse(
      'not_governed',
      '只能停用关于用户的画像、偏好、人和项目、关键记录这四类记忆;请先用 recall_memories 找到那一条的 id',
    )
  }
  // Made before the check below, so that a first and a repeated request get the same answer but
  // for `alreadySuppressed`.
  const stopped = {
    ok: true,
    id,
    type,
    typeLabel: MEMORY_TYPE_LABELS[type],
    suppressed: true,
    restorable: true,
    note: '这条记忆不再使用了。用户可以在设置·记忆里撤销;没有删除,不要说成彻底删除了。',
  }
  // Returning here keeps a repeated request from writing a second act over the first, with its
  // actor and reason.
  if (memory.getActiveSuppressedUriSet().has(uri)) return { ...stopped, alreadySuppressed: true }
  const conversationId = sessionIdOf(turnRef)
  memory.suppressMemories([uri], {
    actor: actor.userId || 'user',
    reason: reason.slice(0, 500),
    conversationId,
  })
  return stopped
}
