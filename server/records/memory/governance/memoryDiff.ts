/*
 * Learns what an extraction archive has changed in memories and records it as their source.
 * `backfillSources` polls the task until it is done, then `readArchiveMemoryDiff` finds the
 * archive, reads its `memory_diff.json`, flattens it with `parseMemoryDiff` and hands the entries
 * to `recordSourceMapEntries`. Something the service doesn't have becomes null, a state or a
 * `reason`, while other errors are thrown. `backfillSources` runs beside the main work, so it logs
 * these instead of passing them on.
 */
import { setTimeout as pause } from 'node:timers/promises'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  parseJson,
  recordOf,
  stringOf,
} from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { ContextNode, OpenVikingClient } from '../service/openVikingClient.ts'
import { isOpenVikingNotFoundError } from '../service/openVikingErrors.ts'
import type { MemoryTraces, SourceEntry } from './traces.ts'

/** What an archive has done to one memory. */
export interface DiffEntry extends SourceEntry {
  /** The text that this very archive has written; a later one may have changed it since. */
  afterContent: string | null
}

type Origin = Pick<SourceEntry, 'conversationId' | 'runId' | 'sessionRef' | 'workspaceId'>

/**
 * A `reason` comes only with empty `entries`. Empty entries without one mean that the diff was
 * read and named no memory.
 */
export interface DiffRead {
  entries: DiffEntry[]
  archiveUri: string | null
  reason?: 'archive-not-found' | 'diff-not-found' | 'diff-parse-error'
}

type Client = Pick<OpenVikingClient, 'config' | 'getTask' | 'isConfigured' | 'listContext' | 'readContent'>

/**
 * The group's name in the file, and the `op` that is stored for it. The entries come out in this
 * order: adds, updates, deletes.
 */
const GROUPS = [
  ['adds', 'add'],
  ['updates', 'update'],
  ['deletes', 'delete'],
] as const

/**
 * The groups may stand under `operations` or at the top of the diff. What an entry says of its own
 * archive and time goes before what the diff says, and `archiveUri` is the last resort. An add
 * with `after: 'A'` gets `afterContent: 'A'`; a delete gets null whatever it carries.
 */
export function parseMemoryDiff(diff: unknown, archiveUri: string, origin: Origin): DiffEntry[] {
  if (!isJsonObject(diff)) return []
  const operations = isJsonObject(diff.operations) ? diff.operations : diff
  const timeOf = ({ extracted_at: at }: JsonRecord) =>
    typeof at === 'string' || typeof at === 'number' ? at : null
  return GROUPS.flatMap(([group, op]) =>
    listOf(operations[group])
      .map(recordOf)
      .filter(({ uri }) => stringOf(uri) !== '')
      .map((entry) => ({
        ...origin,
        memoryUri: stringOf(entry.uri),
        op,
        afterContent: op !== 'delete' && typeof entry.after === 'string' ? entry.after : null,
        archiveUri: stringOf(entry.archive_uri) || stringOf(diff.archive_uri) || archiveUri,
        extractedAt: timeOf(entry) ?? timeOf(diff),
      })),
  )
}

export type ExtractionState = 'done' | 'failed' | 'running' | 'missing'

/** How far the service is with an archive. */
export async function checkExtractionTask(
  client: Pick<OpenVikingClient, 'getTask'>,
  taskId: string,
): Promise<{ state: ExtractionState; data: JsonRecord | null }> {
  // A status that is not listed here counts as running, so an unfamiliar one leads to another
  // check and not to a false end.
  try {
    const data = await client.getTask(taskId)
    const status = stringOf(data.status)
    if (['failed', 'error'].includes(status)) return { state: 'failed', data }
    return { state: ['completed', 'done'].includes(status) ? 'done' : 'running', data }
  } catch (error) {
    if (isOpenVikingNotFoundError(error)) return { state: 'missing', data: null }
    throw error
  }
}

/** For commits of older services, which don't say where their archive lies. */
async function listLatestArchiveDir(client: Client, sessionRef: string): Promise<string | null> {
  const history = `viking://user/sessions/${sessionRef}/history`
  const nodes = await orNull(client.listContext(history, { sort_by: 'mtime', sort_order: 'desc' }))
  // A node without a name is judged by the last part of its address.
  const isArchive = ({ isDir, name, uri }: ContextNode) =>
    isDir === true && /archive/i.test(stringOf(name) || (stringOf(uri).split('/').at(-1) ?? ''))
  const archives = (nodes ?? [])
    .filter(isArchive)
    .map(({ uri, name }) => stringOf(uri) || `${history}/${stringOf(name)}`)
  // Sorted here, so the order of the listing doesn't matter. The comparison is of text:
  // `archive_002` comes after `archive_001`, but `archive_10` would come before `archive_9`. An
  // empty list gives null.
  return archives.sort().at(-1) ?? null
}

