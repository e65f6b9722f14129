import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import { entryOf } from '../content/capture.ts'
import { lastSegment } from '../declaration/declaration.ts'
import type { DeliveryStore } from '../store/deliveryStores.ts'
import type { Delivery, Revision } from '../store/revisions.ts'

export type DeliveryState =
  | 'active'
  /** It can't be had at present. */
  | 'withdrawn'
  /** A later revision has taken the shown one back. */
  | 'undone'

/** A revision of a delivery as the pages show it among artifacts; its contents are read by themselves. */
export type DeliveryEnvelope = ReturnType<typeof buildDeliveryEnvelope>

/** `revision` has the contents; `shownRevision` is another one only for a withdrawal, which has none. */
export function buildDeliveryEnvelope({
  delivery,
  revision,
  shownRevision = revision.revision,
  state = 'active',
}: {
  delivery: Delivery
  revision: Revision
  shownRevision?: number
  state?: DeliveryState
}) {
  const { declaration, revision: contentRevision, treeDigest, fileCount, totalBytes, createdAt } = revision
  const source = declaration?.source
  const isFolder = (source?.kind ?? delivery.sourceKind) === 'directory'
  const path = delivery.sourceKey
  const entry = revision.entry ?? (declaration ? entryOf(declaration) : lastSegment(path))
  const binding = declaration?.contractBinding
  return {
    protocol: 'mivo-artifact',
    protocolVersion: '1',
    id: `delivery:${delivery.id}`,
    type: inferPrimitiveFromExtension(entry),
    purpose: 'deliverable',
    displayTier: 'gallery',
    title: revision.title || entry,
    summary: revision.summary ?? '',
    status: 'ready',
    saveState: 'saved',
    delivery: {
      id: delivery.id,
      revision: shownRevision,
      contentRevision,
      currentRevision: delivery.currentRevision,
      stateSeq: delivery.stateSeq,
      state,
      kind: source?.kind ?? delivery.sourceKind,
    },
    fileRefs: [
      {
        role: 'entry',
        deliveryId: delivery.id,
        revision: contentRevision,
        path: entry,
        name: entry,
        ...revision.entryFileRef,
      },
    ],
    preview: { state: 'pending' },
    source: isFolder ? { kind: 'delivery', root: path } : { kind: 'delivery', path },
    createdAt,
    updatedAt: createdAt,
    ...(binding && { artifactType: binding.artifactType, contract: { status: 'bound', ...binding } }),
    ...(isFolder
      ? { bundle: { root: path, entry, fileCount, totalBytes, treeDigest } }
      : { file: { path, sizeBytes: totalBytes } }),
  }
}

/** The revision whose contents stand for a shown one; null when there is none. */
export function contentOf(store: DeliveryStore, shown: Revision | null): Revision | null {
  if (shown?.kind !== 'withdraw') return shown
  return store.getLatestContentRevision(shown.deliveryId, { atOrBelow: shown.revision })
}

const PRIMITIVES = {
  spreadsheet: ['.xlsx', '.xls', '.xlsm'],
  table: ['.csv', '.tsv'],
  report: ['.md', '.txt'],
  image: ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.svg'],
  'pdf-preview': ['.pdf'],
  html: ['.html', '.htm'],
  json: ['.json'],
}

/** How the page draws what lies at a path. */
export function inferPrimitiveFromExtension(path: string): string {
  const extension = fileExtension(path)
  return Object.entries(PRIMITIVES).find(([, known]) => known.includes(extension))?.[0] ?? 'file'
}
