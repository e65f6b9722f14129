import { expect, test } from 'vitest'
import type { DatabaseEngine, OpenDatabase } from './engines/engine.ts'
import { useDatabase } from './useDatabase.ts'

/** What people read when a change of a table fails like this. */
async function tell(error: object, { keepsParts = false } = {}): Promise<string> {
  const database: OpenDatabase = {
    run: () => Promise.reject(Object.assign(new Error(), error)),
    keepsParts: async () => keepsParts,
    commit: async () => {},
    close: async () => {},
    abort() {},
  }
  const engine = { open: async () => database } as Partial<DatabaseEngine> as DatabaseEngine
  const target = { config: { host: 'db', port: 1, defaultSchema: '' }, password: null }
  // Naming a table without a dry run is what makes `useDatabase` ask `keepsParts` before the work
  // starts.
  const change = { mode: 'write' as const, timeoutMs: 2000, changes: ['logs'] }
  const limits = { rows: 1, bytes: 1, origins: false }
  const made = useDatabase(engine, target, change, (open) => open.run('', [], limits))
  return made.then(
    () => 'done',
    ({ message }) => message,
  )
}

test('a fault of the statement is no broken connection, whatever it quotes', async () => {
  // The broken-connection patterns are anchored to the start of a message, so these words further
  // in leave it unaltered.
  for (const message of [
    'no such column: terminated',
    'no such column: timeout',
    'no such table: has ended',
  ]) {
    expect(await tell({ message })).toBe(message)
  }
  expect(await tell({ message: 'Connection terminated unexpectedly' })).toContain('连接中断了，没有任何改动')
  expect(await tell({ code: 'ECONNRESET' })).toContain('连接中断了，没有任何改动')
})

test('a change of a table without transactions may have been made in part', async () => {
  const parts = '改动可能已经做了一部分'
  // Each takes another path: the first keeps its own text with the warning appended, the second is
  // told as a timeout, the third as a lost connection.
  const failures = [
    { message: 'Duplicate entry', sqlState: '23000' },
    { message: 'Query execution was interrupted (max_statement_time exceeded)' },
    { code: 'PROTOCOL_CONNECTION_LOST' },
  ]
  for (const failure of failures) {
    expect(await tell(failure, { keepsParts: true })).toContain(parts)
    expect(await tell(failure)).not.toContain(parts)
  }
  // An SQL state starting with 42 means that the statement never began, so no warning is added
  // even for such a table.
  const unknown = { message: "Unknown column 'x'", sqlState: '42S22' }
  expect(await tell(unknown, { keepsParts: true })).toBe(unknown.message)
})
