import { randomUUID, webcrypto } from 'node:crypto'
import { type BigIntStats, closeSync, existsSync, lstatSync, openSync, readSync } from 'node:fs'
import { type FileHandle, link, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf } from '../../base/errors.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { readFolder } from '../../base/files/readFolder.ts'
import { readFailed } from './errors.ts'
import { onDisk } from './gitPaths.ts'
import { createPieceFinder, type Piece, UNFINISHED } from './pieces.ts'
import type { SnapshotRepository } from './repository.ts'
import { lookOf, restlessMs } from './stampFiles.ts'

/** From this size on a file is kept beside git, which would store all of it again with every change. */
const LARGE_FILE_BYTES = 4 * 1024 * 1024
/** A text from this one: git compares texts line by line, and packs their versions into little room. */
const LARGE_TEXT_BYTES = 32 * 1024 * 1024
/** Where git looks for a zero byte, with which a file is no text. */
const SNIFFED_BYTES = 8000

export interface KeptFile {
  size: number
  pieces: Piece[]
}

export type CuttingAnswer = { ok: true; file: KeptFile } | { ok: false; code: string | null; error: string }

/** A file that is being read, or has been. */
export interface LargeFile {
  path: string
  mode: string
  /** How it looked before. */
  look: string
  /** Under which name its note lies ready. Fails when the file can't be read. */
  note: Promise<string>
}

/**
 * The large files of a workspace. Git's tree has a note in the place of each, and git is told not to look at the file
 * itself: whether that has changed is known here alone.
 */
export interface LargeFiles {
  /** Those that differ from their notes, or are gone. */
  findChanged(): Promise<string[]>
  /** Those of which git's index has another version: a power cut can take the index back to an older one. */
  findMisplaced(repository: SnapshotRepository): Promise<string[]>
  /** Git's index has no notes of them any more. */
  forget(paths: readonly string[]): void
  /** Finds the large files among others, and begins to read them. The others are answered by their size in all. */
  readAmong(paths: readonly string[]): Promise<{ files: LargeFile[]; bytesOfOthers: number }>
  /** Puts notes of files that have been read into git's index. */
  place(repository: SnapshotRepository, files: readonly LargeFile[]): Promise<void>
  /** The repository has been replaced by a new one, which needs what the present files consist of. */
  takeAlong(oldRepoDir: string): Promise<void>
  /** The bytes of the file for which git has a note under this id, each piece checked. */
  read(id: string): AsyncGenerator<Buffer>
  /** Settles when nothing is being read. */
  atRest(): Promise<void>
}

const FOLDER = 'large'
const PIECES = 'pieces'
const NEW_NOTE = '.new'
/** With this in front git takes a note for anything but text. */
const NO_TEXT = '\0'
const LOOKS_IN_A_ROW = 500
const READ_AT_ONCE = 2

