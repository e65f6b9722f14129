/*
 * Folds stored events into a progress state and keeps up to 64 results, each with the last rowid
 * folded into it, so that a later call goes on from there.
 */
import { freeze, produce } from 'immer'
import { foldProgress } from '../state/foldProgress.ts'
import { createProgressState, type ProgressState } from '../state/progressState.ts'
import type { ProgressRecords } from './progressRecords.ts'

const FOLD_CACHE_LIMIT = 64

interface Folded {
  state: ProgressState
  rowid: number
}

export interface Replay {
  /** Where the stored events lead to. Only those that are new since the last time are read. */
  replay(id: string): ProgressState
  forget(id: string): void
}

export function createReplay(records: ProgressRecords): Replay {
  /** The one used longest ago stands first. */
  const cache = new Map<string, Folded>()

  function foldOn(id: string, cached: Folded | undefined): Folded {
    // `fold` moves this forward as it reads, so it may only be put into the result after the fold
    // has run.
    let rowid = cached?.rowid ?? 0
    const fold = (state: ProgressState) => {
      for (const row of records.history(id, rowid)) {
        foldProgress(state, row.event, { inPlace: true })
        rowid = row.rowid
      }
    }
    if (!cached) {
      const state = createProgressState(id)
      fold(state)
      return { state: freeze(state, true), rowid }
    }
    // The cached state is frozen: `produce` folds into a draft, so states handed out earlier never
    // change.
    const state = produce(cached.state, fold)
    return { state, rowid }
  }

  return {
    replay(id) {
      const folded = foldOn(id, cache.get(id))
      // Setting a key that is there keeps its old place in a Map; deleting it first moves it to
      // the end.
      cache.delete(id)
      cache.set(id, folded)
      if (cache.size > FOLD_CACHE_LIMIT) cache.delete(cache.keys().next().value!)
      return folded.state
    },
    forget: (id) => void cache.delete(id),
  }
}
