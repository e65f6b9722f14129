import type { Readable } from 'node:stream'
import { openArchive } from '../content/archive.ts'
import { lastSegment } from '../declaration/declaration.ts'
import type { RevisionContents } from './revisionContent.ts'

/** A delivered revision in the form in which it can be handed on: the file itself, or a folder as an archive. */
export interface RevisionFile {
  filename: string
  /** Where a single file lay in its workspace; null for an archive. */
  sourcePath: string | null
  /** Where everything in it lay. */
  memberPaths: string[]
  /** Null when the bytes can't be had. */
  open(): Promise<Readable | null>
}

export type GetRevisionAsFile = (
  projectName: string,
  deliveryId: string,
  revision: number,
) => Promise<RevisionFile>

export function createGetRevisionAsFile(contents: RevisionContents): GetRevisionAsFile {
  return async (projectName, deliveryId, revision) => {
    const { delivery, index } = await contents.getDeliveryRevisionContent(projectName, deliveryId, revision)
    const { sourceKind, sourceKey } = delivery
    const name = lastSegment(sourceKey)
    if (sourceKind === 'file') {
      return {
        filename: name,
        sourcePath: sourceKey,
        memberPaths: [sourceKey],
        open: async () => (await contents.openMemberStream(index.members[0]!))?.stream ?? null,
      }
    }
    return {
      filename: `${name}.zip`,
      sourcePath: null,
      memberPaths: index.members.map(({ path }) => `${sourceKey}/${path}`),
      open: () => openArchive(contents, index, { folderName: name }),
    }
  }
}
