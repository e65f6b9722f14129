/*
 * Exercises the ledger and records routes together through Fastify's `inject`, so requests pass
 * through hooks, handlers and error answers without a network port. Before each test a new setup
 * is built in `it`, a server in `app` and a signed-in person in `user`. Tests mostly put data in
 * by calling the layers through `it` and then check what HTTP answers. The user and the
 * environment variables are looked up while a request runs, so a test can change them halfway.
 */
import Fastify, { type FastifyInstance } from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestConfirmation } from './confirmation/testConfirmation.ts'
import { actor, register } from './testDatasets.ts'

/**
 * The setup under test, not vitest's function of the same name, which isn't imported here.
 */
let it: ReturnType<typeof createTestConfirmation>
let app: FastifyInstance
let user: Partial<RequestUser>
beforeEach(async () => {
  it = createTestConfirmation()
  user = { id: 8, username: '李娜' }
  app = Fastify()
  // Stands in for the login. It must be added before the routes are registered, or they would not
  // inherit it, and it reads the variable at each request, so that a test can sign in somebody
  // else.
  app.addHook('onRequest', async (request) => {
    request.user = user as RequestUser
  })
  await app.register(it.ledger.routes)
  await app.register(it.datasets.routes)
})
afterEach(async () => {
  // The server goes first, because its routes still use what `end` takes down.
  await app.close()
  await it.end()
})

const get = async (url: string) => {
  const response = await app.inject({ url: `/api/${url}` })
  // The status joins the fields of the body, so one matcher checks both. With `toEqual`, a field
  // too many in the answer fails the test as well.
  return { http: response.statusCode, ...response.json() }
}
/**
 * Without a payload an empty object is sent, which is how a test leaves out a required field.
 */
const post = async (url: string, payload: object = {}) => {
  const response = await app.inject({ method: 'POST', url: `/api/${url}`, payload })
  return { http: response.statusCode, ...response.json() }
}

test('a fact is shown with its record, its chain and why it was corrected', async () => {
  it.save('a', 'E-1')
  const factId = it.confirm('E-1', { workspaceId: '-root-sales' })
  const reason = '金额录错'
  // These fields try to set the signer, the kind of actor and the reference from outside. The
  // stored fact below must show none of them.
  const forged = { confirmedBy: '甲', actorKind: 'rule', confirmationRef: 'x' }
  const corrected = await post(`ledger/facts/${factId}/correct`, { reason, payload: { a: 1 }, ...forged })
  expect(corrected).toEqual({
    http: 200,
    ok: true,
    id: expect.any(String),
    supersededId: factId,
    cite: `[E-1](ledger:${corrected.id})`,
    citeHref: `ledger:${corrected.id}`,
  })
  // The signer is the session's name, and the reference is made by the server: `ledger-ui:` and 36
  // characters.
  expect(it.ledger.getFact(corrected.id)).toMatchObject({
    payload: { a: 1 },
    actorKind: 'human',
    confirmedBy: '李娜',
    confirmationRef: expect.stringMatching(/^ledger-ui:[\w-]{36}$/),
  })

  // The old fact stays readable. It points to its successor, and its audit holds the first
  // recording and then the correction, with the id of the session's user.
  expect(await get(`ledger/facts/${factId}`)).toMatchObject({
    http: 200,
    fact: { id: factId, status: 'superseded', confirmedBy: '9', confirmedByName: '周宁' },
    factType: { type: 'roster.entry' },
    chain: { supersededBy: [{ id: corrected.id }] },
    references: [{ sourceKind: 'record' }],
    audit: [
      { action: 'record' },
      { action: 'correct', detail: { reason, channel: 'ui', sessionActor: { userId: 8 } } },
    ],
    workspaceDisplayName: '销售部',
    record: { businessKey: 'E-1', state: 'corrected' },
    integrity: { enabled: false, reason: 'hash-chain-not-enabled' },
  })
  // The fact named in both the path and the list comes back once, the empty entry between the
  // commas is passed over, and the unknown id is reported as missing instead of failing the
  // request.
  expect(await get(`ledger/facts/${factId}/summary?ids=fact_x,${corrected.id},,${factId}`)).toMatchObject({
    facts: [
      { id: corrected.id, confirmedByName: '李娜' },
      { id: factId, confirmedByName: '周宁', record: { businessKey: 'E-1' } },
    ],
    missing: ['fact_x'],
  })
})

