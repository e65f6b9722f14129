/*
 * Calls the ledger's two tools through a started server and checks both their answers and what is
 * left behind in the ledger, its audit, the records and the log. A fresh setup is made before each
 * test, so facts and accounts never carry over from one test to the next. `stamp` writes a
 * `roster.check` fact with a person's word by default and `query` reads facts back; many tests
 * stamp first and then look at the same fact from the other side. Several tests change the turn,
 * the users or the settings after the server has started, and so also show that these are read at
 * call time.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { z } from 'zod'
import { getLedgerContractSchema } from '../../../../../records/ledger/contract/ledgerContract.ts'
import { applyTurnRefUpdate } from '../../../../runs/request/sessionTurnRef.ts'
import type { TestAnswer } from '../../frame/testToolServer.ts'
import { ROSTER_CHECK, startRecordsServers } from '../testRecordsServers.ts'
import { createRecordFactTool } from './recordFactTool.ts'

let given: Awaited<ReturnType<typeof startRecordsServers>>
let server: Awaited<ReturnType<typeof given.startLedger>>
beforeEach(async () => {
  given = await startRecordsServers()
  // The ledger server is started from the setup, so the setup has to be there first; they are
  // ended in the opposite order.
  server = await given.startLedger()
})
afterEach(async () => {
  await server.end()
  await given.end()
})

const HUMAN = { actorKind: 'human', confirmedBy: '周宁', confirmationRef: 'interaction-1' }
/**
 * A rule is backed by `ruleRef` where a person is backed by `confirmationRef`; the refusals below
 * take one or the other away.
 */
const RULE = { actorKind: 'rule', confirmedBy: '导入核对规则', ruleRef: 'importer:1.0.0' }

/**
 * `more` is spread last, so it overrides the defaults. A member given as undefined overrides too,
 * which is how a test leaves out a default.
 */
const stamp = (subjectKey: string, more: object = {}): Promise<TestAnswer> =>
  server.call('record_fact', { factType: 'roster.check', subjectKey, ...HUMAN, ...more })
const query = (input: object = {}) => server.call('query_ledger', { ...input })

