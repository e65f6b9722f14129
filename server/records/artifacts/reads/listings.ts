/*
 * Builds three read-only views of a workspace: its artifacts, their media references and its
 * recent errors. Each view normalizes the workspace path, gathers from its sources at the same
 * time, brings their entries into one shape and cuts the lists to a limit. A source that throws
 * counts as empty, so the others still show. Runs come from the run store, files from the scan of
 * the workspace, and gateway issues from a log; runs that belong to other users are left out.
 */
import { stat } from 'node:fs/promises'
import { basename, extname, join, relative, sep } from 'node:path'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import { countBy } from '../../../base/data/countBy.ts'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  parseJson,
  recordOf,
  stringOf,
  textOf,
} from '../../../base/data/jsonValues.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Routines, RunArtifact } from '../../../office/routines/index.ts'
import type { Work } from '../../../office/work/index.ts'
import { looksLikeArtifact, unwrapArtifactCandidates } from '../gateway/envelope.ts'
import { readGatewayIssues } from '../gateway/issueLog.ts'
import { normalizeWorkspacePath, toRelativePath } from '../gateway/workspacePaths.ts'
import type { MediaStore } from '../media/mediaStore.ts'
import { collectArtifactFiles, type FileScan, limitNumber, readArtifactsOf } from './artifactFiles.ts'

export interface ListingNeeds {
  routines: Pick<Routines, 'getRunStore' | 'hasRunStore'>
  work: Pick<Work, 'isOthersRun'>
}

/**
 * The limits are unknown because they come unchecked from the caller; limitNumber turns them into
 * usable numbers.
 */
interface Asked extends FileScan {
  workspacePath: string
  /** Who wants to know. */
  userId: UserId
  limit?: unknown
  runId?: string | null | undefined
  runLimit?: unknown
}

/**
 * One shape for artifacts of runs and of files, so that both can be sorted and cut as one list.
 * What a source does not tell is null, or empty for the summary.
 */
interface Summary {
  source: 'task_run' | 'workspace_file'
  id: string | null
  title: string | null
  type: string | null
  artifactType: string | null
  status: string | null
  saveState: string | null
  summary: string
  path: string | null
  runId: string | null
  createdAt: string | null
  updatedAt: string | null
  renderer: string | null
  mediaRefCount: number
  rowCount: number | null
  columnCount: number | null
}

interface ErrorEntry {
  source: string
  kind: string
  level: string
  message: string
  artifactId: string | null
  artifactType: string | null
  runId: string | null
  path: string | null
  createdAt: string | null
}

const DEFAULT_LIMIT = 20
const MAX_RUNS = 30
/**
 * Holds for each source by itself, as each collector fills its own list. It is also the most that
 * a caller can ask for.
 */
const MAX_ERRORS = 100
/**
 * Counted for each run, not for all of them together.
 */
const MAX_EVENTS = 200
const TEXT_LIMIT = 500
/** How many files are read at a time. */
const AT_ONCE = 8
/**
 * Tested against an event's kind and content together, so a word in either is enough.
 */
const TROUBLE = /artifact|render|media|error|failed|failure/i

/** What there is of artifacts in a workspace, and what went wrong with them. To look never fails and makes nothing. */
export interface ArtifactListings {
  listArtifacts(options: Asked): Promise<object>
  getArtifactMediaSummary(options: Asked & { projectName?: string | null }): Promise<object>
  getRecentArtifactErrors(options: Asked): Promise<object>
}

