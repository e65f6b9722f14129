/*
 * Copies the payload manuals of artifact types into a workspace, one Markdown file per type. The
 * text comes from the type's registered trigger reference, and the path that is handed out is the
 * same one that the writer uses, so the two can't drift apart.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { WORKSPACE_PLATFORM_STATE_DIR } from '../../../base/files/systemPaths.ts'
import type { Log } from '../../../base/log.ts'
import type { ArtifactTypes } from '../types/registry.ts'

const FOLDER = `${WORKSPACE_PLATFORM_STATE_DIR}/artifact-specs`

/** The manuals of payloads, as files of a workspace: in a prompt they would cost every turn. */
export interface ArtifactSpecs {
  hasArtifactSpec(artifactType: string): boolean
  /** In the workspace. */
  getArtifactSpecRelativePath(artifactType: string): string
  /** Puts the manuals of these types where the agent is told to read them. Never fails. */
  writeArtifactSpecs(workspacePath: string, artifactTypes: Iterable<string>): Promise<void>
}

export function createArtifactSpecs(log: Log, { getArtifactTypeModule }: ArtifactTypes): ArtifactSpecs {
  const referenceOf = (artifactType: string) => getArtifactTypeModule(artifactType)?.trigger?.reference
  const getArtifactSpecRelativePath = (artifactType: string) => `${FOLDER}/${artifactType}.md`

  return {
    hasArtifactSpec: (artifactType) => Boolean(referenceOf(artifactType)),
    getArtifactSpecRelativePath,

    async writeArtifactSpecs(workspacePath, artifactTypes) {
      // The Set spares repeated work when a type is named twice.
      for (const artifactType of new Set(artifactTypes)) {
        const manual = referenceOf(artifactType)
        const path = join(workspacePath, getArtifactSpecRelativePath(artifactType))
        // The try stands inside the loop, so one manual that can't be written is logged and the
        // next still gets its turn.
        try {
          // A file that can't be read counts as absent. Equal text is left alone, so repeated
          // calls don't rewrite it, while a changed manual replaces the old copy.
          const isThere = manual === (await readFile(path, 'utf8').catch(() => null))
          // The real path is checked before the write, because a link inside the workspace could
          // lead the joined path elsewhere.
          if (!manual || isThere || !(await isRealPathInside(workspacePath, path))) continue
          await writeFileAtomic(path, manual)
        } catch (error) {
          log.warn('[ArtifactObligation] a payload manual could not be written:', path, messageOf(error))
        }
      }
    },
  }
}
