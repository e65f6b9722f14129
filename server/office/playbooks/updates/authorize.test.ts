/*
 * Runs the authorisation against a stubbed cloud and library, and checks the error code for cloud
 * playbooks and the message for a local one.
 */
import { expect, test } from 'vitest'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { createAuthorize } from './authorize.ts'

const playbook: PlaybookRecord = {
  id: 'finance',
  source: 'cloud',
  dir: '/finance',
  valid: true,
  manifestHash: 'new',
  manifest: {
    meta: { id: 'finance', name: '财务小组', version: '2.0.0' },
    workspaces: [],
    employees: [],
    assignments: [],
  },
  cloud: { catalog_id: 'c1', owner_company_id: 'acme' },
}
/**
 * Agrees with the playbook above in catalogue id, hash and owner, the values that a cloud playbook
 * is compared by. The cases below change one of them or take the grant away.
 */
const grant = { catalog_id: 'c1', manifest_hash: 'new', owner_company_id: 'acme' }

// The last column is the expected error code; null means that the call has to resolve.
test.for<[string, () => Promise<(typeof grant)[] | null>, string | null]>([
  ['granted as it was planned', async () => [grant], null],
  ['withdrawn', async () => [], 'PLAYBOOK_PLAN_STALE'],
  ['in another release by now', async () => [{ ...grant, manifest_hash: 'newer' }], 'PLAYBOOK_PLAN_STALE'],
  ['of another company', async () => [{ ...grant, owner_company_id: 'other' }], 'PLAYBOOK_PLAN_STALE'],
  ['of a cloud that can’t be asked', () => Promise.reject(new Error('offline')), 'CLOUD_UNAVAILABLE'],
  ['of a cloud that doesn’t know us', async () => null, 'NO_INSTANCE_CREDENTIALS'],
])('an update of a playbook that is %s', async ([, listGrantedPlaybooks, code]) => {
  const loadPlaybook = async () => playbook
  const authorize = createAuthorize({ cloud: { listGrantedPlaybooks } }, { loadPlaybook })
  if (code) await expect(authorize(playbook)).rejects.toMatchObject({ code })
  else await authorize(playbook)
})

test('a playbook that somebody has rewritten since is not the one that was planned', async () => {
  // The source is 'local' on both sides, so only the hash, 'rewritten' against 'new', can cause
  // the refusal. The cloud isn't asked for local playbooks, so its empty list plays no part.
  const loadPlaybook = async () => ({ ...playbook, source: 'local' as const, manifestHash: 'rewritten' })
  const authorize = createAuthorize({ cloud: { listGrantedPlaybooks: async () => [] } }, { loadPlaybook })
  await expect(authorize({ ...playbook, source: 'local' })).rejects.toThrow('蓝图来源或内容已变化')
})
