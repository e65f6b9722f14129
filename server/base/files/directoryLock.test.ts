/*
 * Tests the folder lock that processes share, from three sides: taking and releasing it within one
 * process, taking over lock folders prepared by hand, and a contest between real processes. The
 * prepared folders imitate what owners leave at various moments, through the names of their
 * markers and the times set on them. The contest counts in an unprotected file, so that any
 * overlap of two holders can show as a lost count.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir, uptime } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { acquireProcessDirectoryLock } from './directoryLock.ts'

let folder: string
let lock: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'directory-lock-'))
  lock = join(folder, 'lock')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a held lock is refused at once, and free after its release', () => {
  const release = acquireProcessDirectoryLock(lock)
  expect(() => acquireProcessDirectoryLock(lock, '草稿正在变更')).toThrow(
    expect.objectContaining({ code: 'PLAN_STALE', message: '草稿正在变更' }),
  )
  release()
  const releaseNext = acquireProcessDirectoryLock(lock)
  // A second call of an old release does nothing, so it can't take the lock from the next holder,
  // as the refusal below shows.
  release()
  expect(() => acquireProcessDirectoryLock(lock)).toThrow()
  releaseNext()
  expect(existsSync(lock)).toBe(false)
})

test('only what a vanished owner left is taken over', async () => {
  const ended = spawn(process.execPath, ['-e', ''])
  // Once the exit has been reported, the child's process id stands for an owner that has ended.
  await once(ended, 'exit')
  const markerOf = (pid: number | undefined) => `${pid}-${randomUUID()}.owner`
  const longAgo = new Date(Date.now() - 24 * 3600_000)
  /** Of the machine. */
  const beforeStart = new Date(Date.now() - uptime() * 1000 - 60_000)
  // Each case gives the name of its folder, the markers in it with the time they were touched, and
  // whether the lock can be taken. The parent's id serves as a living stranger: its marker counts
  // when fresh, but not when it is older than the machine's start. An empty folder is left alone
  // for 60 seconds, since its owner may be about to write the marker. Two markers, or a name that
  // is no marker, are refused whatever their age.
  const cases: [string, { markers: string[]; touched?: Date }, boolean][] = [
    ['owner has ended', { markers: [markerOf(ended.pid)] }, true],
    ['owner lives', { markers: [markerOf(process.ppid)] }, false],
    ['its id is another program’s now', { markers: [markerOf(process.ppid)], touched: beforeStart }, true],
    ['our own id, from before our start', { markers: [markerOf(process.pid)], touched: longAgo }, true],
    ['being taken right now', { markers: [] }, false],
    ['left behind while it was taken', { markers: [], touched: longAgo }, true],
    ['two owners', { markers: [markerOf(ended.pid), markerOf(ended.pid)] }, false],
    ['not a lock', { markers: ['notes.txt'], touched: longAgo }, false],
  ]
  for (const [name, { markers, touched = new Date() }, isFree] of cases) {
    const path = join(folder, name)
    mkdirSync(path)
    for (const marker of markers) {
      writeFileSync(join(path, marker), '')
      utimesSync(join(path, marker), touched, touched)
    }
    // This comes after the markers, because creating them sets the folder's own time to now, and
    // the age of an empty lock is read from the folder.
    utimesSync(path, touched, touched)
    const take = () => acquireProcessDirectoryLock(path)
    if (isFree) expect(take, name).not.toThrow()
    else expect(take, name).toThrow(expect.objectContaining({ code: 'PLAN_STALE' }))
  }
})

test('never two holders among many processes, some of which die with the lock', async () => {
  const counter = join(folder, 'counter')
  writeFileSync(counter, '0')
  // Reading and writing back is no single step: two holders at a time would lose a count.
  const worker = `
    import { readFileSync, writeFileSync } from 'node:fs'
    import { setTimeout as pause } from 'node:timers/promises'
    import { acquireProcessDirectoryLock } from ${JSON.stringify(new URL('./directoryLock.ts', import.meta.url).href)}
    const [lock, counter, rounds, dies] = process.argv.slice(1)
    for (let done = 0; done < Number(rounds);) {
      let release
      try {
        release = acquireProcessDirectoryLock(lock)
      } catch (error) {
        if (error.code !== 'PLAN_STALE') throw error
        // Where processors are scarce, the holder would wait for everybody who only asks again.
        await pause(1)
        continue
      }
      writeFileSync(counter, String(Number(readFileSync(counter, 'utf8')) + 1))
      done++
      if (dies === 'yes' && done === Number(rounds)) process.kill(process.pid, 'SIGKILL')
      release()
    }`
  // A worker that dies does so after its last count but before its release. All its rounds are in
  // the counter, and the others can go on only by taking over its marker.
  const rounds = 60
  const workers = Array.from({ length: 8 }, async (_, index) => {
    // Workers 0, 2, 4 and 6 die holding the lock; the other four end normally.
    const args = [lock, counter, String(rounds), index % 2 === 0 ? 'yes' : 'no']
    const child = spawn(process.execPath, ['--input-type=module', '-e', worker, ...args], {
      stdio: 'inherit',
    })
    const [code, signal] = await once(child, 'exit')
    // A process ended by a signal has null as its exit code, so the signal's name is returned
    // instead.
    return code ?? signal
  })
  expect(new Set(await Promise.all(workers))).toEqual(new Set([0, 'SIGKILL']))
  // 8 workers × 60 rounds = 480; a smaller number means that two of them read the same value.
  expect(readFileSync(counter, 'utf8')).toBe(String(8 * rounds))
})
