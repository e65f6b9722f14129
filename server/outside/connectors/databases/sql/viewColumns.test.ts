/*
 * Checks which column names are hidden once views show a sensitive column under another name. Each
 * definition in the table runs twice, with `email` and with `phone`, which none of them mentions.
 * The last test passes several views at once, one built on another.
 */
import { expect, test } from 'vitest'
import type { SqlDialect } from './readSql.ts'
import { withRenamedColumns } from './viewColumns.ts'

/** The definitions are as each database keeps them. */
test.each<[SqlDialect, string, string[]]>([
  ['postgresql', 'SELECT users.id, users.email AS kontakt, users.name FROM users;', ['kontakt']],
  [
    'postgresql',
    'SELECT count(*) AS n, (sum(u.email_count))::bigint AS s, max(u.email) AS m FROM users u',
    ['m'],
  ],
  ['postgresql', 'SELECT u.id, to_json(u.*) AS r FROM users u', ['r']],
  ['postgresql', 'SELECT a.id, a.name AS who FROM a UNION ALL SELECT b.id, b.email FROM b', ['who']],
  ['postgresql', 'SELECT u.x, u.id FROM users u(x, id) WHERE (u.email IS NOT NULL)', ['a', 'b']],
  ['postgresql', 'WITH w(x) AS ( SELECT users.email FROM users) SELECT w.x FROM w', ['a', 'b']],
  ['mysql', 'select upper(`crm`.`users`.`email`) AS `k`,count(0) AS `n` from `crm`.`users`', ['k']],
  ['sqlite', 'CREATE VIEW v AS SELECT *, email e FROM (SELECT * FROM users)', ['e']],
  ['sqlite', 'CREATE VIEW v (a, b) AS SELECT id, email FROM users', ['a', 'b']],
])('%s: %s', (dialect, definition, renamed) => {
  // These names come back only where a separate column list does the naming, so that no output can
  // be matched to its source and the whole view is hidden.
  const view = { definition, columns: ['a', 'b'] }
  expect([...withRenamedColumns([view], ['email'], dialect)]).toEqual(['email', ...renamed])
  // A whole row packed into one value may hold any column, so `r` is hidden even here.
  expect([...withRenamedColumns([view], ['phone'], dialect)]).toEqual([
    'phone',
    ...(renamed[0] === 'r' ? ['r'] : []),
  ])
})

test('a view hides what another one has renamed, and all that it is not known to have from a table', () => {
  const views = [
    { definition: 'select `c`.`kontakt` AS `k2` from `crm`.`c`', columns: ['k2'] },
    { definition: 'select `u`.`email` AS `kontakt` from `crm`.`u`', columns: ['kontakt'] },
    { definition: null, columns: ['unknown'] },
  ]
  // The first view is read before `kontakt` is known to be hidden, so `k2` is only found in a
  // second round.
  const hidden = withRenamedColumns(views, ['email'], 'mysql')
  expect([...hidden].sort()).toEqual(['email', 'k2', 'kontakt', 'unknown'])
})
