import { randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { isJsonObject, parseJson } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf, nullIfMissing } from '../../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../../base/files/atomicFile.ts'
import { readFolder } from '../../../../base/files/readFolder.ts'
import type { RunOfSkills } from '../../../../records/deliveries/index.ts'
import type { Turn } from '../openRun.ts'
import { actorOf } from '../protectionPoints.ts'

const text = z.string().nullable()
const EndedRun = z.object({
  projectName: z.string(),
  workspacePath: z.string(),
  runId: z.string(),
  sessionId: z.string(),
  conversationId: z.string(),
  userId: z.string(),
  actor: z.object({ type: z.literal('agent'), name: z.string() }),
  employeeId: text,
  skillRef: text,
  /** What the skills that really worked in the run have promised. */
  skillContracts: z.array(z.custom<RunOfSkills['skillContracts'][number]>(isJsonObject)),
  reply: z.string(),
  /** Those that its artifacts show. Notes of earlier releases have none. */
  artifactFiles: z.array(z.string()).default([]),
  /** Whether the card tells results from other files. */
  isSorted: z.boolean(),
  /** Only of one that has used tools: others leave nothing. */
  startedAt: z.number().optional(),
  endedAt: z.number(),
  /** Killed in its midst: nobody knows whether what it has declared was ready to be delivered. */
  isCutOff: z.literal(true).optional(),
  preRef: text,
  /** Absent until the closing protection point was taken, or given up. */
  postRef: text.optional(),
  /** Whether another conversation could write into the workspace meanwhile. */
  concurrentRuns: z.boolean(),
  /** How often its end has been taken up again. */
  tries: z.number(),
  /** Something could not be had or kept when its card was made. */
  hasFailed: z.boolean(),
})

/** A run whose turn is over, with everything that its card will be made of: another process may have to make it. */
export type EndedRun = z.infer<typeof EndedRun>

/** The same once it is fixed what the run has left in the workspace. */
export type ClosedRun = EndedRun & { postRef: string | null }

export const isClosed = (run: EndedRun): run is ClosedRun => run.postRef !== undefined

/** Null for a run without a workspace, which has no card. */
export function describeEnd(turn: Turn, concurrentRuns: boolean): EndedRun | null {
  const { projectName, runId, conversationId, userId, activity, built, protection, reply } = turn
  const hasUsedTools = turn.note !== null || Object.keys(activity.toolCounts).length > 0
  if (!projectName) return null
  const engaged = built.turnRef.skillEngagementLedger?.engaged ?? []
  return {
    projectName,
    runId,
    conversationId,
    userId,
    ...(hasUsedTools && { startedAt: turn.startedAt }),
    endedAt: Date.now(),
    workspacePath: built.workingDir,
    sessionId: turn.sessionId ?? conversationId,
    actor: { type: 'agent', name: actorOf(turn) },
    employeeId: built.employeeContext?.employeeId ?? null,
    skillRef: [...new Set(built.turnRef.invokedSkills)].join(';') || null,
    skillContracts: built.skillDeliveryContracts.filter(({ skillName }) => engaged.includes(skillName)),
    reply: reply.assistantMessageSnippets.join('\n\n'),
    artifactFiles: built.turnRef.artifactRunLedger?.files ?? [],
    isSorted: built.resolvedAgentConfig.runtime.snapshotOutcomeCard !== false,
    preRef: protection.runPreSnapshotRef,
    concurrentRuns,
    tries: 0,
    hasFailed: false,
  }
}

/** The answer doesn't wait for a disk that hangs. */
const PATIENCE_MS = 2000

/** A run that is written down until its card is there. */
export interface RunNote {
  update(run: EndedRun): Promise<void>
  remove(): Promise<void>
}

const NO_NOTE: RunNote = { update: async () => {}, remove: async () => {} }

/** Runs that still lack their card, so that a kill costs nobody what a run has delivered, or the way to take it back. */
export interface EndedRuns {
  /** Before its first tool runs: killed from then on, it ends with what it has done until then. */
  writeDownAtFirstTool(turn: Turn, hasConcurrentRuns: () => boolean): void
  /** At its end, in place of an earlier note. Never fails: on a full disk a run ends all the same. */
  writeDown(run: EndedRun, earlier?: RunNote | null): Promise<RunNote>
  /** What earlier processes have left, in the order in which the runs have ended. */
  listLeft(): Promise<{ run: EndedRun; note: RunNote }[]>
  /** Those of a workspace, whoever has written them. */
  removeNotes(projectName: string): Promise<void>
}

export function createEndedRuns({ paths, log }: Pick<Environment, 'paths' | 'log'>): EndedRuns {
  const folder = () => join(paths.getSystemDataDir(), 'ended-runs')
  const own = randomUUID()
  let count = 0

  const noteAt = (path: string): RunNote => ({
    update: (run) =>
      // It holds what was said.
      writeJsonFileAtomic(path, run, { mode: 0o600 }).catch((error) =>
        log.warn('[Delivery] a run would end without its card if the server was killed:', messageOf(error)),
      ),
    remove: () =>
      rm(path, { force: true }).catch((error) =>
        log.warn('[Delivery] an ended run is still written down:', messageOf(error)),
      ),
  })

  async function read(isMeant: (name: string) => boolean): Promise<{ run: EndedRun; note: RunNote }[]> {
    const names = await readFolder(folder())
    const found: { run: EndedRun; note: RunNote }[] = []
    for (const name of names.filter((name) => name.endsWith('.json') && isMeant(name))) {
      const path = join(folder(), name)
      const text = await readFile(path, 'utf8').catch(nullIfMissing)
      // Its run has got its card meanwhile.
      if (text === null) continue
      const { data: run } = EndedRun.safeParse(parseJson(text))
      if (run) found.push({ run, note: noteAt(path) })
      else log.warn('[Delivery] the note of an ended run is damaged:', path)
    }
    return found
  }

  const writeDown: EndedRuns['writeDown'] = async (run, earlier) => {
    // The answer to a mere question doesn't wait for the disk.
    if (run.startedAt === undefined) return NO_NOTE
    const note = earlier ?? noteAt(join(folder(), `${own}-${++count}.json`))
    await withTimeout(note.update(run), PATIENCE_MS).catch(() => {})
    return note
  }

  return {
    writeDown,

    writeDownAtFirstTool(turn, hasConcurrentRuns) {
      turn.built.turnRef.beforeFirstTool = async (sessionId) => {
        const run = describeEnd(turn, hasConcurrentRuns())
        if (!run) return
        turn.note ??= writeDown({ ...run, sessionId, startedAt: turn.startedAt, isCutOff: true })
        await turn.note
      }
    },

    async listLeft() {
      const left = await read((name) => !name.startsWith(own))
      return left.sort((a, b) => a.run.endedAt - b.run.endedAt)
    },

    async removeNotes(projectName) {
      const notes = await read(() => true)
      const ofProject = notes.filter(({ run }) => run.projectName === projectName)
      await Promise.all(ofProject.map(({ note }) => note.remove()))
    },
  }
}