export function createListings(
  needs: ListingNeeds,
  { listMedia }: Pick<MediaStore, 'listMedia'>,
): ArtifactListings {
  /** The runs that are asked for, each with what it has made. */
  function listRuns({ workspacePath, userId, runId, runLimit }: Asked) {
    // Asked first, so that no store is requested for a workspace that has none.
    if (!needs.routines.hasRunStore(workspacePath)) return []
    const store = needs.routines.getRunStore(workspacePath)
    // A named run is looked up directly and runLimit plays no part; an unknown id gives an empty
    // list.
    const runs = runId
      ? [store.getRun(runId)].filter((run) => run !== undefined)
      : store.listRuns({ limit: limitNumber(runLimit, MAX_RUNS, MAX_RUNS) })
    // Other people's runs go after the limit was applied: if 12 of 30 listed runs are someone
    // else's, 18 remain.
    return runs
      .filter((run) => !needs.work.isOthersRun(run, userId))
      .map((run) => ({ run, store, artifacts: store.listRunArtifacts(run.id) }))
  }

  // It awaits nothing, but has to be async: listRuns works synchronously, and its throw must
  // become a rejection for the catch in listArtifacts to see it.
  async function summarizeRuns(workspace: string, options: Asked): Promise<Summary[]> {
    return listRuns(options).flatMap(({ artifacts }) =>
      artifacts.map((row) => summarizeRunArtifact(row, workspace)),
    )
  }

  // A run can give entries in three ways: its own error message, its events that match TROUBLE,
  // and its artifacts that report an error. As pushError stops at MAX_ERRORS, the runs listed
  // first have precedence.
  async function collectRunErrors(workspace: string, options: Asked): Promise<ErrorEntry[]> {
    const errors: ErrorEntry[] = []
    for (const { run, store, artifacts } of listRuns(options)) {
      const runId = run.id
      const add = (entry: Parameters<typeof pushError>[1]) => pushError(errors, { runId, ...entry })
      if (run.error_message) {
        // A run that has not finished has no end time, so its start stands in for it in the
        // sorting.
        const createdAt = run.finished_at ?? run.created_at
        add({ source: 'task_run', kind: 'run_error', message: run.error_message, createdAt })
      }
      for (const event of store.listRunEvents(runId, MAX_EVENTS)) {
        const { event_type: kind, content, created_at: createdAt } = event
        if (TROUBLE.test(`${kind} ${content ?? ''}`)) {
          add({ source: 'task_event', kind, message: content || kind, createdAt })
        }
      }
      for (const { type, content, path, created_at: createdAt } of artifacts) {
        const parsed = recordOf(parseJson(content ?? ''))
        // The first text among the three fields wins. Without one, the type alone can still make
        // it an error: a type "build_failed" with no content is reported with the message
        // "build_failed".
        const said = [parsed.error, parsed.failureReason, parsed.message].map(textOfAny).find(Boolean)
        if (!said && !/error|failed|alert/i.test(type)) continue
        // A stored path may be absolute or relative to the workspace. With the workspace /w,
        // out/a.json is joined to /w/out/a.json, while /w/out/a.json stays as it is; both then
        // become relative in the same way.
        const place = path && toRelativePath(workspace, join(path.startsWith(sep) ? '' : workspace, path))
        add({ source: 'run_artifact', kind: type, message: said || content || type, path: place, createdAt })
      }
    }
    return errors
  }

  async function collectFileErrors(workspace: string, options: Asked): Promise<ErrorEntry[]> {
    const errors: ErrorEntry[] = []
    for (const file of await collectArtifactFiles(workspace, options)) {
      // Goes through each artifact of a file, and one artifact can give several entries: one for
      // its own error and one for each media reference that is missing or has an error.
      for (const artifact of await readArtifactsOf(file)) {
        const about = {
          artifactId: textOf(artifact.id) || null,
          artifactType: textOf(artifact.artifactType) || null,
          path: toRelativePath(workspace, file),
        }
        const updatedAt = textOf(artifact.updatedAt) || null
        if (artifact.status === 'error' || artifact.error) {
          const message =
            textOfAny(artifact.error) || stringOf(artifact.summary) || 'Artifact status is error'
          // An empty text was turned into null above, so that ?? moves on to createdAt. The
          // brackets are required, as the language does not let ?? and || be mixed without them.
          const createdAt = updatedAt ?? (textOf(artifact.createdAt) || null)
          pushError(errors, { ...about, source: 'artifact_file', kind: 'artifact_error', message, createdAt })
        }
        for (const ref of mediaRefsOf(artifact)) {
          if (ref.status !== 'missing' && !ref.error) continue
          const message = textOfAny(ref.error) || 'Artifact media reference is missing'
          const createdAt = textOf(ref.updatedAt) || textOf(ref.createdAt) || updatedAt
          pushError(errors, {
            ...about,
            source: 'artifact_media_ref',
            kind: 'media_error',
            message,
            createdAt,
          })
        }
      }
    }
    return errors
  }

  async function collectGatewayIssues(workspace: string, { runId }: Asked): Promise<ErrorEntry[]> {
    const errors: ErrorEntry[] = []
    // Reads up to four times as many as can be kept, because the check of the run below may drop
    // many of them.
    for (const issue of await readGatewayIssues(workspace, MAX_ERRORS * 4)) {
      const ofRun = textOf(issue.runId) || null
      // An issue that names no run is kept whichever run is asked for, since it may concern that
      // one.
      if (runId && ofRun && ofRun !== runId) continue
      pushError(errors, {
        source: 'gateway_log',
        kind: textOf(issue.code) || 'CREATE_FAILED',
        level: textOf(issue.level) || 'error',
        message: stringOf(issue.message),
        artifactId: textOf(issue.artifactId) || null,
        artifactType: textOf(issue.artifactType) || null,
        runId: ofRun,
        createdAt: textOf(issue.at) || null,
      })
    }
    return errors
  }

  return {
    async listArtifacts(options) {
      // Stands outside the catches below: a path that is refused here reaches the caller as a
      // rejection, while trouble in one source merely empties that source.
      const workspace = await normalizeWorkspacePath(options.workspacePath)
      const limit = limitNumber(options.limit, DEFAULT_LIMIT, 100)
      const [runs, files] = await Promise.all([
        summarizeRuns(workspace, options).catch(() => []),
        collectArtifactFiles(workspace, options)
          .then((found) => mapInOrder(found, AT_ONCE, (file) => summarizeArtifactFile(workspace, file)))
          .catch(() => []),
      ])
      // Files have times from the disk unless their artifact gives its own. An artifact that was
      // never updated is placed by when it was created.
      const all = newestFirst([...runs, ...files], (item) => item.updatedAt ?? item.createdAt)
      const items = all.slice(0, limit)
      // The counts by source are taken before the cut: 12 from runs and 15 from files with a limit
      // of 20 give 20 returned, 12, 15 and truncated.
      const counts = { returned: items.length, taskRunArtifacts: runs.length, workspaceFiles: files.length }
      return { ok: true, items, counts, truncated: all.length > items.length }
    },

    async getArtifactMediaSummary(options) {
      const workspace = await normalizeWorkspacePath(options.workspacePath)
      const limit = limitNumber(options.limit, 30, 100)
      // Stored media belong to a project, so without a project name that half stays empty and just
      // the references are told.
      const [refs, stored] = await Promise.all([
        collectMediaRefs(workspace, options).catch(() => []),
        options.projectName ? listMedia(options.projectName).catch(() => []) : [],
      ])
      // The figures in the summary cover everything that was found; the limit cuts the two lists
      // alone, each by itself. A reference without a known size adds 0 to the total.
      return {
        ok: true,
        summary: {
          mediaRefCount: refs.length,
          storedMediaFileCount: stored.length,
          totalSize: [...refs, ...stored].reduce((total, { size }) => total + (size ?? 0), 0),
          byKind: countBy(refs, ({ kind }) => kind),
          byStatus: countBy(refs, ({ status }) => status),
          byExtension: countBy(stored, ({ extension }) => extension ?? 'unknown'),
        },
        mediaRefs: refs.slice(0, limit),
        storedMediaFiles: stored.slice(0, limit),
        truncated: refs.length > limit || stored.length > limit,
      }
    },

    async getRecentArtifactErrors(options) {
      const workspace = await normalizeWorkspacePath(options.workspacePath)
      const limit = limitNumber(options.limit, DEFAULT_LIMIT, MAX_ERRORS)
      const [runs, files, gateway] = await Promise.all([
        collectRunErrors(workspace, options).catch(() => []),
        collectFileErrors(workspace, options).catch(() => []),
        collectGatewayIssues(workspace, options).catch(() => []),
      ])
      const all = [...runs, ...files, ...gateway]
      // An entry without a text would tell the reader nothing, so it is dropped before the limit
      // is applied and takes no one's place.
      const told = all.filter(({ message }) => message !== '')
      const errors = newestFirst(told, ({ createdAt }) => createdAt).slice(0, limit)
      const counts = {
        returned: errors.length,
        taskRunErrors: runs.length,
        artifactFileErrors: files.length,
        gatewayErrors: gateway.length,
      }
      return { ok: true, errors, counts, truncated: all.length > errors.length }
    },
  }
}

