/*
 * These tests check what an agent, a page and another user can reach of connected databases and
 * mailboxes. An agent's call travels as a chat message that the scripted model turns into a tool
 * call, which the server runs against a real PostgreSQL; settings go over the HTTP routes. Most
 * tests share one connector, one workspace and one conversation, and what they change stays. So
 * the order counts: the connector's new name appears on later cards, a later test stops PostgreSQL
 * for good, and the rows read in the first test are looked for near the end. The last two tests
 * start servers of their own.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import Sqlite from 'better-sqlite3'
import jwt from 'jsonwebtoken'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { startMailServer } from './kit/mailServer.ts'
import { startPostgres, type TestPostgres } from './kit/postgres.ts'
import { startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { toolCaller } from './kit/toolCaller.ts'

const TOOL_PROGRAM = fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url))
const SECRET = 'a secret that only this test knows, and long'
const SETUP = `
  CREATE TABLE users (id int PRIMARY KEY, name text, email text, path text);
  INSERT INTO users SELECT n, 'Customer ' || n, n || '@secret.example', '' FROM generate_series(1, 1000) n;
  CREATE TABLE orders (id int PRIMARY KEY, amount numeric(10, 2));
  INSERT INTO orders VALUES (1, 12.50)`

let model: ScriptedModel
let postgres: TestPostgres
let server: RunningServer
let workspace: { key: string; folder: string }
let talk: Conversation
/**
 * The id of the shared connector, which `call`, `put` and `rowsOf`'s callers build on; known only
 * after `beforeAll` has created it.
 */
let database: string

beforeAll(async () => {
  ;[model, postgres] = await Promise.all([startScriptedModel(toolCaller), startPostgres(SETUP)])
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    JWT_SECRET: SECRET,
  })
  await server.signIn()
  workspace = await server.addWorkspace('销售')
  const { config, password } = postgres
  const place = { scope: 'workspace', workspacePath: workspace.folder }
  const { data } = await server.json('POST', '/api/connectors', { name: 'CRM', config, password, ...place })
  database = data.id
  talk = openConversation(await server.openSocket(), workspace.key)
})
afterAll(async () => {
  await server.stop()
  // A test has already stopped PostgreSQL when all of them have run, so its `stop` has to bear a
  // second call.
  await Promise.all([model.close(), postgres.stop()])
})

/** Lets the agent call a tool; answers its text, and how many cards came before. */
async function call(tool: string, input: object, decision?: 'allow_once' | 'deny') {
  // The input is spread last, so a test can name another connector in place of the shared one.
  const turn = talk.say(
    `mcp__database__${tool} ${JSON.stringify({ connectorInstanceId: database, ...input })}`,
  )
  // A decision is given only where a card is expected: `turn.card()` waits for one. The label
  // holds the name that an earlier test gives the connector, so calls with a decision depend on
  // that test.
  if (decision) {
    const card = await turn.card()
    expect(card.request.input.target.label).toBe('「Customers」的数据库 postgres（127.0.0.1）')
    await talk.answer(card, { decision })
  }
  await turn.ended
  const text = turn.reply()
  // Structured answers are JSON objects, whose fields are laid beside the text; refusals in plain
  // words leave only `text`.
  return { text, ...(text.startsWith('{') ? JSON.parse(text) : {}) }
}

const put = (body: object) => server.json('PUT', `/api/connectors/${database}`, body)
const rowsOf = (ref: string, query = '', key = workspace.key) =>
  server.request('GET', `/api/projects/${encodeURIComponent(key)}/artifact-data?ref=${ref}${query}`)

