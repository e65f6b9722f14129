/*
 * Takes one request to create an artifact and picks its route from the source kind, the artifact
 * type and the purpose. The function that createGateway returns checks the kind and calls
 * dispatch, which passes the request to the delivery path, to the path of a registered type, or to
 * one of the builders for envelopes, data, references and files. Those builders hand a raw record
 * to the normalizer and end in finish, where the contract check must come before the attachment to
 * the run. No state is kept here between calls; what lasts goes into the run store, the version
 * registry or the deliveries. Errors from dispatch are recorded as gateway issues and then thrown
 * on.
 */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  isJsonObject,
  type JsonRecord,
  parseJson,
  recordOf,
  stringOf,
  textOf,
} from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import type { Routines } from '../../../office/routines/index.ts'
import type { Versions } from '../../versions/index.ts'
import { hashFile, type KnownContent } from '../../versions/registration/registerFile.ts'
import type { TriggerFact, TriggerFacts } from '../contracts/triggerFacts.ts'
import {
  type ArtifactContractValidation,
  type ContractContext,
  requireContract,
} from '../contracts/validation.ts'
import type { ArtifactTypes } from '../types/registry.ts'
import { coerceDataForPrimitive, contentFor } from './dataShapes.ts'
import { createDeliveredCreation, type DeliveredCreationNeeds } from './deliveredCreation.ts'
import {
  type ArtifactEnvelope,
  createArtifactIdFromPath,
  type EnvelopeOptions,
  inferPrimitiveFromData,
  looksLikeArtifact,
  normalizeArtifactEnvelopeForGateway,
  unwrapArtifactCandidates,
} from './envelope.ts'
import {
  countTextRows,
  inferMimeType,
  inferPrimitiveFromFile,
  parseDelimitedPreview,
  readFilePreview,
} from './fileContents.ts'
import { recordGatewayIssue } from './issueLog.ts'
import { createTypedCreation } from './typedCreation.ts'
import { normalizePreferredPrimitive, normalizePurpose } from './vocabulary.ts'
import {
  ensureWithinWorkspace,
  normalizeWorkspacePath,
  readJsonFile,
  refusal,
  toRelativePath,
  toWorkspaceRelative,
} from './workspacePaths.ts'

export type GatewayNeeds = DeliveredCreationNeeds & {
  versions: Pick<Versions, 'registerArtifactFile'>
  routines: Pick<Routines, 'getRunStore'>
}

export interface CreationOptions extends EnvelopeOptions {
  source?: unknown
  workspacePath?: string | undefined
  id?: string | undefined
  preferredPrimitive?: string | undefined
  /** The run that keeps the envelope among its results. */
  runId?: string | null | undefined
  /** The present run and its session, for what is delivered. */
  deliveryRun?: { runId: string; sessionId: string | null } | null | undefined
  contractContext?: ContractContext
  triggerFacts?: readonly TriggerFact[] | undefined
}

/** The answer to the agent. What it needs most stands first: the end of a long answer may never be read. */
export interface CreationResult extends JsonRecord {
  /**
   * The value is true for whatever comes out of finish; a delivery that failed answers with false
   * and a null artifact instead of throwing.
   */
  ok: boolean
  artifact: JsonRecord | null
}

/** The envelope with the outcome of its check; fails where it is refused. */
export type ApplyContractValidation = (
  artifact: ArtifactEnvelope,
  options: CreationOptions,
) => { artifact: ArtifactEnvelope; validation: ArtifactContractValidation }

/**
 * Both limits serve previewOf: 64 * 1024 = 65,536 bytes for the text of a report or delimited
 * file, and 200 rows for a table.
 */
const PREVIEW_BYTES = 64 * 1024
const PREVIEW_ROWS = 200

/** Turns whatever an agent wants its user to see into one record, and attaches it to its run. */
export type CreateArtifact = (options: CreationOptions) => Promise<CreationResult>

