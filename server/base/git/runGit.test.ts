/*
 * Runs real git in repositories whose settings name a trap program, and tells by a trace file
 * whether the trap was started. The same repository is then used with plain git, which must start
 * it: without that counter-check a trap that never works would pass, too. The other tests cover
 * how failures are reported and how arguments are hardened.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../testEnvironment.ts'
import { hardenGitArgs, runGit } from './runGit.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

/** A repository, and a program that leaves traces when it runs. */
function setTrap() {
  const cwd = join(env.root, 'repository')
  const trap = join(env.root, 'trap')
  const traces = join(env.root, 'traces')
  mkdirSync(cwd)
  // The trap's only effect is a line in the trace file, so that the file exists exactly when the
  // trap has run.
  writeFileSync(trap, `#!/bin/sh\necho "$0" >> '${traces}'\n`)
  chmodSync(trap, 0o755)
  // Git without any of the hardening, to set things up and for the counter-check. Its small
  // environment keeps out the settings of the person who runs the tests.
  const plainGit = (...args: string[]) =>
    execFileSync('git', args, { cwd, env: { PATH: process.env.PATH, HOME: env.root }, stdio: 'pipe' })
  plainGit('init', '-q')
  return { cwd, trap, traces, plainGit }
}

test('starts none of the programs that a repository names', async () => {
  const { cwd, trap, traces, plainGit } = setTrap()
  // The two settings under `diff.trap` take effect only for files with the attribute `diff=trap`,
  // which `.gitattributes` gives to all of them.
  const settings = ['core.fsmonitor', 'diff.external', 'diff.trap.textconv', 'diff.trap.command']
  for (const name of settings) plainGit('config', name, trap)
  for (const name of ['user.name', 'user.email']) plainGit('config', name, 'u')
  // Makes each commit ask for a signature, and so for the program named below.
  plainGit('config', 'commit.gpgSign', 'true')
  plainGit('config', 'gpg.program', trap)
  writeFileSync(join(cwd, '.git/hooks/pre-commit'), `#!/bin/sh\n'${trap}'\n`, { mode: 0o755 })
  writeFileSync(join(cwd, '.gitattributes'), '* diff=trap\n')

  await runGit(env.processes, ['add', '.'], { cwd })
  await runGit(env.processes, ['commit', '-m', 'first'], { cwd })
  // Without a change in the work tree, `status` and `diff` would have nothing to tell, and the
  // loop could not see that git has really looked.
  writeFileSync(join(cwd, '.gitattributes'), '* diff=trap\n\n')
  for (const args of [['status'], ['diff'], ['log', '-p'], ['show']]) {
    expect((await runGit(env.processes, args, { cwd })).stdout).toContain('.gitattributes')
  }
  expect(existsSync(traces)).toBe(false)

  plainGit('diff')
  expect(existsSync(traces)).toBe(true)
  rmSync(traces)
})