describe('stamping a fact', () => {
  it('opens the account that the skill declares, and attributes the fact by what the host knows', async () => {
    // The turn gets two conversation ids after the server has started. The fact must carry the
    // provider's, `talk-2`, and not the one the server began with.
    applyTurnRefUpdate(server.turnRef, { conversationId: 'first-name', providerConversationRef: 'talk-2' })
    // Workspace and employee can't be claimed by a call: the handler adds those of the actor, so
    // `other` must not turn up in the fact.
    const claimed = { workspaceId: 'other', employeeId: 'other', payload: { level: 3 } }
    // The spaces and capitals are dropped before the declared types are searched, so this still
    // opens the account `roster.check`.
    const { data } = await stamp('E-1', { factType: ' Roster.Check ', ...claimed })
    expect(data).toMatchObject({
      recorded: true,
      duplicate: false,
      cite: `[E-1](ledger:${data.id})`,
      citeHref: `ledger:${data.id}`,
      fact: {
        id: data.id,
        payload: { level: 3 },
        confirmedBy: '周宁',
        confirmationRef: 'interaction-1',
        workspaceId: 'sales-key',
        employeeId: 'employee-1',
        conversationId: 'talk-2',
        runId: null,
      },
    })
    // Nobody registered this account beforehand; the first write took its description and labels
    // from the declaration of the skill.
    expect(given.ledger.getFactType('roster.check')).toMatchObject({
      description: '花名册核对',
      origin: 'skill',
      originRef: 'hr-skill',
      fieldHints: { level: '职级' },
    })
    // `toEqual` allows no further members, so the claimed ids can't slip into the audit either.
    expect(given.ledger.listLedgerAudit({ action: 'record' })[0]!.detail).toEqual({
      sessionActor: { userId: '7', employeeId: 'employee-1', conversationId: 'talk-2' },
    })
    // The log tells only whether a reference was given, not which one.
    expect(given.env.logged.at(-1)).toMatch(
      /record_fact.*hasConfirmationRef: true, hasRuleRef: false.*'recorded'.*'read_write'/,
    )
  })

  it('goes by what the skills of the present turn declare', async () => {
    // The handler reads the projection at each call, so replacing it here both allows
    // `invoice.check` and takes away the right to write `roster.check`.
    const projection = { ledger: { factTypes: [{ ...ROSTER_CHECK, type: 'invoice.check' }] } }
    applyTurnRefUpdate(server.turnRef, { runtimeGatewayContext: { projection } })
    expect((await stamp('E-1', { factType: 'invoice.check' })).data.recorded).toBe(true)
    expect(await stamp('E-1')).toMatchObject({ error: { code: 'LEDGER_FACT_TYPE_UNREGISTERED' } })
  })

  it('leaves a standing fact as it is, and an account to whoever opened it', async () => {
    // The account is opened by hand and without labels before the skill writes, which leaves
    // exactly one thing for the skill to add.
    given.ledger.registerFactType({
      ...ROSTER_CHECK,
      description: '先来',
      fieldHints: null,
      origin: 'manual',
    })
    const first = await stamp('DUP-1', { payload: { level: 1 } })
    // The key differs from the first only in case and counts as the same subject. The second
    // payload, level 2, is dropped and level 1 stands.
    const second = await stamp('dup-1', { payload: { level: 2 } })
    expect(second.data).toMatchObject({
      recorded: false,
      duplicate: true,
      id: first.data.id,
      cite: first.data.cite,
      fact: { payload: { level: 1 } },
    })
    // Description and origin stay with the one who opened the account; only the missing
    // `fieldHints` were filled in from the declaration.
    expect(given.ledger.getFactType('roster.check')).toMatchObject({
      description: '先来',
      origin: 'manual',
      fieldHints: { level: '职级' },
    })
    expect(given.ledger.listLedgerAudit({ action: 'register_type' })).toHaveLength(2)
  })

  it('takes the word of a rule under its name, and that of the user under theirs', async () => {
    // The fact has one place for a reference, so the `ruleRef` of a rule is kept as its
    // `confirmationRef`.
    expect((await stamp('E-1', { ...RULE })).data.fact).toMatchObject({
      actorKind: 'rule',
      confirmedBy: '导入核对规则',
      confirmationRef: 'importer:1.0.0',
    })
    given.known.users.set(7, '陈默')
    // A model may sign with the user's id. `7` equals the id of the actor, so the name known for
    // that user is stored in its place.
    expect((await stamp('E-2', { confirmedBy: '7' })).data.fact.confirmedBy).toBe('陈默')
  })

  // A reference of the other kind doesn't count, so a person with only a `ruleRef` is refused. A
  // rule named by its own `ruleRef` is treated as having no name. `invoice.check` has no account
  // at all, while `roster.entry` has one that the skill doesn't declare, hence the two different
  // codes.
  it.each([
    ['LEDGER_CONFIRMATION_REF_REQUIRED', { confirmationRef: undefined, ruleRef: 'importer:1.0.0' }],
    ['LEDGER_CONFIRMATION_REF_REQUIRED', { ...RULE, ruleRef: undefined }],
    ['LEDGER_RULE_NAME_REQUIRED', { ...RULE, confirmedBy: undefined }],
    ['LEDGER_RULE_NAME_REQUIRED', { ...RULE, confirmedBy: RULE.ruleRef }],
    ['LEDGER_FACT_TYPE_UNREGISTERED', { factType: 'invoice.check' }],
    ['LEDGER_FACT_TYPE_UNDECLARED', { factType: 'roster.entry' }],
    ['LEDGER_RESERVED_TYPE_WRITE', { factType: 'ledger.file_sent' }],
  ])('refuses with %s when it is given %o', async (code, more) => {
    const answer = await stamp('E-1', more)
    expect(answer).toEqual({
      ok: false,
      isError: true,
      error: { code, message: expect.stringMatching(/[一-鿿]/) },
    })
    // A refusal is itself kept in the audit with the session behind it, which is why the tool
    // leaves checks beyond the types to the ledger.
    const [entry] = given.ledger.listLedgerAudit({ action: 'reject' })
    expect(entry!.detail).toMatchObject({ sessionActor: { userId: '7', conversationId: 'talk' } })
    // The status `all` counts inactive facts too, so nothing at all was written.
    expect(given.ledger.queryFacts({ status: 'all' }).total).toBe(0)
  })

  it('takes what the contract of the ledger says, and nothing else', () => {
    // Empty actor and scope are enough, since the tool reads their members only when its handler
    // runs, and here only the schema is looked at.
    const session = { ...given, needs: given, log: given.env.log, actor: {}, scope: {} }
    const { inputSchema } = createRecordFactTool(session as never)
    // Reduces a schema to its members and which of them are required, as JSON Schema for input.
    // The mark that forbids further members is cut out, so the two may differ in strictness but
    // not in names, types or descriptions.
    const shapeOf = (schema: z.ZodType) => {
      const { properties, required } = z.toJSONSchema(schema, { io: 'input' })
      return JSON.parse(
        JSON.stringify({ properties, required }).replaceAll(',"additionalProperties":false', ''),
      )
    }
    const contract = getLedgerContractSchema('recordFactInput')
    expect(shapeOf(z.object(inputSchema))).toEqual(shapeOf(contract))
  })
})

