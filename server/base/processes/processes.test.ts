/*
 * Exercises the running of child programs with real processes: input, variables, limits, aborts,
 * and the end of the server or of its starter. Each test gets a fresh environment that is ended
 * after it. Where a test has to know that a program is under way, it polls for a file which that
 * program writes; a file that stops growing shows that its writer is dead.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../testEnvironment.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment({ API_KEY: 'secret' })
})
afterEach(() => env.end())

/**
 * On other platforms useStarter does nothing, so the second way would only repeat the first.
 */
const waysToStart = process.platform === 'linux' ? ['here', 'through the starter'] : ['here']

test.each(waysToStart)(
  'a child gets its input and the variables that it needs, and no others: %s',
  async (way) => {
    if (way !== 'here') env.processes.useStarter()
    const script =
      'process.stdin.pipe(process.stdout); console.error(JSON.stringify(process.env)); process.exitCode = 3'
    const result = await env.processes.run(process.execPath, ['-e', script], {
      input: '甲',
      variables: { MINE: '1' },
    })
    expect(result).toMatchObject({ code: 3, timedOut: false, truncated: false })
    expect(result.stdout.toString()).toBe('甲')
    const seen = JSON.parse(result.stderr.toString())
    expect(seen).toMatchObject({ MINE: '1', HOME: env.variables.HOME })
    expect(seen).not.toHaveProperty('API_KEY')
    // Through the starter the code comes back in its error answer, so callers see ENOENT either
    // way.
    await expect(env.processes.run('no-such-program', [])).rejects.toMatchObject({ code: 'ENOENT' })
  },
)

describe.skipIf(process.platform === 'win32')('programs that do not end by themselves', () => {
  test('one that floods is cut off and ended at its limit', async () => {
    const flood = ['-c', 'yes | head -c 1000000; exec sleep 30']
    // The sleep outlasts the flood, so the timeout has to end it. The limit cuts within a chunk:
    // of one with 65536 bytes, 1001 are kept and the rest is dropped.
    const result = await env.processes.run('sh', flood, { timeoutMs: 1000, maxOutputBytes: 1001 })
    expect(result).toMatchObject({ timedOut: true, truncated: true })
    expect(result.stdout).toHaveLength(1001)
  })

  test('one that let go of a child holding its output is not waited for', async () => {
    // Detached, the sleep leads a group of its own that the kill doesn't reach, and it holds the
    // output open for 10 s. The pipes are destroyed 500 ms after the kill, so the run takes about
    // one second.
    const detached = `require('child_process').spawn('sleep', ['10'], { detached: true, stdio: 'inherit' })`
    const started = Date.now()
    const result = await env.processes.run(process.execPath, ['-e', detached], { timeoutMs: 500 })
    expect(result.timedOut).toBe(true)
    expect(Date.now() - started).toBeLessThan(8000)
  })

  test.each(waysToStart)('an abort ends it: %s', async (way) => {
    if (way !== 'here') env.processes.useStarter()
    const stop = new AbortController()
    const running = env.processes.run('sleep', ['30'], { signal: stop.signal })
    stop.abort(new Error('stopped by the user'))
    await expect(running).rejects.toThrow('stopped by the user')
  })

  test('with the server ends also what a child has started, deaf as it may be', async () => {
    const beats = join(env.root, 'beats')
    // The outer shell ends on SIGTERM, while the inner one and its sleeps ignore it, so it takes
    // the SIGKILL that follows the grace for leftovers to stop the beats.
    const deaf = `trap '' TERM; while :; do echo . >> '${beats}'; sleep 0.02; done`
    env.processes.start('sh', ['-c', `sh -c "$DEAF" & wait`], { variables: { DEAF: deaf } })
    while (!existsSync(beats)) await pause(10)
    await env.closing.closeAll()
    const counted = readFileSync(beats).length
    await pause(150)
    expect(readFileSync(beats)).toHaveLength(counted)
  })

  test.runIf(process.platform === 'linux')('a starter that dies takes its programs along', async () => {
    env.processes.useStarter()
    const ids = join(env.root, 'ids')
    // The rename makes both ids appear at once, and exec lets the sleep keep the shell's id.
    const script = `echo $PPID $$ > "${ids}.new"; mv "${ids}.new" "${ids}"; exec sleep 60`
    const running = env.processes.run('sh', ['-c', script])
    while (!existsSync(ids)) await pause(10)
    const [starter, program] = readFileSync(ids, 'utf8').trim().split(' ').map(Number)
    expect(starter).not.toBe(process.pid)
    process.kill(starter!, 'SIGKILL')
    // Asked for before anybody can know.
    const next = env.processes.run('echo', ['next'])
    await expect(running).rejects.toMatchObject({ code: 'PROGRAM_STARTER_ENDED' })
    // The starter never said that this one begins, so it is run from here; the later one gets a
    // new starter.
    expect((await next).stdout.toString()).toBe('next\n')
    expect((await env.processes.run('echo', ['later'])).stdout.toString()).toBe('later\n')
    const commandOf = () => readFileSync(`/proc/${program}/cmdline`, 'utf8')
    // A dead program that nobody has reaped keeps its folder, but its command line is empty.
    await expect.poll(() => existsSync(`/proc/${program}`) && commandOf()).toBeFalsy()
  })

  test.runIf(process.platform === 'linux')('whenever their starter is killed, none runs twice', async () => {
    env.processes.useStarter()
    const runs: number[] = []
    // The growing delay lets the kill fall at different moments around the start of the program.
    for (let delay = 0; delay < 10; delay++) {
      let starter = process.pid
      // What the killed one didn't come to was started from here.
      while (starter === process.pid) {
        starter = Number((await env.processes.run('sh', ['-c', 'echo $PPID'])).stdout)
      }
      const file = join(env.root, `runs-${delay}`)
      const running = env.processes.run('sh', ['-c', `echo >> "${file}"`])
      await pause(delay)
      process.kill(starter, 'SIGKILL')
      await running.catch((error) => expect(error).toMatchObject({ code: 'PROGRAM_STARTER_ENDED' }))
      // Each run appends one newline, so the length counts the runs.
      runs.push(existsSync(file) ? readFileSync(file).length : 0)
    }
    expect(Math.max(...runs)).toBe(1)
  })

  test.runIf(process.platform === 'linux')('ends also with a server that was killed', async () => {
    const beats = join(env.root, 'beats')
    const server = `
      import { createEnvironment } from ${JSON.stringify(new URL('../environment.ts', import.meta.url))}
      const { processes } = createEnvironment({ PATH: process.env.PATH })
      processes.useStarter()
      await processes.run('sh', ['-c', 'while :; do echo . >> "${beats}"; sleep 0.02; done'])`
    const child = env.processes.start(process.execPath, ['--input-type=module', '-e', server])
    while (!existsSync(beats)) await pause(10)
    // This hits the server alone, which can't clean up any more; its starter notices the closed
    // channel and ends the program.
    child.kill('SIGKILL')
    const count = () => readFileSync(beats).length
    await expect
      .poll(async () => {
        const counted = count()
        await pause(150)
        return count() - counted
      })
      .toBe(0)
  })
})
