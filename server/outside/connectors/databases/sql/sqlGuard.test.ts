/*
 * Passes SQL as text to the two validators and compares what comes back with a literal: the
 * statement that would be executed, or the message of its refusal. `read` and `change` fill a
 * partial policy through `normalizePolicy`, so a case names just the settings it is about and the
 * expectations also rest on what absent settings become. Both go through `tell`, which turns
 * either outcome into one string. No database takes part, and the cases share no state but
 * constants.
 */
import { describe, expect, test } from 'vitest'
import { normalizePolicy } from '../databasePolicy.ts'
import type { SqlDialect } from './readSql.ts'
import { summarizeSql, validateMutationSql, validateReadSql } from './sqlGuard.ts'

/**
 * The allowed lists skip references whose part before the first point stands here; `sqlite_schema`
 * has no point and is its own first part. They stay among the references, so the checks for
 * passwords and for catalogues that quote others still see them.
 */
const METADATA = {
  postgresql: ['information_schema', 'pg_catalog'],
  mysql: ['mysql'],
  sqlite: ['sqlite_schema'],
}

/** The statement that would be executed, or why none is. */
function read(sql: string, policy = {}, dialect: SqlDialect = 'postgresql'): string {
  return tell(() =>
    validateReadSql(sql, normalizePolicy(policy), { dialect, metadataSchemas: METADATA[dialect] }),
  )
}
function change(sql: string, policy = {}, dialect: SqlDialect = 'postgresql'): string {
  return tell(() => validateMutationSql(sql, normalizePolicy(policy), { dialect }))
}
/**
 * Whatever is thrown gets the prefix, a programming error as well as a refusal. That is why most
 * refusals are compared with their whole message.
 */
function tell(validate: () => { sql: string }): string {
  try {
    return validate().sql
  } catch (error) {
    return `refused: ${(error as Error).message}`
  }
}

describe('what stands in quotes is sent as it is, what stands in comments not at all', () => {
  // An empty third column means that the statement is sent unchanged. In the nested comment the
  // depth goes 1, 2, 1, 0, and the blank left behind keeps `1` and `WHERE` apart. `1--2` ends in a
  // comment for PostgreSQL, but MySQL wants a blank after the dashes and reads two minus signs.
  test.each<[SqlDialect, string, string]>([
    ['postgresql', "UPDATE t SET path='/api/*', note='-- #1 */' WHERE id=1", ''],
    ['postgresql', String.raw`UPDATE t SET a='C:\', b=E'it\'s -- so' WHERE id=1`, ''],
    ['postgresql', 'UPDATE t SET a=$x$ /* $$ -- $x$ WHERE id=1', ''],
    ['postgresql', 'UPDATE t SET a=1/* a /* b */ c */WHERE id=1--2', 'UPDATE t SET a=1 WHERE id=1'],
    ['postgresql', 'UPDATE t SET a=b#>1 WHERE id=1', ''],
    ['mysql', String.raw`UPDATE t SET a='it\'s # so', b="/*" WHERE id=1--2`, ''],
    ['mysql', 'UPDATE t SET a=1 # b=2\nWHERE id=1 -- all', 'UPDATE t SET a=1  \nWHERE id=1'],
    ['sqlite', String.raw`UPDATE t SET a='C:\', [b -- c]=1 WHERE id=1`, ''],
  ])('%s: %s', (dialect, sql, sent) => {
    expect(change(sql, {}, dialect)).toBe(sent || sql)
  })
})

// Each `where` here is in a comment, a quoted name, a text or a subquery. Only an unquoted word at
// depth 0 counts: the parenthesis of the subquery raises the depth to 1 before its `WHERE` comes.
test.each<[SqlDialect, string]>([
  ['mysql', 'DELETE FROM t # where id=1'],
  ['mysql', "DELETE FROM t -- it's\n"],
  ['postgresql', 'DELETE FROM t /* where id=1 */'],
  ['postgresql', 'DELETE FROM t AS "where"'],
  ['postgresql', "UPDATE t SET note='where'"],
  ['postgresql', 'UPDATE t SET a=(SELECT b FROM u WHERE u.id=1)'],
  ['sqlite', 'DELETE FROM t -- where id=1'],
])('%s: a change of the whole table is refused: %s', (dialect, sql) => {
  expect(change(sql, {}, dialect)).toBe('refused: UPDATE / DELETE statements require WHERE')
  // With the switch off the same statement passes, so the missing WHERE was the one reason to
  // refuse it.
  expect(change(sql, { requireWhereForUpdateDelete: false }, dialect)).not.toContain('refused')
})

