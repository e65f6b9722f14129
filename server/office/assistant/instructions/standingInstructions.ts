/*
 * Keeps each user's standing instructions in a SQLite database, together with a snapshot of the
 * list before and after each change. The writing methods check their input and hand `mutate` a
 * rule, which gets a copy of the owner's rows and returns the new ones, returns none when nothing
 * is to change, or throws. `mutate` runs that in a transaction, checks the limits, replaces the
 * rows and stores the version, and notes the change in the audit log afterwards. Reading goes
 * through `list`, which computes everything from the rows and the highest version number.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { Database } from '../../../base/data/databases.ts'
import { insertRow, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { MivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import { instructionRefusal } from './errors.ts'
import {
  activeListGrows,
  type BudgetCheck,
  type BudgetUsage,
  budgetUsage,
  checkInstructionBudget,
  normalizeInstructionText,
  renderInstructionBlock,
} from './standingInstructionRules.ts'

/** Something that a user wants the assistant to keep to from now on. */
export interface StandingInstruction {
  id: string
  /**
   * Always a single line without outer spaces and not empty, since `add` and `edit` normalize it
   * first. Duplicates are found by comparing this form exactly.
   */
  text: string
  /** The user's own words from which it was made. */
  quote: string | null
  source_conversation: string | null
  status: 'active' | 'revoked'
  /**
   * An ISO time in UTC, like the others here, so comparing the texts compares the times. It
   * survives edits and restoring and thereby keeps the instruction's place in the list.
   */
  created_at: string
  revoked_at: string | null
  /** "owner_edited" once the owner has worded it anew. */
  origin: 'oza_proposed' | 'owner_edited'
  updated_at: string
}

export interface InstructionList {
  version: number
  active: StandingInstruction[]
  /**
   * All withdrawn ones, however old. `recentlyRevoked` is the share of the last 30 days and the
   * one that goes into the prompt.
   */
  revoked: StandingInstruction[]
  recentlyRevoked: StandingInstruction[]
  usage: BudgetUsage
}

/**
 * Each method fills in only what concerns it. The whole object also goes into the metadata of the
 * audit note, so the texts themselves don't belong here.
 */
interface Result {
  id?: string
  duplicate?: true
  alreadyRevoked?: true
  alreadyActive?: true
  quoteChars?: number
  toVersion?: number
}

export interface ChangedList extends InstructionList {
  /** Whether anything was written. */
  changed: boolean
  result: Result
}

interface By {
  actor?: string
  conversationId?: string | null
}

interface InstructionVersion {
  /**
   * Counted for each owner from 1; 0 stands for a list that was never changed.
   */
  version: number
  reason: string
  actor: string
  createdAt: string
  activeCount: number
  activeTexts: string[]
}

/** What each user has told the assistant to do from now on. Every change is a version that can be brought back. */
export interface StandingInstructions {
  list(owner: string): InstructionList
  /** The block for the assistant's prompt; empty when there is nothing to say. */
  readBlock(owner: string): { text: string; version: number; usage: BudgetUsage }
  /** What `add` would do. */
  previewAdd(
    owner: string,
    text: string,
  ): { text: string; duplicate: boolean; budget: BudgetCheck; current: InstructionList }
  add(
    owner: string,
    instruction: { text: string; quote?: string | null; sourceConversation?: string | null },
    by?: By,
  ): ChangedList
  /** Of the quote only its length is kept. */
  revoke(owner: string, id: string, by?: By & { quote?: string | null }): ChangedList
  /**
   * Refused when another instruction in force says the same or when the list would exceed its
   * limits.
   */
  restore(owner: string, id: string, by?: By): ChangedList
  /**
   * Also rewords a withdrawn instruction, which stays withdrawn.
   */
  edit(owner: string, id: string, text: string, by?: By): ChangedList
  /** Brings back the whole list as it was after that version; 0 is the empty one. */
  rollback(owner: string, version: unknown, by?: By): ChangedList
  /** The newest first. */
  versions(owner: string, page?: { limit?: number }): InstructionVersion[]
}

const VERSIONS_KEPT = 100
const QUOTE_CHARS = 1000
/**
 * 30 days in milliseconds.
 */
const REVOKED_VISIBLE_MS = 30 * 86_400_000
/**
 * The owner is left out, so rows and snapshots have the form of `StandingInstruction`. The order
 * matters too: it becomes the order of keys in the JSON that `rollback` compares.
 */