test('a long result is cut for the agent, and the page gets the rest of it, in this workspace only', async () => {
  // Both row limits are raised to the size of the table, so the cut that follows can only come
  // from the length of the text.
  await put({ policy: { autoLimit: 1000, maxInlineRows: 1000 } })
  const { text, data, artifact } = await call('query_database', { sql: 'SELECT * FROM users ORDER BY id' })
  expect(text.length).toBeLessThan(50_000)
  expect(data).toMatchObject({ truncated: true, rowCount: 1000 })
  expect(data.rows.length).toBeLessThan(1000)
  // The page continues where the agent's rows stop. Had the agent got 600 rows, `offset=600` would
  // bring ids 601 to 1000, and the two parts together must give 1 to 1000 without gap or
  // repetition.
  const answer = await rowsOf(artifact.dataRef, `&offset=${data.rows.length}&limit=1000`)
  const page = (await answer.json()) as { rows: { id: number }[] }
  expect([...data.rows, ...page.rows].map(({ id }) => id)).toEqual(
    Array.from({ length: 1000 }, (_, n) => n + 1),
  )

  const other = await server.addWorkspace('other')
  // Three different refusals: a result of another workspace is forbidden, a well-formed reference
  // to nothing is not found, and a reference of another scheme is invalid.
  expect((await rowsOf(artifact.dataRef, '', other.key)).status).toBe(403)
  expect((await rowsOf('mivo-data://query/qry_none')).status).toBe(404)
  expect((await rowsOf('file:///etc/passwd')).status).toBe(400)
})

test('a database belongs to its workspace, whatever else is changed about it', async () => {
  const other = await server.addWorkspace('purchasing')
  const isThereIn = async ({ folder }: { folder: string }) => {
    const query = new URLSearchParams({ workspacePath: folder })
    const { data } = await server.json('GET', `/api/capabilities/effective?${query}`)
    return data.capabilities.some(({ id }: { id: string }) => id === `connector:${database}`)
  }
  // Only the name is sent. The connector's tie to its workspace must survive that, or it would
  // turn up in the other one too.
  await put({ name: 'Customers' })
  expect([await isThereIn(workspace), await isThereIn(other)]).toEqual([true, false])
  // Nor does it tell what lies in folders that are no workspace of whoever asks.
  for (const what of ['definitions', 'effective', 'effective-bindings', 'workspace-context']) {
    const answer = await server.request('GET', `/api/capabilities/${what}?workspacePath=/etc`)
    // The second argument of `expect` names the route in the message when one of the four fails.
    expect(await answer.json(), what).toMatchObject({ success: false })
  }
  expect((await call('list_database_connections', {})).data.connections).toMatchObject([
    { name: 'Customers' },
  ])

  // A database cannot be turned into a mailbox by an update; the type is fixed at creation.
  const asMailbox = { connectorType: 'email', config: { kind: 'personal' } }
  const answer = await server.request('PUT', `/api/connectors/${database}`, asMailbox)
  expect(answer.status).toBe(400)
})

