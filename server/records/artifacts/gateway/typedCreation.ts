/*
 * Turns a call for a registered artifact type into a finished envelope, or into an answer that
 * points at an artifact already there. The returned function checks the trigger authorization,
 * finds the payload inline or in a workspace JSON file, and only then builds, within the module's
 * own turn if it has one. The module supplies content, identity and record keeping; the shared
 * steps normalize the envelope, validate it and attach it to the run.
 */
import { join } from 'node:path'
import { isJsonObject, type JsonRecord, parseJson, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import type { Log } from '../../../base/log.ts'
import type { TriggerFacts } from '../contracts/triggerFacts.ts'
import type { ArtifactTypeManifest } from '../types/manifest.ts'
import type { ApplyContractValidation, CreationOptions, CreationResult } from './createArtifact.ts'
import {
  looksLikeArtifact,
  normalizeArtifactEnvelopeForGateway,
  unwrapArtifactCandidates,
} from './envelope.ts'
import { normalizeArtifactTypeForFrontend } from './vocabulary.ts'
import { normalizeWorkspacePath, readJsonFile, refusal, toWorkspaceRelative } from './workspacePaths.ts'

interface Parts {
  triggerFacts: TriggerFacts
  applyContractValidation: ApplyContractValidation
  /**
   * The path is the payload file's, relative to the workspace, or null for an inline payload.
   */
  attachArtifactToRun(options: CreationOptions, artifact: JsonRecord, path: string | null): void
}

/** Makes an artifact of a registered type, wherever its payload lies. It never becomes a plain card instead. */
export function createTypedCreation(log: Log, parts: Parts) {
  async function create(
    module: ArtifactTypeManifest,
    options: CreationOptions,
    payload: { data: unknown; source: JsonRecord },
  ): Promise<CreationResult> {
    const { workspacePath, title } = options
    const { data, source } = payload
    // First of all, so that the agent hears of a wrong payload also where nothing new would be made.
    const built = module.buildFromData(data, { title })
    // Asked before the envelope is made, because the answer settles its id: that of a reused
    // artifact first, then one that the module chose. A module without this hook makes something
    // new each time.
    const known = (await module.resolveIdempotentCreate?.({ data, built, workspacePath })) ?? {}
    const { reuse, artifactId, previous, dedupe } = known
    // Held apart so that only a literal true reaches the envelope; for other values the key is
    // absent. The remaining fields are spread first there, so the id, type and source set here win
    // over the module's.
    const { requiresUserAction, ...fragment } = built
    const envelope = normalizeArtifactEnvelopeForGateway(
      {
        ...fragment,
        id: reuse?.artifactId ?? artifactId,
        type: normalizeArtifactTypeForFrontend(module.primitive),
        ...(requiresUserAction === true && { requiresUserAction }),
        source,
      },
      {
        ...options,
        artifactType: module.artifactType,
        purpose: options.purpose || module.defaultPurpose,
        title: title || built.title,
      },
    )
    // Leaves before validation, attaching and recording, so a repeated call adds nothing to the
    // run. The fresh envelope is shown only when the module hands back no artifact of its own.
    if (reuse) {
      const { notice, reviewState } = reuse
      const artifact = reuse.artifact ?? envelope
      return { ok: true, reused: true, artifactId: reuse.artifactId, notice, dedupe, reviewState, artifact }
    }
    const preferredPrimitive = module.primitive
    const { artifact, validation } = parts.applyContractValidation(envelope, {
      ...options,
      preferredPrimitive,
    })
    parts.attachArtifactToRun(options, artifact, textOf(source.path) || null)
    // The artifact is attached to the run by now, so a rejected recording is logged and the
    // creation still succeeds; `recorded` is then undefined and adds nothing to the result.
    const recorded = await module
      .recordCreatedArtifact?.({ artifact, data, built, workspacePath, previous })
      .catch((error) => {
        log.warn(
          `[ArtifactGateway] ${module.artifactType} ${artifact.id} was made but not kept:`,
          messageOf(error),
        )
      })
    // Order matters: what the module recorded may replace the id or the dedupe, but not the
    // artifact, source or validation after it.
    return {
      ok: true,
      artifactId: artifact.id,
      ...(dedupe && { dedupe }),
      ...recorded,
      artifact,
      source,
      contractValidation: validation,
    }
  }

  return async (module: ArtifactTypeManifest, options: CreationOptions): Promise<CreationResult> => {
    const { authorized, message } = parts.triggerFacts.checkArtifactTriggerAuthorization(
      module.artifactType,
      options.triggerFacts ?? [],
    )
    // Before the payload is looked for, so a gated call reads no file.
    if (!authorized) throw refusal(message!, 'ARTIFACT_TRIGGER_GATED')
    const payload = await resolveTypeModulePayload(module, options)
    const { workspacePath } = options
    // Lookup, building and recording are handed over as one piece, so a module's turn can keep a
    // second creation from slipping in between them. The payload is read outside it.
    const work = () => create(module, options, payload)
    return module.creationTurn && workspacePath ? module.creationTurn(workspacePath, work) : work()
  }
}

async function resolveTypeModulePayload(
  { artifactType }: ArtifactTypeManifest,
  options: CreationOptions,
): Promise<{ data: unknown; source: JsonRecord }> {
  const given = recordOf(options.source)
  // Inline data wins over a path, even when it is null; `source.kind` isn't consulted.
  if (given.data !== undefined) return { data: withoutEnvelope(given.data), source: { kind: 'data' } }
  const needed = `create_artifact: artifactType="${artifactType}"`
  const path = textOf(given.path) || textOf(given.dataRef) || textOf(options.path)
  if (!path) {
    throw refusal(
      `${needed} needs its typed payload. Pass source.kind="data" with source.data set to the payload object described in this tool's guidance, or source.kind="file" with source.path pointing at a workspace .json file containing that same object.`,
    )
  }
  if (fileExtension(path) !== '.json') {
    throw refusal(
      `${needed} needs its typed payload, but source.path "${path}" is not a .json file. Pass source.kind="data" with source.data set to the payload object, or write the payload to a workspace .json file and pass source.kind="file" with source.path pointing at it.`,
    )
  }
  const workspace = await normalizeWorkspacePath(options.workspacePath ?? '')
  // Resolved against the workspace's real folder, so a path that leads outside is refused before
  // it is read.
  const relPath = await toWorkspaceRelative(workspace, path, 'source.path')
  const data = await readJsonFile(join(workspace, relPath))
  // A file that couldn't be read or parsed arrives as undefined and ends here too, hence the
  // several causes in one message.
  if (!isJsonObject(data)) {
    throw refusal(
      `${needed} could not read a payload object from "${path}" (missing file, invalid JSON, over 2MB, or the JSON root is not an object). Fix the file, or pass source.kind="data" with source.data set to the payload object.`,
    )
  }
  return { data: withoutEnvelope(data), source: { kind: 'workspace_file', path: relPath } }
}

/** The payload also where it was put into an envelope already. */
function withoutEnvelope(given: unknown): unknown {
  // Some models write an object as its text.
  const value = typeof given === 'string' ? (parseJson(given) ?? given) : given
  // Text that is no JSON gets here unchanged and is left for the module to judge, while '{"a":1}'
  // has become an object.
  if (!looksLikeArtifact(value)) return value
  const [envelope] = unwrapArtifactCandidates(value)
  // Only the first candidate counts; if its data is no object, the whole value is passed on as the
  // payload.
  return isJsonObject(envelope?.data) ? envelope.data : value
}
