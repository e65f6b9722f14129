/*
 * Answers questions about works by reading `cw_works` and the tables around it, and writes
 * nothing. Most methods hand a WHERE fragment to `findOne`, `findAll` or `count`, which complete
 * the statement, and rows leave `findOne` and `findAll` through `toWork`. Values are mostly bound
 * by position, so their order has to follow the question marks of the assembled text. Lists of ids
 * travel as one JSON text that `json_each` unfolds, which keeps the SQL the same for any number of
 * ids. Methods with a scope see one owner in one epoch; those named `ForHost` take no `WorkScope`,
 * so their callers answer for who gets to see the result.
 */
import type { SessionBindingRole } from '../../../../contracts/work/workVocabulary.ts'
import type { RoomTakeover, TakeoverEffect } from '../../../agent/rooms/index.ts'
import { checkedScope, type StoreParts } from './changes.ts'
import type { RunRef, SessionRole, Work, WorkScope } from './records.ts'
import { toWork, type WorkRow } from './rows.ts'
import { UNFINISHED } from './schema.ts'

export interface PageOfWorks {
  /** Only works that were accepted earlier. */
  before?: string | null | undefined
  /**
   * Anything is accepted here: `pageSize` turns it into a number from 1 to `MAX_PAGE`.
   */
  limit?: unknown
}

/** Works by whoever asks, and by the conversations that belong to them. The newest first. */
export interface WorkLookups {
  /** Null for somebody else's. */
  getWork(scope: WorkScope, workId: string): Work | null
  getWorkForHost(workId: string): Work | null
  findWorkByOrigin(scope: WorkScope, requestRef: string): Work | null
  /** Only by its present run. */
  findWorkByRunForHost(run: RunRef): Work | null
  /** By any of its runs; null for a run of no work. */
  findOwnerOfRun(runId: string): string | null
  countActiveWorks(scope: WorkScope): number
  getActiveExecutionSession(workId: string): string | null
  /**
   * An ended work holds nothing, even if its binding is still marked active.
   */
  isExecutionSessionHeldByOther(workId: string, sessionId: string): boolean
  /** By any session in which the unfinished work was carried out; the one that is being done there comes first. */
  findActiveWorkBySessionForHost(sessionIds: readonly unknown[]): Work | null
  /** The same, and an ended work when there is no other. */
  findWorkBySession(scope: WorkScope, sessionIds: readonly unknown[]): Work | null
  /** Those that were asked for in these conversations, or report to them. */
  listSessionWorks(scope: WorkScope, conversationIds: readonly unknown[], page?: PageOfWorks): Work[]
  /**
   * `count` counts works, `byRole` counts bindings. A work that is carried out in a conversation
   * and also reports to it gives a `count` of 1, but 1 under `execution` and 1 under `report`.
   */
  countActiveSessionBindings(
    scope: WorkScope,
    conversationIds: readonly unknown[],
  ): { count: number; roles: SessionRole[]; byRole: Partial<Record<SessionRole, number>> }
  /**
   * Ended works are included here, unlike in `countActiveSessionBindings`.
   */
  listSessionBoundWorks(
    scope: WorkScope,
    conversationIds: readonly unknown[],
    page?: { limit?: unknown },
  ): (Work & { sessionRoles: SessionRole[] })[]
  /** Unfinished ones, and those that have ended since. */
  listOwnerWorks(scope: WorkScope, page?: PageOfWorks & { endedSince?: string | null }): Work[]
  /** What stands in the works of a job that was taken over from a conversation, whoever has noted it there or not. */
  listTakeoverEffectsForHost(
    takeover: Pick<RoomTakeover, 'takeoverId' | 'scope' | 'createdAt'>,
  ): Pick<TakeoverEffect, 'type'>[]
  /** Those that have changed since, and with `unfinished` all of these; of one owner or of all. The oldest first. */
  listChangedWorksForHost(query: {
    localEpoch: string
    /**
     * Null asks for the works of all owners.
     */
    ownerUserId: string | null
    /**
     * Inclusive: a work updated at exactly this time is listed.
     */
    since: string
    unfinished: boolean
  }): Work[]
  /** The oldest first. */
  listWorksByPhaseForHost(phases: readonly string[], options?: { localEpoch?: string }): Work[]
}

