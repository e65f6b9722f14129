/*
 * Times the same ordered query of 1000 rows through the agent's database tool and through a plain
 * client, both against one Postgres started for it. After the timed turns a far larger query goes
 * through the tool, and the growth of this process's memory peak becomes a limit beside the ratio.
 * Postgres and the connectors are ended even when a turn throws.
 */
import pg from 'pg'
import { createDatabaseServer } from '../../server/agent/tools/servers/connectors/databaseServer.ts'
import { startTestToolServer } from '../../server/agent/tools/servers/frame/testToolServer.ts'
import { createTestConnectors } from '../../server/outside/connectors/testConnectors.ts'
import { startPostgres } from '../../test/kit/postgres.ts'
import type { Figure } from '../figure.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const ROWS = 1000
const SETUP = `
  CREATE TABLE orders AS
  SELECT n AS id, 'Customer ' || n AS customer, n * 1.25 AS amount, DATE '2026-01-01' + n AS day
  FROM generate_series(1, ${ROWS}) n`
/** Its own limit lets ten million rows through: only who reads them can stop. */
const MILLIONS = `SELECT a.* FROM orders a, orders b, generate_series(1, 10) LIMIT 10000000`

export const databases: Figure = {
  name: 'databases',
  what: `query of ${ROWS} rows through the agent's tool`,
  unit: 'ms',
  goal: { atMost: 2 },

  async measure() {
    const postgres = await startPostgres(SETUP)
    const { env, connectors, end } = createTestConnectors()
    const { config, password } = postgres
    try {
      // Both equal the table's 1000 rows: the timed query then passes the count check below, and
      // the one over ten million passes it only when cut to 1000.
      const policy = { autoLimit: ROWS, maxInlineRows: ROWS }
      const { id } = await connectors.createDatabaseInstance({
        config: { ...config, sslMode: 'disable' },
        password,
        policy,
      })
      const makeTools = createDatabaseServer(env.log, { connectors })
      const tools = await startTestToolServer('database', makeTools, { workspacePath: '/sales' })
      const query = async (sql: string) => {
        const { data } = await tools.call('query_database', { connectorInstanceId: id, sql })
        if (data?.rowCount !== ROWS) throw new Error('The rows did not come')
      }
      const measured = await takeTurns(25, {
        ours: () => timeOf(() => query('SELECT * FROM orders ORDER BY id')),
        bare: () =>
          timeOf(async () => {
            // A new client each turn, so connecting and closing count in the bare time as well.
            const client = new pg.Client({ ...config, user: config.username, password })
            await client.connect()
            await client.query('SELECT * FROM orders ORDER BY id')
            await client.end()
          }),
      })
      // The peak comes in kilobytes and never falls, so the difference holds only what goes beyond
      // the peak of the timed turns.
      const most = () => process.resourceUsage().maxRSS / 1024
      const before = most()
      await query(MILLIONS)
      const growth = {
        what: 'more memory with ten million rows',
        value: most() - before,
        unit: 'MB',
        below: 30,
      }
      return { ...measured, also: [growth] }
    } finally {
      await postgres.stop()
      await end()
    }
  },
}
