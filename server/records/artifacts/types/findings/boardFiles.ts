import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { mapInOrder } from '../../../../base/async/mapInOrder.ts'
import { isJsonObject, listOf, recordOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { FINDING_REVIEW } from './payload.ts'
import type { ReviewBoard } from './reviewBoard.ts'

/** What has to be known of all boards to find one, or to make room for it. */
export interface BoardFile
  extends Pick<ReviewBoard, 'artifactId' | 'dedupeKey' | 'generation' | 'archived' | 'updatedAt'> {
  path: string
  worth: number
}

export interface BoardFiles {
  /** Null for what isn't there, and for what can't be read: it costs no creation, and stays where it is. */
  readBoard(path: string): Promise<ReviewBoard | null>
  listBoardFiles(folder: string): Promise<BoardFile[]>
  /**
   * Earlier releases had all boards in one file. Each gets its own, and the old one stays where it is; a damaged one is
   * tried again at the next start.
   */
  adoptEarlierBoards(folder: string): Promise<void>
}

const FILES_AT_ONCE = 16
const EARLIER = 'boards.json'
/** Written when every board of the old file has its own. */
const ADOPTED = 'boards-adopted.json'
const PREFIX = 'board-'

/** Ids come from outside, too. */
export const boardFile = (folder: string, artifactId: string) =>
  join(folder, `${PREFIX}${createHash('sha1').update(artifactId).digest('hex')}.json`)

export function createBoardFiles({ stateFiles, log }: Pick<Environment, 'stateFiles' | 'log'>): BoardFiles {
  const known = new Map<string, { version: string; file: BoardFile | null }>()
  const adopted = new Map<string, Promise<void>>()

  async function readBoard(path: string): Promise<ReviewBoard | null> {
    try {
      return boardOf(await stateFiles.read(path))
    } catch (error) {
      log.warn('[evidence.finding-review] A review board could not be read:', messageOf(error))
      return null
    }
  }

  async function describe(path: string): Promise<BoardFile | null> {
    const facts = await stat(path).catch(() => null)
    if (!facts) return null
    const version = `${facts.ino}-${facts.ctimeMs}-${facts.size}`
    const before = known.get(path)
    if (before?.version === version) return before.file
    const board = await readBoard(path)
    const file = board && toBoardFile(path, board)
    known.set(path, { version, file })
    return file
  }

  async function adopt(folder: string): Promise<void> {
    if (!existsSync(join(folder, EARLIER)) || existsSync(join(folder, ADOPTED))) return
    try {
      const { instances } = recordOf(await stateFiles.read(join(folder, EARLIER)))
      for (const board of listOf(instances).map(boardOf)) {
        if (!board) continue
        // After a kill it begins anew, and leaves alone what is there by then.
        await stateFiles.update(boardFile(folder, board.artifactId), (current) =>
          current === undefined ? board : undefined,
        )
      }
      const at = new Date().toISOString()
      await stateFiles.update(join(folder, ADOPTED), () => ({ at }))
    } catch (error) {
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      log.warn('[evidence.finding-review] Earlier review boards could not be taken over:', messageOf(error))
    }
  }

  return {
    readBoard,

    async listBoardFiles(folder) {
      const names = (await readdir(folder).catch(() => [])).filter(
        (name) => name.startsWith(PREFIX) && name.endsWith('.json'),
      )
      const files = await mapInOrder(names, FILES_AT_ONCE, (name) => describe(join(folder, name)))
      return files.filter((file) => file !== null)
    },

    async adoptEarlierBoards(folder) {
      const adoption = adopted.get(folder) ?? adopt(folder)
      adopted.set(folder, adoption)
      try {
        await adoption
      } catch (error) {
        adopted.delete(folder)
        throw error
      }
    },
  }
}

function toBoardFile(path: string, board: ReviewBoard): BoardFile {
  const { artifactId, dedupeKey, generation, archived, updatedAt } = board
  return { path, artifactId, dedupeKey, generation, archived, updatedAt, worth: worthOf(board) }
}

/** How much would be lost with it: nothing, an offer, or a person's work. */
export const worthOf = ({ archived, rounds }: ReviewBoard) => (archived ? 0 : rounds === 0 ? 1 : 2)

/** Fills in what older records lack; null for what is no board. */
export function boardOf(stored: unknown): ReviewBoard | null {
  if (!isJsonObject(stored)) return null
  const board = stored as Partial<ReviewBoard>
  const now = new Date().toISOString()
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
}