export function createGateway(
  { log }: Pick<Environment, 'log'>,
  needs: GatewayNeeds,
  parts: { types: ArtifactTypes; triggerFacts: TriggerFacts },
): CreateArtifact {
  const { types, triggerFacts } = parts

  function attachArtifactToRun(
    { runId, workspacePath }: CreationOptions,
    artifact: JsonRecord,
    path: string | null,
  ) {
    // Without a run or a workspace there is no store to write to, so the artifact is still
    // answered but kept nowhere in a run. The id meant here is options.runId; deliveryRun plays no
    // part.
    if (!runId || !workspacePath) return
    const { id: artifactId, title, artifactType = null } = artifact
    const type = stringOf(artifact.type) || 'artifact'
    const store = needs.routines.getRunStore(workspacePath)
    // The store gets the whole artifact as JSON, while the event carries just what identifies it.
    // A missing artifactType becomes null, so that JSON.stringify doesn't drop the key.
    store.addArtifact(runId, type, path, JSON.stringify(artifact))
    store.appendEvent(runId, 'artifact_created', JSON.stringify({ artifactId, type, title, artifactType }))
  }

  // The check comes first because it throws on refusal: a refused envelope is then never attached
  // to the run. From there on the checked copy is used, which carries the outcome in its audit.
  // The path goes to the run store and not into the answer, and a notice is spread in ahead of the
  // artifact so that it is read early.
  const finish = (
    options: CreationOptions,
    built: ArtifactEnvelope,
    { path = null, ...more }: { path?: string | null; notice?: string } = {},
  ): CreationResult => {
    const { artifact, validation } = applyContractValidation(built, options)
    attachArtifactToRun(options, artifact, path)
    return { ok: true, ...more, artifact, source: built.source, contractValidation: validation }
  }

  // The typed path doesn't pass through finish, so it is handed the same check and the same
  // attachment as functions.
  const typed = createTypedCreation(log, { triggerFacts, applyContractValidation, attachArtifactToRun })
  const createDeliveryArtifact = createDeliveredCreation(needs)

  /** An envelope that stands for a registered type goes the way of that type, with its gate and its checks. */
  async function fromEnvelope(options: CreationOptions, value: unknown, path: string | null) {
    if (!looksLikeArtifact(value)) {
      throw refusal('source artifact_json is not a valid ArtifactEnvelope payload')
    }
    // Of several artifacts in one wrapper, the first goes on: {artifacts: [a, b]} continues with
    // a. The list is never empty, because a value that holds no artifacts is returned as its own
    // single candidate.
    const [envelope = value] = unwrapArtifactCandidates(value)
    // The type is read from the envelope itself. Where options.artifactType names a registered
    // type, dispatch has already gone to typed and this point isn't reached.
    const named = textOf(envelope.artifactType) || textOf(recordOf(envelope.meta).artifactType)
    const module = types.getArtifactTypeModule(named)
    const title = options.title || textOf(envelope.title) || undefined
    if (module) {
      // The typed path gets the payload as if it had been passed inline. An envelope without data
      // is handed over whole; an empty object counts as data and is kept.
      const source = { kind: 'data', data: envelope.data ?? envelope }
      return typed(module, { ...options, artifactType: named, title, source })
    }
    // Written after the spread, this source replaces the one the envelope brought along, so it
    // tells where the envelope was read from. The path is null for an inline envelope.
    const artifact = { ...envelope, source: { kind: 'artifact_json', path } }
    return finish(options, normalizeArtifactEnvelopeForGateway(artifact, options), { path })
  }

  async function fromData(options: CreationOptions, given: unknown): Promise<CreationResult> {
    // The type must be settled before the payload is touched, since it decides what unwrapping is
    // allowed. {markdown: "# Hi"} as a report becomes the bare string "# Hi" and yields a notice
    // about source.data.markdown; with the type inferred it is "json" and the object stays as it
    // is.
    const type = inferPrimitiveFromData(given, normalizePreferredPrimitive(options.preferredPrimitive))
    const { data, unwrapped } = coerceDataForPrimitive(type, given)
    let notice: string | undefined
    // Unwrapping doesn't stop the creation. The agent learns of it through the notice in its
    // answer, and the log gets a warning under the same type.
    if (unwrapped) {
      notice = `已从 source.data.${unwrapped} 取出内容；下次请直接把它作为 source.data 传入，不要再包一层对象。`
      const message = `source.data was unwrapped from source.data.${unwrapped}`
      await recordGatewayIssue(options, {
        level: 'warning',
        code: 'DATA_SHAPE_UNWRAPPED',
        primitive: type,
        message,
      })
    }
    // Without options.id the id stays undefined here, and the normalizer derives one from the
    // contents.
    const artifact = { id: options.id, type, ...contentFor(type, data), source: { kind: 'data' } }
    return finish(options, normalizeArtifactEnvelopeForGateway(artifact, options), {
      ...(notice && { notice }),
    })
  }

  async function fromDataRef(options: CreationOptions, source: JsonRecord): Promise<CreationResult> {
    // The first non-empty of the three names is used. The reference is recorded as text; nothing
    // is opened or fetched to see whether it exists.
    const dataRef = textOf(source.dataRef) || textOf(source.uri) || textOf(source.path)
    if (!dataRef) throw refusal('source.dataRef is required')
    const wanted = normalizePreferredPrimitive(options.preferredPrimitive)
    // The id takes 12 hex digits of the reference's SHA-1, so the same reference gives the same id
    // on each call unless options.id is set. "auto" turns into "json" because there is no payload
    // here to infer a type from.
    const artifact = {
      id: options.id || `data_ref_${createHash('sha1').update(dataRef).digest('hex').slice(0, 12)}`,
      type: wanted === 'auto' ? 'json' : wanted,
      title: 'Artifact data reference',
      dataRef,
      preview: { fallbackMarkdown: `已创建 dataRef Artifact：\`${dataRef}\`。` },
      source: { kind: 'data_ref', dataRef },
    }
    return finish(options, normalizeArtifactEnvelopeForGateway(artifact, options))
  }

  /** A card of a file that isn't delivered: it is there to be looked at, and stays where it is. */
  async function fromFile(options: CreationOptions, source: JsonRecord): Promise<CreationResult> {
    const workspace = await normalizeWorkspacePath(options.workspacePath ?? '')
    // The path is reduced to its workspace-relative form before anything is read. That form is
    // also what the id, the registration, the file reference and the run store use, so no absolute
    // path ends up in the card.
    const relPath = await toWorkspaceRelative(workspace, source.path ?? options.path, 'source.path')
    const path = join(workspace, relPath)
    const status = await stat(path)
    if (!status.isFile()) throw refusal(`source.path "${relPath}" is not a file`)
    // A JSON file that holds an envelope is shown as that artifact, without being hashed or
    // registered as a file here. Other JSON files go on below as plain files.
    if (fileExtension(relPath) === '.json') {
      const value = await readJsonFile(path)
      if (isEnvelopeFile(value)) return fromEnvelope(options, value, relPath)
    }
    const type = inferPrimitiveFromFile(relPath, normalizePreferredPrimitive(options.preferredPrimitive))
    // Hashed once, for two uses: the registration and the card get the same hash and size, so both
    // speak of the same content.
    const known = await hashFile(path)
    const registered = await registerFile(options, workspace, relPath, known)
    const name = basename(relPath)
    const { content, fallbackMarkdown } = await previewOf(path, type)
    // The id comes from the path and not from the contents, so showing a changed file again gives
    // the same id, with a new sha256. A null from registerFile spreads to nothing, which leaves a
    // file reference with path, name and role. An empty report has no fallback text, so the line
    // with its path takes over.
    const artifact = {
      id: options.id || createArtifactIdFromPath(relPath),
      type,
      title: name,
      data: {
        ...content,
        file: {
          path: relPath,
          name,
          sizeBytes: known.size,
          mimeType: inferMimeType(relPath),
          sha256: known.hash,
          updatedAt: status.mtime.toISOString(),
        },
      },
      fileRefs: [{ path: relPath, name, role: 'source', ...registered }],
      preview: { fallbackMarkdown: fallbackMarkdown || `文件：\`${relPath}\`` },
      source: { kind: 'workspace_file', path: relPath },
    }
    return finish(options, normalizeArtifactEnvelopeForGateway(artifact, options), { path: relPath })
  }

  /** Named on a card, a file gets its identity, so that the reply can cite this very version. */
  async function registerFile(
    { projectName, actor, deliveryRun }: CreationOptions,
    workspacePath: string,
    relPath: string,
    known: KnownContent,
  ) {
    // Registration is an extra that must not stop the card. No project, a result that isn't ok and
    // a thrown error all end in null; the thrown error alone is logged.
    if (!projectName) return null
    try {
      const result = await needs.versions.registerArtifactFile({
        workspaceId: projectName,
        workspacePath,
        relPath,
        origin: 'artifact',
        known,
        userId: actor?.userId,
        employeeId: actor?.employeeId,
        runId: deliveryRun?.runId,
        conversationId: deliveryRun?.sessionId,
      })
      if (!result.ok) return null
      const { fileId, version, cite } = result.registration
      return { fileId, version, cite }
    } catch (error) {
      log.warn('[FileIntegration] artifact file registration skipped', { relPath, error: messageOf(error) })
      return null
    }
  }

  async function dispatch(
    options: CreationOptions,
    kind: string,
    source: JsonRecord,
  ): Promise<CreationResult> {
    const module = types.getArtifactTypeModule(textOf(options.artifactType))
    const purpose = normalizePurpose(options.purpose)
    // An empty purpose counts as delivery, so a plain file or folder is delivered unless the call
    // names another purpose or a registered type. An artifactType that isn't registered doesn't
    // prevent it.
    const isDelivery =
      ['file', 'directory'].includes(kind) && !module && ['', 'deliverable'].includes(purpose)
    // A JSON file that holds an envelope is a card to draw and not a file to hand over, so it
    // falls through to fromFile. The kind is tested first, which keeps a directory from being read
    // as a file.
    if (isDelivery && !(kind === 'file' && (await namesEnvelopeFile(options, source)))) {
      return createDeliveryArtifact(options, kind, source)
    }
    // This has to stand before the typed branch; otherwise a directory with a registered type
    // would be passed to typed.
    if (kind === 'directory') {
      throw refusal('source.kind="directory" 只能用于正式交付（purpose=deliverable、不带 artifactType）')
    }
    if (module) return typed(module, options)
    switch (kind) {
      case 'file':
        return fromFile(options, source)
      case 'data':
        return fromData(options, source.data)
      case 'artifact_json': {
        // Inline data wins over a path, and a string is parsed as JSON first. With neither data
        // nor path the value is undefined, which fromEnvelope refuses as no valid envelope.
        if (source.data !== undefined || !source.path) {
          const value = typeof source.data === 'string' ? parseJson(source.data) : source.data
          return fromEnvelope(options, value, null)
        }
        const workspace = await normalizeWorkspacePath(options.workspacePath ?? '')
        // The path is held to the workspace before the file is read, and stored relative to it
        // afterwards.
        const path = await ensureWithinWorkspace(workspace, stringOf(source.path))
        return fromEnvelope(options, await readJsonFile(path), toRelativePath(workspace, path))
      }
      case 'data_ref':
        return fromDataRef(options, source)
      default:
        throw refusal(`Unsupported artifact source kind: ${kind}`)
    }
  }

  // The two refusals ahead of the try block are thrown without being recorded as issues. For
  // "data" it is the key that must be present, not a value: {kind: "data", data: null} passes,
  // while leaving data out is refused.
  return async (options) => {
    const source = recordOf(options.source)
    const kind = textOf(source.kind).toLowerCase()
    if (kind === '') throw refusal('source.kind is required')
    if (kind === 'data' && !('data' in source)) throw refusal('source.data is required')
    try {
      // The await matters: returning the bare promise would let a rejection slip past the catch,
      // and no issue would be recorded.
      return await dispatch(options, kind, source)
    } catch (error) {
      // Errors from dataShapes.ts carry the type in details.primitive, which lets the issue name
      // it. The same error is thrown on afterwards, so the caller sees the original code and
      // message.
      const { primitive } = recordOf((error as { details?: unknown }).details)
      await recordGatewayIssue(options, {
        message: messageOf(error),
        ...(codeOf(error) && { code: codeOf(error)! }),
        primitive: textOf(primitive) || null,
      })
      throw error
    }
  }
}

