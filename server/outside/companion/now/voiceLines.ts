import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { rowToFact } from '../items/itemFact.ts'
import type { CompanionStore } from '../store/index.ts'
import { deterministicLine, fallbackLine, type SpokenItem, storedLine } from './lines.ts'
import type { VoiceLineGenerator } from './voiceLineGenerator.ts'

/** A model finds the sentence of an item once for each of its revisions. Nothing here ever fails. */
export interface VoiceLines {
  /** What its owner has to hear doesn't wait for a model, unless somebody says so. */
  lineFor(item: SpokenItem, options?: { wait?: boolean }): Promise<string>
  /** When no sentence is being looked for any more. */
  idle(): Promise<void>
}

interface Parts {
  store: CompanionStore
  generator: Pick<VoiceLineGenerator, 'run'>
  /** Whose model is asked; null for the installation's own. */
  userOf(ownerUserId: string): object | null
  onStored(ownerUserId: string): void
  log: Log
}

export function createVoiceLines({ store, generator, userOf, onStored, log }: Parts): VoiceLines {
  const underWay = new Map<string, Promise<string>>()

  async function generate(item: SpokenItem): Promise<string> {
    const told = { kind: item.kind, ...rowToFact(item) }
    let line: string | null = null
    try {
      const result = await generator.run(told, { logger: log, user: userOf(item.owner_user_id) })
      if (result.generatedBy === 'model') line = result.value
    } catch (error) {
      log.warn('[Touchpoints] voice line failed', messageOf(error))
    }
    const source = line ? 'model' : 'fallback'
    line ||= fallbackLine(told)
    try {
      if (write(item, line, source)) onStored(item.owner_user_id)
    } catch (error) {
      log.warn('[Touchpoints] voice line not stored', messageOf(error))
    }
    return line
  }

  /** Also the words of the table, so that a model that fails isn't asked with every notice. */
  const write = ({ item_id: itemId, revision }: SpokenItem, line: string, source: string): boolean =>
    store.inTransaction(() => {
      const isWanted = store.prepare(`
        SELECT 1 FROM tp_attention WHERE item_id = ? AND revision = ? AND coalesce(voice_revision, 0) < revision
      `)
      if (!isWanted.get(itemId, revision)) return false
      store
        .prepare(`
          UPDATE tp_attention SET voice_line = ?, voice_revision = revision, voice_source = ?, seq = ?
          WHERE item_id = ?
        `)
        .run(line, source, store.nextSeq(), itemId)
      return true
    })

  return {
    async lineFor(item, { wait = item.must !== 1 } = {}) {
      const told = { kind: item.kind, ...rowToFact(item) }
      const known = deterministicLine(told) ?? storedLine(item)
      if (known) return known
      const key = `${item.item_id}#${item.revision}`
      const line = underWay.get(key) ?? generate(item).finally(() => underWay.delete(key))
      underWay.set(key, line)
      return wait ? line : fallbackLine(told)
    },
    idle: async () => void (await Promise.all(underWay.values())),
  }
}
