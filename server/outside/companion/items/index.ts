/*
 * Builds one source for each kind of item, the file manifests, and the projector that mirrors the
 * sources. The sources are made first, as manifests and projector are given the same list of them.
 * A change goes from the projector to the manifests, if its kind has files, and then on to the
 * caller's `onItemChanged`.
 */
import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { Environment } from '../../../base/environment.ts'
import type { CompanionStore } from '../store/index.ts'
import { createFileManifests, type FileManifests } from './fileManifests.ts'
import { createItemProjector, type ItemProjector, type ProjectorParts } from './itemProjector.ts'
import type { ItemSource } from './itemSource.ts'
import { createOutputFiles, type OutputFilesNeeds } from './outputFiles.ts'
import { type AnswerSourceNeeds, createAnswerSource } from './sources/answerSource.ts'
import { type ConversationNeeds, createConversations } from './sources/conversations.ts'
import { createDecisionSource } from './sources/decisionSource.ts'
import { createRoutineSource, type RoutineSourceNeeds } from './sources/routineSource.ts'
import { createTurnSource } from './sources/turnSource.ts'
import { createWorkSource, type WorkSourceNeeds } from './sources/workSource.ts'

export type ItemsNeeds = AnswerSourceNeeds &
  ConversationNeeds &
  OutputFilesNeeds &
  RoutineSourceNeeds &
  WorkSourceNeeds

interface Parts extends Omit<ProjectorParts, 'log' | 'sources'> {
  store: CompanionStore
  /** The owner's devices have files to fetch. */
  onFilesChanged(ownerUserId: string): void
}

/** What concerns each owner, mirrored from where it is kept, with the files that came of it. */
export interface Items {
  projector: ItemProjector
  files: FileManifests
  sourceFor(kind: ItemKind): ItemSource
}

export function createItems({ log }: Pick<Environment, 'log'>, needs: ItemsNeeds, parts: Parts): Items {
  const { store, now, onItemChanged, onFilesChanged } = parts
  const outputs = createOutputFiles(needs)
  const conversations = createConversations(needs, store)
  // The record has to name each kind, so `sourceFor` and the lookup by `change.kind` need no case
  // for a missing one. A round of the projector takes the sources in this order, works first.
  const sources: Record<ItemKind, ItemSource> = {
    work: createWorkSource(needs, outputs),
    routine: createRoutineSource(needs),
    decision: createDecisionSource(conversations),
    turn: createTurnSource({ ...outputs, conversations }),
    answer: createAnswerSource(needs, { ...outputs, store, now }),
  }
  const all = Object.values(sources)
  const files = createFileManifests({
    store,
    log,
    now,
    sources: all,
    onChanged: onFilesChanged,
    isSystemPath: needs.deliveries.isSystemMemberPath,
  })
  const projector = createItemProjector({
    ...parts,
    log,
    sources: all,
    // Has to stand after `...parts`: before it, the caller's own handler would take its place and
    // no change would register files.
    onItemChanged(change) {
      // Not waited for: the projector is telling of a committed change here, and the caller hears
      // of it at once.
      if (sources[change.kind].files) void files.register(change.itemId)
      onItemChanged(change)
    },
  })
  return { projector, files, sourceFor: (kind) => sources[kind] }
}