test('only the owner sees what others have switched on and done, and says which way mails take', async () => {
  // The guest is written straight into the accounts database. '-' is no password hash, so the only
  // way in is the token signed below with the secret that the server was given.
  const accounts = new Sqlite(join(server.workspaceRoot, '.sorvane/auth.db'))
  accounts.exec("INSERT INTO users (username, password_hash) VALUES ('guest', '-')")
  const { id: userId } = accounts.prepare("SELECT id FROM users WHERE username = 'guest'").get() as {
    id: number
  }
  accounts.close()
  const token = jwt.sign({ userId, username: 'guest', authMode: 'local' }, SECRET)
  const requestAsGuest = (method: string, path: string, body?: object) =>
    server.request(method, path, body, { authorization: `Bearer ${token}` })
  const asGuest = async (method: string, path: string) =>
    (await requestAsGuest(method, `/api/capabilities${path}`)).json()

  const bind = async (more: object) =>
    (await server.json('POST', '/api/capabilities/bindings', { instanceId: database, ...more })).data.id
  // One binding is for user 1 alone, the other for everybody in the workspace. `seen` answers a
  // pair for each, in this order: whether it is listed, and whether the audit shows it.
  const own = await bind({ scope: 'user', subjectId: '1' })
  const shared = await bind({ scope: 'workspace', workspacePath: workspace.folder })
  const seen = async (ask: typeof server.json) => {
    const { data } = await ask('GET', '/bindings')
    const { data: lines } = await ask('GET', '/audit')
    return [own, shared].map((id) => [
      data.bindings.some((binding: { id: string }) => binding.id === id),
      lines.some(({ bindingId }: { bindingId: string }) => bindingId === id),
    ])
  }
  const asOwner: typeof server.json = (method, path) => server.json(method, `/api/capabilities${path}`)
  expect(await seen(asOwner)).toEqual([
    [true, true],
    [true, true],
  ])
  // The guest sees the workspace's binding and its audit lines, but neither of the other, since a
  // log line alone would give away what the owner has switched on.
  expect(await seen(asGuest as typeof server.json)).toEqual([
    [false, false],
    [true, true],
  ])
  expect(await asGuest('DELETE', `/bindings/${own}`)).toMatchObject({ success: false })
  // Both are removed again, so that later tests find the connector without bindings.
  for (const id of [own, shared]) await server.json('DELETE', `/api/capabilities/bindings/${id}`)

  const config = { kind: 'personal', address: 'anna@example.com', providerType: 'gmail' }
  const mailbox = { connectorType: 'email', config }
  const { data: annas } = await server.json('POST', '/api/connectors', mailbox)
  const path = `/api/connectors/${annas.id}`
  // The requests run one after another. The owner's deletion comes last: its 200 shows that the
  // guest's attempts had left the mailbox in place, and it clears up.
  const answers = [
    await requestAsGuest('PUT', path, { config: { smtp: { host: 'mail.guest.example' } } }),
    await requestAsGuest('POST', `${path}/credential`, { password: '' }),
    await requestAsGuest('DELETE', `${path}/credential`),
    await requestAsGuest('DELETE', path),
    await requestAsGuest('POST', '/api/connectors', { connectorType: 'email' }),
    await server.request('DELETE', path),
  ]
  expect(answers.map(({ status }) => status)).toEqual([403, 403, 403, 403, 403, 200])
})

test('a change asks once, for exactly this change', async () => {
  // Comment signs stand both inside a string literal and in a real comment, and the parameter
  // contains some too. Cutting comments out carelessly would damage the statement, which the last
  // look at the row would show.
  const sql = `UPDATE users SET path = '/api/*', name = $1 WHERE id = 1 /* the first */`
  const change = { sql, params: ['-- # "it\'s"'], purpose: '更正路径' }
  const first = await call('execute_database_mutation', change)
  expect(first).toMatchObject({ ok: false, requiresConfirmation: true })
  const { confirmationToken } = first
  // The token belongs to the statement together with its parameters: with 'x' in place of the
  // agreed value, it counts for nothing and confirmation is asked for anew.
  expect(
    await call('execute_database_mutation', { ...change, params: ['x'], confirmationToken }),
  ).toMatchObject({
    requiresConfirmation: true,
  })
  // A valid token does not replace the person's consent. After the denial the row is unchanged,
  // and the same token still serves for the call that is allowed next.
  await call('execute_database_mutation', { ...change, confirmationToken }, 'deny')
  const find = () => postgres.run('SELECT name, path FROM users WHERE id = 1')
  expect(await find()).toEqual([{ name: 'Customer 1', path: '' }])
  expect(
    await call('execute_database_mutation', { ...change, confirmationToken }, 'allow_once'),
  ).toMatchObject({
    ok: true,
    data: { affectedRows: 1 },
  })
  expect(await find()).toEqual([{ name: '-- # "it\'s"', path: '/api/*' }])

  // Somebody lets the connector lead to another database while the card is open.
  const { config } = postgres
  const again = { connectorInstanceId: database, ...change, confirmationToken }
  // Written out instead of using `call`, because the connector has to change between the card's
  // appearance and its answer.
  const turn = talk.say(`mcp__database__execute_database_mutation ${JSON.stringify(again)}`)
  const card = await turn.card()
  // `template1` exists in every ordinary PostgreSQL installation, so the changed connector leads
  // to a database that can really be reached.
  await put({ config: { ...config, database: 'template1' } })
  await talk.answer(card, { decision: 'allow_once' })
  await turn.ended
  await put({ config })
  expect(JSON.parse(turn.reply())).toMatchObject({ ok: false, requiresConfirmation: true })

  // Only a call that can change something has a card, which these would wait behind.
  const refused = await call('execute_database_mutation', { sql: 'DELETE FROM orders -- WHERE id = 9' })
  expect(refused.text).toContain('require WHERE')
  const planned = await call('execute_database_mutation', {
    sql: 'DELETE FROM orders WHERE id = 1',
    dryRun: true,
  })
  // A dry run must not report affected rows as though something had happened; the order is still
  // there afterwards.
  expect(planned).toMatchObject({ ok: true, data: { dryRun: true } })
  expect(JSON.stringify(planned)).not.toContain('affectedRows')
  expect(await postgres.run('SELECT * FROM orders')).toHaveLength(1)

  await put({ policy: { mode: 'readonly' } })
  const locked = await call('execute_database_mutation', { ...change, confirmationToken })
  // Either outcome is right: the tool refuses, or it is no longer offered to the agent at all.
  expect(locked.text).toMatch(/disabled by connector policy|No such tool/)
})