const MAX_PAGE = 50

export function createWorkLookups({ prepare }: StoreParts): WorkLookups {
  // The order is that of the two question marks in `IN_SCOPE` and `AND_IN_SCOPE`; swapping it
  // would compare the epoch with the owner.
  const ownerOf = (scope: WorkScope) => {
    const { localEpoch, ownerUserId } = checkedScope(scope)
    return [localEpoch, ownerUserId]
  }
  const IN_SCOPE = 'local_epoch = ? AND owner_user_id = ?'
  /** The same, for whom a few ids lead to the works: the plus keeps SQLite from reading all that the owner has. */
  const AND_IN_SCOPE = '+local_epoch = ? AND +owner_user_id = ?'
  // Works accepted at the same instant are ordered by their rowid, so that the order stays the
  // same between calls.
  const NEWEST = 'ORDER BY created_at DESC, cw_works.rowid DESC'

  // The fragment becomes part of the statement, so whatever comes from a caller belongs in
  // `values`. With several matches the first row wins, which makes the ORDER BY of a fragment
  // decide.
  const findOne = (sql: string, ...values: unknown[]) => {
    const row = prepare<WorkRow>(`SELECT * FROM cw_works WHERE ${sql}`).get(...values)
    return row ? toWork(row) : null
  }
  const findAll = (sql: string, ...values: unknown[]) =>
    prepare<WorkRow>(`SELECT * FROM cw_works WHERE ${sql}`)
      .all(...values)
      .map(toWork)
  const count = (sql: string, ...values: unknown[]) =>
    prepare(`SELECT count(*) FROM cw_works WHERE ${sql}`)
      .pluck()
      .get(...values) as number

  // Does not ask for `active`, so a session that the work has since left still leads to it. Takes
  // one JSON list.
  const EXECUTED_IN = `work_id IN (
    SELECT work_id FROM cw_session_bindings
    WHERE role = 'execution' AND conversation_id IN (SELECT value FROM json_each(?))
  )`

  /** Several works may have been at work in one conversation, of which one has it now. */
  const DONE_HERE = `EXISTS (
    SELECT 1 FROM cw_session_bindings
    WHERE work_id = cw_works.work_id AND role = 'execution' AND active = 1
      AND conversation_id IN (SELECT value FROM json_each(?))
  )`

  /** In which ways conversations belong to works, an own row for each. */
  function listRoles(scope: WorkScope, ids: string): { work_id: string; role: SessionRole }[] {
    // The bindings table supplies the stored roles; `report` is added from the column of the work
    // itself. UNION drops repeated pairs: a work bound to two of the given conversations in the
    // same role appears once for that role.
    return prepare<{ work_id: string; role: SessionBindingRole | 'report' }>(`
      SELECT DISTINCT work_id, role FROM cw_session_bindings JOIN cw_works USING (work_id)
      WHERE conversation_id IN (SELECT value FROM json_each(@ids))
        AND +local_epoch = @localEpoch AND +owner_user_id = @ownerUserId
      UNION
      SELECT work_id, 'report' FROM cw_works
      WHERE report_conversation_id IN (SELECT value FROM json_each(@ids))
        AND +local_epoch = @localEpoch AND +owner_user_id = @ownerUserId
      ORDER BY role
    `).all({ ids, ...checkedScope(scope) })
  }

  return {
    // The owner is part of the condition, so a work of somebody else looks just like one that does
    // not exist.
    getWork: (scope, workId) => findOne(`work_id = ? AND ${IN_SCOPE}`, workId, ...ownerOf(scope)),
    getWorkForHost: (workId) => findOne('work_id = ?', workId),
    findWorkByOrigin: (scope, requestRef) =>
      findOne(`${IN_SCOPE} AND origin_request_ref = ?`, ...ownerOf(scope), requestRef),
    // Looks only at the run noted in the work itself; runs of earlier attempts are found by
    // `findOwnerOfRun`.
    findWorkByRunForHost: ({ workspaceId, runId }) =>
      findOne('run_id = ? AND run_workspace_id = ?', runId, workspaceId),
    findOwnerOfRun: (runId) =>
      prepare<{ owner_user_id: string }>(`
        SELECT owner_user_id FROM cw_works
        WHERE run_id = @runId OR work_id IN (SELECT work_id FROM cw_attempts WHERE run_id = @runId)
      `).get({ runId })?.owner_user_id ?? null,

    countActiveWorks: (scope) => count(`${IN_SCOPE} AND ${UNFINISHED}`, ...ownerOf(scope)),

    getActiveExecutionSession: (workId) =>
      (prepare(`
        SELECT conversation_id FROM cw_session_bindings WHERE work_id = ? AND role = 'execution' AND active = 1
      `)
        .pluck()
        .get(workId) as string | undefined) ?? null,
    isExecutionSessionHeldByOther: (workId, sessionId) =>
      prepare(`
        SELECT 1 FROM cw_session_bindings JOIN cw_works USING (work_id)
        WHERE conversation_id = ? AND role = 'execution' AND active = 1 AND work_id <> ? AND ${UNFINISHED}
      `).get(sessionId, workId) !== undefined,

    findActiveWorkBySessionForHost(sessionIds) {
      const ids = idsOf(sessionIds)
      // EXISTS yields 1 or 0, so DESC puts the work that has the session now before a newer one
      // that has left it. This fragment has a question mark of its own, which is why `ids` is
      // bound twice.
      const order = `ORDER BY ${DONE_HERE} DESC, created_at DESC, rowid DESC LIMIT 1`
      return ids === null ? null : findOne(`${UNFINISHED} AND ${EXECUTED_IN} ${order}`, ids, ids)
    },
    findWorkBySession(scope, sessionIds) {
      const ids = idsOf(sessionIds)
      // Being unfinished outweighs everything else: an old work still under way comes before one
      // that ended a minute ago.
      const order = `ORDER BY ${UNFINISHED} DESC, ${DONE_HERE} DESC, created_at DESC, rowid DESC LIMIT 1`
      return ids === null
        ? null
        : findOne(`${AND_IN_SCOPE} AND ${EXECUTED_IN} ${order}`, ...ownerOf(scope), ids, ids)
    },

    listSessionWorks(scope, conversationIds, { before, limit } = {}) {
      const ids = idsOf(conversationIds)
      if (!ids) return []
      // A work that was asked for in a conversation and also reports to it is in the inner list
      // twice, but IN returns it once. Without `before` the bound is 'z', which sorts after every
      // timestamp that begins with a digit; an empty text counts as no bound too.
      return findAll(
        `work_id IN (
           SELECT work_id FROM cw_works WHERE origin_conversation_id IN (SELECT value FROM json_each(?))
           UNION ALL
           SELECT work_id FROM cw_works WHERE report_conversation_id IN (SELECT value FROM json_each(?))
         ) AND ${AND_IN_SCOPE} AND created_at < coalesce(?, 'z') ${NEWEST} LIMIT ?`,
        ids,
        ids,
        ...ownerOf(scope),
        before || null,
        pageSize(limit, 20),
      )
    },

    countActiveSessionBindings(scope, conversationIds) {
      const ids = idsOf(conversationIds)
      const isUnfinished = ({ work_id: workId }: { work_id: string }) =>
        count(`work_id = ? AND ${UNFINISHED}`, workId) > 0
      const bound = ids ? listRoles(scope, ids).filter(isUnfinished) : []
      // The rows come sorted by role and a Set keeps that order, so the roles are in alphabetical
      // order.
      const roles = [...new Set(bound.map(({ role }) => role))]
      return {
        count: new Set(bound.map(({ work_id: workId }) => workId)).size,
        roles,
        byRole: Object.fromEntries(
          roles.map((role) => [role, bound.filter((binding) => binding.role === role).length]),
        ),
      }
    },

    listSessionBoundWorks(scope, conversationIds, { limit } = {}) {
      const ids = idsOf(conversationIds)
      if (!ids) return []
      const bound = listRoles(scope, ids)
      const workIds = JSON.stringify(bound.map(({ work_id: workId }) => workId))
      // The scope need not be asked again, since `listRoles` has already kept to it. With no
      // bindings the list is `[]` and nothing is found.
      const works = findAll(
        `work_id IN (SELECT value FROM json_each(?)) ${NEWEST} LIMIT ?`,
        workIds,
        pageSize(limit, 10),
      )
      return works.map((work) => ({
        ...work,
        sessionRoles: bound.filter(({ work_id: workId }) => workId === work.workId).map(({ role }) => role),
      }))
    },

    // Without `endedSince` the comparison with NULL is never true, which leaves the unfinished
    // works alone.
    listOwnerWorks: (scope, { endedSince, before, limit } = {}) =>
      findAll(
        `${IN_SCOPE} AND (${UNFINISHED} OR finished_at >= ?) AND created_at < coalesce(?, 'z') ${NEWEST} LIMIT ?`,
        ...ownerOf(scope),
        endedSince ?? null,
        before || null,
        pageSize(limit, 20),
      ),
    // Claims and drafts carry the id of the takeover: `t1` is looked for as `takeover:t1`.
    // Revisions and supplements are matched by conversation, source and a time not before
    // `createdAt`. The initial revision is left out, and so is a supplement that has a `via`.
    // UNION reports each type once, however often it happened.
    listTakeoverEffectsForHost: ({ takeoverId, scope: { conversationId }, createdAt }) =>
      // A conversation has one takeover at a time.
      prepare<Pick<TakeoverEffect, 'type'>>(`
        SELECT 'claim' AS type FROM cw_works WHERE origin_request_ref = 'takeover:' || @takeoverId
        UNION SELECT 'handoff_draft' FROM cw_handoff_drafts WHERE takeover_id = @takeoverId
        UNION SELECT 'revision' FROM cw_revisions JOIN cw_session_bindings USING (work_id)
          WHERE conversation_id = @conversationId AND source = 'room_takeover' AND kind <> 'initial'
            AND cw_revisions.created_at >= @createdAt
        UNION SELECT iif(body_json ->> '$.narrowing' IS NULL, 'supplement', 'narrowing')
          FROM cw_outcomes JOIN cw_session_bindings USING (work_id)
          WHERE conversation_id = @conversationId AND cw_outcomes.kind = 'supplement'
            AND body_json ->> '$.source' = 'room_takeover' AND body_json ->> '$.via' IS NULL
            AND cw_outcomes.created_at >= @createdAt
      `).all({ takeoverId, conversationId, createdAt }),
    // SQLite has no booleans and better-sqlite3 refuses to bind one, hence the number. With 0 the
    // first half of the union is empty and only `since` counts. A null owner makes the column be
    // compared with itself, which lets every owner through.
    listChangedWorksForHost: ({ unfinished, ...query }) =>
      findAll(
        `rowid IN (
           SELECT rowid FROM cw_works WHERE @unfinished AND local_epoch = @localEpoch AND ${UNFINISHED}
           UNION SELECT rowid FROM cw_works WHERE updated_at >= @since)
         AND local_epoch = @localEpoch AND owner_user_id = coalesce(@ownerUserId, owner_user_id)
         ORDER BY created_at, rowid`,
        { ...query, unfinished: Number(unfinished) },
      ),
    // Without an epoch the column is compared with itself, so works of all epochs match. An empty
    // list of phases finds nothing.
    listWorksByPhaseForHost: (phases, { localEpoch } = {}) =>
      findAll(
        `phase IN (SELECT value FROM json_each(?)) AND local_epoch = coalesce(?, local_epoch) ORDER BY created_at, rowid`,
        JSON.stringify(phases),
        localEpoch ?? null,
      ),
  }
}

/** As a JSON list; null when nothing is asked for. */
function idsOf(given: readonly unknown[]): string | null {
  // `['s1', 's1', '', null]` becomes `["s1"]`.
  const ids = [...new Set(given.filter((id) => typeof id === 'string' && id !== ''))]
  return ids.length > 0 ? JSON.stringify(ids) : null
}

function pageSize(limit: unknown, usual: number): number {
  // With a usual size of 20, `undefined` and 0 both give 20, '7' gives 7, -5 is raised to 1 and
  // 200 is cut to 50.
  const wanted = Number.parseInt(String(limit), 10) || usual
  return Math.min(Math.max(wanted, 1), MAX_PAGE)
}