test('a fact is voided once, by whoever is signed in', async () => {
  const type = 'ledger.sent'
  // A type of system origin is written by the platform. People can't correct such a fact, which
  // gives a 403, but they can void it.
  it.ledger.registerFactType({ type, description: 'd', subjectKeyRule: 'r', origin: 'system' })
  const stamp = { actorKind: 'rule', confirmedBy: 'platform:x', confirmationRef: 'platform:x' }
  const sent = it.ledger.recordFact({ ...stamp, factType: type, subjectKey: 'S-1', systemWrite: true })
  // The check narrows the type. Had recording failed, the empty id would make the requests below
  // fail.
  const id = sent.ok ? sent.id : ''
  const reason = '没发出去'
  expect(await post(`ledger/facts/${id}/correct`, { reason, payload: {} })).toMatchObject({
    http: 403,
    ok: false,
    code: 'LEDGER_RESERVED_TYPE_WRITE',
  })
  const answer = { http: 200, ok: true, id, status: 'voided' }
  expect(await post(`ledger/facts/${id}/void`, { reason })).toEqual({ ...answer, alreadyVoided: false })
  // Voiding again succeeds and says so, but adds no second entry to the audit, as the list of
  // exactly one below shows.
  expect(await post(`ledger/facts/${id}/void`, { reason })).toEqual({ ...answer, alreadyVoided: true })
  expect(it.ledger.listLedgerAudit({ factId: id, action: 'void' })).toMatchObject([{ actor: '李娜' }])
})

// The first three rows and the last name a fact that doesn't exist and still get a 400, so the
// body is checked before the fact is looked up. A reason of blanks counts as none.
test.each([
  ['correct', {}, 400, 'LEDGER_REASON_REQUIRED'],
  ['correct', { reason: 'r' }, 400, 'LEDGER_PAYLOAD_REQUIRED'],
  ['correct', { reason: 'r', payload: [1] }, 400, 'LEDGER_PAYLOAD_INVALID'],
  ['correct', { reason: 'r', payload: {} }, 404, 'LEDGER_FACT_NOT_FOUND'],
  ['void', { reason: ' ' }, 400, 'LEDGER_REASON_REQUIRED'],
])('%s with %j is refused with %i', async (act, body, http, code) => {
  expect(await post(`ledger/facts/fact_x/${act}`, body)).toEqual({
    http,
    ok: false,
    code,
    message: expect.any(String),
  })
})

test('nobody signs without a name', async () => {
  it.save('a', 'E-1')
  // The id alone is not enough to sign with: a name of blanks must be refused as well.
  user = { id: 8, username: ' ' }
  const change = { reason: 'r', payload: {} }
  const code = 'LEDGER_CONFIRMED_BY_REQUIRED'
  // The fact doesn't exist, so a 401 instead of a 404 shows that the signer is checked first.
  expect(await post('ledger/facts/fact_x/correct', change)).toMatchObject({ http: 401, code })
  expect(await post('ledger/facts/fact_x/void', change)).toMatchObject({ http: 401, code })
  expect(await post('records/datasets/roster/records/E-1/confirm', { revision: 1 })).toMatchObject({
    http: 401,
    code: 'RECORDS_CONFIRMED_BY_REQUIRED',
  })
})

test('tables are listed with what they hold and where it is from, but with no path', async () => {
  const manifestSha256 = 'f'.repeat(64)
  // The path is put in so that its absence can be checked: the exact match on `source` below would
  // fail if it came out.
  const ref = { releaseId: 'R1', manifestSha256, manifestPath: '/data/R1/manifest.json' }
  it.datasets.updateDatasetSource('roster', { kind: 'file_package', ref })
  it.save('a', 'E-2')
  it.save('a', 'E-1')
  // The row lacks the required name and is kept as a candidate. It counts under
  // `pendingCandidates` and not among the two rows.
  it.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'C-1' }, actor, reason: '缺姓名' })
  const proposal = { payload: { employee_id: 'F-1' }, actor }
  // A candidate in another organisation's table, which must show up neither in the list nor in the
  // total of 1.
  it.datasets.proposeRecord({ datasetId: 'foreign', ...proposal })

  const { datasets, summary } = await get('records/datasets')
  expect(datasets).toEqual([
    {
      id: 'roster',
      label: '花名册',
      revision: 2,
      declaredBy: 'hr-skill',
      consumers: [],
      source: { kind: 'file_package', releaseId: 'R1', fingerprint: manifestSha256 },
      rows: 2,
      pendingCandidates: 1,
      lastUpdatedAt: expect.any(String),
    },
  ])
  expect(summary).toEqual({ count: 1, lastUpdatedAt: datasets[0].lastUpdatedAt })
  expect(await get('records/candidates/summary')).toMatchObject({
    http: 200,
    enabled: true,
    total: 1,
    datasets: [{ datasetId: 'roster', count: 1 }],
  })
  expect(await get('records/datasets/roster/candidates')).toMatchObject({
    total: 1,
    candidates: [{ businessKey: 'C-1', reason: '缺姓名', payload: { employee_id: 'C-1' } }],
  })
  // Candidates can only be read here; there is no route for proposing one over HTTP.
  expect(await post('records/datasets/roster/candidates')).toMatchObject({ http: 404 })
})

