/*
 * Pins down what callers may expect of `read` and `update` on one JSON file in a fresh environment
 * for each test. Changes made at the same time are applied one after another, and damaged contents
 * are refused unless the caller wants them set aside. Further tests play another program that
 * writes the same file, with and without its lock, and a newer release whose fields this one
 * doesn't know.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../testEnvironment.ts'

let env: TestEnvironment
let path: string
beforeEach(() => {
  env = createTestEnvironment()
  path = join(env.root, 'state.json')
})
afterEach(() => env.end())

test('no change is lost among concurrent writers, and a failing one stops nobody', async () => {
  const add = (name: string) =>
    env.stateFiles.update(path, async (current) => {
      // Gives way in the middle of a change, so that writers not kept in turn would read the same
      // state and overwrite each other.
      await turn()
      if (name === 'bad') throw new Error('refused')
      return [...((current as string[] | undefined) ?? []), name]
    })
  // Number 7 of the 30 fails; the other 29 must be there in the order of their calls.
  const names = Array.from({ length: 30 }, (_, index) => (index === 7 ? 'bad' : `n${index}`))
  const results = await Promise.allSettled(names.map(add))
  expect(results.filter((result) => result.status === 'rejected')).toHaveLength(1)
  expect(await env.stateFiles.read(path)).toEqual(names.filter((name) => name !== 'bad'))
})

test('a change that answers nothing writes nothing', async () => {
  expect(await env.stateFiles.read(path)).toBeUndefined()
  await env.stateFiles.update(path, () => undefined)
  expect(existsSync(path)).toBe(false)
})

test('a damaged file is never taken for an empty one', async () => {
  // Cut off in the middle, as JSON that can't be parsed. Both calls must fail and leave these
  // bytes alone, for taking them as empty would let the next change wipe out what can still be
  // rescued.
  writeFileSync(path, '{"works": [1, 2')
  const change = () => ({ works: [] })
  const damaged = expect.objectContaining({ code: 'STATE_FILE_DAMAGED' })
  await expect(env.stateFiles.read(path)).rejects.toEqual(damaged)
  await expect(env.stateFiles.update(path, change)).rejects.toEqual(damaged)
  expect(readFileSync(path, 'utf8')).toBe('{"works": [1, 2')

  // With `setAside` the change goes through, but the damaged text must survive in a copy whose
  // name is logged.
  await env.stateFiles.update(path, change, { damaged: 'setAside' })
  expect(await env.stateFiles.read(path)).toEqual({ works: [] })
  const copy = readdirSync(env.root).find((name) => name.startsWith('state.json.damaged-'))
  expect(readFileSync(join(env.root, copy ?? ''), 'utf8')).toBe('{"works": [1, 2')
  expect(env.logged.join()).toContain(copy)
})

test('a pipe in the place of the file holds nobody up', async () => {
  // Opening a pipe to read normally waits for a writer, and none ever comes here.
  execFileSync('mkfifo', [path])
  await expect(env.stateFiles.read(path)).rejects.toMatchObject({ code: 'STATE_FILE_DAMAGED' })
})

test('a file that the agent program writes, too, is changed in turns with it', async () => {
  const change = env.stateFiles.update.bind(null, path)
  const lock = `${path}.lock`
  mkdirSync(lock)
  writeFileSync(path, '{"theirs": 1}')
  // Starts while the lock is held. The result shows both halves of the turn: `theirs: 2` means
  // that the file was read after the lock had gone, `ours: true` that the lock was there again
  // during the change.
  const changed = change((current) => ({ ...(current as object), ours: existsSync(lock) }), {
    withAgent: true,
  })
  // The agent program is at it.
  writeFileSync(path, '{"theirs": 2}')
  rmdirSync(lock)
  expect(await changed).toEqual({ theirs: 2, ours: true })
  expect(existsSync(lock)).toBe(false)

  mkdirSync(lock)
  // `utimes` counts in seconds. A lock that is 11 seconds old must not block the change, and must
  // be gone even though the change itself fails.
  const longAgo = Date.now() / 1000 - 11
  utimesSync(lock, longAgo, longAgo)
  await expect(change(() => Promise.reject(new Error('refused')), { withAgent: true })).rejects.toThrow(
    'refused',
  )
  expect(existsSync(lock)).toBe(false)
})

test('a change stays, although the agent program writes what it had read before', async () => {
  writeFileSync(path, '{"theirs": 1}')
  const changed = env.stateFiles.update(path, (current) => ({ ...(current as object), ours: true }), {
    withAgent: true,
  })
  // Waits until the change is on the disk, then overwrites it with contents that lack it.
  // `changed` must not settle before `ours` has been put back beside `theirs: 2`.
  while (!readFileSync(path, 'utf8').includes('ours')) await turn()
  writeFileSync(path, '{"theirs": 2}')
  await changed
  expect(await env.stateFiles.read(path)).toEqual({ theirs: 2, ours: true })
})

test('what a newer release has added stays, unless what it belongs to is gone', async () => {
  const entry = (id: string) => ({
    id,
    name: id,
    colour: 'red',
    auth: { kind: 'new', token: 'in the clear' },
  })
  const more = { theme: { dark: true }, apiKey: 'in the clear' }
  writeFileSync(path, JSON.stringify({ entries: [entry('a'), entry('b')], retired: 1, ...more }))
  // Describes what this release understands of the stored state. Whatever is stored beyond that,
  // such as `colour` or `theme`, counts as added by a newer one.
  const known = (stored: unknown) => {
    const { entries } = stored as { entries: { id: string; name?: string }[] }
    return { entries: entries.map(({ id, name }) => ({ id, name })), retired: 1 }
  }
  // Drops `a`, `retired` and the name of `b`, all of them known, so they must really disappear.
  // `c` takes the first place but must not inherit the colour of `a`: entries belong together by
  // id, not by position.
  const change = (stored: unknown) => {
    const [, b] = known(stored).entries
    return { entries: [{ id: 'c', name: 'c' }, { id: b!.id }] }
  }
  // `theme` and the colour of `b` are carried over, but `apiKey` and the `token` in `auth` are
  // not, although they are just as unknown.
  await env.stateFiles.update(path, change, { known })
  expect(await env.stateFiles.read(path)).toEqual({
    theme: { dark: true },
    entries: [
      { id: 'c', name: 'c' },
      { id: 'b', colour: 'red', auth: { kind: 'new' } },
    ],
  })
})