function summarizeRunArtifact(row: RunArtifact, workspace: string): Summary {
  const { type, run_id: runId, created_at: createdAt, content } = row
  const path =
    row.path && toRelativePath(workspace, join(row.path.startsWith(sep) ? '' : workspace, row.path))
  const origin = { source: 'task_run' as const, id: String(row.id), type, path, runId, createdAt }
  const value = parseJson(content ?? '')
  // A row becomes one entry, so the first artifact stands for the whole content. Content that is
  // no artifact is shown by its summary field or, failing that, by its own first characters.
  if (looksLikeArtifact(value)) return summarizeArtifact(unwrapArtifactCandidates(value)[0]!, origin)
  return { ...NOTHING, ...origin, summary: clip(stringOf(recordOf(value).summary) || content) }
}

async function summarizeArtifactFile(workspace: string, file: string): Promise<Summary> {
  // It may have gone since it was found.
  const status = await stat(file).catch(() => null)
  // If stat failed, both times are null and the file sorts last unless its artifact brings its own
  // times.
  const origin = {
    source: 'workspace_file' as const,
    path: toRelativePath(workspace, file),
    createdAt: status?.birthtime.toISOString() ?? null,
    updatedAt: status?.mtime.toISOString() ?? null,
  }
  const [artifact] = await readArtifactsOf(file)
  if (artifact) return summarizeArtifact(artifact, origin)
  // Report.XLSX gives xlsx, and a name without an extension gives file.
  const type = extname(file).slice(1).toLowerCase() || 'file'
  return { ...NOTHING, ...origin, title: basename(file), type }
}

