import { copyFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isJsonObject, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { writeFileAtomic, writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { normalizeRegistry, type Registry } from './registry.ts'

/**
 * The file with the organisation. It says who may work where, so a damaged one is neither overwritten nor taken for
 * an empty organisation: it steps aside for what stood there last. Without that nothing goes on.
 */
export interface MivoStore {
  load(): Promise<Registry>
  /**
   * One after the other, each on what the one before has written. The change edits the registry that it is given;
   * when it fails, nothing is written. Answers the registry as written.
   */
  update(change: (registry: Registry) => unknown): Promise<Registry>
  /** Writes it as a whole, without regard to updates that wait. */
  save(registry: Registry): Promise<Registry>
}

/** An editor that doesn't replace the file has long written the rest of it by then. */
const HALF_WRITTEN_MS = 100

export function createMivoStore({ log, variables, paths, stateFiles }: Environment): MivoStore {
  const path = () => variables.MIVO_REGISTRY_PATH || paths.getMivoRegistryPath()
  /** Agents work beside the file itself, and never get here. */
  const copyPath = () => join(paths.getSorvaneDir(), 'registry-copy.json')
  const besideCopy = (why: 'damaged' | 'removed') =>
    join(paths.getSorvaneDir(), `registry.json.${why}-${new Date().toISOString().replaceAll(':', '-')}`)
  let lastKept = ''

  /** Also what people have changed by hand. A missing file is no reason to forget what stood there. */
  async function keepCopy(registry: Registry): Promise<void> {
    const text = JSON.stringify([path(), registry])
    if (text === lastKept) return
    try {
      await writeJsonFileAtomic(copyPath(), { path: path(), registry }, { mode: 0o600 })
      lastKept = text
    } catch (error) {
      log.warn('[MivoStore] There is no new copy of the organisation:', messageOf(error))
    }
  }

  async function read(): Promise<Registry> {
    const stored = await stateFiles.read(path())
    if (stored !== undefined && !isJsonObject(stored)) throw registryDamaged(path(), 'It holds no registry')
    const registry = normalizeRegistry(stored)
    if (stored !== undefined) await keepCopy(registry)
    return registry
  }

  /** Whoever has removed the file begins anew; where nobody meant to, the organisation is still to be found. */
  async function keepRemoved(): Promise<void> {
    if ((await entryAt(path())) || !(await entryAt(copyPath()))) return
    const removed = besideCopy('removed')
    await rename(copyPath(), removed)
    lastKept = ''
    log.warn(`[MivoStore] ${path()} was removed, and begins anew; what stood there last is in ${removed}`)
  }

  async function save(registry: Registry): Promise<Registry> {
    const normalized = normalizeRegistry(registry)
    await keepRemoved()
    await writeFileAtomic(path(), JSON.stringify(normalized, null, 2))
    await keepCopy(normalized)
    return normalized
  }

  async function restore(damage: unknown): Promise<Registry> {
    const copy = recordOf(await stateFiles.read(copyPath()).catch(() => null))
    if (copy.path !== path() || !isJsonObject(copy.registry)) throw registryDamaged(path(), damage)
    const aside = besideCopy('damaged')
    await copyFile(path(), aside)
    const restored = await save(normalizeRegistry(copy.registry))
    log.warn(
      `[MivoStore] ${path()} was damaged, and is again as it was last; what stood there is in ${aside}`,
    )
    return restored
  }

  /** In the file's turn. */
  async function readOrRestore({ isSettled = false } = {}): Promise<Registry> {
    try {
      return await read()
    } catch (error) {
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      if (isSettled) return restore(error)
    }
    await pause(HALF_WRITTEN_MS)
    return readOrRestore({ isSettled: true })
  }

  return {
    save,

    async load() {
      try {
        return await read()
      } catch (error) {
        if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
        return stateFiles.inTurn(path(), () => readOrRestore())
      }
    },

    update: (change) =>
      stateFiles.inTurn(path(), async () => {
        const registry = await readOrRestore()
        await change(registry)
        return save(registry)
      }),
  }
}

const registryDamaged = (path: string, cause: unknown) =>
  new AppError(
    'STATE_FILE_DAMAGED',
    `组织的登记文件已损坏，没有改动它：${path}。请用备份替换它；没有备份时把它改名移开，系统会从空的组织重新开始`,
    { cause },
  )