test('whoever runs the server closes a table for new records, and opens it again', async () => {
  const setStatus = async (status: string, token?: string, id = 'roster') => {
    const headers = token ? { 'x-admin-token': token } : {}
    const url = `/api/records/datasets/${id}/status`
    const response = await app.inject({ method: 'PUT', url, headers, payload: { status } })
    return { http: response.statusCode, ...response.json() }
  }
  it.save('a', 'E-1')
  // While the server has no admin token configured, sending one gives a 503, not a 401.
  expect(await setStatus('deprecated', 'guessed')).toMatchObject({ http: 503 })
  it.env.variables.ADMIN_TOKEN = 'right'
  expect(await setStatus('deprecated')).toMatchObject({ http: 401 })
  expect(await setStatus('closed', 'right')).toMatchObject({ http: 400, code: 'RECORDS_INVALID_STATUS' })
  expect(await setStatus('deprecated', 'right', 'foreign')).toMatchObject({ http: 403 })
  // Saving still works, so none of the four refused requests has closed the table.
  expect(it.save('b', 'E-1')).toMatchObject({ ok: true })

  const dataset = { id: 'roster', label: '花名册', status: 'deprecated' }
  expect(await setStatus('deprecated', 'right')).toEqual({ http: 200, ok: true, dataset })
  // The skill says again at each start what it has declared.
  register(it.datasets, 'roster', { ownerOrgId: 'org-1' })
  // Declaring the table again must not reopen it. New versions stay refused, while the rows remain
  // readable with the last accepted one, `b-E-1`.
  expect(it.save('c', 'E-1')).toMatchObject({ ok: false, reason: 'dataset_not_active' })
  expect(await get('records/datasets/roster/rows')).toMatchObject({ rows: [{ name: 'b-E-1' }] })
  await setStatus('active', 'right')
  expect(it.save('c', 'E-1')).toMatchObject({ ok: true })
})

test('the rows of a table come by their keys, in the declared columns, and never too many', async () => {
  // The key is declared second, so the answer shows that its column is moved to the front.
  register(it.datasets, 'assets', {
    businessKey: 'no',
    schema: { fields: [{ name: 'name' }, { name: 'no' }] },
  })
  // The rows go in against the order of their keys and carry an undeclared field, which must come
  // out as the last column.
  const rows = ['A-2', 'A-1'].map((no) => ({ extra: 1, no, name: 'n' }))
  it.datasets.importRecords({ datasetId: 'assets', rows, actor })
  expect(await get('records/datasets/assets/rows?limit=10000')).toEqual({
    http: 200,
    ok: true,
    datasetId: 'assets',
    label: '花名册',
    revision: 1,
    businessKey: 'no',
    columns: [{ key: 'no' }, { key: 'name' }, { key: 'extra' }],
    rows: [rows[1], rows[0]],
    total: 2,
    truncated: false,
  })
  // A ceiling of 1 beats the requested 10000. The total still says 2, and `truncated` tells the
  // page that rows are left out.
  it.env.variables.KAVRO_RECORDS_OPEN_MAX_ROWS = '1'
  const page = await get('records/datasets/assets/rows?limit=10000')
  expect(page).toMatchObject({ rows: [rows[1]], total: 2, truncated: true })
})

test('a person confirms the version that they see', async () => {
  it.save('a', 'E/1')
  it.save('a', 'E-2')
  it.confirm('E-2')
  const url = 'records/datasets/roster/records/E%2F1'
  expect(await get(url)).toMatchObject({ record: { state: 'saved' }, confirmOffer: { available: true } })
  // A missing revision and a wrong one are answered alike, with the current revision, so that the
  // page can load it and ask again.
  const stale = { http: 409, code: 'RECORD_CHANGED', currentRevision: 1 }
  expect(await post(`${url}/confirm`)).toMatchObject(stale)
  expect(await post(`${url}/confirm`, { revision: 2 })).toMatchObject(stale)

  const confirmed = await post(`${url}/confirm`, { revision: 1, confirmedBy: '甲' })
  // The label shows the key as it is, while the target has its slash encoded, so that it can't be
  // taken for a separator.
  const cite = '[E/1](record:roster/E%2F1)'
  expect(confirmed).toEqual({
    http: 200,
    ok: true,
    alreadyConfirmed: false,
    factId: expect.any(String),
    cite,
  })
  // Confirming the same version twice gives the same fact id, so a repeated click creates no
  // second fact.
  expect(await post(`${url}/confirm`, { revision: 1 })).toEqual({ ...confirmed, alreadyConfirmed: true })
  expect(await get(url)).toMatchObject({ confirmation: { factId: confirmed.factId, confirmedBy: '李娜' } })

  it.datasets.deleteRecord({ ...it.ref('E/1'), actor })
  // A deleted record still has a view, with its state, instead of a 404.
  expect(await get(url)).toMatchObject({ http: 200, record: { state: 'deleted' } })
})

