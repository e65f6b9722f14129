import { createHash, randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { mapInOrder } from '../../../../base/async/mapInOrder.ts'
import { type JsonRecord, stringOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { encodeProjectKey } from '../../../../workspaces/catalogue/projectKey.ts'
import { type BoardFile, boardFile, boardOf, createBoardFiles, worthOf } from './boardFiles.ts'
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
const MOST_BOARDS = 200
const FILES_AT_ONCE = 16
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

/** The boards of each workspace, in files beside it: an agent works in the workspace, and has no business here. */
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

/**
 * For cards that nobody has any more. What people have decided stays, and so does a batch, which the next conversation
 * finds by its key.
 */
export async function forgetBoards(
  env: Pick<Environment, 'paths' | 'stateFiles' | 'log'>,
  projectName: string,
  artifactIds: readonly string[],
): Promise<void> {
  const folder = join(env.paths.getProjectStateDir(projectName), BOARDS_FOLDER)
  const { readBoard } = createBoardFiles(env)
  for (const path of artifactIds.map((id) => boardFile(folder, id))) {
    await env.stateFiles.inTurn(path, async () => {
      const board = await readBoard(path)
      if (board?.dedupeKey === null && board.rounds === 0) await rm(path, { force: true })
    })
  }
}

export function createReviewBoards({ paths, stateFiles, log }: Environment): ReviewBoards {
  const folderOf = (workspacePath: string) =>
    join(paths.getProjectStateDir(encodeProjectKey(resolve(workspacePath))), BOARDS_FOLDER)
  const { readBoard, listBoardFiles, adoptEarlierBoards } = createBoardFiles({ stateFiles, log })

  /** What earlier releases had in one file stands in files of its own by then. */
  async function filesIn(workspacePath: string): Promise<string> {
    const folder = folderOf(workspacePath)
    await adoptEarlierBoards(folder)
    return folder
  }

  async function find(folder: string, { artifactId, dedupeKey }: Named): Promise<string | null> {
    if (artifactId) return boardFile(folder, artifactId)
    if (!dedupeKey) return null
    const boards = await listBoardFiles(folder)
    return boards.find((board) => board.dedupeKey === dedupeKey && !board.archived)?.path ?? null
  }

  /** Null when there is nothing to change; also when the file is damaged, for then it can't hold the board. */
  async function change<T>(
    workspacePath: string,
    named: Named,
    act: (board: ReviewBoard) => { board: ReviewBoard; result: T } | { result: T },
  ): Promise<T | null> {
    let result: T | null = null
    const path = await find(await filesIn(workspacePath), named)
    if (!path) return null
    try {
      await stateFiles.update(path, (current) => {
        const board = boardOf(current)
        if (!board) return undefined
        const done = act(board)
        result = done.result
        return 'board' in done ? done.board : undefined
      })
    } catch (error) {
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      log.warn('[evidence.finding-review]', messageOf(error))
    }
    return result
  }

  /** Closed boards make room first, then open ones on which nobody has decided anything. A person's work stays. */
  async function makeRoom(folder: string, kept: string): Promise<void> {
    const boards = await listBoardFiles(folder)
    const replaceable = boards
      .filter(({ artifactId, worth }) => artifactId !== kept && worth < 2)
      .sort((a, b) => a.worth - b.worth || (a.updatedAt < b.updatedAt ? -1 : 1))
    for (const { path } of replaceable.slice(0, Math.max(0, boards.length - MOST_BOARDS))) {
      await stateFiles.inTurn(path, async () => {
        const board = await readBoard(path)
        // Somebody may have decided something meanwhile.
        if (board && worthOf(board) < 2) await rm(path, { force: true })
      })
    }
  }

  return {
    // Not the turn of a file, which every write takes.
    inTurn: (workspacePath, work) => stateFiles.inTurn(`${folderOf(workspacePath)}.turn`, work),

    async load(workspacePath, named) {
      const path = await find(await filesIn(workspacePath), named)
      return path ? readBoard(path) : null
    },

    async list(workspacePath) {
      const open = (await listBoardFiles(await filesIn(workspacePath))).filter(({ archived }) => !archived)
      const boards = await mapInOrder(open, FILES_AT_ONCE, ({ path }) => readBoard(path))
      return boards
        .filter((board) => board !== null)
        .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
    },

    async newBoard(workspacePath, dedupeKey) {
      const boards = await listBoardFiles(await filesIn(workspacePath))
      const isTaken = (id: string) => boards.some(({ artifactId }) => artifactId === id)
      let generation = nextGeneration(boards, dedupeKey)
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
      const folder = await filesIn(workspacePath)
      const { dedupeKey, mode, resolutionPrompt, resolutionOptions, ledgerSink } = payload
      const generation = nextGeneration(await listBoardFiles(folder), dedupeKey)
      let saved!: Awaited<ReturnType<ReviewBoards['save']>>
      await stateFiles.update(
        boardFile(folder, artifactId),
        (current) => {
          const stored = boardOf(current)
          const isSameKey = dedupeKey !== null && stored?.dedupeKey === dedupeKey
          const before = stored && !stored.archived && (isRefresh || isSameKey) ? stored : null
          const { findings: merged, ...changes } = mergeFindingsOnRefresh(before?.findings ?? [], findings)
          const board: ReviewBoard = {
            artifactId,
            artifactType: stringOf(artifact.artifactType) || FINDING_REVIEW,
            dedupeKey: dedupeKey ?? before?.dedupeKey ?? null,
            generation: before?.generation ?? generation,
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
          return board
        },
        { damaged: 'setAside' },
      )
      await makeRoom(folder, artifactId)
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

function nextGeneration(boards: readonly BoardFile[], dedupeKey: string | null): number {
  const earlier = boards.filter((board) => dedupeKey !== null && board.dedupeKey === dedupeKey)
  return Math.max(0, ...earlier.map(({ generation }) => generation)) + 1
}
