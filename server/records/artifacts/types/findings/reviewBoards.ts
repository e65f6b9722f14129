import { createHash, randomBytes } from 'node:crypto'
import { join, resolve } from 'node:path'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  recordOf,
  stringOf,
} from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { encodeProjectKey } from '../../../../workspaces/catalogue/projectKey.ts'
import { FINDING_REVIEW, type FindingReviewPayload } from './payload.ts'
import {
  applyVerdictRows,
  type BoardFinding,
  mergeFindingsOnRefresh,
  type ReviewBoard,
  type ReviewProgress,
  summarizeReviewProgress,
  type VerdictEntry,
} from './reviewBoard.ts'
import type { VerdictRow } from './verdicts.ts'

/** Below the state folder of a workspace. */
export const BOARDS_FOLDER = 'finding-reviews'
const VERSION = 1
const MOST_BOARDS = 200
const LARGEST_ENVELOPE = 64 * 1024

interface Named {
  artifactId?: string | null | undefined
  dedupeKey?: string | null | undefined
}

export interface CommittedRound {
  round: number
  rows: VerdictEntry[]
  accepted: number
  progress: ReviewProgress
  board: ReviewBoard
}

/** The boards of each workspace, in one file beside it: an agent works in the workspace, and has no business here. */
export interface ReviewBoards {
  /** Does one thing after the other in a workspace, from the first look to the last write. */
  inTurn<T>(workspacePath: string, work: () => Promise<T>): Promise<T>
  /** By its id, archived or not; by its key alone, the open board of that batch. */
  load(workspacePath: string, named: Named): Promise<ReviewBoard | null>
  /** Those that are open, the latest changed first. */
  list(workspacePath: string): Promise<ReviewBoard[]>
  /** An id that no board of the workspace has, and how often the batch has begun with this one. */
  newBoard(
    workspacePath: string,
    dedupeKey: string | null,
  ): Promise<{ artifactId: string; generation: number }>
  /** What people have decided stays when it is the same batch. */
  save(
    workspacePath: string,
    created: {
      artifact: JsonRecord
      payload: Omit<FindingReviewPayload, 'findings' | 'warnings'>
      findings: BoardFinding[]
      isRefresh: boolean
    },
  ): Promise<{ board: ReviewBoard; merged: Omit<ReturnType<typeof mergeFindingsOnRefresh>, 'findings'> }>
  /** Null without an open board of this id. A round without a row that can be taken leaves no trace. */
  commit(
    workspacePath: string,
    artifactId: string,
    chooseRows: (board: ReviewBoard) => VerdictRow[],
  ): Promise<CommittedRound | null>
  archive(workspacePath: string, named: Named): Promise<ReviewBoard | null>
}

