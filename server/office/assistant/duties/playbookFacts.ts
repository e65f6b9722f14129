/*
 * Turns what happens to an organisation's playbooks into rows of mivo_events, each under a key by
 * which a repetition finds the row that is already there. syncFact and applicationFact build the
 * data and hand it to prepareFact, which stores a pending event or answers the stored one.
 * commitFact then marks it as committed and, when an application has changed, carries its status
 * over to mivo_work. Keys, revisions and works are all bound to a local epoch and a catalog id,
 * and both steps check that epoch against the current one first. Each step reads and writes within
 * one transaction.
 */
import { createHash, randomUUID } from 'node:crypto'
import {
  type ApplicationState,
  applicationStates,
  type EnterpriseEvent,
  eventTypes,
} from '../../../../contracts/events/enterpriseEvents.ts'
import { parseEvent } from '../../../../contracts/events/parseEvent.ts'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Facts } from './facts.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Works } from './works.ts'
import type { WorkTurns } from './workTurns.ts'

export const BLUEPRINT_DUTY = 'blueprint-maintenance'
/**
 * Taken by position, and the gaps skip entries: a reordered eventTypes would give these names
 * other types without any error here.
 */
const [, DEFINITION_READY, SYNC_FAILED, APPLICATION_CHANGED, , , DEFINITION_REMOVED] = eventTypes
/** What comes and goes, and may come again: only a repetition of the latest of its kind is the same fact. */
const COMING_AND_GOING: readonly (readonly string[])[] = [
  [DEFINITION_READY, DEFINITION_REMOVED],
  [APPLICATION_CHANGED],
]

type PlaybookEvent = Extract<EnterpriseEvent, { subject: { kind: 'playbook' } }>
type LocalScope = NonNullable<ReturnType<Identity['localScope']>>

/** Something that has happened to a playbook of the organisation, before it is written down for good. */
export interface PlaybookFact {
  /** The same for the same state of things. */
  key: string
  event: PlaybookEvent
}

/** A playbook as the organisation lists it, and as its marker in the folder says. */
export interface CloudEntry extends Record<string, unknown> {
  id: string
}

/**
 * What the caller already knows. A scope left out is looked up, while null says that nobody
 * belongs to an organisation, and then there is no fact.
 */
interface SyncContext {
  scope?: LocalScope | null
  manifestHash?: string
  code?: string
  syncRunId?: string
  observedConfigVersion?: unknown
  targetEvidenceByCatalog?: Readonly<Record<string, TargetEvidence>>
}

/**
 * What the organisation asked for at one catalog id: the release before and the release after. A
 * null target stands for a playbook that was taken away.
 */
interface TargetEvidence {
  id: string
  kind: 'event' | 'snapshot'
  playbookKey: string
  revision: string
  previous: object | null
  target: object | null
}

/** What an application says of itself, in whatever file it keeps its state. */
interface ApplicationFacts {
  status?: string | undefined
  localEpoch?: string | undefined
  appliedVersion?: string | null | undefined
  appliedHash?: string | null | undefined
  operation?: { id: string } | null | undefined
  pendingPlan?: { conflicts?: readonly unknown[] } | null | undefined
  overrides?: readonly unknown[] | undefined
}

interface AppliedPlaybook {
  id: string
  source: string
  manifestHash: string
  manifest: { meta: { version: string } }
  cloud?: { catalog_id?: string; owner_company_id?: string | null; orgId?: string | undefined } | undefined
}

export interface PlaybookFactsNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch' | 'kavroDb' | 'localScope'>
}

/**
 * What happens to the playbooks that the organisation provides. Whoever changes something writes the fact into its own
 * file first, together with the change, and only then here: a kill in between loses neither.
 */
export interface PlaybookFacts {
  /** Null for what the organisation couldn't use, and where nobody belongs to one. */
  syncFact(
    entry: CloudEntry,
    action: 'installed' | 'updated' | 'failed' | 'removed',
    context?: SyncContext,
  ): PlaybookFact | null
  /** Null for a playbook that isn't the organisation's. Notes in the state to which time it belongs. */
  applicationFact(playbook: AppliedPlaybook, state: ApplicationFacts): PlaybookFact | null
  /** Answers the id under which it is known. */
  commitFact(fact: PlaybookFact | null): string | null
}

interface EventRow {
  eventId: string
  type: string
  idempotencyKey: string
  payload: string
  revision: number
  status: string
}

