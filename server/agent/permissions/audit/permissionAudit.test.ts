import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'
import { readRecentLines } from './permissionAuditRoutes.ts'

let given: ReturnType<typeof createTestPermissions>
let path: string

beforeEach(() => {
  given = createTestPermissions()
  path = join(given.env.root, '.system', 'audit', 'permission-events.jsonl')
})
afterEach(() => given.end())

async function summary(query: string) {
  const app = Fastify()
  await app.register(given.permissions.routes)
  const { statusCode, body } = await app.inject(`/api/permissions/audit/summary?${query}`)
  await app.close()
  return { statusCode, ...JSON.parse(body) }
}

it('counts what was asked, decided by people, and failed for want of one', async () => {
  const { auditPermissionEvent } = given.permissions
  const metadata = { category: 'network', approvalPreset: 'auto' }
  const event = { toolName: 'WebFetch', conversationId: 'c1', metadata }
  await auditPermissionEvent({ ...event, eventType: 'permission.ask', decision: 'ask' })
  await auditPermissionEvent({
    ...event,
    eventType: 'permission.decision_settled',
    decision: 'allow',
    source: 'user',
  })
  await auditPermissionEvent({
    ...event,
    eventType: 'permission.denied',
    decision: 'deny',
    conversationId: 'c2',
    metadata: { ...metadata, headless: true },
  })
  expect(await auditPermissionEvent({ decision: 'deny' })).toBeNull()
  appendFileSync(path, 'not json\n[1]\n')

  const counted = { ask: 1, allow: 0, deny: 0, userAllow: 1, userDeny: 0, headlessFailures: 1 }
  expect(await summary('')).toEqual({
    statusCode: 200,
    days: 7,
    totals: counted,
    byCategory: { network: counted },
    byTool: { WebFetch: counted },
    byPreset: { auto: counted },
  })
  expect((await summary('conversationId=c1')).totals.headlessFailures).toBe(0)
})

it.each([
  ['days=abc', 7],
  ['days=0', 7],
  ['days=-5', 1],
  ['days=365', 90],
  ['days=2.5', 2.5],
])('takes %s as %d days', async (query, days) => {
  expect((await summary(query)).days).toBe(days)
})

it('writes whole lines, without a login, and never fails its caller', async () => {
  const { auditPermissionEvent } = given.permissions
  const metadata = { target: 'git clone https://me:secret@example.com/a' }
  await auditPermissionEvent({ eventType: 'permission.host_blocked', decision: 'deny', metadata })
  const line = JSON.parse(readFileSync(path, 'utf8'))
  expect(line).toMatchObject({ engine: 'claude', requestId: null, decision: 'deny' })
  expect(line.id).toMatch(/^perm_audit_\d+_[0-9a-f]{6}$/)
  expect(JSON.stringify(line)).not.toContain('secret')

  rmSync(join(path, '..'), { recursive: true })
  writeFileSync(join(path, '..'), 'in the way')
  expect(await auditPermissionEvent({ eventType: 'permission.ask' })).toBeNull()
  expect(given.env.logged.join()).toContain('[PermissionAudit] Failed to record event')
})

it('reads the end of a long file without the line that is cut', async () => {
  const file = join(given.env.root, 'long.jsonl')
  writeFileSync(file, 'first\nsecond\n\nthird\n')
  expect(await readRecentLines(file, 12)).toEqual(['third'])
  expect(await readRecentLines(file)).toEqual(['first', 'second', 'third'])
  expect(await readRecentLines(join(given.env.root, 'missing'))).toEqual([])
})
