/*
 * Keeps one Markdown file per routine: a title, a section of lasting feedback and a section of
 * recent runs. Both ways of adding go through `change`, which waits for its turn on the file,
 * reads it, cuts it at the two headings, lets the caller replace one section and writes the whole
 * text again. Feedback grows until its limit refuses more, while a new run pushes out the oldest.
 * The headings hold the format together: a text without both of them in this order is copied aside
 * and the file begun anew.
 */
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { workspaceGone } from '../errors.ts'
import { assertRoutineId } from './routineId.ts'
import { getTaskDir } from './tasksFile.ts'

const FEEDBACK_HEADING = '## 职责沉淀'
const SUMMARY_HEADING = '## 最近履职'
const FEEDBACK_HINT = '用户确认过、以后每次都要遵守的要求。可以手工增删。'
const SUMMARY_HINT = '最近几次履职的结果，新的在前，由系统维护。'

const MAX_SUMMARY_ENTRIES = 5
const SUMMARY_LENGTH = 600
const MAX_FEEDBACK_CHARS = 4000
/** More than the feedback and five summaries together. */
const MAX_FILE_CHARS = 12_000

/** What a routine knows from its past, in a file that people read and edit, too. */
export interface RoutineMemory {
  /** Null when there is none. */
  loadRoutineMemory(workspacePath: string, routineId: string): Promise<string | null>
  /** Both answer the path of the file. */
  appendRunSummary(workspacePath: string, routineId: string, run: RunReport): Promise<string>
  appendFeedback(workspacePath: string, routineId: string, feedback: Feedback): Promise<string>
}

interface RunReport {
  /** A day; today unless given. */
  date?: string
  status?: string
  summary?: string | null
  routineName?: string
}

interface Feedback {
  date?: string
  text: string
  routineName?: string
}

/** The two sections, each with everything that stands in it. */
interface Sections {
  head: string
  feedback: string
  summaries: string
}

export function getMemoryFilePath(workspacePath: string, routineId: string): string {
  assertRoutineId(routineId)
  return join(getTaskDir(workspacePath), 'memory', `${routineId}.md`)
}

