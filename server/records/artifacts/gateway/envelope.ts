/*
 * Recognises artifact records, completes them to the one envelope shape and derives ids for them.
 * Input from JSON is tested with looksLikeArtifact and unwrapped before it reaches
 * normalizeArtifactEnvelopeForGateway, which merges the record with the options of the call and
 * fills each gap with a default. Ids are hashes of a seed or a path, so the same input gives the
 * same id. Nothing is stored here, and records passed in aren't changed.
 */
import { createHash } from 'node:crypto'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  recordOf,
  stringOf,
  textOf,
} from '../../../base/data/jsonValues.ts'
import {
  displayTierFor,
  normalizeArtifactType,
  normalizeArtifactTypeForFrontend,
  normalizePurpose,
  normalizeRenderer,
} from './vocabulary.ts'

/** The one record that every card of a conversation is: whatever its producer adds stays in it. */
export interface ArtifactEnvelope extends JsonRecord {
  id: string
  type: string
  artifactType: string | null
  title: string
  summary: string
  purpose: string
  data: JsonRecord
  spec: JsonRecord
  mediaRefs: JsonRecord[]
}

/** What a creation says of the envelope; it comes before what the envelope says of itself. */
export interface EnvelopeOptions {
  source?: unknown
  path?: string | undefined
  dataRef?: string | undefined
  type?: string | undefined
  artifactType?: string | null | undefined
  title?: string | undefined
  summary?: string | undefined
  purpose?: string | undefined
  saveState?: string | undefined
  projectName?: string | null | undefined
  /** As whom the host knows the creator. */
  actor?: { userId?: string | null; employeeId?: string | null } | undefined
}

/**
 * Title, summary, purpose, artifactType and projectName are taken from the options first; type,
 * dataRef and saveState from the artifact first. Both times come from one reading of the clock, so
 * a new envelope has equal createdAt and updatedAt, while one that brings its own times keeps
 * them.
 */
export function normalizeArtifactEnvelopeForGateway(
  artifact: JsonRecord,
  options: EnvelopeOptions,
): ArtifactEnvelope {
  const now = new Date().toISOString()
  const meta = recordOf(artifact.meta)
  const audit = recordOf(artifact.audit)
  const data = recordOf(artifact.data)
  const asked = artifact.type ?? options.type
  // Since data has been made a record by now, the inference can give just "table" or "json" here.
  const type = normalizeArtifactTypeForFrontend(asked ?? inferPrimitiveFromData(data, 'auto'))
  const purpose = normalizePurpose(options.purpose) || normalizePurpose(artifact.purpose)
  const createdAt = textOf(artifact.createdAt) || textOf(audit.createdAt) || now
  const dataRef = textOf(artifact.dataRef) || options.dataRef
  // Taken out of the rest so that it is written back only if it holds something; otherwise the
  // spread would carry an empty dataRef along.
  const { dataRef: _, ...rest } = artifact
  // The rest comes first: fields unknown here survive, and the ones listed below overwrite their
  // raw forms.
  return {
    ...rest,
    protocol: 'mivo-artifact',
    protocolVersion: '1',
    id: textOf(artifact.id) || createArtifactIdFromSeed(seedOf(artifact, options)),
    type,
    artifactType:
      normalizeArtifactType(options.artifactType) ??
      normalizeArtifactType(artifact.artifactType) ??
      normalizeArtifactType(meta.artifactType),
    title: options.title || textOf(artifact.title) || textOf(meta.title) || 'Artifact',
    summary: options.summary || stringOf(artifact.summary),
    status: textOf(artifact.status) || 'ready',
    saveState: textOf(artifact.saveState) || options.saveState || 'temporary',
    projectName: options.projectName || textOf(artifact.projectName) || null,
    purpose,
    displayTier: textOf(artifact.displayTier) || displayTierFor(purpose),
    renderer: normalizeRenderer(artifact.renderer, type),
    spec: recordOf(artifact.spec),
    data,
    ...(dataRef && { dataRef }),
    fileRefs: normalizeFileRefs(artifact.fileRefs),
    preview: {
      ...recordOf(artifact.preview),
      fallbackMarkdown:
        stringOf(recordOf(artifact.preview).fallbackMarkdown) || stringOf(artifact.fallbackMarkdown),
    },
    mediaRefs: listOf(artifact.mediaRefs).filter(isJsonObject),
    actions: listOf(artifact.actions).filter(isJsonObject),
    source: recordOf(artifact.source),
    audit: {
      ...audit,
      createdBy: options.actor?.userId || textOf(audit.createdBy) || 'local',
      createdAt: textOf(audit.createdAt) || createdAt,
      gateway: 'artifact',
      action: 'create_artifact',
    },
    createdAt,
    updatedAt: textOf(artifact.updatedAt) || now,
  }
}