export function applyContractValidation(
  ...[artifact, options]: Parameters<ApplyContractValidation>
): ReturnType<ApplyContractValidation> {
  // A refusal leaves from this call as an exception. What follows sees accepted outcomes, which
  // may still hold issues.
  const validation = requireContract(artifact, options, options.contractContext)
  const { decision, mode, issues, contractVersions, skillNames, artifactType, purpose } = validation
  // The envelope keeps a digest with the issue codes alone; the full validation is returned beside
  // it and reaches the agent through finish. The artifact isn't changed in place, and other audit
  // entries such as createdBy survive the spread.
  const contractValidation = {
    decision,
    mode,
    issueCodes: issues.map(({ code }) => code),
    contractVersions,
    skillNames,
    artifactType,
    purpose: purpose ?? artifact.purpose,
  }
  return { artifact: { ...artifact, audit: { ...recordOf(artifact.audit), contractValidation } }, validation }
}

/**
 * Narrower than looksLikeArtifact on purpose of use: a file needs one of the two markers, so
 * ordinary JSON that happens to have an artifactType or mediaRefs field stays a file. Whatever
 * passes here passes looksLikeArtifact too.
 */
const isEnvelopeFile = (value: unknown): value is JsonRecord =>
  isJsonObject(value) && (value.protocol === 'mivo-artifact' || value.catalog === 'mivo-ui-artifacts@1')