async function orNull<T>(reading: Promise<T>): Promise<T | null> {
  try {
    return await reading
  } catch (error) {
    if (isOpenVikingNotFoundError(error)) return null
    throw error
  }
}

/** The service asks no questions about where a memory came from: the house keeps that itself. */
export interface MemorySources {
  /** What an archive has changed. It is written down as the source of those memories. */
  readArchiveMemoryDiff(
    archive: { client: Client; sessionRef: string; archiveUri?: string | null } & Partial<Origin>,
    signal?: AbortSignal,
  ): Promise<DiffRead>
  /** Waits until the service has looked through an archive, and notes what it has made of it. Never fails. */
  backfillSources(
    archive: {
      client: Client
      taskId: string
      sessionRef: string
      archiveUri: string | null
    } & Partial<Origin>,
    signal?: AbortSignal,
  ): Promise<void>
}

/**
 * 24 checks, 5 seconds apart, make about two minutes of waiting, plus the time the requests take.
 */
const CHECKS = 24
const CHECK_EVERY_MS = 5000

export function createMemorySources(
  { log }: Pick<Environment, 'log'>,
  { recordSourceMapEntries }: Pick<MemoryTraces, 'recordSourceMapEntries'>,
  checkEveryMs = CHECK_EVERY_MS,
): MemorySources {
  const readArchiveMemoryDiff: MemorySources['readArchiveMemoryDiff'] = async (archive, signal) => {
    const { client, sessionRef, runId = null, conversationId = null, workspaceId = null } = archive
    // An empty address counts as none and starts the search, too.
    const archiveUri = archive.archiveUri || (await listLatestArchiveDir(client, sessionRef))
    if (!archiveUri) return { entries: [], archiveUri: null, reason: 'archive-not-found' }
    // Trailing slashes go first: `…/archive_002/` becomes `…/archive_002/memory_diff.json`,
    // without a double slash.
    const diffUri = `${archiveUri.replace(/\/+$/, '')}/memory_diff.json`
    const text = await orNull(client.readContent(diffUri))
    if (text === null) return { entries: [], archiveUri, reason: 'diff-not-found' }
    const diff = parseJson(text)
    if (diff === undefined) {
      log.warn('[OpenViking] memory_diff.json 不是合法 JSON,来源回填放弃:', diffUri)
      return { entries: [], archiveUri, reason: 'diff-parse-error' }
    }
    const entries = parseMemoryDiff(diff, archiveUri, { sessionRef, runId, conversationId, workspaceId })
    // Its conversation may have been deleted meanwhile.
    signal?.throwIfAborted()
    // Filed under the owner the client was made for. The installation may have changed hands
    // during the wait, so the person present now could be the wrong one.
    const recorded = recordSourceMapEntries(entries, client.config.owner)
    if (recorded > 0) log.info('[OpenViking] 来源映射已回填', { sessionRef, recorded })
    return { entries, archiveUri }
  }

  /** Whether the archive has been looked through. */
  async function untilExtracted(client: Client, taskId: string, signal?: AbortSignal): Promise<boolean> {
    // It waits before it checks, so even a finished task is noticed only after one interval. The
    // wait stands outside the `try`: an abort there ends the loop, whereas a failed request costs
    // just that one check. A missing task is asked for again, like a running one.
    for (let check = 0; check < CHECKS; check++) {
      // A wait that nobody needs doesn't hold up the server's end.
      await pause(checkEveryMs, undefined, { ref: false, ...(signal && { signal }) })
      if (!client.isConfigured()) return false
      try {
        const { state, data } = await checkExtractionTask(client, taskId)
        if (state === 'done') return true
        if (state === 'failed') {
          log.warn('[OpenViking] 抽取任务失败,来源回填放弃:', { taskId, status: data?.status })
          return false
        }
      } catch (error) {
        log.warn('[OpenViking] source-map 轮询任务失败:', { taskId, message: messageOf(error) })
      }
    }
    log.warn('[OpenViking] 来源回填轮询超限放弃(页面将显示「来源未记录」):', { taskId, checks: CHECKS })
    return false
  }

  return {
    readArchiveMemoryDiff,
    async backfillSources({ taskId, ...archive }, signal) {
      try {
        if (!(await untilExtracted(archive.client, taskId, signal))) return
        await readArchiveMemoryDiff(archive, signal)
      } catch (error) {
        // An abort was asked for by the caller, so it is no failure worth a warning.
        if (signal?.aborted) return
        log.warn('[OpenViking] 来源回填失败(不影响主链路):', messageOf(error))
      }
    },
  }
}
