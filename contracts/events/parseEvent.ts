/*
 * Validates an unknown value in two steps: the schema settles the shape, then the checks below
 * compare fields with one another. Subject and owner are compared first, then the type selects a
 * check of releases, evidence or coverage. The first broken rule throws through refuseIf, so later
 * checks can rely on earlier ones having held.
 */
import { isTimeZone } from '../isTimeZone.ts'
import { type EnterpriseEvent, enterpriseEventSchema } from './enterpriseEvents.ts'

/**
 * The event, when its shape and everything that its fields say of one another hold; otherwise it throws, for
 * nothing is repaired. Whoever acts on target evidence still has to look it up.
 */
export function parseEvent(value: unknown): EnterpriseEvent {
  const event = enterpriseEventSchema.parse(value)
  // A payload without a catalogId is taken to describe a run, so the subject must then carry the
  // runId.
  const subjectId = 'catalogId' in event.data ? event.data.catalogId : event.data.runId
  refuseIf(event.subject.id !== subjectId, 'Subject and data identity mismatch')
  if ('ownerCompanyId' in event.data) {
    const owner = event.data.ownerCompanyId
    refuseIf(owner !== null && owner !== event.scope.identity.companyId, 'Owner is outside company')
  }
  switch (event.type) {
    case 'kavro.playbook.target.changed.v1':
      refuseIf(isSameRelease(event.data.previous, event.data.target), 'Target has not changed')
      break
    case 'kavro.playbook.definition.ready.v1':
    case 'kavro.playbook.sync.failed.v1':
    case 'kavro.playbook.definition.removed.v1':
      checkEvidence(event.data, event.causationId)
      break
    case 'kavro.routine.run.missed.v1':
      checkCoverage(event.data, event.occurredAt)
      break
  }
  return event
}

type DataOf<Type extends EnterpriseEvent['type']> = Extract<EnterpriseEvent, { type: Type }>['data']
type Release = DataOf<'kavro.playbook.target.changed.v1'>['target']

/**
 * Optional chaining lets null stand for no release: two nulls are the same, while null and a
 * release differ because undefined never equals a version string.
 */
function isSameRelease(one: Release, other: Release): boolean {
  return (
    one?.version === other?.version &&
    one?.manifestHash === other?.manifestHash &&
    one?.checksum === other?.checksum
  )
}

function checkEvidence(
  {
    targetRevision,
    targetEvidence,
  }: Pick<DataOf<'kavro.playbook.definition.ready.v1'>, 'targetRevision' | 'targetEvidence'>,
  cause: string | null,
): void {
  // Both must be null or both set; a revision of '2' with null evidence gives true !== false, and
  // is refused.
  refuseIf(
    (targetRevision === null) !== (targetEvidence === null),
    'Target revision requires matching evidence',
  )
  refuseIf(
    targetEvidence?.kind === 'event' && targetEvidence.id !== cause,
    'Target event must match direct cause',
  )
}

function checkCoverage(data: DataOf<'kavro.routine.run.missed.v1'>, occurredAt: string): void {
  const scheduled = Date.parse(data.scheduledFor)
  const through = Date.parse(data.coveredThrough)
  // Offsets may differ between the times, so they are compared as milliseconds; as text,
  // 09:00+08:00 would sort after 01:00Z although they are the same moment.
  refuseIf(scheduled > through || through > Date.parse(occurredAt), 'Invalid coverage end')
  const { coveredFrom } = data
  refuseIf(coveredFrom !== null && Date.parse(coveredFrom) > scheduled, 'Invalid coverage start')
  refuseIf(data.countAccuracy === 'exact' && coveredFrom === null, 'Exact count requires a known start')
  refuseIf(!isTimeZone(data.timezone), 'Unknown time zone')
}

function refuseIf(wrong: boolean, message: string): void {
  if (wrong) throw new Error(message)
}