describe('only listed tables are read', () => {
  // `salaries` passes as the name of a WITH entry, which is known once its parenthesis closes.
  // FROM inside `extract(` names no table because no statement has begun in that scope. In MySQL
  // `offset` is an alias and doesn't end the list of tables.
  test.each<[string, SqlDialect?]>([
    ['SELECT * FROM orders o, orders p JOIN public.orders q ON o.id=q.id, "Orders"'],
    [
      'WITH salaries AS (SELECT * FROM orders), w (a) AS MATERIALIZED (SELECT 1 FROM salaries) SELECT * FROM w, salaries',
    ],
    ['WITH RECURSIVE w AS (SELECT 1 UNION SELECT id FROM w JOIN orders USING (id)) SELECT * FROM w'],
    [
      'SELECT extract(year FROM day), trim(both FROM name) FROM orders WHERE a IS DISTINCT FROM b ORDER BY x, y',
    ],
    ['SELECT * FROM information_schema.tables'],
    ['SELECT * FROM (orders o JOIN orders p ON true) WHERE id IN (SELECT id FROM orders) GROUP BY a, b'],
    ['SELECT * FROM orders offset, orders', 'mysql'],
  ])('%s', (sql, dialect) => {
    expect(read(sql, { allowedTables: ['orders'] }, dialect)).not.toContain('refused')
  })

  // A WITH entry without RECURSIVE isn't visible in its own body, so the inner `salaries` is the
  // real table; one defined in a subquery is forgotten when that closes. Behind a point `limit`
  // and `order` are mere names, so the comma after them still brings a table.
  test.each<[string, string, SqlDialect?]>([
    ['SELECT * FROM orders o, salaries s', 'salaries'],
    ['SELECT * FROM orders UNION TABLE salaries', 'salaries'],
    ['SELECT * FROM 工资表', '工资表'],
    ['SELECT * FROM orders o JOIN orders p ON o.limit = p.order, hr . "Salaries"', 'hr.salaries'],
    ['SELECT * FROM orders o LEFT JOIN LATERAL (SELECT * FROM salaries) s ON true', 'salaries'],
    ['SELECT * FROM (orders CROSS JOIN (salaries))', 'salaries'],
    ['SELECT (SELECT max(pay) FROM ONLY salaries) FROM orders', 'salaries'],
    ['WITH salaries AS (SELECT * FROM salaries) SELECT * FROM salaries', 'salaries'],
    ['SELECT * FROM (WITH salaries AS (SELECT 1) SELECT * FROM salaries) s, salaries', 'salaries'],
    ['SELECT * FROM orders USE INDEX FOR JOIN (i), salaries', 'salaries', 'mysql'],
    ['SELECT * FROM orders JOIN orders p ON offset = 1, salaries', 'salaries', 'mysql'],
    ['SELECT * FROM orders STRAIGHT_JOIN 2024_salaries', '2024_salaries', 'mysql'],
    ['SHOW COLUMNS IN salaries', 'salaries', 'mysql'],
    ['EXPLAIN salaries', 'salaries', 'mysql'],
    ["SELECT * FROM orders, 'salaries'", 'salaries', 'sqlite'],
    ['SELECT * FROM orders, [salaries]', 'salaries', 'sqlite'],
  ])('%s', (sql, table, dialect) => {
    expect(read(sql, { allowedTables: ['orders'] }, dialect)).toBe(
      `refused: SQL references table outside allowedTables: ${table}`,
    )
  })

  test('also by what is changed', () => {
    const policy = { allowedTables: ['orders'], requireWhereForUpdateDelete: false }
    for (const sql of [
      'UPDATE orders, salaries SET pay=1',
      'INSERT IGNORE salaries VALUES (1)',
      'DELETE FROM orders USING orders JOIN salaries',
    ]) {
      expect(change(sql, policy, 'mysql')).toContain('outside allowedTables: salaries')
    }
    // The statement counts as an insert, yet each changing word outside of texts needs its own
    // permission. `DO UPDATE` begins no statement of its own, so neither `SET` nor `c` is taken
    // for a table.
    const upsert = 'INSERT INTO orders (a, b) SELECT 1, 2 ON CONFLICT (a) DO UPDATE SET b=1, c=2'
    expect(change(upsert, policy)).toBe(upsert)
    expect(change(upsert, { ...policy, allowUpdate: false })).toBe(
      'refused: UPDATE is disabled by connector policy',
    )
  })
})

// The forbidden table name is split in two texts, so no search for `salaries` could find it. Each
// policy lets the name itself through its lists, which leaves the refusal to `readsAnything`.
test.each<[string, string, SqlDialect?]>([
  ["SELECT query_to_xml('select * from sal' || 'aries', true, true, '')", 'query_to_xml'],
  [`SELECT pg_catalog."ts_stat"('select to_tsvector(name) from sal' || 'aries')`, 'ts_stat'],
  ["SELECT most_common_vals FROM pg_catalog.pg_stats WHERE attname = 'pay'", 'pg_catalog.pg_stats'],
  ['SELECT argument FROM mysql.general_log', 'mysql.general_log', 'mysql'],
  ['SHOW FULL PROCESSLIST', 'processlist', 'mysql'],
])('no way around any list: %s', (sql, name, dialect) => {
  for (const policy of [
    { allowedTables: ['orders', name] },
    { allowedSchemas: ['sales', 'pg_catalog'] },
    { blockedTables: ['salaries'] },
  ]) {
    expect(read(sql, policy, dialect)).toBe(`refused: SQL may read tables outside connector policy: ${name}`)
  }
  // Without any list there is nothing to get around, and the same statement is allowed.
  expect(read(sql, {}, dialect)).not.toContain('refused')
})