test('the page gets no more of sensitive values than the agent', async () => {
  await put({ policy: { sensitiveFields: ['email'] } })
  // The column is renamed in the result, so masking has to go by where a value comes from and not
  // by the name it is shown under. Without ORDER BY any row may come first, hence any number as
  // id.
  const { data, artifact } = await call('query_database', { sql: 'SELECT id, email AS e FROM users LIMIT 1' })
  expect(data.rows).toEqual([{ id: expect.any(Number), e: '***MASKED***' }])
  // The page's rows and the downloadable file are further ways to the same result, and both must
  // carry the mask as well.
  expect(await (await rowsOf(artifact.dataRef)).json()).toMatchObject({ rows: data.rows })
  const card = `/sessions/${talk.sessionId}/artifacts/${artifact.id}`
  const file = await server.request('GET', `/api/projects/${encodeURIComponent(workspace.key)}${card}/file`)
  expect(await file.text()).toMatch(/^id,e\n\d+,\*\*\*MASKED\*\*\*$/)
})

test('what takes too long is ended, while everybody else is served', async () => {
  const filePath = join(server.workspaceRoot, 'stock.db')
  new Sqlite(filePath).exec('CREATE TABLE t (a)').close()
  const policy = { queryTimeoutMs: 5000 }
  const created = { databaseEngine: 'sqlite', config: { filePath }, policy }
  const { data } = await server.json('POST', '/api/connectors', created)
  // This recursion has no end condition, so only the time limit of 5000 ms can finish it.
  const endless = 'WITH RECURSIVE c (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c) SELECT count(*) FROM c'
  let isOver = false
  const running = call('query_database', { connectorInstanceId: data.id, sql: endless }).finally(() => {
    isOver = true
  })
  let slowest = 0
  // While the query runs, the health route is asked again and again, with 20 ms between requests,
  // and the longest wait is kept.
  for (; !isOver; await wait(20)) {
    const askedAt = Date.now()
    await server.json('GET', '/api/health')
    slowest = Math.max(slowest, Date.now() - askedAt)
  }
  expect((await running).text).toContain('5 秒内没有完成')
  // SQLite computes inside the process that calls it. If that held up the server's other requests,
  // one health request would wait for nearly the full 5 seconds; staying under 4.5 shows that it
  // does not.
  expect(slowest).toBeLessThan(4500)

  for (const own of ['.sorvane/auth.db', '.sorvane/../.sorvane/auth.db']) {
    const files = readdirSync(join(server.workspaceRoot, '.sorvane')).filter((name) => name.endsWith('.db'))
    // The name of a database that really exists is put in, so the refusal is about whose file it
    // is ("the system's own") and not about a missing one.
    const config = { filePath: join(server.workspaceRoot, own).replace('auth.db', files[0]!) }
    const answer = await server.request('POST', '/api/connectors/test', { databaseEngine: 'sqlite', config })
    expect(await answer.json()).toMatchObject({
      success: false,
      error: expect.stringContaining('系统自己的'),
    })
  }
})

