/*
 * Turns new dataset revisions into supplements for works in waiting_input. A change notice opens a
 * window for its dataset, and when that closes, the waiting works are checked against the revision
 * the dataset has by then. Whatever is newer than the work's baseline and its earlier supplements
 * goes to nextAttempts, which records it and may queue an attempt. Errors are logged and swallowed
 * per dataset, per work and per check, so one failure does not keep the rest from being looked at.
 */
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Datasets } from '../../../records/datasets/index.ts'
import type { Clock } from '../../routines/index.ts'
import type { WorkStore } from '../store/index.ts'
import type { SupplementItem, Work } from '../store/records.ts'
import type { NextAttempts } from './nextAttempts.ts'

export interface MaterialEventsNeeds {
  datasets: Pick<Datasets, 'getDataset' | 'onDatasetRevisionChanged'>
}

/**
 * "skip" also covers a supplement that failed to be recorded; "recorded" means it was taken
 * without an attempt being queued.
 */
type Checked = 'skip' | 'queued' | 'replayed' | 'recorded'
type ArrivedDataset = Extract<SupplementItem, { kind: 'dataset_revision' }>

/**
 * Takes new records in a dataset for the material that a work may wait for. Whether they are what was missing its
 * executor finds out.
 */
export interface MaterialEvents {
  /** Of one dataset, or of all that a work waits for. */
  checkWorkMaterial(work: Work, datasetId?: string | null): Promise<Checked>
  /** Looks at everything that has changed so far, and then at each change. */
  startMaterialEventWatch(): Promise<void>
  /**
   * Drops open windows unchecked; the full look at the next start makes up for them.
   */
  stopMaterialEventWatch(): void
}

const DEFAULT_WINDOW_MS = 60_000

export function createMaterialEvents(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: MaterialEventsNeeds,
  { store, nextAttempts, clock }: { store: WorkStore; nextAttempts: NextAttempts; clock: Clock },
): MaterialEvents {
  /** By dataset: whatever comes while its window is open is looked at when it closes. */
  const windows = new Map<string, () => void>()
  let unsubscribe: (() => void) | null = null

  function windowMs(): number {
    // An empty value parses to NaN, which fails the comparison below just as zero and negatives
    // do, so all of them give the default.
    const given = Number.parseInt(variables.DELEGATED_WORK_MATERIAL_DEBOUNCE_MS ?? '', 10)
    return given > 0 ? given : DEFAULT_WINDOW_MS
  }

  /** What the work has never been given, and did not know of when its wait began. */
  function findArrived({ workId }: Work, datasetId: string | null): ArrivedDataset[] {
    const covered = store
      .listOutcomes(workId, { kind: 'supplement' })
      .flatMap(({ body }) => body?.items ?? [])
      .filter((item) => item.kind === 'dataset_revision')
    return (store.getOpenBlocker(workId)?.resolvableBy ?? []).flatMap((way): ArrivedDataset[] => {
      if (way.kind !== 'dataset' || (datasetId !== null && way.datasetId !== datasetId)) return []
      const dataset = readDataset(way.datasetId)
      // A dataset that is inactive or unreadable counts as not arrived, and a later check can
      // still find it.
      if (dataset?.status !== 'active') return []
      const known = covered.filter((item) => item.datasetId === way.datasetId).map((item) => item.revision)
      // With baseline 3 and supplements at 4 and 5 this is 5, so revision 5 brings nothing and 6
      // does. Without a baseline, -1 lets even revision 0 count as new.
      const newest = Math.max(way.baselineRevision ?? -1, ...known)
      const { revision } = dataset
      return revision > newest ? [{ kind: 'dataset_revision', datasetId: way.datasetId, revision }] : []
    })
  }

  function readDataset(datasetId: string) {
    try {
      return needs.datasets.getDataset(datasetId)
    } catch (error) {
      log.warn('[ContinuousWorkMaterial] dataset not readable:', datasetId, messageOf(error))
      return null
    }
  }

  async function checkWorkMaterial(work: Work, datasetId: string | null = null): Promise<Checked> {
    if (work.phase !== 'waiting_input') return 'skip'
    const { workId } = work
    const items = findArrived(work, datasetId)
    if (items.length === 0) return 'skip'
    // Sorted, so that the same revisions give the same messageRef in whatever order the blocker
    // lists its datasets.
    const named = items.map((item) => `${item.datasetId}@${item.revision}`).sort()
    const source = 'material_event'
    const messageRef = `material:${named.join(',')}`
    const supplement = { workId, scope: work, source, messageRef, body: { material: true, items } } as const
    try {
      const { queued, replayed } = await nextAttempts.supply(supplement, source)
      return queued ? 'queued' : replayed ? 'replayed' : 'recorded'
    } catch (error) {
      log.warn('[ContinuousWorkMaterial] supplement not recorded:', workId, codeOf(error) ?? messageOf(error))
      return 'skip'
    }
  }

  async function checkMaterialEvents(datasetId: string | null = null): Promise<void> {
    for (const { workId } of store.listWorksByPhaseForHost(['waiting_input'])) {
      try {
        // Read afresh, since the work may have moved on while those before it were awaited.
        const work = store.getWorkForHost(workId)
        if (work) await checkWorkMaterial(work, datasetId)
      } catch (error) {
        log.warn('[ContinuousWorkMaterial] work skipped:', workId, messageOf(error))
      }
    }
  }

  const check = (datasetId: string | null) =>
    checkMaterialEvents(datasetId).catch((error) => {
      log.warn('[ContinuousWorkMaterial] check skipped:', messageOf(error))
    })

  return {
    checkWorkMaterial,

    async startMaterialEventWatch() {
      if (unsubscribe) return
      unsubscribe = needs.datasets.onDatasetRevisionChanged((datasetId) => {
        // A change inside an open window needs no timer of its own, because the check reads the
        // newest revision anyway.
        if (!datasetId || windows.has(datasetId)) return
        const close = clock.after(windowMs(), () => {
          // Removed before the check, so that a change arriving during it opens a new window.
          windows.delete(datasetId)
          void check(datasetId)
        })
        windows.set(datasetId, close)
      })
      // Comes after subscribing; the other way round, a change between the two would go unnoticed.
      await check(null)
    },

    stopMaterialEventWatch() {
      unsubscribe?.()
      unsubscribe = null
      for (const close of windows.values()) close()
      windows.clear()
    },
  }
}
