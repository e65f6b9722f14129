import { contentHash, parseJsonInput, toFingerprint } from '../../../base/data/canonicalJson.ts'
import type { ActorKind, FactStatus } from '../vocabulary.ts'
import { readJson } from './normalise.ts'

/** Where a fact comes from. The host fills it in; a session can't say it of itself. */
export interface Provenance {
  workspaceId: string | null
  employeeId: string | null
  runId: string | null
  conversationId: string | null
  /** Name and version of the skill that wrote the fact. */
  skillRef: string | null
}

/** One stamped fact about one subject. Its content never changes; a later one may supersede it. */
export interface Fact extends Provenance {
  id: string
  factType: string
  subjectKey: string
  /** Free fields, nearly always an object. */
  payload: unknown
  status: FactStatus
  supersedesId: string | null
  actorKind: ActorKind
  /** Who stamped it: a person, or a rule by its name. May be an id, which nobody is shown. */
  confirmedBy: string
  confirmedAt: string
  /** The credential of the stamp: the interaction in which the person confirmed, or the rule's version. */
  confirmationRef: string
  createdAt: string
  /** Null only for rows of an earlier release until they are filled in. */
  contentHash: string | null
  /** The part of the hash that people are shown. */
  fingerprint: string | null
  /** Hash of the record version that this fact signed. */
  boundRecordHash: string | null
}

export interface FactRow {
  id: string
  fact_type: string
  subject_key: string
  payload: string
  status: FactStatus
  supersedes_id: string | null
  workspace_id: string | null
  employee_id: string | null
  run_id: string | null
  conversation_id: string | null
  skill_ref: string | null
  actor_kind: ActorKind
  confirmed_by: string
  confirmed_at: string
  confirmation_ref: string
  created_at: string
  content_hash: string | null
  bound_record_hash: string | null
}

export function toFact(row: FactRow): Fact {
  return {
    id: row.id,
    factType: row.fact_type,
    subjectKey: row.subject_key,
    payload: readJson(row.payload) ?? {},
    status: row.status,
    supersedesId: row.supersedes_id,
    workspaceId: row.workspace_id,
    employeeId: row.employee_id,
    runId: row.run_id,
    conversationId: row.conversation_id,
    skillRef: row.skill_ref,
    actorKind: row.actor_kind,
    confirmedBy: row.confirmed_by,
    confirmedAt: row.confirmed_at,
    confirmationRef: row.confirmation_ref,
    createdAt: row.created_at,
    // An older file that is only read lacks these two columns.
    contentHash: row.content_hash ?? null,
    fingerprint: toFingerprint(row.content_hash),
    boundRecordHash: row.bound_record_hash ?? null,
  }
}

type StampedRow = Pick<
  FactRow,
  | 'fact_type'
  | 'subject_key'
  | 'payload'
  | 'actor_kind'
  | 'confirmed_by'
  | 'confirmed_at'
  | 'confirmation_ref'
> & { supersedes_id: string | null }

type StampedFact = Pick<
  Fact,
  'factType' | 'subjectKey' | 'payload' | 'actorKind' | 'confirmedBy' | 'confirmedAt' | 'confirmationRef'
> & { supersedesId: string | null }

/**
 * The hash of what was stamped and what it replaced. The status, the provenance and the signed record stay
 * outside, so that it holds for as long as the fact does.
 */
export function factContentHash(fact: StampedRow | StampedFact): string {
  if ('fact_type' in fact) {
    return contentHash({
      fact_type: fact.fact_type,
      subject_key: fact.subject_key,
      payload: parseJsonInput(fact.payload),
      supersedes_id: fact.supersedes_id,
      actor_kind: fact.actor_kind,
      confirmed_by: fact.confirmed_by,
      confirmed_at: fact.confirmed_at,
      confirmation_ref: fact.confirmation_ref,
    })
  }
  return contentHash({
    fact_type: fact.factType,
    subject_key: fact.subjectKey,
    payload: fact.payload,
    supersedes_id: fact.supersedesId,
    actor_kind: fact.actorKind,
    confirmed_by: fact.confirmedBy,
    confirmed_at: fact.confirmedAt,
    confirmation_ref: fact.confirmationRef,
  })
}