export function createReviewBoards({ paths, stateFiles, log }: Environment): ReviewBoards {
  const fileOf = (workspacePath: string) =>
    join(paths.getProjectStateDir(encodeProjectKey(resolve(workspacePath))), BOARDS_FOLDER, 'boards.json')

  /** A damaged file costs no creation: what can't be read counts as not there. */
  async function read(workspacePath: string): Promise<ReviewBoard[]> {
    try {
      return boardsOf(await stateFiles.read(fileOf(workspacePath)))
    } catch (error) {
      log.warn('[evidence.finding-review] The review boards could not be read:', messageOf(error))
      return []
    }
  }

  /** Null when there is nothing to change; also when the file is damaged, for then it can't hold the board. */
  async function change<T>(
    workspacePath: string,
    named: Named,
    act: (board: ReviewBoard) => { board: ReviewBoard; result: T } | { result: T },
  ): Promise<T | null> {
    let result: T | null = null
    try {
      const decide = (current: unknown) => {
        const boards = boardsOf(current)
        const board = find(boards, named)
        if (!board) return undefined
        const done = act(board)
        result = done.result
        if (!('board' in done)) return undefined
        return toState(
          boards.map((each) => (each === board ? done.board : each)),
          done.board,
        )
      }
      await stateFiles.update(fileOf(workspacePath), decide, { known: knownState })
    } catch (error) {
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      log.warn('[evidence.finding-review]', messageOf(error))
    }
    return result
  }

  return {
    // Not the turn of the file itself, which every write takes.
    inTurn: (workspacePath, work) => stateFiles.inTurn(`${fileOf(workspacePath)}.turn`, work),

    load: async (workspacePath, named) => find(await read(workspacePath), named),

    async list(workspacePath) {
      const boards = (await read(workspacePath)).filter(({ archived }) => !archived)
      return boards.sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
    },

    async newBoard(workspacePath, dedupeKey) {
      const boards = await read(workspacePath)
      const isTaken = (id: string) => boards.some(({ artifactId }) => artifactId === id)
      const earlier = boards.filter((board) => dedupeKey !== null && board.dedupeKey === dedupeKey)
      let generation = nextGeneration(earlier)
      const mint = () => {
        const seed = generation > 1 ? `${dedupeKey}#${generation}` : randomBytes(16)
        return `artifact_${createHash('sha1').update(seed).digest('hex').slice(0, 12)}`
      }
      let artifactId = mint()
      while (isTaken(artifactId)) {
        if (generation > 1) generation++
        artifactId = mint()
      }
      return { artifactId, generation }
    },

    async save(workspacePath, { artifact, payload, findings, isRefresh }) {
      const artifactId = String(artifact.id)
      const now = new Date().toISOString()
      let saved!: Awaited<ReturnType<ReviewBoards['save']>>
      await stateFiles.update(
        fileOf(workspacePath),
        (current) => {
          const boards = boardsOf(current)
          const stored = find(boards, { artifactId })
          const { dedupeKey, mode, resolutionPrompt, resolutionOptions, ledgerSink } = payload
          const isSameKey = dedupeKey !== null && stored?.dedupeKey === dedupeKey
          const before = stored && !stored.archived && (isRefresh || isSameKey) ? stored : null
          const { findings: merged, ...changes } = mergeFindingsOnRefresh(before?.findings ?? [], findings)
          const earlier = boards.filter((board) => dedupeKey !== null && board.dedupeKey === dedupeKey)
          const board: ReviewBoard = {
            artifactId,
            artifactType: stringOf(artifact.artifactType) || FINDING_REVIEW,
            dedupeKey: dedupeKey ?? before?.dedupeKey ?? null,
            generation: before?.generation ?? nextGeneration(earlier),
            title: stringOf(artifact.title) || (before?.title ?? ''),
            mode,
            resolutionPrompt,
            archived: false,
            findings: merged,
            resolutionOptions,
            ledgerSink,
            verdicts: before?.verdicts ?? {},
            history: before?.history ?? [],
            rounds: before?.rounds ?? 0,
            envelope: Buffer.byteLength(JSON.stringify(artifact)) <= LARGEST_ENVELOPE ? artifact : null,
            createdAt: before?.createdAt ?? now,
            updatedAt: now,
          }
          saved = { board, merged: changes }
          return toState([...boards.filter((each) => each !== stored), board], board)
        },
        { damaged: 'setAside', known: knownState },
      )
      return saved
    },

    commit: (workspacePath, artifactId, chooseRows) =>
      change<CommittedRound | null>(workspacePath, { artifactId }, (board) => {
        if (board.archived) return { result: null }
        const rows = chooseRows(board)
        if (rows.length === 0) {
          const progress = summarizeReviewProgress(board)
          return { result: { round: board.rounds, rows: [], accepted: 0, progress, board } }
        }
        const applied = applyVerdictRows(board, rows, { now: new Date().toISOString() })
        const progress = summarizeReviewProgress(applied.board)
        return { board: applied.board, result: { ...applied, accepted: applied.rows.length, progress } }
      }),

    archive: (workspacePath, named) =>
      change(workspacePath, named, (board) => {
        if (board.archived) return { result: board }
        const archived = { ...board, archived: true, updatedAt: new Date().toISOString() }
        return { board: archived, result: archived }
      }),
  }
}

function find(boards: readonly ReviewBoard[], { artifactId, dedupeKey }: Named): ReviewBoard | null {
  if (artifactId) return boards.find((board) => board.artifactId === artifactId) ?? null
  if (!dedupeKey) return null
  return boards.find((board) => board.dedupeKey === dedupeKey && !board.archived) ?? null
}

/** Closed boards make room first, then open ones on which nobody has decided anything. A person's work stays. */
function toState(boards: readonly ReviewBoard[], changed: ReviewBoard): object {
  const worth = (board: ReviewBoard) => (board.archived ? 0 : board.rounds === 0 ? 1 : 2)
  const replaceable = boards
    .filter((board) => board !== changed && worth(board) < 2)
    .sort((a, b) => worth(a) - worth(b) || (a.updatedAt < b.updatedAt ? -1 : 1))
  const dropped = new Set(replaceable.slice(0, Math.max(0, boards.length - MOST_BOARDS)))
  return {
    version: VERSION,
    instances: boards.filter((board) => !dropped.has(board)),
    updatedAt: new Date().toISOString(),
  }
}

/** The boards themselves are kept with everything that stands in them. */
const knownState = () => ({ version: VERSION, instances: [], updatedAt: '' })

const nextGeneration = (earlier: readonly ReviewBoard[]) =>
  Math.max(0, ...earlier.map(({ generation }) => generation)) + 1

/** Fills in what older records lack. */
function boardsOf(state: unknown): ReviewBoard[] {
  const now = new Date().toISOString()
  const records = listOf(recordOf(state).instances).filter(isJsonObject)
  return records.map((stored) => {
    const board = stored as Partial<ReviewBoard>
    return {
      artifactId: '',
      artifactType: FINDING_REVIEW,
      dedupeKey: null,
      generation: 1,
      title: '',
      mode: 'async',
      resolutionPrompt: 'after',
      archived: false,
      findings: [],
      resolutionOptions: [],
      ledgerSink: null,
      verdicts: {},
      history: [],
      rounds: 0,
      envelope: null,
      createdAt: now,
      updatedAt: board.createdAt ?? now,
      ...board,
    }
  })
}
