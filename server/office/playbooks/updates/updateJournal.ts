import { join } from 'node:path'
import { isJsonObject, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Assistant, PlaybookFact } from '../../assistant/index.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { contentHashOf, type PlaybookChange, type PlaybookOverride } from './mergePlaybook.ts'
import type { Projection } from './projection.ts'
import type { UpdatePlan } from './updatePlan.ts'

/** An update that is at work, or has stopped halfway. */
export interface UpdateOperation {
  id: string
  status: 'running' | 'failed'
  /** How everything was before its first change, with what people had made of it: there a recovery leads back. */
  before: Projection
  /** How it should have become, so that its own half is never taken for somebody's work. */
  intended: Projection
  changes: PlaybookChange[]
}

export type ApplicationStatus =
  | 'APPLIED'
  | 'APPLIED_WITH_OVERRIDES'
  | 'APPLYING'
  | 'FAILED_PARTIAL'
  | 'AWAITING_CONFIRMATION'
  | 'BASELINE_REQUIRED'

/** What is known of the releases of a playbook that were applied here. */
export interface UpdateJournal {
  identity: string
  /** The playbook as far as others have to know it, also when it isn't there any more. */
  playbook: Pick<PlaybookRecord, 'id' | 'source' | 'manifestHash' | 'cloud'> & {
    manifest: { meta: { version: string } }
  }
  /** Of the release that was last applied whole, like the next ones. */
  baseline?: Projection
  appliedSnapshot?: Projection
  appliedVersion?: string
  appliedHash?: string
  status: ApplicationStatus
  overrides: PlaybookOverride[]
  operation: UpdateOperation | null
  /** Waits for a yes. */
  pendingPlan?: UpdatePlan | undefined
  /** The fingerprints of all skills that releases have brought: a copy with one of them is nobody's own work. */
  releasedSkills: string[]
  sequence: number
  updatedAt: string
  localEpoch?: string
  pendingFacts?: PlaybookFact[]
}

export interface JournalNeeds {
  assistant: Pick<Assistant, 'applicationFact' | 'flushFactJournal'>
  identity: Pick<Identity, 'currentEpoch'>
}

export type UpdateJournals = ReturnType<typeof createUpdateJournals>

/** One playbook under one owner: what comes from here and from the organisation may have the same id. */
export function identityOf({ id, source, cloud }: Pick<PlaybookRecord, 'id' | 'source' | 'cloud'>): string {
  return [source, cloud?.catalog_id || id, cloud?.owner_company_id || 'platform'].join(':')
}

export function createUpdateJournals(
  { log, paths, stateFiles }: Pick<Environment, 'log' | 'paths' | 'stateFiles'>,
  needs: JournalNeeds,
) {
  const folder = () => join(paths.getLocalPlaybooksStateDir(), 'updates')
  const pathOf = (identity: string) => join(folder(), `${contentHashOf(identity)}.json`)

  /** Null without one. Fails when it can't be read. */
  async function read(identity: string): Promise<UpdateJournal | null> {
    const stored = await stateFiles.read(pathOf(identity))
    return isJsonObject(stored) ? (stored as unknown as UpdateJournal) : null
  }

  /** What others have to know of it is written down together with it. */
  function withFact(journal: UpdateJournal): UpdateJournal {
    const next = { ...journal, updatedAt: new Date().toISOString() }
    const fact = needs.assistant.applicationFact(journal.playbook, next)
    if (!fact) return next
    const earlier = (journal.pendingFacts ?? []).filter(
      ({ key }) => key !== fact.key && key.startsWith(`${next.localEpoch}/`),
    )
    return { ...next, pendingFacts: [...earlier, fact] }
  }

  async function list(): Promise<UpdateJournal[]> {
    const names = await readFolder(folder())
    const journals: UpdateJournal[] = []
    for (const name of names.filter((each) => each.endsWith('.json'))) {
      const stored = await stateFiles.read(join(folder(), name)).catch((error: unknown) => {
        log.warn('[Playbook] An update journal can’t be read:', messageOf(error))
      })
      if (isJsonObject(stored)) journals.push(stored as unknown as UpdateJournal)
    }
    return journals
  }

  return {
    read,

    /** Where lies what a failed update has to give back. It goes where the journal goes. */
    folderOf: (identity: string) => join(paths.getReplacedSkillsDir(), contentHashOf(identity)),

    /** Each change is made to what the one before has written. */
    async change(
      identity: string,
      change: (journal: UpdateJournal | null) => UpdateJournal,
    ): Promise<UpdateJournal> {
      const path = pathOf(identity)
      const next = await stateFiles.update(
        path,
        (stored) => {
          const present = isJsonObject(stored) ? (stored as unknown as UpdateJournal) : null
          const { localEpoch, pendingFacts, sequence = 0 } = present ?? {}
          // These belong to the file, whatever its changes know of them.
          const facts = { ...(localEpoch && { localEpoch }), ...(pendingFacts && { pendingFacts }) }
          return withFact({ ...change(present), ...facts, sequence: sequence + 1 })
        },
        { mode: 0o600 },
      )
      if (!next.pendingFacts?.length) return next
      try {
        const { pendingFacts = [] } = await needs.assistant.flushFactJournal(path)
        return { ...next, pendingFacts: pendingFacts as PlaybookFact[] }
      } catch (error) {
        // They stay in the file, and the next start goes on with them.
        log.warn('[MivoEvents] Pending application fact:', messageOf(error))
        return next
      }
    },

    /** As `enterPresentEpoch` of the states. */
    async enterPresentEpoch(identity: string): Promise<void> {
      const present = needs.identity.currentEpoch()?.localEpoch
      const enter = (stored: unknown) => {
        const { localEpoch } = recordOf(stored)
        if (!present || !localEpoch || localEpoch === present) return undefined
        return { ...recordOf(stored), localEpoch: present, pendingFacts: [] }
      }
      await stateFiles.update(pathOf(identity), enter, { mode: 0o600 })
    },

    list,
  }
}
