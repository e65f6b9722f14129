/*
 * Overwrites a file just as its point is being finished, and checks that the new text gets into a
 * point as well, whether the file or its folder was named.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

test.each(['a.md', 'folder'])(
  'what is saved in %s while its point is taken is in a point, too',
  async (item) => {
    const file = item === 'folder' ? 'folder/a.md' : item
    it.write({ [file]: 'old' })
    // The last that happens before a point is told of.
    vi.spyOn(it.env.metrics, 'recordTiming').mockImplementationOnce(() => it.write({ [file]: 'new' }))
    const point = await it.snapshots.createSnapshot(it.name, { items: [item] })
    expect(point).toMatchObject({ committed: true, commitId: await it.snapshots.headRef(it.name) })
    // Two entries, since 'old' is in the first point and 'new' in a later one.
    expect(await it.snapshots.fileHistory(it.name, file)).toHaveLength(2)
  },
)