export function createLargeFiles(
  env: Pick<Environment, 'closing'>,
  workspacePath: string,
  repoDir: string,
): LargeFiles {
  const folder = join(repoDir, FOLDER)
  const pieces = join(folder, PIECES)
  const presentPath = join(folder, 'present')
  const findPieces = createPieceFinder(pieces)
  const idle: Cutter[] = []
  const inTurn = createQueue(() => {
    for (const cutter of idle.splice(0)) cutter.end()
  })
  const inHand = new Map<string, LargeFile>()
  let notes: Map<string, { look: string; id: string }> | null = null

  async function loadNotes() {
    if (notes) return notes
    const names = await readFolder(folder)
    const parts = (await readFolder(pieces)).filter((name) => name.endsWith(UNFINISHED))
    const unfinished = names.filter((name) => name.endsWith(NEW_NOTE)).map((name) => join(folder, name))
    for (const path of [...unfinished, ...parts.map((name) => join(pieces, name))]) {
      await rm(path, { force: true })
    }
    try {
      notes = new Map(JSON.parse(await readFile(presentPath, 'utf8')))
    } catch {
      // Nobody would see a change of the files that git doesn't look at: it has to make its index anew.
      if (names.length > 0) await rm(join(repoDir, 'index'), { force: true })
      notes = new Map()
    }
    return notes
  }

  async function writeNote(path: string, status: BigIntStats): Promise<string> {
    // What changes from here on has to look different afterwards.
    await wait(Math.max(0, restlessMs(status)))
    await mkdir(pieces, { recursive: true })
    const cutter = idle.pop() ?? startCutter(env, pieces)
    const answer = await cutter.cut(onDisk(workspacePath, path))
    idle.push(cutter)
    if (!answer.ok) throw new AppError(answer.code ?? 'NOT_READ', answer.error)
    const name = randomUUID() + NEW_NOTE
    await writeFileAtomic(join(folder, name), NO_TEXT + JSON.stringify(answer.file))
    return name
  }

  function statusOf(path: string): BigIntStats | undefined {
    try {
      return lstatSync(onDisk(workspacePath, path), { bigint: true, throwIfNoEntry: false })
    } catch {
      return undefined
    }
  }

  function isForGit(path: string, size: bigint): boolean {
    return size < LARGE_FILE_BYTES || (size < LARGE_TEXT_BYTES && isText(onDisk(workspacePath, path)))
  }

  async function read(path: string, status: BigIntStats): Promise<LargeFile> {
    const look = lookOf(status)
    const present = inHand.get(path)
    if (present?.look === look) return present
    const known = (await loadNotes()).get(path)
    const isKnown = known?.look === look && existsSync(notePath(repoDir, known.id))
    const file: LargeFile = {
      path,
      look,
      mode: (status.mode & 0o100n) === 0n ? '100644' : '100755',
      note: isKnown
        ? Promise.resolve(noteName(known.id))
        : inTurn(status.size, () => writeNote(path, status)),
    }
    inHand.set(path, file)
    // The next point tries again.
    file.note.catch(() => inHand.delete(path))
    return file
  }

  return {
    async findChanged() {
      const changed: string[] = []
      for (const [at, [path, { look }]] of [...(await loadNotes())].entries()) {
        if (at % LOOKS_IN_A_ROW === LOOKS_IN_A_ROW - 1) await nextTurn()
        const status = statusOf(path)
        if (!status || lookOf(status) !== look) changed.push(path)
      }
      return changed
    },

    async findMisplaced(repository) {
      const known = await loadNotes()
      if (known.size === 0) return []
      const entries = await repository.list(['ls-files', '--stage', '-z'], { folder: workspacePath })
      return entries.flatMap((entry) => {
        const tab = entry.indexOf('\t')
        const path = entry.slice(tab + 1)
        const id = entry.slice(0, tab).split(' ')[1]
        return known.has(path) && known.get(path)!.id !== id ? [path] : []
      })
    },

    forget(paths) {
      for (const path of paths) notes?.delete(path)
    },

    async readAmong(paths) {
      const files: LargeFile[] = []
      let bytesOfOthers = 0
      for (const [at, path] of paths.entries()) {
        // There may be all files of a workspace.
        if (at % LOOKS_IN_A_ROW === LOOKS_IN_A_ROW - 1) await nextTurn()
        const status = statusOf(path)
        if (!status?.isFile()) continue
        if (isForGit(path, status.size)) bytesOfOthers += Number(status.size)
        else files.push(await read(path, status))
      }
      return { files, bytesOfOthers }
    },

    async place(repository, files) {
      if (files.length === 0) return
      const known = await loadNotes()
      const names = await Promise.all(files.map(({ note }) => note))
      const args = ['hash-object', '-w', '--no-filters', '--stdin-paths']
      const input = names.map((name) => `${join(folder, name)}\n`).join('')
      const ids = (await repository.read(args, { input })).trim().split('\n')
      for (const [at, { path, look }] of files.entries()) {
        await rename(join(folder, names[at]!), notePath(repoDir, ids[at]!))
        known.set(path, { look, id: ids[at]! })
        inHand.delete(path)
      }
      // Before git is told not to look at them.
      await writeFileAtomic(presentPath, JSON.stringify([...known]))
      const entries = files.map(({ path, mode }, at) => `${mode} ${ids[at]}\t${path}`)
      await repository.write(['update-index', '--add', '--replace', '-z', '--index-info'], { paths: entries })
      const paths = files.map(({ path }) => path)
      await repository.write(['update-index', '--assume-unchanged', '-z', '--stdin'], { paths })
    },

    async takeAlong(oldRepoDir) {
      inHand.clear()
      await mkdir(pieces, { recursive: true })
      const oldPieces = join(oldRepoDir, FOLDER, PIECES)
      const placed = createPieceFinder(oldPieces)()
      for (const [path, { id }] of notes ?? []) {
        try {
          const file = (await readNote(oldRepoDir, id))!
          for (const bundle of new Set(file.pieces.map(([sha256]) => placed.get(sha256)!.bundle))) {
            await linkOnce(join(oldPieces, bundle), join(pieces, bundle))
          }
          await linkOnce(notePath(oldRepoDir, id), notePath(repoDir, id))
        } catch {
          // Not every disk gives a file a second name: then it is read again.
          notes?.delete(path)
        }
      }
    },

    async *read(id) {
      const placed = findPieces()
      const file = await readNote(repoDir, id)
      let bundle = ''
      let handle: FileHandle | undefined
      try {
        for (const [sha256, bytes] of file?.pieces ?? []) {
          const place = placed.get(sha256)
          if (!place) throw readFailed('a piece of a large file is missing')
          if (!handle || bundle !== place.bundle) {
            await handle?.close()
            bundle = place.bundle
            handle = await open(join(pieces, bundle))
          }
          const piece = Buffer.alloc(bytes)
          await handle.read(piece, 0, bytes, place.offset)
          const digest = await webcrypto.subtle.digest('SHA-256', piece)
          if (Buffer.from(digest).toString('hex') !== sha256)
            throw readFailed('a piece of a large file is damaged')
          yield piece
        }
      } finally {
        await handle?.close()
      }
    },

    async atRest() {
      await Promise.allSettled([...inHand.values()].map(({ note }) => note))
    },
  }
}