describe('confirming a record', () => {
  const recordRef = { datasetId: 'roster', businessKey: 'E-1' }

  it('binds the fact to the version that stands now', async () => {
    given.save('甲', 'E-1')
    const { data } = await stamp('E-1', { recordRef })
    expect(data).toMatchObject({ recorded: true, recordConfirmed: true })
    // The record points to the fact and the fact keeps the hash of the content, so both sides must
    // name the same version, here revision 1.
    expect(given.find('E-1')).toMatchObject({ factId: data.id, confirmedRevision: 1 })
    expect(given.ledger.getFact(data.id)!.boundRecordHash).toBe(given.find('E-1').contentHash)
    // The record is checked before the ledger is asked to write, so a repeated confirmation is an
    // error with the standing cite and not a `duplicate` answer.
    expect(await stamp('E-1', { recordRef })).toMatchObject({
      isError: true,
      error: { code: 'LEDGER_RECORD_ALREADY_CONFIRMED', record: { cite: data.cite } },
    })
  })

  it('does not happen through a fact that stood before, and writes no fact for no record', async () => {
    // The missing record stops the call before the ledger is reached, so no fact is left without
    // the record that it was to confirm.
    expect(await stamp('E-1', { recordRef })).toMatchObject({ error: { code: 'LEDGER_RECORD_NOT_FOUND' } })
    expect(given.ledger.queryFacts().total).toBe(0)
    // This fact is stamped without a `recordRef` and before the record exists. The later call
    // finds it standing under the same key and must not pass it off as a confirmation.
    await stamp('E-1')
    given.save('甲', 'E-1')
    const { data } = await stamp('E-1', { recordRef })
    expect(data).toMatchObject({ recorded: false, duplicate: true, recordConfirmed: false })
    expect(data.notice).toContain('仍未确认')
    expect(given.find('E-1').factId).toBeNull()
  })
})

