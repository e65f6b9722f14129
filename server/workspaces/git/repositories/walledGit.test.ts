/*
 * Checks git behind the wall: filters and an ssh command set in the repository still run but
 * cannot read a server file, and loose objects are still packed after a commit. Every test starts
 * from a fresh repository made through the `init` route.
 */
import { createHash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWall } from '../../../agent/live/processes/wall.ts'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit

beforeEach(async (context) => {
  it = await createTestGit()
  // The check needs `it.env`, so the test repository exists even where the test is skipped.
  context.skip(!createWall(it.env).stands(), 'bubblewrap is missing, or may do nothing here')
  it.write({ 'a.md': 'a\n' })
  await it.post('init')
})
afterEach(() => it.end())

test('programs that a repository names do their work, and see nothing of the server', async () => {
  const secret = join(it.env.paths.getSorvaneDir(), '.token-secret')
  writeFileSync(secret, 'the key')
  // The shell creates the target of `>>` before `cat` runs, so an empty file proves that the
  // program ran and read nothing.
  const steal = (place: string) => `cat '${secret}' >> '${join(it.folder, place)}'`
  it.run('.', 'branch', 'other')
  it.run('.', 'config', 'filter.loud.clean', `${steal('cleaned')}; tr a-z A-Z`)
  it.run('.', 'config', 'filter.loud.smudge', `${steal('smudged')}; tr A-Z a-z`)
  it.run('.', 'config', 'core.sshCommand', `${steal('fetched')}; false`)
  it.run('.', 'remote', 'add', 'origin', 'ssh://localhost/a.git')
  it.write({ 'a.md': 'hello\n', '.gitattributes': 'a.md filter=loud\n' })

  expect(await it.post('commit', { message: 'loud', files: ['a.md'] })).toMatchObject({ success: true })
  expect(it.run('.', 'show', 'HEAD:a.md')).toBe('HELLO\n')
  it.write({ 'a.md': 'changed\n' })
  expect(await it.post('discard', { file: 'a.md' })).toMatchObject({ success: true })
  expect(it.read('a.md')).toBe('hello\n')
  expect(await it.post('checkout', { branch: 'other' })).toMatchObject({ success: true })
  expect(await it.post('fetch')).toMatchObject({ error: 'Fetch failed' })
  expect(['cleaned', 'smudged', 'fetched'].map(it.read)).toEqual(['', '', ''])
})

test('a repository is still tidied up after a commit', async () => {
  it.run('.', 'config', 'gc.auto', '1')
  // Git judges by how many objects lie in this one folder.
  const isCounted = (text: string) =>
    createHash('sha1').update(`blob ${text.length}\0${text}`).digest('hex').startsWith('17')
  // About one hash in 256 starts with `17`, so 5000 numbers yield some twenty candidates, of which
  // three are enough.
  const texts = Array.from({ length: 5000 }, (_, number) => `${number}`)
    .filter(isCounted)
    .slice(0, 3)
  // Each file holds exactly the hashed text; a trailing newline would change its object id.
  it.write(Object.fromEntries(texts.map((text) => [text, text])))
  await it.post('commit', { message: 'much', files: texts })
  // The tidying is started without being awaited, hence the polling.
  await expect.poll(() => it.run('.', 'count-objects', '-v')).toMatch(/^packs: 1$/m)
})
