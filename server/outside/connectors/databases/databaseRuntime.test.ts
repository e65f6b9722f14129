/*
 * Runs queries and changes through the connectors against a real PostgreSQL and a real SQLite file
 * with the same tables. The setup registers both under one policy, and ask sends a query and also
 * fetches its saved result, so a leak in either place is noticed. The tests cover masked values,
 * refused functions, error messages, the audit trail and oversized rows. They share both databases
 * and run in order, so a change made by one is seen by those after it.
 */
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startPostgres, type TestPostgres } from '../../../../test/kit/postgres.ts'
import { createTestConnectors } from '../testConnectors.ts'

/**
 * The views hide the sensitive column behind new names: contacts calls it address, and letters
 * builds a line from that, two steps away from users. ANALYZE gathers the statistics that the
 * query on pg_stats reads, which hold samples of column values.
 */
const SETUP = `
  CREATE TABLE users (id integer, name text, email text);
  INSERT INTO users VALUES (1, 'Ann', 'ann@secret.example'), (2, 'Bo', 'bo@secret.example');
  CREATE VIEW contacts AS SELECT id, name, email AS address FROM users;
  CREATE VIEW letters AS SELECT id, 'To ' || address AS line, count(*) AS pages FROM contacts GROUP BY id, address;
  ANALYZE`
/**
 * Written with a capital on purpose of the check: the column is called email, so the names must
 * match regardless of case.
 */
const SENSITIVE = { sensitiveFields: ['Email'] }

let postgres: TestPostgres
let given: ReturnType<typeof createTestConnectors>
/**
 * From engine to connector id, filled in beforeAll.
 */
const ids: Record<string, string> = {}

beforeAll(async () => {
  // A company's own function may be whatever it was declared.
  const greet =
    "CREATE FUNCTION greet(text) RETURNS text VOLATILE LANGUAGE sql AS $$ SELECT 'hello ' || $1 $$"
  postgres = await startPostgres(`${SETUP}; ${greet}`)
  given = createTestConnectors()
  const { config, password } = postgres
  const filePath = join(given.env.paths.getAppHomeDir(), 'crm.db')
  // Closed at once, so that the connector opens a finished file.
  new Sqlite(filePath).exec(SETUP).close()
  for (const input of [
    { databaseEngine: 'postgresql', config, password, policy: SENSITIVE },
    { databaseEngine: 'sqlite', config: { filePath }, policy: SENSITIVE },
  ]) {
    const { id } = await given.connectors.createDatabaseInstance(input)
    ids[input.databaseEngine] = id
  }
})
afterAll(async () => {
  await given.end()
  await postgres.stop()
})

/**
 * The saved result is part of the answer, so the tests on sensitive values search what was stored
 * as well as what was returned.
 */
async function ask(engine: string, sql: string) {
  const { connectors } = given
  const answer = await connectors.queryDatabase(ids[engine]!, { sql }, { workspacePath: '/sales' })
  return { ...answer, saved: await connectors.getQueryResult(answer.meta.queryId) }
}

// The cases that both engines understand run twice; those with PostgreSQL's own functions and
// casts are added only there.
describe.each(['postgresql', 'sqlite'])('%s', (engine) => {
  test.each([
    'SELECT email AS a, u.* FROM users u',
    'SELECT lower(email) AS b FROM users',
    'SELECT m FROM (SELECT email AS m FROM users) x',
    'SELECT * FROM contacts',
    'SELECT c.a FROM (SELECT upper(address) AS a FROM contacts) c',
    'SELECT * FROM letters',
    'WITH w (x, y, z) AS (SELECT * FROM users) SELECT upper(z) FROM w',
    'SELECT name FROM users UNION ALL SELECT email FROM users',
    "SELECT 1, 'a', 'b' UNION SELECT * FROM users",
    ...(engine === 'postgresql'
      ? [
          'SELECT to_json(u) AS c, u AS d, u.*::text FROM users u',
          "SELECT 1, 'a', 'b' UNION TABLE users",
          "SELECT query_to_xml('select * from users', true, true, '')",
          "SELECT * FROM ts_stat('select to_tsvector(email) from users')",
          'SELECT histogram_bounds::text FROM pg_stats',
        ]
      : []),
  ])('sensitive values leave it under no name: %s', async (sql) => {
    const answer = await ask(engine, sql)
    // Without rows the next check would pass for the wrong reason.
    expect(answer.data.rowCount).toBeGreaterThan(0)
    // Regardless of case, because some of the statements return the address in upper case.
    expect(JSON.stringify(answer)).not.toMatch(/@secret\.example/i)
  })

  test('everything else is shown', async () => {
    // Two columns called n cannot share a key in a row object, so the second one becomes n_2.
    const { data } = await ask(
      engine,
      'SELECT u.name, count(*) AS n, 1 AS n FROM users u GROUP BY u.name ORDER BY 1',
    )
    expect(data.rows).toEqual([
      { name: 'Ann', n: 1, n_2: 1 },
      { name: 'Bo', n: 1, n_2: 1 },
    ])
    // Reads from both views without touching the address, so neither name nor pages may be masked
    // merely because the view also has a sensitive column.
    const views =
      'SELECT c.name, l.pages, count(*) AS n FROM contacts c JOIN letters l ON l.id = c.id GROUP BY 1, 2'
    expect((await ask(engine, `${views} ORDER BY 1 LIMIT 1`)).data.rows).toEqual([
      { name: 'Ann', pages: 1, n: 1 },
    ])
  })
})