// An array in a template becomes text joined by commas. The 50 ids and the `a` in the path make
// 51, and the references 0 to 50 are 51 as well, one more than `MAX_REFS`.
test.each([
  ['records/datasets/foreign/rows', 403, 'RECORDS_DATASET_FOREIGN'],
  ['records/datasets/foreign/candidates', 403, 'RECORDS_DATASET_FOREIGN'],
  ['records/datasets/foreign/records/F-1', 403, 'RECORDS_DATASET_FOREIGN'],
  ['records/datasets/nowhere/rows', 404, 'RECORDS_DATASET_NOT_FOUND'],
  ['records/datasets/NOT%20AN%20ID/rows', 400, 'RECORDS_INVALID_DATASET_ID'],
  ['records/datasets/roster/records/%20', 400, 'RECORDS_INVALID_REF'],
  ['records/datasets/roster/records/E-9', 404, 'RECORDS_RECORD_NOT_FOUND'],
  ['ledger/facts/fact_x', 404, 'LEDGER_FACT_NOT_FOUND'],
  [`ledger/facts/a/summary?ids=${Array.from(Array(50).keys())}`, 400, 'LEDGER_TOO_MANY_IDS'],
  [`records/refs/summary?refs=${Array.from(Array(51).keys())}`, 400, 'RECORDS_TOO_MANY_REFS'],
])('%s is refused with %i', async (url, http, code) => {
  expect(await get(url)).toEqual({ http, ok: false, code, message: expect.any(String) })
})

test('what texts cite is summarised, and a stranger’s record is as good as none', async () => {
  it.save('a', 'E-1')
  it.save('a', 'F-1', 'foreign')
  const refs = ['record:roster/E-1', 'record:foreign/F-1', 'x']
  const answer = await get(`records/refs/summary?refs=${refs}`)
  expect(answer).toMatchObject({ http: 200, summaries: { [refs[0]!]: { state: 'saved' } } })
  // The foreign record is listed as missing just like the malformed `x`, so the answer doesn't
  // reveal that it exists.
  expect(answer.missing).toEqual(refs.slice(1))
})

test.each([
  [
    'records/datasets',
    'RECORDS_INTERNAL_ERROR',
    '业务记录层内部错误',
    '[RecordsRoutes] list datasets failed:',
  ],
  ['ledger/facts/a/summary', 'LEDGER_INTERNAL_ERROR', '组织台账内部错误', '[LedgerRoutes] summary failed:'],
])('a failure of %s keeps its text in the log', async (url, code, words, line) => {
  // Renaming the tables under the running server causes a real SQL error. Its text must reach the
  // log, while the client gets the general message alone.
  for (const table of ['datasets', 'facts']) {
    it.ledger.getLedgerDb().exec(`ALTER TABLE ${table} RENAME TO damaged_${table}`)
  }
  const message = `${words}，请稍后重试或联系管理员。`
  expect(await get(url)).toEqual({ http: 500, ok: false, code, message })
  expect(it.env.logged.join()).toContain(line)
  expect(it.env.logged.join()).toContain('no such table')
})

test('a ledger that is switched off is no empty one', async () => {
  // Switched off after the routes are registered, so this also shows that the setting is checked
  // at each request. The 503 comes before a fact is looked up.
  it.env.variables.LEDGER_ENABLED = 'false'
  expect(await get('records/datasets')).toMatchObject({ http: 503, code: 'RECORDS_DISABLED' })
  const change = { reason: 'r', payload: {} }
  expect(await post('ledger/facts/fact_x/correct', change)).toMatchObject({
    http: 503,
    code: 'LEDGER_DISABLED',
  })
  expect(await post('ledger/facts/fact_x/void', change)).toMatchObject({ http: 503, code: 'LEDGER_DISABLED' })
})
