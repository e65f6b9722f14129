/*
 * Checks how icons and metadata from the config are cleaned before they are shown, and when
 * nothing remains to show.
 */
import { expect, test } from 'vitest'
import { buildWorkspaceMetadata, normalizeWorkspaceIcon } from './workspace.ts'

test.each([
  [
    { abbr: ' 财务部 ', color: '#AB12CD' },
    { abbr: '财务', color: '#ab12cd' },
  ],
  [{ abbr: '📈图表', color: '#abc' }, { abbr: '📈图' }],
  [{ abbr: ' ', color: 'red' }, undefined],
  ['icon', undefined],
])('the icon %j is shown as %j', (icon, shown) => {
  expect(normalizeWorkspaceIcon(icon)).toEqual(shown)
})

test('metadata is there as soon as anything is said', () => {
  // A display name alone, a blank tag and an empty `workspace` don't count as metadata.
  expect(buildWorkspaceMetadata({ displayName: 'x', tags: [' '], workspace: {} })).toBeUndefined()
  expect(buildWorkspaceMetadata({ tags: [' 季度 ', '季度', '', 'b', 3] })).toEqual({
    tags: ['季度', 'b'],
    capabilities: { enabled: [], config: {} },
  })
  const nested = { banner: 'n.webp', icon: { abbr: 'n' } }
  // The blank banner gives way to the nested one.
  expect(buildWorkspaceMetadata({ banner: ' ', workspace: nested })).toMatchObject(nested)
})
