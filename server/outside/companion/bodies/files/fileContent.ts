import type { Readable } from 'node:stream'
import { FILE_LIMITS } from '../../../../../contracts/body/bodyProtocol.ts'
import type { Deliveries } from '../../../../records/deliveries/index.ts'
import type { FileEntry } from '../../items/outputFiles.ts'

export interface FileContentNeeds {
  deliveries: Pick<Deliveries, 'findMember' | 'getDeliveryRevisionContent' | 'openMemberStream'>
}

/**
 * The bytes of a delivered file, just as they were when its item closed; null when they can't be had any more. Nothing
 * is ever read from the workspace.
 */
export async function openFileContent(
  { deliveries }: FileContentNeeds,
  { ref, path, sha256, bytes }: FileEntry,
): Promise<Readable | null> {
  const { projectName, deliveryId, revision, member: name } = ref
  const opened = await deliveries
    .getDeliveryRevisionContent(projectName, deliveryId, revision)
    .catch(() => null)
  const source = opened?.revision.declaration?.source
  if (!opened || !source || opened.delivery.status === 'withdrawn') return null
  const declared = source.kind === 'file' ? source.path : [source.root, name].filter(Boolean).join('/')
  const member = declared === path && name ? deliveries.findMember(opened.index, name) : null
  const isSame = member?.sha256 === sha256 && member.sizeBytes === bytes && bytes <= FILE_LIMITS.bytesMax
  return isSame ? ((await deliveries.openMemberStream(member))?.stream ?? null) : null
}