/**
 * Spread first wherever a Summary is built, so later values replace it. The source is left out of
 * the type, which makes the compiler demand one from each place that uses this.
 */
const NOTHING: Omit<Summary, 'source'> = {
  id: null,
  title: null,
  type: null,
  artifactType: null,
  status: null,
  saveState: null,
  summary: '',
  path: null,
  runId: null,
  createdAt: null,
  updatedAt: null,
  renderer: null,
  mediaRefCount: 0,
  rowCount: null,
  columnCount: null,
}

/**
 * What the artifact says of itself comes first, then for some fields its meta, then the origin.
 * Path, source and runId are taken from the origin alone, so content cannot change where an entry
 * is said to come from.
 */
function summarizeArtifact(
  artifact: JsonRecord,
  origin: Partial<Summary> & Pick<Summary, 'source'>,
): Summary {
  const meta = recordOf(artifact.meta)
  const data = recordOf(artifact.data)
  const renderer = recordOf(artifact.renderer)
  // The first value above zero wins, and a list counts by its length: a rowCount of 0 beside three
  // rows gives 3. What is no number is skipped, and if nothing is left the answer is null, not 0.
  const count = (...values: unknown[]) => {
    const numbers = values.map((value) => (Array.isArray(value) ? value.length : Number(value ?? 0)))
    return numbers.find((number) => number > 0) ?? null
  }
  return {
    ...NOTHING,
    ...origin,
    id: textOf(artifact.id) || textOf(meta.id) || (origin.id ?? null),
    title: textOf(artifact.title) || textOf(meta.title) || null,
    type: textOf(artifact.type) || (origin.type ?? null),
    artifactType: textOf(artifact.artifactType) || textOf(meta.artifactType) || null,
    status: textOf(artifact.status) || null,
    saveState: textOf(artifact.saveState) || null,
    summary: clip(stringOf(artifact.summary) || stringOf(artifact.description)),
    createdAt:
      textOf(artifact.createdAt) || textOf(recordOf(artifact.audit).createdAt) || (origin.createdAt ?? null),
    updatedAt: textOf(artifact.updatedAt) || (origin.updatedAt ?? null),
    renderer: textOf(renderer.engine) || textOf(renderer.kind) || textOf(renderer.primitive) || null,
    mediaRefCount: mediaRefsOf(artifact).length,
    rowCount: count(data.rowCount, artifact.rowCount, data.rows),
    columnCount: count(data.columnCount, data.columns),
  }
}

