import type { Readable } from 'node:stream'
import type { Versions } from '../../versions/index.ts'
import type { Member, MemberIndex, MemberIndexes } from '../content/memberIndexes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import type { Delivery, Revision } from '../store/revisions.ts'

export interface RevisionContentNeeds {
  versions: Pick<Versions, 'openBlobReadStream'>
}

export interface OpenedRevision {
  delivery: Delivery
  revision: Revision
  index: MemberIndex
}

/** The bytes of every revision, whether it is current, old or withdrawn; never those of the workspace. */
export interface RevisionContents {
  getDeliveryRevisionContent(
    projectName: string,
    deliveryId: string,
    revision: number,
  ): Promise<OpenedRevision>
  /** All of it, or from the first to the last byte that are named. Null when the bytes can't be had. */
  openMemberStream(
    member: Member,
    range?: { start?: number; end?: number },
  ): Promise<{ stream: Readable; size: number } | null>
}

export function createRevisionContents(
  needs: RevisionContentNeeds,
  { existing }: Pick<DeliveryStores, 'existing'>,
  { loadMemberIndex }: Pick<MemberIndexes, 'loadMemberIndex'>,
): RevisionContents {
  const notFound = (message: string) => new DeliveryError(DELIVERY_ERROR_CODES.NOT_FOUND, message)
  return {
    async getDeliveryRevisionContent(projectName, deliveryId, number) {
      const store = existing(projectName)
      const delivery = store?.getDelivery(deliveryId)
      if (!store || delivery?.workspaceId !== projectName) throw notFound('没有这份成果')
      const revision = store.getRevision(deliveryId, number)
      if (!revision?.indexHash) throw notFound('这个版本没有可读内容')
      return { delivery, revision, index: await loadMemberIndex(revision.indexHash) }
    },
    openMemberStream: ({ sha256, sizeBytes }, range = {}) =>
      needs.versions.openBlobReadStream(sha256, { expectedSize: sizeBytes, ...range }),
  }
}
