/*
 * Gives a routine's run the experiences it may read, and keeps a trace of what it was shown,
 * reminded of and has read. Listing orders the rows by recent tools and read counts, rendering
 * turns the first of them into prompt lines, and noting stores which those were. A run then asks
 * for a full text by its handle; that reading counts towards the later order and keeps the same
 * run from being reminded of it. Lookups of readable texts go through the run's workspace and
 * routine and the current identity.
 */
import type { Environment } from '../../../base/environment.ts'
import { isExternalToolName } from '../../../base/tools/toolNames.ts'
import { formatExperienceHandle, parseExperienceHandle } from './experienceHandle.ts'
import { type Binding, type ExperienceRow, type ExperienceState, isComplete } from './experienceRows.ts'
import type { ExperienceTraces, IndexSummary } from './experienceTraces.ts'
import { byHandle, type ExperienceVersions, type Scope } from './experienceVersions.ts'
import { mentionsTool, shortToolName } from './successContradictions.ts'
import type { ToolObservations } from './toolObservations.ts'

/** The run of a routine, as its executor describes it. */
export interface RoutineRun {
  /** The workspace's key. */
  workspaceId: string | null
  routineId: string | null
  runId: string
}

interface ListedExperience {
  handle: string
  title: string
  summary: string
}

type ReadExperience =
  | { ok: true; handle: string; title: string | null; version: number | null; note: string; content: string }
  | { ok: false; reason: 'not_routine' | 'invalid_handle' | 'not_found'; message: string }

/** Hands what earlier runs have learnt to later runs of the same routine. Nothing here can make a run fail. */
export interface RoutineExperiences {
  /** What fits the tools that the routine has used lately comes first. */
  listRoutineExperiences(run: RoutineRun): ListedExperience[]
  renderRoutineExperienceIndex(experiences: readonly ListedExperience[]): string
  /** Keeps what the run was shown. */
  noteRoutineExperienceIndex(
    shown: RoutineRun & { experiences: readonly ListedExperience[] },
  ): IndexSummary | null
  /** For the tool with which a run reads one of them whole. */
  readRoutineExperience(
    request: { handle: unknown },
    options: { routineContext: RoutineRun | null | undefined },
  ): ReadExperience
  /** Reminds a run, when an external tool has failed, of what it could read. Once for each experience. */
  buildRoutineExperienceErrorHint(call: {
    toolName: string
    routineContext: RoutineRun
  }): { text: string; handles: string[] } | null
  /** What has become of the texts that a run has led to, and which it has read. */
  presentRunExperience(runId: string): object
}

interface Parts
  extends Pick<ExperienceVersions, 'listExperienceVersions' | 'listReadableExperiences'>,
    ExperienceTraces,
    Pick<ToolObservations, 'listRoutineTools'> {
  /** Whose experiences they are now; null while memory is off. */
  readableIdentity(): Binding | null
  now(): number
}

/**
 * Rendering and noting cut at the same number; were they to differ, the stored summary would not
 * match the lines in the prompt.
 */
const INDEX_LIMIT = 8
/**
 * For one failed call, not for the whole run.
 */
const HINT_MAX = 2
const DAY_MS = 24 * 3_600_000
const RECENT_TOOLS_MS = 30 * DAY_MS
const READ_COUNT_MS = 90 * DAY_MS

const INDEX_HEADING = '## 可参考的履职经验'
const INDEX_TRIGGER =
  '以下是过往运行沉淀的做法。工具报错或结果异常、且与某条的情形相符时,先用 read_experience 按句柄读全文再处理。'
const HINT_HEADING = '刚才报错的工具有相关的履职经验,可用 read_experience 按句柄读全文:'
const READ_NOTE = '履职经验只供参考;与技能或例行任务定义冲突时,以定义为准。'

const REFUSALS = {
  not_routine: '只有例行任务运行可以读取履职经验。',
  invalid_handle: '请使用索引里给出的读取句柄(形如 exp:xxxxxxxxxxxx)。',
  not_found: '这条经验不存在或已不可用,按技能与例行任务定义执行即可。',
}