export function createPlaybookFacts(
  { log }: Pick<Environment, 'log'>,
  needs: PlaybookFactsNeeds,
  { prepare, inTransaction }: ProactiveDatabase,
  parts: {
    recordIdentityBlock(code: string, epoch: string): void
    facts: Pick<Facts, 'keepFact'>
    works: Pick<Works, 'noteEvent'>
    workTurns: Pick<WorkTurns, 'hasUser'>
  },
): PlaybookFacts {
  const findByKey = (key: string) =>
    prepare<EventRow>('SELECT * FROM mivo_events WHERE idempotencyKey = ?').get(key)
  const subjectOf = ({ scope, subject }: PlaybookEvent) => ({
    localEpoch: scope.binding.localEpoch!,
    catalogId: subject.id,
  })
  // Counts through the facts of this duty about one catalog id, whatever their type, and begins
  // with 1. It has to run in the same transaction as the insert, or two facts could get the same
  // number.
  const nextRevision = (subject: { localEpoch: string; catalogId: string }) =>
    prepare<{ next: number }>(
      `SELECT COALESCE(MAX(revision), 0) + 1 AS next FROM mivo_events
       WHERE localEpoch = @localEpoch AND catalogId = @catalogId AND dutyId = '${BLUEPRINT_DUTY}'`,
    ).get(subject)!.next

  /** A playbook that was taken back and is granted again is there anew, although it is the same release. */
  function keyOf(key: string, type: string, subject: { localEpoch: string; catalogId: string }): string {
    // Types outside these groups, such as a failed sync, keep their plain key, so the same failure
    // finds its first row however much later it comes.
    const kinds = COMING_AND_GOING.find((types) => types.includes(type))
    if (!kinds) return key
    const latest = prepare<EventRow>(
      `SELECT * FROM mivo_events WHERE localEpoch = @localEpoch AND catalogId = @catalogId
       AND type IN ('${kinds.join("', '")}') ORDER BY rowid DESC LIMIT 1`,
    ).get(subject)
    // The suffix is cut off before comparing. Ready at revision 1, removed at 2 and ready again:
    // the plain key belongs to row 1, so the new one ends in #3. When that is reported once more,
    // it equals the latest without its #3, and gets the key with #3 back.
    if (latest?.idempotencyKey.replace(/#\d+$/, '') === key) return latest.idempotencyKey
    // With the plain key, prepareFact would find the old row and answer its event instead of
    // recording a new one.
    return findByKey(key) ? `${key}#${nextRevision(subject)}` : key
  }

  function insert({ key, event }: PlaybookFact, status: 'pending' | 'committed', revision: number): void {
    const { localEpoch, catalogId } = subjectOf(event)
    parts.facts.keepFact({ event, key, revision, status, dutyId: BLUEPRINT_DUTY, catalogId }, localEpoch)
  }

  // Answers the event that is stored for this state of things, or stores a new one as pending.
  // Asking again gives the same event id, so a caller that was stopped before commitFact can
  // simply start over.
  function prepareFact(
    type: PlaybookEvent['type'],
    data: Record<string, unknown> & { catalogId: string },
    scope: LocalScope | null,
  ): PlaybookFact | null {
    if (!scope) return null
    const { localEpoch } = scope.binding
    needs.identity.assertCurrentEpoch(localEpoch)
    const subject = { localEpoch, catalogId: data.catalogId }
    return inTransaction(() => {
      const key = keyOf(baseKeyOf(type, data, localEpoch), type, subject)
      const known = findByKey(key)
      if (known) return { key, event: JSON.parse(known.payload) as PlaybookEvent }
      const revision = nextRevision(subject)
      const evidence = data.targetEvidence as { kind: string; id: string } | null | undefined
      const event = parseEvent({
        eventId: randomUUID(),
        type,
        schemaVersion: 1,
        source: 'tembry',
        occurredAt: new Date().toISOString(),
        scope,
        subject: { kind: 'playbook', id: data.catalogId, revision: String(revision) },
        correlationId: randomUUID(),
        causationId: evidence?.kind === 'event' ? evidence.id : null,
        data,
      }) as PlaybookEvent
      insert({ key, event }, 'pending', revision)
      return { key, event }
    })
  }

  /** What a file says of an application counts for its work, unless something newer does already. */
  function project(event: PlaybookEvent): void {
    if (event.type !== APPLICATION_CHANGED) return
    const { localEpoch, catalogId } = subjectOf(event)
    const workKey = `${localEpoch}/${catalogId}/${BLUEPRINT_DUTY}`
    const revision = Number(event.subject.revision)
    // The condition keeps a late fact from undoing a newer one: once revision 5 is noted, revision
    // 4 changes nothing. Where there is no work yet, no row is touched.
    prepare(
      `UPDATE mivo_work SET state = @state, lastApplicationRevision = @revision, updatedAt = @updatedAt
       WHERE workKey = @workKey AND lastApplicationRevision < @revision`,
    ).run({
      workKey,
      revision,
      state: STATES[event.data.status] ?? 'waiting_user',
      updatedAt: new Date().toISOString(),
    })
    // They are talking about it, and hear it there.
    if (parts.workTurns.hasUser(workKey)) parts.works.noteEvent(workKey, event.eventId)
  }

  // May be called again with the same fact: its row is found, and neither its status nor the work
  // changes a second time.
  function commitFact(fact: PlaybookFact | null): string | null {
    if (!fact) return null
    const event = parseEvent(fact.event) as PlaybookEvent
    needs.identity.assertCurrentEpoch(event.scope.binding.localEpoch)
    return inTransaction(() => {
      // The event id says exactly which row is meant. The key catches the same state of things
      // stored under another id, and then that other id is answered.
      const known =
        prepare<EventRow>('SELECT * FROM mivo_events WHERE eventId = ?').get(event.eventId) ??
        findByKey(fact.key)
      // Nothing was prepared in this database, so the event is stored as it was handed in, and
      // committed at once.
      if (!known) {
        insert({ key: fact.key, event }, 'committed', nextRevision(subjectOf(event)))
        project(event)
        return event.eventId
      }
      // One id must not stand for two contents. A row found by its key alone isn't compared, since
      // its id differs anyway.
      if (known.eventId === event.eventId && !isSameJson(JSON.parse(known.payload), event)) {
        const code = 'EVENT_ID_CONTENT_CONFLICT'
        throw new AppError(code, code, { statusCode: 409 })
      }
      // Only the step from pending to committed counts as a change. A repeated commit changes zero
      // rows and projects nothing, and what is projected is the stored payload, not the one handed
      // in.
      const isNew = prepare(
        `UPDATE mivo_events SET status = 'committed' WHERE eventId = ? AND status = 'pending'`,
      ).run(known.eventId).changes
      if (isNew > 0) project(JSON.parse(known.payload) as PlaybookEvent)
      return known.eventId
    })
  }

  /** Of a matching target alone: what the organisation has asked for meanwhile says nothing about this release. */
  function evidenceFor(
    entry: CloudEntry,
    release: object,
    isRemoval: boolean,
    found?: TargetEvidence,
  ): { targetRevision: string | null; targetEvidence: object | null } {
    // For a removal the target has to be null, and previous is the release that went. Otherwise
    // target is the release that came. Whatever is missing here ends in no evidence, and revision
    // and evidence are then both null.
    const seen = isRemoval ? found?.target === null && found.previous : found?.target
    const isMeant =
      found &&
      found.id.length <= 200 &&
      found.playbookKey === entry.id &&
      seen &&
      isSameRelease(seen, release)
    if (!isMeant) return { targetRevision: null, targetEvidence: null }
    return { targetRevision: found.revision, targetEvidence: { kind: found.kind, id: found.id } }
  }

  const syncFact: PlaybookFacts['syncFact'] = (entry, action, context = {}) => {
    const catalogId = stringOf(entry.catalog_id)
    const scope = context.scope === undefined ? needs.identity.localScope() : context.scope
    if (!catalogId || !scope) return null
    const { code = 'SYNC_FAILED', syncRunId = randomUUID() } = context
    const checksum = stringOf(entry.checksum)
    const release = {
      version: entry.version,
      manifestHash: context.manifestHash ?? entry.manifest_hash ?? entry.manifestHash,
      checksum: checksum.startsWith('sha256:') ? checksum : `sha256:${checksum}`,
    }
    // A removal that failed is recorded as a failed sync, but its evidence is still that of a
    // removal.
    const isRemoval = action === 'removed' || (action === 'failed' && code === 'REMOVE_FAILED')
    const observed =
      context.observedConfigVersion ?? needs.identity.kavroDb.getConfigVersion(scope.identity.orgId!)
    const data = {
      catalogId,
      ownerCompanyId: entry.owner_company_id ?? null,
      playbookKey: entry.id,
      syncRunId,
      ...evidenceFor(entry, release, isRemoval, context.targetEvidenceByCatalog?.[catalogId]),
      observedConfigVersion: Number(observed) || 0,
    }
    try {
      if (action === 'failed') {
        const attempt = { attemptedRelease: release, errorCode: code, retryable: true }
        return prepareFact(SYNC_FAILED, { ...data, ...attempt }, scope)
      }
      return action === 'removed'
        ? prepareFact(DEFINITION_REMOVED, { ...data, previousRelease: release }, scope)
        : prepareFact(DEFINITION_READY, { ...data, release }, scope)
    } catch (error) {
      // A stale epoch is left to the caller. Any other error of prepareFact is recorded as an
      // identity block and logged, and the caller gets null as if there were nothing to tell.
      if (codeOf(error) === 'STALE_LOCAL_EPOCH') throw error
      parts.recordIdentityBlock('BLUEPRINT_EVENT_EVIDENCE_INVALID', scope.binding.localEpoch)
      log.warn('[MivoEvents] Invalid blueprint evidence', entry.id, messageOf(error))
      return null
    }
  }

  return {
    syncFact,
    commitFact,

    applicationFact(playbook, state) {
      const { cloud, manifest, manifestHash } = playbook
      const { status, appliedVersion, appliedHash } = state
      const isTold = applicationStates.some((known) => known === status)
      if (playbook.source !== 'cloud' || !cloud?.catalog_id || !cloud.orgId || !isTold) return null
      const scope = needs.identity.localScope()
      // This covers a missing scope too: cloud.orgId isn't empty here, and undefined never equals
      // it.
      if (scope?.identity.orgId !== cloud.orgId) return null
      // A state that names an epoch must belong to the current one before it is overwritten. The
      // assignment changes the caller's own object, and so binds a state that had no epoch yet.
      if (state.localEpoch) needs.identity.assertCurrentEpoch(state.localEpoch)
      state.localEpoch = scope.binding.localEpoch
      const data = {
        catalogId: cloud.catalog_id,
        ownerCompanyId: cloud.owner_company_id ?? null,
        playbookKey: playbook.id,
        receivedRelease: { version: manifest.meta.version, manifestHash },
        appliedRelease:
          appliedVersion && appliedHash ? { version: appliedVersion, manifestHash: appliedHash } : null,
        status: status as ApplicationState,
        operationId: state.operation?.id ?? null,
        conflictCount: state.pendingPlan?.conflicts?.length ?? 0,
        overrideCount: state.overrides?.length ?? 0,
      }
      return prepareFact(APPLICATION_CHANGED, data, scope)
    },
  }
}

/**
 * What is missing here, such as AWAITING_CONFIRMATION, becomes waiting_user in project.
 */
const STATES: Partial<Record<ApplicationState, string>> = {
  APPLIED: 'done',
  APPLIED_WITH_OVERRIDES: 'done',
  APPLYING: 'applying',
}

const isSameJson = (one: unknown, other: unknown) => canonicalJson([one]) === canonicalJson([other])

/**
 * Compares version, manifest hash and checksum and ignores all other fields. The prefix is dropped
 * on both sides, so sha256:abc equals abc.
 */
function isSameRelease(one: object, other: object): boolean {
  const fieldsOf = ({ version, manifestHash, checksum }: Record<string, unknown>) => [
    version,
    manifestHash,
    stringOf(checksum).replace(/^sha256:/, ''),
  ]
  return isSameJson(fieldsOf(one as never), fieldsOf(other as never))
}

/**
 * The data carries its release under one of these four names, depending on the type. Epoch e1,
 * catalog id c1 and hash h1 give e1/c1/h1/, then the type and its detail.
 */
function baseKeyOf(type: string, data: Record<string, unknown>, localEpoch: string): string {
  const { release, attemptedRelease, receivedRelease, previousRelease } = data
  const { manifestHash } = recordOf(release ?? attemptedRelease ?? receivedRelease ?? previousRelease)
  return `${localEpoch}/${data.catalogId}/${manifestHash}/${type}${detailOf(type, data)}`
}

function detailOf(type: string, data: Record<string, unknown>): string {
  if (type === APPLICATION_CHANGED) {
    // The hash covers the whole data in the order in which applicationFact lists it. A conflict
    // count that goes from 0 to 1 makes a new key, but so would a field added or moved there, even
    // for an unchanged state.
    return `:${createHash('sha256').update(JSON.stringify(data)).digest('hex')}`
  }
  // The same release taken back at config version 7 and again at 9 makes two facts.
  if (type === DEFINITION_REMOVED) return `:${data.observedConfigVersion}`
  // Keeps a failed removal apart from a failed installation of the same manifest. Other error
  // codes share one key, so a second failure answers the first fact, with the code of that time.
  return type === SYNC_FAILED && data.errorCode === 'REMOVE_FAILED' ? ':REMOVE_FAILED' : ''
}