const COLUMNS = 'id, text, quote, source_conversation, status, created_at, revoked_at, origin, updated_at'

function createSchema(database: Database): void {
  database.exec(`
    CREATE TABLE IF NOT EXISTS mivo_standing_instructions (
      id TEXT PRIMARY KEY,
      owner_user_id TEXT NOT NULL,
      text TEXT NOT NULL,
      quote TEXT,
      source_conversation TEXT,
      status TEXT NOT NULL,
      created_at TEXT NOT NULL,
      revoked_at TEXT,
      origin TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS standing_instructions_of_owner
      ON mivo_standing_instructions (owner_user_id, created_at, id);
    CREATE TABLE IF NOT EXISTS mivo_instruction_versions (
      owner_user_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      before_json TEXT NOT NULL,
      after_json TEXT NOT NULL,
      reason TEXT NOT NULL,
      actor TEXT NOT NULL,
      conversation_id TEXT,
      created_at TEXT NOT NULL,
      PRIMARY KEY (owner_user_id, version)
    );
  `)
}

/** What becomes of a list; without `rows` it stays as it is. */
interface Change {
  rows?: StandingInstruction[]
  reason?: string
  result: Result
}

export function createStandingInstructions(
  env: Pick<Environment, 'databases' | 'paths'>,
  auditLogger: Pick<MivoAuditLogger, 'note'>,
  now: () => number = Date.now,
): StandingInstructions {
  // Opened when a method needs it, so creating the store touches no file by itself.
  const database = () =>
    env.databases.open(join(env.paths.getSorvaneDir(), 'standing-instructions.db'), createSchema)
  const prepare = prepareOnce(database)

  // The order is fixed down to the id, because both the numbering in the prompt and the comparison
  // in `rollback` depend on it.
  const readRows = (owner: string) =>
    prepare<StandingInstruction>(
      `SELECT ${COLUMNS} FROM mivo_standing_instructions WHERE owner_user_id = ? ORDER BY created_at, id`,
    ).all(owner)
  // `MAX` over no rows gives a row with null, which becomes 0.
  const readVersion = (owner: string) =>
    prepare<{ version: number | null }>(
      'SELECT MAX(version) AS version FROM mivo_instruction_versions WHERE owner_user_id = ?',
    ).get(owner)?.version ?? 0

  function toList(rows: readonly StandingInstruction[], version: number): InstructionList {
    // The limit moves with the clock: a withdrawn instruction drops out of `recentlyRevoked`
    // without any change to the list and without a new version.
    const since = new Date(now() - REVOKED_VISIBLE_MS).toISOString()
    const revoked = rows.filter(({ status }) => status === 'revoked')
    return {
      version,
      active: rows.filter(isActive),
      revoked,
      recentlyRevoked: revoked.filter(({ revoked_at: at }) => at !== null && at >= since),
      usage: budgetUsage(activeTexts(rows)),
    }
  }

  const list = (owner: string) => toList(readRows(owner), readVersion(owner))

  /** One transaction from reading the list to its new version; what the rule refuses leaves everything as it was. */
  function mutate(
    owner: string,
    action: string,
    { actor = 'owner', conversationId = null }: By,
    rule: (rows: StandingInstruction[], time: string) => Change,
  ): ChangedList {
    // Read once, so the changed rows and their version carry the same time.
    const time = new Date(now()).toISOString()
    const change = database().transaction((): ChangedList => {
      const before = readRows(owner)
      // The rules change rows in place, so they get a copy. `before` must stay untouched for the
      // check of the limits and for the snapshot.
      const { rows, reason = action, result } = rule(structuredClone(before), time)
      // No rows means nothing to write: no version, no audit note, and the present list as the
      // answer.
      if (!rows) return { ...toList(before, readVersion(owner)), changed: false, result }
      refuseExcess(before, rows)
      // The owner's rows are replaced as a whole, so a rule can return any list, even an earlier
      // one, without saying what differs. An empty list just deletes.
      prepare('DELETE FROM mivo_standing_instructions WHERE owner_user_id = ?').run(owner)
      for (const row of rows) {
        insertRow(prepare, 'mivo_standing_instructions', { owner_user_id: owner, ...row })
      }
      // The highest version is never among those removed below, so numbers keep rising and none is
      // given twice.
      const version = readVersion(owner) + 1
      // Read back instead of using `rows`, so the snapshot has the order and the keys that later
      // reading gives. `add`, for one, merely appends its row.
      const after = readRows(owner)
      insertRow(prepare, 'mivo_instruction_versions', {
        owner_user_id: owner,
        version,
        before_json: JSON.stringify(before),
        after_json: JSON.stringify(after),
        reason,
        actor,
        conversation_id: conversationId,
        created_at: time,
      })
      // Version 101 removes everything up to 1 and leaves 2 to 101. Up to version 100 the bound is
      // 0 or less and nothing goes.
      prepare('DELETE FROM mivo_instruction_versions WHERE owner_user_id = ? AND version <= ?').run(
        owner,
        version - VERSIONS_KEPT,
      )
      return { ...toList(after, version), changed: true, result }
    })
    // Takes SQLite's write lock before the first read, so no other connection can change the list
    // between reading and writing. An exception from the rule or the limits undoes the transaction
    // and reaches the caller.
    const changed = change.immediate()
    if (changed.changed) {
      const { version, result } = changed
      // Noted only after the commit, so refused changes leave no trace here. The caller doesn't
      // wait for the note.
      void auditLogger.note({
        action: `standing_instruction_${action}`,
        actor,
        scope: 'mivo',
        summary: `长期吩咐变更到第 ${version} 版`,
        metadata: { ownerUserId: owner, version, conversationId, ...result },
      })
    }
    return changed
  }

  return {
    list,

    readBlock(owner) {
      // Only the recently withdrawn ones are named in the block, so it doesn't grow with
      // everything that was ever taken back.
      const { active, recentlyRevoked: revoked, version, usage } = list(owner)
      return { text: renderInstructionBlock({ active, revoked }), version, usage }
    },

    // Writes nothing and doesn't refuse: an empty text shows up as the violation "empty" in
    // `budget`, where `add` would throw.
    previewAdd(owner, given) {
      const text = normalizeInstructionText(given)
      const current = list(owner)
      const texts = activeTexts(current.active)
      const duplicate = texts.includes(text)
      // A duplicate wouldn't be added, so the list is measured without a second copy.
      const budget = checkInstructionBudget(duplicate ? texts : [...texts, text])
      return { text, duplicate, budget, current }
    },

    add(owner, { text: given, quote, sourceConversation = null }, by = {}) {
      const text = requireText(given)
      return mutate(owner, 'add', by, (rows, time) => {
        // A withdrawn instruction with the same words is passed over, and the new one gets its own
        // row and id.
        const known = rows.find((row) => isActive(row) && row.text === text)
        if (known) return { result: { id: known.id, duplicate: true } }
        const added: StandingInstruction = {
          id: `ins_${randomBytes(8).toString('hex')}`,
          text,
          quote: quote ? firstCharacters(quote, QUOTE_CHARS) : null,
          source_conversation: sourceConversation,
          status: 'active',
          created_at: time,
          revoked_at: null,
          origin: 'oza_proposed',
          updated_at: time,
        }
        return { rows: [...rows, added], result: { id: added.id } }
      })
    },

    revoke: (owner, id, { quote, ...by } = {}) =>
      mutate(owner, 'revoke', by, (rows, time) => {
        const row = requireRow(rows, id)
        // A second withdrawal keeps the time of the first and makes no version.
        if (!isActive(row)) return { result: { id, alreadyRevoked: true } }
        Object.assign(row, { status: 'revoked', revoked_at: time, updated_at: time })
        // Counted in code points, so an emoji of one code point is 1 and not 2. The quote from
        // which the instruction was made stays on the row.
        return { rows, result: { id, ...(quote && { quoteChars: [...quote].length }) } }
      }),

    restore: (owner, id, by = {}) =>
      mutate(owner, 'restore', by, (rows, time) => {
        const row = requireRow(rows, id)
        if (isActive(row)) return { result: { id, alreadyActive: true } }
        // While it was withdrawn, the same words may have been added again.
        refuseTwin(rows, row, row.text)
        Object.assign(row, { status: 'active', revoked_at: null, updated_at: time })
        return { rows, result: { id } }
      }),

    edit(owner, id, given, by = {}) {
      const text = requireText(given)
      return mutate(owner, 'edit', by, (rows, time) => {
        const row = requireRow(rows, id)
        // The same wording leaves everything alone, `origin` included, so saving without a change
        // doesn't mark it as edited by the owner.
        if (row.text === text) return { result: { id } }
        // A withdrawn instruction may equal one in force. `restore` checks that once it is to
        // count again.
        if (isActive(row)) refuseTwin(rows, row, text)
        Object.assign(row, { text, origin: 'owner_edited', updated_at: time })
        return { rows, result: { id } }
      })
    },

    rollback(owner, given, by = {}) {
      const toVersion = versionNumberOf(given)
      return mutate(owner, 'rollback', by, (present) => {
        // Read inside the transaction, so the version can't be removed between finding it and
        // using it.
        const rows = toVersion === 0 ? [] : readVersionRows(owner, toVersion)
        const result = { toVersion }
        // Compares whole rows, not only texts. After withdrawing and restoring, `updated_at`
        // differs, so going back to the version before still writes a new one.
        if (JSON.stringify(rows) === JSON.stringify(present)) return { result }
        // The version's reason names the target, such as "rollback:3", while the audit action
        // stays the plain "rollback".
        return { rows, result, reason: `rollback:${toVersion}` }
      })
    },

    versions: (owner, { limit } = {}) =>
      prepare<{ version: number; reason: string; actor: string; createdAt: string; after: string }>(
        `SELECT version, reason, actor, created_at AS createdAt, after_json AS after
         FROM mivo_instruction_versions WHERE owner_user_id = ? ORDER BY version DESC LIMIT ?`,
      )
        .all(owner, Math.min(200, Math.max(1, limit || 50)))
        .map(({ after, ...version }) => {
          const texts = activeTexts(JSON.parse(after) as StandingInstruction[])
          return { ...version, activeCount: texts.length, activeTexts: texts }
        }),
  }

  function readVersionRows(owner: string, version: number): StandingInstruction[] {
    const kept = prepare<{ after: string }>(
      'SELECT after_json AS after FROM mivo_instruction_versions WHERE owner_user_id = ? AND version = ?',
    ).get(owner, version)
    // Thrown for a number that was never reached as well as for one already removed.
    if (!kept) throw instructionRefusal('INSTRUCTION_VERSION_NOT_FOUND')
    return JSON.parse(kept.after) as StandingInstruction[]
  }
}