/** False also for what can't be read. */
function isText(path: string | Buffer): boolean {
  let descriptor: number | undefined
  try {
    descriptor = openSync(path, 'r')
    const start = Buffer.alloc(SNIFFED_BYTES)
    return !start.subarray(0, readSync(descriptor, start)).includes(0)
  } catch {
    return false
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}

/** Lets a few at a time read, the smallest first: a person's slides must not wait for their films. */
function createQueue(whenEmpty: () => void): <T>(size: bigint, work: () => Promise<T>) => Promise<T> {
  const waiting: { size: bigint; start: () => void }[] = []
  let running = 0
  function startNext(): void {
    if (running === READ_AT_ONCE || waiting.length === 0) return
    const smallest = waiting.reduce((least, each) => (each.size < least.size ? each : least))
    waiting.splice(waiting.indexOf(smallest), 1)
    running++
    smallest.start()
  }
  return async (size, work) => {
    await new Promise<void>((start) => {
      waiting.push({ size, start })
      startNext()
    })
    try {
      return await work()
    } finally {
      running--
      startNext()
      if (running === 0) whenEmpty()
    }
  }
}

interface Cutter {
  /** One file after the other. */
  cut(path: string | Buffer): Promise<CuttingAnswer>
  end(): void
}

/** A thread that cuts files into pieces, which the end of the server ends. */
function startCutter({ closing }: Pick<Environment, 'closing'>, folder: string): Cutter {
  const worker = new Worker(new URL('largeFileWorker.ts', import.meta.url), { workerData: folder })
  const end = () => worker.terminate().then(() => {})
  const forget = closing.add('the reading of large files', end)
  const ended = new Promise<never>((_, reject) => {
    worker.once('error', reject)
    worker.once('exit', () => {
      forget()
      reject(new AppError('SERVER_STOPPING', 'The server is stopping'))
    })
  })
  ended.catch(() => {})
  return {
    cut(path) {
      const answered = new Promise<CuttingAnswer>((resolve) => worker.once('message', resolve))
      worker.postMessage(path)
      return Promise.race([answered, ended])
    },
    end: () => void end(),
  }
}

const noteName = (id: string) => `${id}.json`
const notePath = (repoDir: string, id: string) => join(repoDir, FOLDER, noteName(id))

/** The large file for which git has a note under this id; null when it is an object like any other. */
export async function readNote(repoDir: string, id: string): Promise<KeptFile | null> {
  try {
    return JSON.parse((await readFile(notePath(repoDir, id), 'utf8')).slice(NO_TEXT.length))
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  }
}

export const isNote = (repoDir: string, id: string) => existsSync(notePath(repoDir, id))

/** The ids of all notes in a repository. */
export async function listNotes(repoDir: string): Promise<Set<string>> {
  const names = await readFolder(join(repoDir, FOLDER))
  return new Set(names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length)))
}

async function linkOnce(from: string, to: string): Promise<void> {
  await link(from, to).catch((error) => {
    if (codeOf(error) !== 'EEXIST') throw error
  })
}