export function createRoutineMemory({
  stateFiles,
  log,
}: Pick<Environment, 'log' | 'stateFiles'>): RoutineMemory {
  async function loadRoutineMemory(workspacePath: string, routineId: string): Promise<string | null> {
    const path = getMemoryFilePath(workspacePath, routineId)
    // The id check looks only at the characters of the name; a link among the folders could still
    // lead elsewhere.
    await assertRealPathInside(workspacePath, path)
    try {
      return await readSmallFile(path)
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return null
      // Other failures must surface: taken for a missing file, they would let `change` write a
      // bare skeleton over notes that still exist.
      throw error
    }
  }

  async function change(
    workspacePath: string,
    routineId: string,
    routineName: string | undefined,
    changeSections: (sections: Sections) => Sections,
  ): Promise<string> {
    const path = getMemoryFilePath(workspacePath, routineId)
    // Reading and writing share one turn. Otherwise two runs that end together would start from
    // the same text, and the later write would drop the earlier entry.
    return stateFiles.inTurn(path, async () => {
      // Asked inside the turn, because the folder may go while the change waits.
      if (!(await pathExists(workspacePath))) throw workspaceGone(workspacePath)
      const text = await loadRoutineMemory(workspacePath, routineId)
      let sections = split(text ?? '')
      if (text?.trim() && !sections) {
        // Somebody may have written it; nothing of it is lost.
        const copy = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
        await copyFile(path, copy)
        log.warn('[RoutineMemory] 记忆文件结构损坏，重建两区骨架', { routineId, path, copy })
      }
      sections ??= skeleton(routineName || routineId)
      const { head, feedback, summaries } = changeSections(sections)
      const written = `${head}${FEEDBACK_HEADING}${feedback}${SUMMARY_HEADING}${summaries}`
      // People can lengthen the head or an old run by hand, which the limits on single entries
      // don't catch. Refusing before the write leaves the file as it was.
      if (written.length > MAX_FILE_CHARS) {
        throw overBudget('Routine 记忆文件超出全文件上限', written.length, MAX_FILE_CHARS, `：${routineId}`)
      }
      await writeFileAtomic(path, written)
      return path
    })
  }

  return {
    loadRoutineMemory,

    async appendRunSummary(
      workspacePath,
      routineId,
      { date = today(), status = 'unknown', summary, routineName },
    ) {
      const heading = `### ${date} · ${status}\n`
      const words = firstCharacters((summary ?? '').trim(), SUMMARY_LENGTH)
      // A heading of the report would look like another run.
      const block = words ? `${heading}${words.replace(/^### /gm, ' ### ')}\n` : heading
      return change(workspacePath, routineId, routineName, (sections) => {
        const [preamble, blocks] = splitBlocks(sections.summaries)
        // With five runs stored, the new one makes six, and the last in the list falls off.
        const kept = [block, ...blocks].slice(0, MAX_SUMMARY_ENTRIES)
        // The preamble is empty when the heading ends the file. Without this line break the first
        // run would join the heading's line, and `lineAt` would no longer find it.
        const start = preamble.endsWith('\n') ? preamble : `${preamble}\n`
        return { ...sections, summaries: start + kept.map((each) => `${each.trimEnd()}\n\n`).join('') }
      })
    },

    async appendFeedback(workspacePath, routineId, { date = today(), text, routineName }) {
      const words = text.trim()
      if (!words) throw new Error('Feedback text is required')
      // One entry is one line.
      const line = `- [${date}] ${words.replace(/\s*\n\s*/g, ' ')}`
      return change(workspacePath, routineId, routineName, (sections) => {
        // The blank line at the end keeps the next heading on a line of its own, where `lineAt`
        // looks for it.
        const feedback = `${sections.feedback.replace(/\n+$/, '')}\n${line}\n\n`
        // Counts the whole section with its hint, not just the new line. Nothing old is dropped to
        // make room, so somebody has to shorten the list first.
        if (feedback.length > MAX_FEEDBACK_CHARS) {
          const hint = `。请先合并或清理已有条目再写入：${routineId}`
          throw overBudget('职责沉淀区超出上限', feedback.length, MAX_FEEDBACK_CHARS, hint)
        }
        return { ...sections, feedback }
      })
    },
  }
}

const skeleton = (name: string): Sections => ({
  head: `# ${name}\n\n`,
  feedback: `\n\n${FEEDBACK_HINT}\n\n`,
  summaries: `\n\n${SUMMARY_HINT}\n\n`,
})

/** Null for a text without the two sections. */
function split(text: string): Sections | null {
  const feedbackAt = lineAt(text, FEEDBACK_HEADING)
  const summariesAt = lineAt(text, SUMMARY_HEADING)
  // This covers a missing second heading, too: -1 is less than any position of the first.
  if (feedbackAt === -1 || summariesAt < feedbackAt) return null
  return {
    head: text.slice(0, feedbackAt),
    feedback: text.slice(feedbackAt + FEEDBACK_HEADING.length, summariesAt),
    summaries: text.slice(summariesAt + SUMMARY_HEADING.length),
  }
}

/**
 * The heading must fill its line, apart from trailing blanks. The first match counts, so the same
 * words quoted in a later run summary don't move the border.
 */
const lineAt = (text: string, heading: string) => text.search(new RegExp(`^${heading}[ \\t]*\\r?$`, 'm'))

/** What stands before the runs, and the runs. */
function splitBlocks(section: string): [preamble: string, blocks: string[]] {
  const [preamble = '', ...blocks] = section.split(/^(?=### )/m)
  // A JavaScript split never cuts at position zero, so a section that opens with a run has that
  // run in the first piece.
  return preamble.startsWith('### ') ? ['', [preamble, ...blocks]] : [preamble, blocks]
}

/**
 * The day in UTC: at 07:30 in UTC+8 it is still the day before.
 */
const today = () => new Date().toISOString().slice(0, 10)

const overBudget = (what: string, used: number, limit: number, hint: string) =>
  new AppError('ROUTINE_MEMORY_FULL', `${what}（${used}/${limit} 字符）${hint}`, { statusCode: 409 })