/** With the contents: the next report of the same title must not take the place of this one. */
function seedOf({ meta, title, data, spec }: JsonRecord, options: EnvelopeOptions): string {
  // An id in meta settles it. Otherwise each part has its fixed place in the array, with null for
  // what is missing, so a path "a" and a title "a" give different seeds. A report titled "Sales"
  // yields [null,null,"Sales",{"markdown":"..."},null], and a change in its text changes the id.
  const { path, dataRef, uri } = recordOf(options.source)
  return (
    textOf(recordOf(meta).id) || JSON.stringify([path, dataRef ?? uri, options.title || title, data, spec])
  )
}

/** The same for the same seed. */
const createArtifactIdFromSeed = (seed: string): string =>
  `artifact_${createHash('sha1').update(seed).digest('hex').slice(0, 12)}`

/** Told apart from files of the same name by the whole path. */
export function createArtifactIdFromPath(path: string): string {
  // The lookbehind keeps a leading dot from counting as an extension, so ".env" becomes "env",
  // while "q1.report.csv" becomes "q1_report". A name without any permitted character falls back
  // to "file". Eight hex digits of the whole path's hash follow.
  const name = path.slice(path.lastIndexOf('/') + 1).replace(/(?<=.)\.[^.]*$/, '')
  const readable = name.replace(/[^A-Za-z0-9_-]+/g, '_').replace(/^_+|_+$/g, '')
  return `${readable.slice(0, 48) || 'file'}_${createHash('sha1').update(path).digest('hex').slice(0, 8)}`
}

export function normalizeFileRefs(value: unknown): JsonRecord[] {
  return listOf(value)
    .filter(isJsonObject)
    .map(({ path, name, ...ref }): JsonRecord => {
      // Path and name become strings, and empty ones are left out; a reference with neither is
      // then dropped by the filter. Other fields stay, such as the fileId and version from a
      // registration: {path: "a.csv"} becomes {path: "a.csv", role: "source"}.
      const [pathText, nameText] = [String(path ?? ''), String(name ?? '')]
      return {
        ...ref,
        ...(pathText && { path: pathText }),
        ...(nameText && { name: nameText }),
        role: textOf(ref.role) || 'source',
      }
    })
    .filter((ref) => ref.path !== undefined || ref.name !== undefined)
}

/** What there is to show decides, unless the call does. */
export function inferPrimitiveFromData(data: unknown, preferred: string): string {
  // "auto" is the one value that leaves the choice to the data. A string is "html" if it opens
  // with a doctype or contains an <html tag, in upper or lower case, and "report" otherwise. An
  // object needs a list of rows or columns to be a table.
  if (preferred !== 'auto') return preferred
  if (Array.isArray(data)) return 'table'
  if (typeof data === 'string') return /^\s*<!doctype html|<html[\s>]/i.test(data) ? 'html' : 'report'
  return isJsonObject(data) && (Array.isArray(data.rows) || Array.isArray(data.columns)) ? 'table' : 'json'
}

/** Whether a value read from JSON is an artifact, or holds some. */
export function looksLikeArtifact(value: unknown): value is JsonRecord {
  // One sign is enough, and a wrapper counts as well: {artifacts: []} passes, although it holds
  // nothing.
  return (
    isJsonObject(value) &&
    (value.protocol === 'mivo-artifact' ||
      value.catalog === 'mivo-ui-artifacts@1' ||
      typeof value.artifactType === 'string' ||
      (typeof value.renderer === 'object' && value.renderer !== undefined) ||
      Array.isArray(value.mediaRefs) ||
      isJsonObject(value.artifact) ||
      Array.isArray(value.artifacts))
  )
}

/** The artifacts in it, or the value itself. */
export function unwrapArtifactCandidates(value: JsonRecord): JsonRecord[] {
  // The single artifact comes ahead of the list, and entries that aren't objects are dropped:
  // {artifact: a, artifacts: [b, 3]} gives [a, b]. One level is unwrapped, not more.
  const held = [value.artifact, ...listOf(value.artifacts)].filter(isJsonObject)
  return held.length > 0 ? held : [value]
}
