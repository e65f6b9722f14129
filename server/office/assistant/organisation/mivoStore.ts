import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { normalizeRegistry, type Registry } from './registry.ts'

/**
 * The file with the organisation. It says who may work where, so a damaged one is neither overwritten nor taken for
 * an empty organisation.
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

export function createMivoStore({ variables, paths, stateFiles }: Environment): MivoStore {
  const path = () => variables.MIVO_REGISTRY_PATH || paths.getMivoRegistryPath()
  const load = async () => normalizeRegistry(await stateFiles.read(path()))

  async function save(registry: Registry): Promise<Registry> {
    const normalized = normalizeRegistry(registry)
    await writeFileAtomic(path(), JSON.stringify(normalized, null, 2))
    return normalized
  }

  return {
    load,
    save,
    update: (change) =>
      stateFiles.inTurn(path(), async () => {
        const registry = await load()
        await change(registry)
        return save(registry)
      }),
  }
}