test('nothing of a database outlives its connector, or its workspace', async () => {
  const { config, password } = postgres
  const connectors = '/api/connectors'
  const connect = async (place: object) =>
    (await server.json('POST', connectors, { config, password, ...place })).data.id
  const files = join(server.workspaceRoot, '.system/connectors')
  // Searches every file of the connectors for the text except the audit log, which may go on
  // naming what is gone.
  const isLeft = (text: string) =>
    readdirSync(files).some(
      (name) => name !== 'audit.jsonl' && readFileSync(join(files, name)).includes(text),
    )

  // The limit of two minutes keeps the slow query below from being ended by its timeout before the
  // connector is deleted.
  const connectorInstanceId = await connect({ policy: { queryTimeoutMs: 120_000 } })
  await call('query_database', { connectorInstanceId, sql: "SELECT 'kept', * FROM users" })
  // Polled, because the result may reach the disk only after the agent has its answer.
  await expect.poll(() => isLeft(connectorInstanceId)).toBe(true)
  const slow = 'SELECT count(*) FROM generate_series(1, 2000001)'
  const running = call('query_database', { connectorInstanceId, sql: slow })
  // The unusual number doubles as a mark: once the model has received it, the call is under way
  // and the connector can be deleted beneath it.
  await expect.poll(() => model.requests.some(({ said }) => said.includes('2000001'))).toBe(true)
  await server.json('DELETE', `${connectors}/${connectorInstanceId}`)
  expect((await running).text).toMatch(/not (found|available)/)

  const { key, folder } = await server.addWorkspace('closing')
  // The first connector belongs to the workspace and has to vanish with it; the second belongs to
  // none and stays, but its binding to this folder must not stay in force.
  const [own, shared] = [await connect({ scope: 'workspace', workspacePath: folder }), await connect({})]
  const binding = { instanceId: shared, scope: 'workspace', workspacePath: folder }
  await server.json('POST', '/api/capabilities/bindings', binding)
  const path = `/api/projects/${encodeURIComponent(key)}`
  await server.json('DELETE', path, { deleteWorkspace: true, force: true })
  for (const id of [connectorInstanceId, own]) expect(isLeft(id)).toBe(false)

  // The new workspace has the same name and is asked about under the same folder. Leftovers of the
  // old one would give it access that nobody granted.
  await server.addWorkspace('closing')
  const query = new URLSearchParams({ workspacePath: folder })
  for (const id of [own, shared]) {
    const { data } = await server.json('GET', `/api/capabilities/explain/connector/${id}?${query}`)
    expect(data.allowed).toBe(false)
  }
  const { data: effective } = await server.json('GET', `/api/capabilities/effective?${query}`)
  const shown = effective.capabilities.find(({ id }: { id: string }) => id === `connector:${shared}`)
  expect(shown.binding.enabled).toBe(false)

  // Also where nobody can read what there is to remove.
  const contents = readFileSync(join(files, 'instances.json'))
  // Broken JSON stands for a file that cannot be read. Deleting a workspace must leave it as it
  // is, because writing a fresh list would lose all the other connectors; the real contents are
  // put back afterwards.
  writeFileSync(join(files, 'instances.json'), '[{')
  await server.json('DELETE', path, { deleteWorkspace: true, force: true })
  expect(readFileSync(join(files, 'instances.json'), 'utf8')).toBe('[{')
  writeFileSync(join(files, 'instances.json'), contents)
})

