/*
 * Submits a workspace file or folder as a delivery and turns the receipt into the answer for the
 * agent. Paths, the type of the main file and the contract are settled before submitDeliveryOutput
 * is called, so a refusal on any of these leaves nothing submitted. Refusals are thrown, while a
 * failure that the receipt reports comes back as ok: false with its error. The artifact in the
 * answer is read back from the deliveries by id and revision.
 */
import { join } from 'node:path'
import { type JsonRecord, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Deliveries } from '../../deliveries/index.ts'
import { inferPrimitiveFromExtension } from '../../deliveries/reads/envelopes.ts'
import { type ArtifactContractValidation, requireContract } from '../contracts/validation.ts'
import type { CreationOptions, CreationResult } from './createArtifact.ts'
import { normalizeWorkspacePath, readJsonFile, refusal, toWorkspaceRelative } from './workspacePaths.ts'

export interface DeliveredCreationNeeds {
  deliveries: Pick<Deliveries, 'submitDeliveryOutput' | 'getDeliveryEnvelope' | 'DELIVERY_DEFAULT_ENTRY'>
}

/** Hands a finished file or folder over for good. What goes wrong there is told, and nothing is thrown. */
export function createDeliveredCreation(needs: DeliveredCreationNeeds) {
  return async (options: CreationOptions, kind: string, given: JsonRecord): Promise<CreationResult> => {
    const { deliveries } = needs
    const { projectName, title, summary, deliveryRun, actor } = options
    const artifactType = textOf(options.artifactType)
    const workspacePath = await normalizeWorkspacePath(options.workspacePath ?? '')
    if (!projectName) throw refusal('Only a session in a workspace can deliver files')
    const relative = (path: unknown, field: string) => toWorkspaceRelative(workspacePath, path, field)
    const entry = textOf(given.entry)
    // A file may be named by options.path instead of source.path; a folder needs source.root. An
    // empty entry is left out altogether, so the delivery isn't told of one.
    const source =
      kind === 'file'
        ? { kind, path: await relative(given.path ?? options.path, 'source.path') }
        : { kind, root: await relative(given.root, 'source.root'), ...(entry && { entry }) }

    // The file that stands for the delivery: the file itself, or for a folder the given entry,
    // then the entry in its manifest, then the default. It serves to infer the type and to word
    // the notice; an entry found in the manifest isn't added to the submitted source.
    let shown = 'path' in source ? source.path : entry
    if (!shown && 'root' in source) {
      const manifest = await readJsonFile(join(workspacePath, source.root, 'mivo.deliverable.json'))
      shown = textOf(recordOf(manifest).entry) || deliveries.DELIVERY_DEFAULT_ENTRY
    }
    // By what it really is, whatever the agent wants it to be shown as.
    const type = inferPrimitiveFromExtension(shown)
    // The purpose is fixed here because dispatch also sends requests with an empty purpose this
    // way. The options passed to the check are empty, so the contract judges this record alone.
    const delivered = { artifactType, purpose: 'deliverable', type }
    const validation = requireContract(delivered, {}, options.contractContext)
    // The contract goes along if the agent named an artifactType. Without one the check has still
    // run, and its outcome is in the answer.
    const receipt = await deliveries.submitDeliveryOutput({
      projectName,
      workspacePath,
      source,
      title,
      summary,
      origin: 'tool',
      runId: deliveryRun?.runId,
      sessionId: deliveryRun?.sessionId,
      actor: actor && { type: 'agent', userId: actor.userId, employeeId: actor.employeeId },
      ...(artifactType && { contract: { validation, artifactType } }),
    })
    const { requestId, status, deliveryId = null, revision = null, memberPath, error } = receipt
    const warning = warningOf(validation, artifactType)
    // A memberPath means the file lies in a folder that is delivered as a whole. The folder's root
    // is what remains once the member path and its slash are cut off: "site/img/a.png" with member
    // "img/a.png" loses 10 characters and leaves "site". The artifact stays null until the status
    // is "published" and there is a delivery id.
    return {
      ok: status !== 'failed',
      ...(error && { error }),
      ...(memberPath && { notice: memberNoticeOf(shown.slice(0, -memberPath.length - 1)) }),
      ...(warning && { warning }),
      delivery: { requestId, status, deliveryId, revision },
      artifact:
        status === 'published' && deliveryId
          ? { ...deliveries.getDeliveryEnvelope(projectName, deliveryId, revision) }
          : null,
      contractValidation: validation,
    }
  }
}

/** An agent would tell its user that the file was delivered as it is now. */
const memberNoticeOf = (root: string) =>
  `This file belongs to the folder "${root}", which is delivered as a whole: nothing new was delivered. If the file is new or has changed since, deliver the folder again (source.kind "directory", source.root "${root}").`

/**
 * An undeclared type doesn't fail the delivery, so the agent has to be told by a warning. Without
 * a named type there is nothing to warn about, even if that issue is listed.
 */
function warningOf({ issues }: ArtifactContractValidation, artifactType: string): string | null {
  const isUnknown = artifactType && issues.some(({ code }) => code === 'artifact_type_not_declared')
  return isUnknown
    ? `No skill of this run declares artifactType="${artifactType}"; it was delivered without it.`
    : null
}