/**
 * Runs before the choice between delivery and card, so the extension is tested first and files
 * other than .json aren't read for it. An envelope file is read a second time in fromFile.
 */
async function namesEnvelopeFile(options: CreationOptions, source: JsonRecord): Promise<boolean> {
  const given = textOf(source.path) || textOf(options.path)
  if (fileExtension(given) !== '.json') return false
  const workspace = await normalizeWorkspacePath(options.workspacePath ?? '')
  const path = join(workspace, await toWorkspaceRelative(workspace, given, 'source.path'))
  return isEnvelopeFile(await readJsonFile(path))
}

/** As much of a file as a card can show without it. */
async function previewOf(
  path: string,
  type: string,
): Promise<{ content: JsonRecord; fallbackMarkdown?: string }> {
  // Other extensions give undefined, so a table in another file format gets no rows here and its
  // card shows the file details alone.
  const delimiter = { '.csv': ',', '.tsv': '\t' }[fileExtension(path)]
  if (type === 'table' && delimiter) {
    const preview = parseDelimitedPreview(await readFilePreview(path, PREVIEW_BYTES), delimiter, PREVIEW_ROWS)
    // One row is taken off for the header: a count of 501 gives 500, and an empty file gives 0
    // rather than -1. The count covers the whole file, while the preview stops at its limits, so
    // rowCount can exceed the rows shown.
    return { content: { ...preview, rowCount: Math.max(0, (await countTextRows(path)) - 1) } }
  }
  if (type !== 'report') return { content: {} }
  const markdown = await readFilePreview(path, PREVIEW_BYTES)
  return { content: { markdown }, fallbackMarkdown: markdown }
}