test('a saved password goes to no other server, and a database that ends costs one call', async () => {
  const elsewhere = { config: { port: 9 } }
  // Only the port differs from the saved connector. Using the saved password here would send it to
  // whatever listens there, so the server has to ask for it.
  const test = await server.request('POST', '/api/connectors/test', {
    connectorInstanceId: database,
    ...elsewhere,
  })
  expect(await test.json()).toMatchObject({ error: 'PostgreSQL password is required' })

  // Long enough to be still running when PostgreSQL stops, and again recognisable by its number.
  // The running call ends with an error about the connection, and the next one gets an answer of
  // its own, so the server has survived.
  const running = call('query_database', { sql: 'SELECT count(*) FROM generate_series(1, 400000000)' })
  await expect.poll(() => model.requests.some(({ said }) => said.includes('400000000'))).toBe(true)
  await postgres.stop()
  expect((await running).text).toMatch(/连接/)
  expect((await call('query_database', { sql: 'SELECT 1' })).text).toContain('连接不上数据库')

  // Saving the other port drops the stored password, for the same reason as in the trial above.
  expect((await put(elsewhere)).data.hasSecret).toBe(false)
  expect(server.output()).not.toContain(postgres.password)
  const log = readFileSync(join(server.workspaceRoot, '.system/connectors/audit.jsonl'), 'utf8')
  expect(log).not.toContain(postgres.password)
})

test('what a conversation has read of a database goes with it, and with its last branch', async () => {
  const sessions = `/api/projects/${encodeURIComponent(workspace.key)}/sessions`
  // This customer was read by the conversation in the first test, so the stored results contain
  // the name without asking the database, which is stopped by now.
  const isLeft = () =>
    readFileSync(join(server.workspaceRoot, '.system/connectors/query-results.json')).includes('Customer 999')
  const { messages } = await server.json('GET', `${sessions}/${talk.sessionId}/messages`)
  // The branch reaches up to the last message and so shares what was read. The results may go only
  // when neither conversation is left: after the first deletion they are still there, after the
  // second they are gone.
  const fork = { upToMessageId: messages.at(-1).uuid, title: '再来' }
  const branch = await server.json('POST', `${sessions}/${talk.sessionId}/fork`, fork)
  await server.json('DELETE', `${sessions}/${talk.sessionId}`)
  expect(isLeft()).toBe(true)
  await server.json('DELETE', `${sessions}/${branch.sessionId}`)
  expect(isLeft()).toBe(false)
})

test('whenever the server is killed, every file can be read, and no record has lost its password', async () => {
  const { config, password } = postgres
  const [{ id }] = (await server.json('GET', '/api/connectors')).data
  // Two delays, so that the kill meets the writing at different stages: shortly after the first
  // requests, and in the midst of many.
  for (const delayMs of [5, 100]) {
    let isAlive = true
    const write = async (n: number) => {
      while (isAlive) {
        // Requests fail once the server is dead. The errors are dropped, and the loops end when
        // `isAlive` turns false.
        await server.json('POST', '/api/connectors', { config, password: `${password} ${n}` }).catch(() => {})
        const change = { name: `n${n}`, config, password: `${password} new ${n}` }
        await server.json('PUT', `/api/connectors/${id}`, change).catch(() => {})
      }
    }
    const writers = [1, 2, 3].map(write)
    await wait(delayMs)
    await server.kill()
    isAlive = false
    await Promise.all(writers)

    const read = (path: string) =>
      JSON.parse(readFileSync(join(server.workspaceRoot, '.system', path), 'utf8'))
    const secrets = read('connectors/secrets.json')
    for (const { secretRef } of read('connectors/instances.json')) {
      // A record may never point to a password that is missing, at whatever moment the process
      // dies; a password without a record is tolerated. The path is an array so that a dot in the
      // reference is not taken for nesting. A half-written file would already fail in
      // `JSON.parse`.
      if (secretRef) expect(secrets).toHaveProperty([secretRef])
    }
    read('capabilities/bindings.json')
    server = await server.restart()
    await server.signIn()
  }
})