test('schemas are listed, and tables blocked', () => {
  const policy = { allowedSchemas: ['public'], blockedTables: ['users', 'hr.工资'] }
  expect(read('SELECT * FROM orders, public.orders', policy)).not.toContain('refused')
  expect(read('SELECT * FROM sales.orders', policy)).toContain('outside allowedSchemas: sales.orders')
  // Two searches complement each other: `public.users` is found as the word `users` in the text,
  // while `hr . 工资` matches only after its tokens are joined with a point.
  for (const table of ['public.users', '"Users"', 'hr /* */ . 工资']) {
    expect(read(`SELECT * FROM ${table}`, { ...policy, allowedSchemas: [] })).toBe(
      'refused: SQL references a blocked table',
    )
  }
})

// A limit inside parentheses doesn't count, so the outer statement gets its own. The semicolon
// goes only where a LIMIT is appended. DDL words are sought in the text with emptied literals,
// whatever their role: `'drop'` passes, a column called `comment` doesn't.
test.each([
  ['SELECT * FROM t;', 'SELECT * FROM t LIMIT 500'],
  ['SELECT * FROM t LIMIT 10;', 'SELECT * FROM t LIMIT 10;'],
  ['SELECT * FROM (SELECT * FROM t LIMIT 10) x', 'SELECT * FROM (SELECT * FROM t LIMIT 10) x LIMIT 500'],
  ['SELECT a FROM t FETCH FIRST 5 ROWS ONLY', 'SELECT a FROM t FETCH FIRST 5 ROWS ONLY'],
  ["SELECT 'drop' -- it", "SELECT 'drop' LIMIT 500"],
  ['SHOW server_version', 'SHOW server_version'],
  ['SHOW /* my */ GRANTS', 'refused: query_database shows no passwords, nor rights together with them'],
  [
    'SELECT * FROM t, pg_catalog . "pg_shadow"',
    'refused: query_database shows no passwords, nor rights together with them',
  ],
  ['SELECT 1; SELECT 2', 'refused: Multiple SQL statements are not allowed'],
  ['SELECT comment FROM t', 'refused: DDL statements are not allowed by database connector policy'],
  [
    'WITH x AS (DELETE FROM t RETURNING *) SELECT * FROM x',
    'refused: Write statements must use execute_database_mutation',
  ],
  ['SELECT * INTO copy FROM t', 'refused: query_database does not allow INTO'],
  ["SELECT dblink_exec('delete from t')", 'refused: query_database does not allow dblink_exec'],
  ["SELECT 'a", 'refused: SQL ends inside a quotation or a comment'],
  ['SELECT U&"d\\0061t"', 'refused: SQL may not be written with U&"'],
  ['-- nothing', 'refused: SQL is required'],
])('%s is read as: %s', (sql, expected) => {
  expect(read(sql)).toBe(expected)
})

// The pattern for continued texts lets a comment match only up to the end of its line. Could it
// stop earlier, 1000 dashes would split into comments in countless ways, each tried before the
// match fails.
test('a line of dashes holds nobody up', () => {
  const sql = `SELECT E'a' ${'-'.repeat(1000)}\nFROM t`
  expect(read(sql)).toBe("SELECT E'a'  \nFROM t LIMIT 500")
  // Now a second text follows on the next line, which PostgreSQL joins to the first.
  expect(read(sql.replace('FROM t', "'b'"))).toContain('refused')
})

test('deletes are confirmed until both switches are off', () => {
  const needs = (sql: string, policy: object) =>
    validateMutationSql(sql, normalizePolicy(policy), { dialect: 'postgresql' }).requiresConfirmation
  // This switches off confirmation for writes in general; deletes keep their own switch, so they
  // still need it until that is off too.
  const off = { requireConfirmationForWrite: false }
  expect(needs('INSERT INTO t VALUES (1)', {})).toBe(true)
  expect(needs('INSERT INTO t VALUES (1)', off)).toBe(false)
  expect(needs('DELETE FROM t WHERE a=1', off)).toBe(true)
  expect(needs('DELETE FROM t WHERE a=1', { ...off, requireConfirmationForDelete: false })).toBe(false)
})

test('a long statement is summarised', () => {
  // With `SELECT ` this makes exactly 240 characters, the longest that stays whole. The second
  // case has 242 once its line break and blank become one blank, and is cut to 237 plus three
  // points.
  const long = `SELECT ${'a'.repeat(233)}`
  expect(summarizeSql({ sql: long } as never)).toBe(long)
  expect(summarizeSql({ sql: `${long}\n b` } as never)).toBe(`${long.slice(0, 237)}...`)
})
