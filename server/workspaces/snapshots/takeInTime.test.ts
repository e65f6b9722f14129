import { expect, test } from 'vitest'
import type { LargeFile } from './largeFiles.ts'
import { takeInTime } from './takeInTime.ts'
import type { TakenSnapshot } from './takeSnapshot.ts'
import { createTestWorkspace } from './testWorkspace.ts'
import { withoutLinks } from './workspacePaths.ts'

/** A workspace with a film that is being read until the test says so. */
function withFilm() {
  const { promise: note, resolve: haveRead } = Promise.withResolvers<string>()
  const film = { path: '片/film.mp4', note } as LargeFile
  let points = 0
  let isRead = false
  return {
    haveRead() {
      isRead = true
      haveRead('note')
    },
    async take(): Promise<TakenSnapshot> {
      const commitId = `point ${++points}`
      return { committed: true, commitId, message: '', unread: isRead ? [] : [film], unreadable: [] }
    },
  }
}

test('a film is in a second point once it is read, and nobody waits who doesn’t touch it', async () => {
  const { take, haveRead } = withFilm()
  const leftOut = ['片/film.mp4']
  // Neither item covers the film: a match needs the same path or the item followed by "/", and
  // '片/film' is just the start of a name.
  expect(await takeInTime(take, { items: ['note.md', '片/film'] })).toMatchObject({
    commitId: 'point 1',
    leftOut,
  })
  const waiting = takeInTime(take, { items: ['片'] })
  haveRead()
  // The count goes on from the call above: point 2 still lacks the film, point 3 follows once its
  // note resolves.
  expect(await waiting).toEqual({ committed: true, commitId: 'point 3', message: '' })
})

test('at the limit what has been secured counts, and nothing secured is a failure', async () => {
  const { take } = withFilm()
  // The limit is below the 1000 ms reserved for a second point, so the wait for the film shrinks
  // to 0.
  expect(await takeInTime(take, { limitMs: 20 })).toMatchObject({
    commitId: 'point 1',
    leftOut: ['片/film.mp4'],
  })
  const never = new Promise<never>(() => {})
  await expect(takeInTime(() => never, { limitMs: 20, origin: 'run-pre' })).rejects.toMatchObject({
    code: 'SNAPSHOT_TIMEOUT',
    message: 'run-pre snapshot timeout',
  })
})

test('a film to which a link leads is waited for where it lies', async () => {
  const { env, folder, write } = createTestWorkspace()
  write({ '片/film.mp4': '', films: { link: '片' } })
  expect(await withoutLinks(folder, ['films/film.mp4', 'gone/a'])).toEqual(['片/film.mp4', 'gone/a'])
  await env.end()
})
