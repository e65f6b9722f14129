/*
 * Revises a small playbook from a workspace in which its tool servers and connectors are no longer
 * found, and checks which of them come back. The services are reduced to what this path calls.
 */
import { expect, test } from 'vitest'
import { type PlaybookManifest, validatePlaybookManifest } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import type { DistilledPlaybook } from './distillWorkspace.ts'
import { createRevising } from './revisePlaybook.ts'

const crm = { name: 'crm', url: 'https://crm.example/mcp', envRequired: ['CRM_KEY'] }
const clock = { name: 'clock', command: 'date' }
const manifestOf = (version: string, parts: object): PlaybookManifest =>
  validatePlaybookManifest({
    meta: { id: 'shop', name: '店铺', version },
    workspaces: [{ id: 'front', name: 'front', ...parts }],
  })

test('a new version keeps what has never come to the workspace, and drops what people have removed there', async () => {
  const connectors = [{ key: 'erp' }, { key: 'mail' }, { key: 'calendar' }]
  // Has no step in the state below: it is kept only because it is always on.
  const always = { instanceId: 'calendar', metadata: { activation: 'always' } }
  const manifest = manifestOf('1.0.0', { mcpServers: [crm, clock], connectors })
  const cloud = { catalog_id: 'c-1', owner_company_id: 'acme', orgId: 'org' }
  const base = { id: 'shop', source: 'cloud', dir: '/nowhere', manifest, cloud } as PlaybookRecord
  const skipped = { status: 'skipped' }
  // Skipped steps mark what never arrived, here crm and erp. The clock was set up, so its absence
  // later means that somebody removed it.
  const state = {
    workspaces: { front: { projectName: 'front-1' } },
    employees: {},
    steps: {
      'mcp:front:crm': skipped,
      'connector:front:erp': skipped,
      'mcp:front:clock': { status: 'done' },
    },
  }
  // Library and markers can be empty, since only the other method of this object reads them.
  const { revisePlaybookFromPractice } = createRevising(
    {
      connectors: { listConnectorAvailability: async () => [always] as never },
      identity: { resolveBoundIdentity: () => ({ orgId: 'org' }) as never },
    },
    { library: {} as never, markers: {} as never, states: { loadState: async () => state as never } },
  )
  // Declares neither servers nor connectors, so whatever the result holds of them comes from the
  // base.
  const distilled = { manifest: manifestOf('1.1.0', {}), bundledSkills: [], warnings: [] }
  const revised = await revisePlaybookFromPractice({
    base,
    distilled: distilled as unknown as DistilledPlaybook,
    workspaceId: 'front-1',
  })
  // The mail connector has no skipped step and isn't always on, so it is dropped like the clock.
  expect(revised.manifest.workspaces).toMatchObject([
    { mcpServers: [crm], connectors: [{ key: 'erp' }, { key: 'calendar' }] },
  ])
  expect(revised).toMatchObject({ baseCatalogId: 'c-1', baseOwnerCompanyId: 'acme' })
})