describe('a query', () => {
  it('without a filter answers the accounts', async () => {
    await stamp('E-1')
    // A blank filter counts as none, and neither does `limit` make a query one for facts, so the
    // directory is answered.
    const { data } = await query({ limit: 5, subjectKey: ' ' })
    expect(data).toMatchObject({
      enabled: true,
      mode: 'fact_types',
      totals: { total: 1, active: 1 },
      factTypes: [
        { factType: 'roster.check', total: 1, active: 1, lastConfirmedAt: expect.any(String) },
        { factType: 'roster.entry', total: 0, active: 0, lastConfirmedAt: null, originRef: null },
      ],
      hint: expect.stringContaining('Call this tool again'),
    })
    expect(data).not.toHaveProperty('facts')
    // `listTypes` wins even when a filter is given.
    expect((await query({ listTypes: true, factType: 'roster.check' })).data.mode).toBe('fact_types')
  })

  it('shows what became of a fact, and whether the record that it confirms still counts', async () => {
    given.save('甲', 'E-1')
    const first = given.confirm('E-1')
    given.save('乙', 'E-1')
    // The second version is confirmed in its turn, which supersedes the first fact and leaves one
    // active and one superseded.
    const second = given.confirmOnPage('E-1').factId
    const { data } = await query({ subjectKey: 'e-1' })
    expect(data).toMatchObject({ mode: 'facts', total: 1, limit: 50, offset: 0, includeInactive: false })
    // The counts by status cover the superseded fact as well, although `total` and the rows hold
    // only active ones.
    expect(data.counts.byStatus).toEqual({ active: 1, superseded: 1 })
    expect(data.facts[0]).toMatchObject({
      id: second,
      supersedesId: first,
      cite: `[E-1](ledger:${second})`,
      inUserWords: { responsibility: '已确认 · 李娜' },
      record: {
        businessKey: 'E-1',
        state: 'confirmed',
        usableAsConclusion: true,
        inUserWords: { conclusion: '当前内容已确认，可以作为结论依据。' },
      },
    })
    // A third version is saved and not confirmed. The fact stays active, but it speaks for older
    // content, so the record no longer counts as a conclusion.
    given.save('丙', 'E-1')
    expect((await query({ subjectKey: 'E-1' })).data.facts[0].record.usableAsConclusion).toBe(false)
    // `total` counts both facts even though `limit` lets only the newest through.
    const all = await query({ skillRef: '', factType: 'roster.entry', includeInactive: true, limit: 1 })
    expect(all.data).toMatchObject({ total: 2, facts: [{ id: second }] })
  })

  it('ends a page where the model would not see the rest', async () => {
    // Three facts of over 20,000 characters each: two fit into one answer and the third doesn't.
    for (const key of ['1', '2', '3']) await stamp(key, { payload: { note: 'x'.repeat(20_000), key } })
    const page = async (input: object) => (await query({ factType: 'roster.check', ...input })).data
    const first = await page({})
    // Two facts from offset 0 make `nextOffset` 2, and with the newest first that is where the
    // fact `1` waits.
    expect(first).toMatchObject({
      total: 3,
      nextOffset: 2,
      facts: [{ subjectKey: '3' }, { subjectKey: '2' }],
    })
    expect(await page({ offset: first.nextOffset })).toMatchObject({ facts: [{ subjectKey: '1' }] })
    // This fact alone is too large for an answer. It is still returned, with its long `note` left
    // out and named in `omittedFields`, since an empty page would lead nowhere.
    await stamp('4', { payload: { note: 'x'.repeat(60_000), key: '4' } })
    expect((await page({ limit: 1 })).facts).toMatchObject([
      { subjectKey: '4', payload: { key: '4' }, omittedFields: [{ field: 'note' }] },
    ])
  })

  it('finds a workspace by the name that people see, and goes on without names', async () => {
    await stamp('E-1')
    // The display name, the id and the key all lead to the key that facts are stored under.
    for (const workspaceId of ['销售部', 'sales', 'sales-key']) {
      const [fact] = (await query({ workspaceId })).data.facts
      expect(fact).toMatchObject({ workspaceId: 'sales-key', workspaceDisplayName: '销售部' })
    }
    // Without the catalogue the filter is used as given and the key is shown as the name; each of
    // the two fallbacks leaves its own warning.
    given.catalogue.listProjectsMetadata = async () => Promise.reject(new Error('no list'))
    const [fact] = (await query({ workspaceId: 'sales-key' })).data.facts
    expect(fact.workspaceDisplayName).toBe('sales-key')
    expect(given.env.logged.join()).toMatch(/按原值查询: no list.*按原标识显示: no list/)
  })

  it('takes a day whole, and refuses a time that it can’t read', async () => {
    // Month 7 is August. The time is built as 18:00 local, because a bare day is read in the
    // machine's own calendar, so the test holds in other time zones too.
    await stamp('E-1', { confirmedAt: new Date(2026, 7, 31, 18).toISOString() })
    const total = async (window: object) => (await query(window)).data.total
    expect(await total({ from: '2026-08-31', to: '2026-08-31' })).toBe(1)
    expect(await total({ to: '2026-08-30' })).toBe(0)
    // A time without an offset is local as well: 19:00 begins after the fact of 18:00.
    expect(await total({ from: '2026-08-31T19:00' })).toBe(0)
    // The second value has the form of a date but names no real day. Both must be refused, since
    // dropping the bound would answer for a wider window.
    for (const [name, value] of Object.entries({ from: 'not-a-date', to: '2026-13-99' })) {
      expect(await query({ [name]: value })).toMatchObject({
        isError: true,
        error: { code: 'LEDGER_TIME_WINDOW_INVALID' },
      })
    }
  })
})

it('says that it is switched off', async () => {
  // The setting changes after the start, so the switch is asked at each call. Being off is an
  // ordinary answer and not an error, and a stamp also says that nothing was recorded.
  given.env.variables.LEDGER_ENABLED = 'false'
  const reason = expect.stringContaining('LEDGER_ENABLED')
  expect(await query()).toEqual({ ok: true, data: { enabled: false, reason } })
  expect(await stamp('E-1')).toEqual({ ok: true, data: { enabled: false, recorded: false, reason } })
})
