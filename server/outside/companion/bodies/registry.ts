/*
 * Keeps one row for each paired body and decides which declarations may become one.
 * `admitDeclaration` comes first and touches no storage: it turns untrusted input into a
 * declaration with its granted, effective form, or into a refusal code. `register` then stores
 * both forms, and reads go through `recordOfRow`, which hands out only the effective one. A body
 * starts as active and can go from there to revoked; no method here leads back.
 */
import { randomBytes } from 'node:crypto'
import { PROTOCOL_MAX, PROTOCOL_MIN } from '../../../../contracts/body/bodyProtocol.ts'
import type { BodyDeclaration } from '../../../../contracts/body/declaration.ts'
import { validateDeclaration } from '../../../../contracts/body/validators.ts'
import { parseJson } from '../../../base/data/jsonValues.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { BodyRow, CompanionStore } from '../store/index.ts'
import { bodyKindCap, clampDeclaration, type EffectiveDeclaration } from './kinds.ts'

/** A paired body. */
export interface BodyRecord {
  bodyId: string
  ownerUserId: string
  /** Whom the cloud knew as its owner when it was paired. */
  ownerSub: string | null
  kind: string
  /**
   * What was granted, not what the body asked for; checks of rights go by this.
   */
  effective: EffectiveDeclaration
  /**
   * The declared protocol, lowered to the highest one spoken here.
   */
  protocol: number
  label: string | null
  state: 'active' | 'revoked'
  /** The push platform through which the cloud can wake it. */
  wakePlatform: string | null
  createdAt: string
  lastSeenAt: string | null
}

interface NewBody {
  ownerUserId: string
  /**
   * Compared with the cloud's current answer at each refresh; a difference costs the body its
   * place.
   */
  ownerSub: string | null
  declaration: BodyDeclaration
  effective: EffectiveDeclaration
  label: string | null
}

export type Admission =
  | { ok: true; declaration: BodyDeclaration; effective: EffectiveDeclaration }
  | { ok: false; code: 'invalid_request' | 'protocol_unsupported' | 'capability_denied' }

/**
 * Counted in code points, because `register` spreads the string before cutting: an emoji made of a
 * surrogate pair counts as one and is not split.
 */
const LABEL_MAX = 60

export type BodyRegistry = ReturnType<typeof createBodyRegistry>

/** The paired bodies. Their tokens are kept by `tokens.ts`. */
export function createBodyRegistry({ prepare }: Pick<CompanionStore, 'prepare'>, now: () => number) {
  // These strings are UTC and of one width, so SQL can compare them as text. `touch` relies on it:
  // at 04:01:00 a body last seen at 04:00:30 is not older than 04:00:00, and nothing is written.
  const iso = (offset = 0) => new Date(now() + offset).toISOString()
  // The id settles the order of bodies created in the same millisecond.
  const listOf = (ownerUserId: string): BodyRecord[] =>
    prepare<BodyRow>('SELECT * FROM tp_bodies WHERE owner_user_id = ? ORDER BY created_at, body_id')
      .all(ownerUserId)
      .map(recordOfRow)

  return {
    register({ ownerUserId, ownerSub, declaration, effective, label }: NewBody): string {
      const bodyId = `bdy_${randomBytes(12).toString('base64url')}`
      insertRow<BodyRow>(prepare, 'tp_bodies', {
        body_id: bodyId,
        owner_user_id: ownerUserId,
        owner_sub: ownerSub,
        kind: declaration.kind,
        declaration: JSON.stringify(declaration),
        effective: JSON.stringify(effective),
        protocol: effective.protocol,
        label: [...(label?.trim() ?? '')].slice(0, LABEL_MAX).join('') || null,
        state: 'active',
        created_at: iso(),
      })
      return bodyId
    },

    get(bodyId: string): BodyRecord | null {
      const row = prepare<BodyRow>('SELECT * FROM tp_bodies WHERE body_id = ?').get(bodyId)
      return row ? recordOfRow(row) : null
    },

    /** Revoked ones, too. */
    listOf,

    listActive: (): BodyRecord[] =>
      prepare<BodyRow>(`SELECT * FROM tp_bodies WHERE state = 'active'`).all().map(recordOfRow),

    // Only an active row matches, so a second call changes nothing and returns false. The `revoke`
    // in `tokens.ts` depends on that to run its follow-up once for each body.
    revoke: (bodyId: string): boolean =>
      prepare(
        `UPDATE tp_bodies SET state = 'revoked', revoked_at = ?, wake_platform = NULL
         WHERE body_id = ? AND state = 'active'`,
      ).run(iso(), bodyId).changes > 0,

    /** To the minute: a phone that pages through its items asks often. */
    touch: (bodyId: string): void =>
      void prepare(
        `UPDATE tp_bodies SET last_seen_at = ? WHERE body_id = ? AND coalesce(last_seen_at, '') < ?`,
      ).run(iso(), bodyId, iso(-60_000)),

    /** False when the body was revoked meanwhile. */
    setWake: (bodyId: string, platform: string | null): boolean =>
      prepare(`UPDATE tp_bodies SET wake_platform = ? WHERE body_id = ? AND state = 'active'`).run(
        platform,
        bodyId,
      ).changes > 0,

    // The list includes revoked bodies, hence the check of the state.
    hasDirectBody: (ownerUserId: string): boolean =>
      listOf(ownerUserId).some(
        ({ state, effective }) =>
          state === 'active' && effective.access === 'direct' && effective.venue === 'private',
      ),
  }
}

/** Whether a body that says this of itself may be paired, and what it is granted. */
export function admitDeclaration(input: unknown): Admission {
  const validated = validateDeclaration(input)
  if (!validated.ok) return { ok: false, code: 'invalid_request' }
  const declaration = validated.value
  // Comes before the look at the kind, so an outdated body of a kind that can't be paired is told
  // about its protocol.
  if (declaration.protocol < PROTOCOL_MIN) return { ok: false, code: 'protocol_unsupported' }
  const cap = bodyKindCap(declaration.kind)
  // A kind without a cap fails the comparison and is denied like one that may not pair.
  const isPairable = cap?.access === 'direct' && !cap.homeBase
  // A newer body is not refused but lowered: with a maximum of 2, one that declares 5 is granted
  // 2.
  const protocol = Math.min(declaration.protocol, PROTOCOL_MAX)
  const effective = isPairable ? clampDeclaration({ ...declaration, protocol }) : null
  return effective ? { ok: true, declaration, effective } : { ok: false, code: 'capability_denied' }
}

/**
 * The cast checks nothing; it relies on `register` having written the JSON.
 */
const recordOfRow = (row: BodyRow): BodyRecord => ({
  bodyId: row.body_id,
  ownerUserId: row.owner_user_id,
  ownerSub: row.owner_sub,
  kind: row.kind,
  effective: parseJson(row.effective) as EffectiveDeclaration,
  protocol: row.protocol,
  label: row.label,
  state: row.state,
  wakePlatform: row.wake_platform,
  createdAt: row.created_at,
  lastSeenAt: row.last_seen_at,
})
