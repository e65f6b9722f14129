/*
 * Sends requests to the history routes and compares the answers with what git holds. Each test
 * gets a repository of its own with one first commit, and git commands run directly add what the
 * requests don't make, such as a merge by another author.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit

beforeEach(async () => {
  it = await createTestGit()
  it.write({ notes: 'one\n' })
  await it.post('init')
})
afterEach(() => it.end())

test('the history tells who changed how much, newest first', async () => {
  it.run('.', 'checkout', '-qb', 'side')
  it.write({ 'side.md': 'one\ntwo\n' })
  await it.post('commit', { message: '改 | 两行\n\nmore', files: ['side.md'] })
  it.run('.', 'checkout', '-q', 'main')
  // Without `--no-ff` git would only move `main` forward, and there would be no merge to count.
  it.run('.', '-c', 'user.name=Ada | Co', 'merge', '-q', '--no-ff', '-m', 'merged', 'side')

  const { commits } = await it.get('commits')
  expect(commits[0]).toMatchObject({
    author: 'Ada | Co',
    message: 'merged',
    stats: '1 file changed, 2 insertions(+)',
  })
  // Made in the same second, the other two may stand in any order.
  expect(commits).toContainEqual({
    author: 'Kavro User',
    email: 'user@localhost',
    message: '改 | 两行',
    date: expect.stringMatching(/ago$/),
    hash: it.run('.', 'rev-parse', 'side').trim(),
    stats: '1 file changed, 2 insertions(+)',
  })
  const countOf = async (limit: string) => (await it.get('commits', { limit })).commits.length
  // '0' falls back to the default of ten and so finds all three commits, '-5' is raised to 1, and
  // '2x' is read as 2.
  expect([await countOf('0'), await countOf('-5'), await countOf('2x')]).toEqual([3, 1, 2])
  expect((await it.get('commit-diff', { commit: 'side' })).diff).toContain('+++ b/side.md')
  expect(await it.get('commit-diff', { commit: '--output=x' })).toMatchObject({
    error: 'Invalid commit hash',
  })
})

test('a proposed message is made of what changed', async () => {
  it.write({ notes: 'one\n\ntwo\n', 'docs/x.md': 'x' })
  const propose = (...files: string[]) => it.post('generate-commit-message', { files })
  expect(await propose('notes')).toMatchObject({ message: 'Add notes' })
  // Git refuses the path outside, so each file is asked for alone; the additions in `notes` still
  // give Add.
  expect(await propose('notes', '../outside')).toMatchObject({ message: 'Add multiple components' })
})