const isActive = ({ status }: StandingInstruction) => status === 'active'
const activeTexts = (rows: readonly StandingInstruction[]) => rows.filter(isActive).map(({ text }) => text)

function requireText(given: string): string {
  const text = normalizeInstructionText(given)
  if (!text) throw instructionRefusal('INSTRUCTION_EMPTY')
  return text
}

/**
 * Hands out the row from the given array itself, so `Object.assign` on it changes the list that
 * the rule returns. Another user's id isn't found, because `rows` holds one owner's rows.
 */
function requireRow(rows: readonly StandingInstruction[], id: string): StandingInstruction {
  const row = rows.find((candidate) => candidate.id === id)
  if (!row) throw instructionRefusal('INSTRUCTION_NOT_FOUND')
  return row
}

function refuseTwin(rows: readonly StandingInstruction[], row: StandingInstruction, text: string): void {
  // The row is told apart by identity, so it must come from the same array.
  const twin = rows.find((other) => other !== row && isActive(other) && other.text === text)
  if (twin) throw instructionRefusal('INSTRUCTION_DUPLICATE', { id: twin.id })
}

/** Nothing is cut to make room: the whole change is refused. */
function refuseExcess(before: readonly StandingInstruction[], after: readonly StandingInstruction[]): void {
  const [present, texts] = [activeTexts(before), activeTexts(after)]
  // Shortening or withdrawing passes even when the list is still above a limit.
  if (!activeListGrows(present, texts)) return
  const { ok, violations, message } = checkInstructionBudget(texts)
  if (ok) return
  // The usage is that of the list as it stands, while the violations describe the one that was
  // refused.
  const details = { usage: budgetUsage(present), violations }
  throw instructionRefusal('INSTRUCTION_BUDGET_EXCEEDED', details, message)
}

function versionNumberOf(given: unknown): number {
  // A blank text isn't converted, because `Number('')` is 0 and would empty the whole list. It
  // stays a string and is refused below.
  const version = typeof given === 'string' && given.trim() !== '' ? Number(given) : given
  if (typeof version !== 'number' || !Number.isSafeInteger(version) || version < 0) {
    throw instructionRefusal('INSTRUCTION_VERSION_INVALID')
  }
  return version
}