async function collectMediaRefs(workspace: string, options: Asked) {
  const files = await collectArtifactFiles(workspace, options)
  // Each artifact is kept together with its file, because a reference is later reported with the
  // path of the artifact it stands in.
  const artifacts = await mapInOrder(files, AT_ONCE, async (file) =>
    (await readArtifactsOf(file)).map((artifact) => ({ file, artifact })),
  )
  return artifacts.flat().flatMap(({ file, artifact }) =>
    mediaRefsOf(artifact).map((ref) => ({
      source: 'artifact_file',
      artifactId: textOf(artifact.id) || textOf(recordOf(artifact.meta).id) || null,
      artifactPath: relative(workspace, file).split(sep).join('/'),
      id: textOf(ref.id) || null,
      kind: textOf(ref.kind) || 'media',
      status: textOf(ref.status) || 'unknown',
      mimeType: textOf(ref.mimeType) || null,
      size: typeof ref.size === 'number' && ref.size > 0 ? ref.size : null,
      path: textOf(ref.path) || null,
      error: clip(textOfAny(ref.error)) || null,
    })),
  )
}

/**
 * Entries that are no objects are dropped here for all callers, so the count in a listing agrees
 * with the references in the media summary.
 */
const mediaRefsOf = ({ mediaRefs }: JsonRecord) => listOf(mediaRefs).filter(isJsonObject)

/**
 * Fills what an entry leaves open. The message comes after the spread, so that it is clipped and
 * becomes an empty text when there is none. Once the list is full, further entries are dropped
 * without a sign, which means the first found are kept, not the newest.
 */
function pushError(errors: ErrorEntry[], entry: Partial<ErrorEntry>): void {
  if (errors.length >= MAX_ERRORS) return
  errors.push({
    source: 'unknown',
    kind: 'error',
    level: 'error',
    artifactId: null,
    artifactType: null,
    runId: null,
    path: null,
    createdAt: null,
    ...entry,
    message: clip(entry.message),
  })
}

const clip = (text: string | null | undefined) => firstCharacters(text ?? '', TEXT_LIMIT)

/** Errors are texts with some producers, and objects with others. */
const textOfAny = (value: unknown): string =>
  isJsonObject(value) ? stringOf(value.message) || JSON.stringify(value) : stringOf(value)

/**
 * Compares times as texts, which gives the right order for ISO times written alike. Entries
 * without a time count as empty and go last. It sorts a copy, and equal times keep the order in
 * which the sources were joined.
 */
const newestFirst = <Item>(items: readonly Item[], timeOf: (item: Item) => string | null): Item[] =>
  items.toSorted((a, b) => {
    const [earlier, later] = [timeOf(a) ?? '', timeOf(b) ?? '']
    return earlier < later ? 1 : earlier > later ? -1 : 0
  })