// A null in place of the message means that the query has to pass. The refused ones include SQL
// inside a text argument, which is read as well and must therefore be one plain literal. The last
// case is harmless although greet is declared VOLATILE, and sampling 100 percent returns both
// users.
test.each([
  ['SELECT pg_terminate_backend(1)', 'query_database does not allow pg_terminate_backend'],
  ['SELECT pg_catalog."pg_advisory_lock"(1)', 'query_database does not allow pg_advisory_lock'],
  ["SELECT query_to_xml($$ SELECT pg_cancel_backend(1) $$, true, true, '')", 'not allow pg_cancel_backend'],
  ["SELECT * FROM ts_stat('select to_tsvector(em' || 'ail) from users')", 'only be given a plain text'],
  ['SELECT greet(name), random(), pg_table_size($$users$$) FROM users TABLESAMPLE SYSTEM (100)', null],
])('what only reads ends and locks nothing: %s', async (sql, refused) => {
  const answer = ask('postgresql', sql)
  if (refused) await expect(answer).rejects.toThrow(refused)
  else expect((await answer).data.rowCount).toBe(2)
})

test('a database of the system is nobody’s company data, wherever it lies', async () => {
  const { env } = given
  env.variables.KAVRO_LEDGER_DB_PATH = join(env.root, 'crm.db')
  await expect(ask('sqlite', 'SELECT name FROM users')).rejects.toThrow('系统自己的')
  // The next test that uses the SQLite connector needs its file to be accepted again.
  delete env.variables.KAVRO_LEDGER_DB_PATH
})

test('what a database says of a failure quotes the statement, and no sensitive value', async () => {
  // Turns the failure into its message. A query that succeeds gives an object instead, which the
  // exact comparisons reject.
  const failureOf = (sql: string) => ask('postgresql', sql).catch(({ message }) => message)
  expect(await failureOf('SELECT email::int FROM users')).toBe(
    'invalid input syntax for type integer: ***MASKED***',
  )
  // PostgreSQL quotes the value that it could not convert, here from a view in which the column
  // has another name.
  expect(await failureOf('SELECT address::int FROM contacts')).not.toContain('@')
  // A misspelt column comes from the statement and not from the data, so it stays readable.
  expect(await failureOf('SELECT emial FROM users WHERE email IS NULL')).toBe('column "emial" does not exist')
})

test('the audit trail tells what was done, without the values', async () => {
  const { connectors } = given
  // The doubled apostrophe belongs to the literal; cutting the text at it would leave s a password
  // in the audit trail.
  const sql = "UPDATE users SET name = 'it''s a password' WHERE id = 2 AND email <> ''"
  const change = { sql, confirmationToken: '' }
  const actor = { workspacePath: '/sales' }
  const asked = await connectors.executeDatabaseMutation(ids.sqlite!, change, actor)
  // Also tells TypeScript that the answer is the one with a token.
  if (asked.ok) throw new Error('It was not asked for')
  const { confirmationToken } = asked
  // Sends exactly the same statement again, now with the token that was issued for it.
  const made = await connectors.executeDatabaseMutation(ids.sqlite!, { ...change, confirmationToken }, actor)
  expect(made).toMatchObject({ ok: true, data: { sqlSummary: sql } })
  await ask('sqlite', "SELECT id FROM users WHERE name = 'it''s a password'")
  // The latest event comes first, so the query stands before the change that was made earlier.
  const [read, changed] = await connectors.listAuditEvents({ limit: 2 })
  // Text literals are replaced while the number 2 stays, unlike in the caller's summary above,
  // which has the statement in full.
  expect(changed).toMatchObject({ sqlSummary: "UPDATE users SET name = '…' WHERE id = 2 AND email <> '…'" })
  expect(read).toMatchObject({ sqlSummary: expect.stringMatching(/^SELECT id FROM users WHERE name = '…'/) })
})

test('a few enormous rows end the query before they fill the memory', async () => {
  // Fifty rows are few, but at 20 million characters each they add up to a billion, so it takes a
  // limit on size and not on rows to stop them.
  const files = "SELECT repeat('x', 20000000) AS file FROM generate_series(1, 50)"
  await expect(ask('postgresql', files)).rejects.toThrow('查询结果的行太大')
})