export function createRoutineExperiences(
  { log }: Pick<Environment, 'log'>,
  parts: Parts,
): RoutineExperiences {
  /** By which the lists that were made here were put in order. */
  const selections = new WeakMap<object, object>()

  // Answers an empty list when the run has no scope, memory is off or the identity is incomplete,
  // so callers need no check of their own for these.
  function readable(scope: Scope | null): ExperienceRow[] {
    const identity = scope && parts.readableIdentity()
    return identity && isComplete(identity) ? parts.listReadableExperiences({ ...scope, ...identity }) : []
  }

  return {
    listRoutineExperiences(run) {
      const scope = scopeOf(run)
      const rows = readable(scope)
      if (!scope || rows.length === 0) return []
      // One reading of the clock, from which both windows are counted back: 30 days for tools, 90
      // for reads.
      const now = parts.now()
      const { ordered, selection } = orderRoutineExperiences(
        rows,
        parts.listRoutineTools({ ...scope, since: now - RECENT_TOOLS_MS }),
        parts.countExperienceReadsByHandle({ ...scope, since: now - READ_COUNT_MS }),
      )
      const listed = ordered.map(toListed)
      // Keyed by the array itself, so noteRoutineExperienceIndex has to be given this very list;
      // for a copy or a filtered one it stores null as the selection. The weak map lets the entry
      // go together with the list.
      selections.set(listed, selection)
      return listed
    },

    renderRoutineExperienceIndex: (experiences) =>
      experiences.length === 0
        ? ''
        : [INDEX_HEADING, INDEX_TRIGGER, ...experiences.slice(0, INDEX_LIMIT).map(lineOf)].join('\n'),

    noteRoutineExperienceIndex({ experiences, ...run }) {
      const scope = scopeOf(run)
      if (!scope || experiences.length === 0) return null
      const handles = experiences.map(({ handle }) => handle)
      // With 11 experiences, total is 11, injected is 8 and the last three handles are in
      // truncatedHandles, which turns the log line below into a warning.
      const summary: IndexSummary = {
        total: handles.length,
        injected: Math.min(handles.length, INDEX_LIMIT),
        limit: INDEX_LIMIT,
        handles: handles.slice(0, INDEX_LIMIT),
        truncatedHandles: handles.slice(INDEX_LIMIT),
        selection: selections.get(experiences) ?? null,
      }
      const { total: count, ...more } = summary
      const tell = summary.truncatedHandles.length > 0 ? log.warn : log.info
      const { runId, routineId } = run
      tell('[OpenViking] 例行经验索引已注入:', { runId, routineId, count, ...more })
      parts.recordExperienceIndex(runId, scope, summary)
      return summary
    },

    readRoutineExperience({ handle: text }, { routineContext }) {
      const refuse = (reason: keyof typeof REFUSALS) =>
        ({ ok: false, reason, message: REFUSALS[reason] }) as const
      const scope = scopeOf(routineContext)
      if (!scope) return refuse('not_routine')
      const handle = parseExperienceHandle(text)
      if (handle === null) return refuse('invalid_handle')
      // The same answer for another's: it tells nothing of what there is elsewhere.
      const row = readable(scope).find((each) => each.handle === handle)
      if (!row) return refuse('not_found')
      // Recorded after the row was found, so refused requests don't count as readings.
      parts.recordExperienceRead(routineContext?.runId ?? null, scope, row)
      const { title, version, content } = row
      const told = { title, version, note: READ_NOTE, content: content ?? '' }
      return { ok: true, handle: formatExperienceHandle(handle), ...told }
    },

    buildRoutineExperienceErrorHint({ toolName, routineContext }) {
      const { runId } = routineContext
      const scope = scopeOf(routineContext)
      // Without a scope, a run id or an external tool there is no hint, and no experience is
      // looked up.
      if (!scope || !runId || !isExternalToolName(toolName)) return null
      const related = readable(scope).filter(({ content }) => mentionsTool(content ?? '', toolName))
      if (related.length === 0) return null
      const read = new Set(parts.listExperienceReads(runId).map(({ handle }) => handle))
      const picked: ListedExperience[] = []
      for (const experience of related.map(toListed)) {
        // Checked before recording, so that an experience beyond the limit isn't noted as hinted
        // and can still come up at a later failure.
        if (picked.length === HINT_MAX) break
        const { handle } = experience
        // Recording is part of the condition: a false answer passes this experience over. It has
        // to stand after the read check, or hints would be recorded that the run doesn't get to
        // see.
        if (!read.has(handle) && parts.recordExperienceHint(runId, scope, { handle, toolName })) {
          picked.push(experience)
        }
      }
      if (picked.length === 0) return null
      return {
        text: [HINT_HEADING, ...picked.map(lineOf)].join('\n'),
        handles: picked.map(({ handle }) => handle),
      }
    },

    presentRunExperience(runId) {
      const versions = parts.listExperienceVersions({ sourceRunId: runId })
      const count = (...states: ExperienceState[]) =>
        versions.filter(({ state }) => states.includes(state)).length
      const reads = parts.listExperienceReads(runId)
      // The latest reading of each.
      const entries = new Map(reads.toReversed().map((read) => [read.handle, read]))
      // Reversing lets the first reading of a handle win in the map. Reads [A2, B1, A1] are
      // entered as A1, B1, A2, so A maps to A2 and the filter keeps [A2, B1]. This relies on
      // listExperienceReads answering newest first.
      const latestFirst = reads.filter((read) => entries.get(read.handle) === read)
      // A run that led to no text gets null as its publication, not four zeros. The number of
      // reads includes repeated ones, while readEntries holds each experience once.
      return {
        publication:
          versions.length === 0
            ? null
            : {
                adopted: count('published', 'confirmed', 'superseded'),
                pendingReview: count('pending_review'),
                notAdopted: count('rejected', 'suppressed'),
                unchecked: count('candidate'),
              },
        reads: reads.length,
        readEntries: latestFirst.map(({ handle, title, version }) => ({ handle, title, version })),
      }
    },
  }
}

