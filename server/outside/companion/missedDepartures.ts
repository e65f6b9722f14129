import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { listOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { Layer } from './layer.ts'

/** What this room has to let go of. */
export type Departure =
  | ({ of: 'conversation' } & Parameters<Layer['forgetConversations']>[0])
  | ({ of: 'workspace' } & Parameters<Layer['forgetWorkspace']>[0])
  | { of: 'owner' }

const FILE_NAME = 'touchpoints-missed.json'

/**
 * What has gone while the database could not be opened, because a newer version had written it for instance. Whoever
 * opens it next lets go of that first: words that were deleted and phones of the last owner must not come back with it.
 */
export function createMissedDepartures({ paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>) {
  const file = () => join(paths.getSorvaneDir(), FILE_NAME)

  return {
    note: (departure: Departure): Promise<unknown> =>
      stateFiles.update(file(), (missed) => [...listOf(missed), departure]),

    async makeUp(layer: Layer): Promise<void> {
      const missed = (await stateFiles.read(file())) as Departure[] | undefined
      if (!missed) return
      for (const departure of missed) await letGo(layer, departure)
      await rm(file(), { force: true })
    },
  }
}

export function letGo(layer: Layer, departure: Departure): Promise<void> {
  switch (departure.of) {
    case 'conversation':
      return layer.forgetConversations(departure)
    case 'workspace':
      return layer.forgetWorkspace(departure)
    case 'owner':
      return layer.revokeBodies()
  }
}