test('an employee connects the own mailbox only with a password that works', async () => {
  const mail = await startMailServer('app password')
  // Node reads NODE_EXTRA_CA_CERTS only when a process starts, so trusting the mail server's
  // certificate takes a server of its own.
  const own = await startServer({ NODE_EXTRA_CA_CERTS: mail.certificate, KAVRO_ENC_KEY: 'k'.repeat(32) })
  await own.signIn()
  const config = {
    kind: 'personal',
    smtp: mail.smtp,
    ownership: 'login_email',
    expectedAddress: 'li@example.com',
  }
  const { data } = await own.json('POST', '/api/connectors', { connectorType: 'email', config })
  expect(data).toMatchObject({ status: 'pending_auth', hasSecret: false })
  const give = async (body: object) => {
    const answer = await own.request('POST', `/api/connectors/${data.id}/credential`, body)
    return { status: answer.status, ...((await answer.json()) as object) }
  }
  expect(await give({ password: 'wrong password' })).toMatchObject({ status: 422, errorCode: 'auth_failed' })
  // The password is right here, but the address is not the one that the connector expects, so a
  // colleague's mailbox cannot be put in its place.
  expect(await give({ password: 'app password', address: 'bo@example.com' })).toMatchObject({
    status: 422,
    errorCode: 'address_mismatch',
  })
  // An ordinary update refuses a password wherever it is placed in the body. Otherwise one could
  // be saved without having been tried against the mail server.
  for (const body of [{ password: 'x' }, { config: { password: 'x' } }, { auth: { password: 'x' } }]) {
    expect((await own.request('PUT', `/api/connectors/${data.id}`, body)).status).toBe(422)
  }
  expect(await give({ password: 'app password' })).toMatchObject({
    data: { status: 'connected', hasSecret: true },
  })
  // Where there is no login, no password is right.
  mail.forgetLogins()
  expect(await give({ password: 'app password' })).toMatchObject({ status: 422 })
  await own.stop()
  await mail.close()
  // Read after the stop, when everything has been written. As latin1 each byte becomes one
  // character, so binary files can be searched too; the accepted password must not lie there in
  // plain text any more than the rejected one.
  const files = readdirSync(own.workspaceRoot, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  for (const secret of ['app password', 'wrong password']) {
    expect([...files, own.output()].filter((text) => text.includes(secret))).toEqual([])
  }
})

test('a connector of the organisation that a conversation activates is there from its next turn on, and nowhere else', async () => {
  const cloud = await startScriptedCloud({
    ai: { base_url: model.url, api_key: 'any key' },
    connectors: [{ key: 'jira', kind: 'mcp', activation: 'on_demand' }],
  })
  // The organisation had delivered it before this version came.
  const root = mkdtempSync(join(tmpdir(), 'delivered-'))
  const delivered = { cloudManaged: true, type: 'stdio', command: process.execPath, args: [TOOL_PROGRAM] }
  // The folder belongs to user 1, and the file is written before the server starts, so the server
  // finds the tool already configured.
  const home = join(root, '.system/users/1/claude-home')
  mkdirSync(home, { recursive: true })
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: { jira: delivered } }))
  const own = await startServer({ ...cloud.variables, WORKSPACE_PATH: root })
  await own.signIn()

  const socket = await own.openSocket()
  const { key } = await own.addWorkspace('it')
  const conversation = openConversation(socket, key)
  const isThere = async (talk: Conversation, words: string) => {
    await talk.say(words).ended
    // Looks at the latest model request containing these words and at the tools offered in it. The
    // words must therefore be different for each question, since all servers here share one model.
    const { tools = [] } = model.requests.findLast(({ said }) => said.includes(words))!.body
    return tools.some(({ name }) => name === 'mcp__jira__look')
  }
  // Although it was delivered earlier, a connector that is activated on demand stays hidden until
  // a conversation asks for it.
  expect(await isThere(conversation, 'before')).toBe(false)
  const first = conversation.say(
    'mcp__connector-activation__activate_connector {"key":"jira","scope":"session"}',
  )
  await conversation.answer(await first.card(), { decision: 'allow_once' })
  await first.ended
  expect(first.reply()).toMatch(/"effectiveFrom": ?"next_turn"/)
  expect(await isThere(conversation, 'and now?')).toBe(true)
  // A second conversation in the same workspace and on the same socket does not get the tool,
  // because the activation was for the session only.
  expect(await isThere(openConversation(socket, key), 'and here?')).toBe(false)
  await own.stop()
  await cloud.close()
})