/**
 * A scope needs both ids. A null or empty one gives null, which the callers treat as not being a
 * routine's run.
 */
const scopeOf = (run: Omit<RoutineRun, 'runId'> | null | undefined): Scope | null =>
  run?.workspaceId && run.routineId ? { workspaceId: run.workspaceId, routineId: run.routineId } : null

const toListed = ({ handle, title, summary }: ExperienceRow): ListedExperience => ({
  handle: handle ?? '',
  title: title ?? '',
  summary: summary ?? '',
})

/** Titles and situations come from the memory service: none may begin a line of its own in a prompt. */
const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/**
 * Gives one prompt line. An empty title falls back to a general label and an empty situation is
 * left out, but the handle is kept in either case, since a run needs it to read the text.
 */
function lineOf({ handle, title, summary }: ListedExperience): string {
  const situation = inOneLine(summary)
  return [
    `- ${inOneLine(title) || '履职经验'}`,
    ...(situation ? [`适用:${situation}`] : []),
    `读取:${formatExperienceHandle(handle)}`,
  ].join(' — ')
}

type Ranked = Pick<ExperienceRow, 'handle' | 'content'>

/** First those that together speak of most of the routine's tools, then those that were read most. */
export function orderRoutineExperiences<Row extends Ranked>(
  rows: readonly Row[],
  recentTools: readonly string[],
  readCounts: ReadonlyMap<string, number>,
): { ordered: Row[]; selection: { basis: string; recentTools: string[]; coveredTools: string[] } } {
  const readsOf = ({ handle }: Row) => readCounts.get(handle ?? '') ?? 0
  // A sorted copy, so that the splicing below leaves the caller's rows alone. This order also
  // decides between equal gains and is the order of whatever remains at the end.
  const left = rows.toSorted((one, other) => readsOf(other) - readsOf(one) || byHandle(one, other))
  const open = new Set(recentTools)
  const toolsOf = new Map(
    left.map((row) => [row, recentTools.filter((tool) => mentionsTool(row.content ?? '', tool))]),
  )
  const picked: Row[] = []
  // Takes in each round the row that mentions most of the tools still open. Say the tools are a, b
  // and c, and the rows by reads are X (a), Z (a, b) and Y (b, c). Z and Y both gain 2, and Z
  // stands first, so it is picked; c is left, which picks Y; then no row gains anything and the
  // result is Z, Y, X.
  for (;;) {
    const gains = left.map((row) => new Set(toolsOf.get(row)).intersection(open).size)
    // The 0 matters once all rows are picked: Math.max of nothing is -Infinity, and the loop would
    // not stop below.
    const most = Math.max(0, ...gains)
    if (most === 0) break
    const best = left.splice(gains.indexOf(most), 1)[0]!
    picked.push(best)
    for (const tool of toolsOf.get(best)!) open.delete(tool)
  }
  const tools = [...new Set(recentTools)]
  const namesOf = (some: string[]) => some.map(shortToolName).sort()
  // By now open has lost the covered tools, so those no longer in it are the covered ones. The
  // basis is tool-coverage as soon as there are recent tools, even if no text mentions one of
  // them.
  return {
    ordered: [...picked, ...left],
    selection: {
      basis: tools.length > 0 ? 'tool-coverage' : 'reads',
      recentTools: namesOf(tools),
      coveredTools: namesOf(tools.filter((tool) => !open.has(tool))),
    },
  }
}