// Each row has a name, the look to take, and a step that lays the trap once the commits are made.
test.each<[string, string[], (given: ReturnType<typeof setTrap>) => void]>([
  [
    'a filter',
    ['diff'],
    ({ trap, plainGit }) => {
      // The equals sign in the name matters: `git -c` splits at the first one and would take
      // `filter.a` for the key. `disarmRepository` hands over such names in variables of their
      // own, where nothing is split.
      plainGit('config', 'filter.a=b.clean', trap)
      plainGit('config', 'filter.a=b.required', 'true')
    },
  ],
  [
    'a filter of a repository within',
    ['status'],
    ({ trap, plainGit }) => plainGit('-C', 'inner', 'config', 'filter.a=b.clean', trap),
  ],
  [
    'a way to fetch what is missing',
    ['diff'],
    ({ cwd, trap, plainGit }) => {
      // Makes the repository a partial clone: objects that it lacks are fetched from `origin`, and
      // an `ext::` address means running the command behind it.
      const settings = {
        'core.repositoryFormatVersion': '1',
        'extensions.partialClone': 'origin',
        'remote.origin.promisor': 'true',
        'remote.origin.url': `ext::${trap}`,
        'protocol.ext.allow': 'always',
      }
      for (const [name, value] of Object.entries(settings)) plainGit('config', name, value)
      // Loose objects lie in folders named by the first two digits of their id. Without its folder
      // the committed `a.txt` is missing, and `diff` has to fetch it to compare.
      const id = String(plainGit('rev-parse', 'HEAD:a.txt')).trim()
      rmSync(join(cwd, '.git/objects', id.slice(0, 2)), { recursive: true })
    },
  ],
])('a look starts no program that a repository names as %s', async (_, args, prepare) => {
  const given = setTrap()
  const { cwd, traces, plainGit } = given
  const commit = ['-c', 'user.name=u', '-c', 'user.email=u', 'commit', '-q', '-m', 'first']
  plainGit('init', '-q', 'inner')
  // The inner repository comes first: the outer `add` records it by its commit, and fails while
  // there is none.
  for (const [folder, name] of [
    ['inner', 'b.txt'],
    ['.', 'a.txt'],
  ] as const) {
    writeFileSync(join(cwd, folder, name), 'one')
    plainGit('-C', folder, 'add', '.')
    plainGit('-C', folder, ...commit)
    // Written after the commit, and the filter itself is set later still, so that no `add` here
    // can spring the trap.
    writeFileSync(join(cwd, folder, '.gitattributes'), '*.txt filter=a=b\n')
    // As long as before: only its contents tell that it has changed.
    writeFileSync(join(cwd, folder, name), 'two')
  }
  prepare(given)
  // The look may fail, for instance when the missing object can't be fetched. Only the traces
  // count here.
  await runGit(env.processes, args, { cwd }).catch(() => {})
  expect(existsSync(traces)).toBe(false)

  try {
    // Plain git may fail as well, since the trap gives no answer to a fetch, but by then it has
    // left its trace.
    plainGit(...args)
  } catch {}
  expect(existsSync(traces)).toBe(true)
})

test('fails with what git said, and never answers half an output', async () => {
  const run = (args: string[], options = {}) => runGit(env.processes, args, { cwd: env.root, ...options })
  await expect(run(['rev-parse', 'HEAD'])).rejects.toMatchObject({
    code: 'GIT_FAILED',
    exitCode: 128,
    message: expect.stringContaining('not a git repository'),
  })
  // The version line is longer than five bytes, so the call must fail instead of giving its
  // beginning.
  await expect(run(['--version'], { maxOutputBytes: 5 })).rejects.toThrow('more than can be read at once')
  // A missing working folder keeps the process from starting at all, so there is no exit code from
  // git to report.
  await expect(run(['--version'], { cwd: join(env.root, 'missing') })).rejects.toMatchObject({
    code: 'GIT_UNAVAILABLE',
  })
})

const OFF = '-c core.fsmonitor=false'
const NO_PROGRAMS = '--no-ext-diff --no-textconv'

// In the row with `/x/log`, `--git-dir` takes the next argument as its value, so `show` is the
// subcommand. In `commit -m diff` the word `diff` comes after the subcommand and changes nothing.
test.each([
  ['', OFF],
  ['status --porcelain', `${OFF} status --porcelain`],
  ['diff HEAD -- a.txt', `${OFF} diff ${NO_PROGRAMS} HEAD -- a.txt`],
  ['-c core.quotepath=false log -p', `${OFF} -c core.quotepath=false log ${NO_PROGRAMS} -p`],
  ['--git-dir /x/log show HEAD', `${OFF} --git-dir /x/log show ${NO_PROGRAMS} HEAD`],
  ['--git-dir=/x/r.git --work-tree=/x diff', `${OFF} --git-dir=/x/r.git --work-tree=/x diff ${NO_PROGRAMS}`],
  ['commit -m diff', `${OFF} commit -m diff`],
  ['stash show', `${OFF} stash show`],
  ['diff --no-ext-diff', `${OFF} diff --no-textconv --no-ext-diff`],
  // Files can be called like the switches.
  ['diff -- --no-ext-diff', `${OFF} diff ${NO_PROGRAMS} -- --no-ext-diff`],
  ['log -- -c core.fsmonitor=false', `${OFF} log ${NO_PROGRAMS} -- -c core.fsmonitor=false`],
])('hardens "git %s", once and for all', (given, expected) => {
  const args = given.split(' ').filter(Boolean)
  const hardened = hardenGitArgs(args)
  expect(hardened.join(' ')).toBe(expected)
  // The caller's own list must stay as it was, since the switches go into a copy.
  expect(args.join(' ')).toBe(given)
  expect(hardenGitArgs(hardened)).toEqual(hardened)
})
