import nextVersion from 'semver/functions/inc.js'
import type { Environment } from '../../../base/environment.ts'
import { describeToolServer } from '../building/describeToolServer.ts'
import type { PlaybookLibrary } from '../manifest/playbookLibrary.ts'
import { directoryHash } from '../release/directoryHash.ts'
import type { PackagedRelease } from '../release/packageRelease.ts'
import { assertPlaybookRelease, type ReleaseReport } from '../release/validateRelease.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import {
  createDistillWorkspace,
  type DistilledPlaybook,
  type DistillNeeds,
  type DistillRequest,
} from './distillWorkspace.ts'
import { createRevising, type RevisedPlaybook, type RevisingNeeds } from './revisePlaybook.ts'
import { createWritePlaybook, type WrittenPlaybook } from './writePlaybook.ts'

export type { DistillNeeds } from './distillWorkspace.ts'

export interface DistillationRequest extends DistillRequest {
  /** The playbook of which this becomes the next version; its other workspaces stay as they are. */
  basePlaybookId?: string | undefined
  /** A playbook of that id is kept aside. */
  overwrite?: boolean | undefined
}

/** The entry of the cloud's catalogue that it renews: whoever publishes it names these. Null for a new one. */
type CatalogueEntry = Pick<RevisedPlaybook, 'baseCatalogId' | 'baseOwnerCompanyId'>

export interface DistillationPreview extends CatalogueEntry {
  playbook: DistilledPlaybook['manifest']['meta']
  manifestHash: string
  /** Of all that would be written: a yes is one to exactly this. */
  contentHash: string
  replaces: boolean
  readiness: DistilledPlaybook['readiness']
  warnings: string[]
  /** Every program and address that goes along, with all its arguments. */
  toolServers: string[]
  release: Pick<ReleaseReport, 'onboarding' | 'environment'>
}

/** Makes playbooks of workspaces in which people have worked, so that the same office can stand elsewhere. */
export interface Distilling {
  /** Writes nothing; fails for whatever couldn't be written. */
  previewDistillation(request: DistillationRequest): Promise<DistillationPreview>
  distillPlaybook(
    request: DistillationRequest,
  ): Promise<WrittenPlaybook & CatalogueEntry & { release: PackagedRelease; warnings: string[] }>
}

export function createDistilling(
  env: Environment,
  needs: DistillNeeds & RevisingNeeds,
  parts: {
    library: Pick<PlaybookLibrary, 'loadPlaybook'>
    markers: Pick<WorkspaceMarkers, 'readPlaybookMarker'>
    states: Pick<PlaybookStates, 'loadState'>
  },
): Distilling {
  const { distill, resolveProject } = createDistillWorkspace(env, needs)
  const { assertPrivatePracticeSource, revisePlaybookFromPractice } = createRevising(needs, parts)
  const { assertWritable, withDraft, writeDistilledPlaybook, packagePlaybookZip } = createWritePlaybook(env)

  async function assemble({ basePlaybookId, ...request }: DistillationRequest): Promise<RevisedPlaybook> {
    const { fullPath } = await resolveProject(request.workspaceId, request.userId)
    await assertPrivatePracticeSource(fullPath)
    if (!basePlaybookId) {
      return { ...(await distill(request)), baseCatalogId: null, baseOwnerCompanyId: null }
    }
    const base = await parts.library.loadPlaybook(basePlaybookId)
    const { name, description, version: before } = base.manifest.meta
    const version = nextVersion(before, 'minor') ?? undefined
    const given = { name, description, version, ...withoutBlanks(request), playbookId: base.id }
    const distilled = await distill(given)
    const teaching = request.teaching !== undefined
    return revisePlaybookFromPractice({ base, distilled, workspaceId: fullPath, teaching })
  }

  /** A revision takes the place of the version before, which is kept. */
  const mayReplace = ({ overwrite, basePlaybookId }: DistillationRequest) =>
    overwrite === true || basePlaybookId !== undefined

  return {
    async previewDistillation(request) {
      const distilled = await assemble(request)
      const { manifest, manifestHash, warnings, readiness, baseCatalogId, baseOwnerCompanyId } = distilled
      const replaces = await assertWritable(distilled, mayReplace(request))
      const { release, draftHash } = await withDraft(distilled, async (dir) => ({
        release: await assertPlaybookRelease(
          { manifest, dir },
          { poolDirectory: env.paths.getSystemSkillsDir(), strict: false },
        ),
        draftHash: await directoryHash(dir),
      }))
      const { onboarding, environment } = release
      return {
        playbook: manifest.meta,
        manifestHash,
        contentHash: draftHash!,
        replaces,
        baseCatalogId,
        baseOwnerCompanyId,
        readiness,
        warnings,
        toolServers: manifest.workspaces.flatMap(({ mcpServers = [] }) =>
          mcpServers.map((server) => describeToolServer(needs, server)),
        ),
        release: { onboarding, environment },
      }
    },

    async distillPlaybook(request) {
      const distilled = await assemble(request)
      const { warnings, baseCatalogId, baseOwnerCompanyId } = distilled
      const written = await writeDistilledPlaybook(distilled, { overwrite: mayReplace(request) })
      const release = await packagePlaybookZip(written)
      return { ...written, baseCatalogId, baseOwnerCompanyId, release, warnings }
    },
  }
}

const withoutBlanks = (request: DistillRequest): DistillRequest =>
  Object.fromEntries(
    Object.entries(request).filter(([, value]) => value !== undefined),
  ) as unknown as DistillRequest
