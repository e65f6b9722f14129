/*
 * Runs the keychain code against a shell script that stands in for the system's tool, in a
 * throwaway home with a clock that the tests move by hand. The script appends each command and the
 * variables it was given to a file in that home, and `calls` reads them back, so the tests check
 * both the outcome and the exact order of commands. The platform is passed in as `darwin`, so the
 * macOS branch is tested wherever the tests run.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createExecutionDomainKeychain } from './executionDomainKeychain.ts'

/** Keeps the password in the keychain file, and writes down every call with the environment that it got. */
const TOOL = `#!/bin/sh
echo "$1|$(env | grep -vE '^(PWD|OLDPWD|SHLVL|_)=' | sort | tr '\\n' ' ')" >> "$HOME/calls"
for keychain; do :; done
case $1 in
  create-keychain) [ ! -e "$HOME/full" ] || { echo "no space" >&2; exit 28; }; printf %s "$3" > "$keychain" ;;
  set-keychain-settings) [ $# = 2 ] ;;
  unlock-keychain) [ "$(cat "$keychain")" = "$3" ] || { echo "wrong password" >&2; exit 51; } ;;
esac`

let env: TestEnvironment
let home: string
let keychains: string
let now: number
let prepare: (homeDir?: string) => Promise<{ status: string }>
beforeEach(() => {
  // Neither variable may reach the tool: `calls` accepts only HOME and PATH on each line.
  env = createTestEnvironment({ USER: 'somebody', JWT_SECRET: 'precious' })
  home = join(env.root, 'home')
  keychains = join(home, 'Library', 'Keychains')
  mkdirSync(home)
  const tool = join(env.root, 'security')
  writeFileSync(tool, TOOL, { mode: 0o755 })
  now = 1000
  const keychain = createExecutionDomainKeychain(env, { platform: 'darwin', tool, now: () => now })
  prepare = (homeDir = home) => keychain.ensureExecutionDomainKeychain(homeDir)
})
afterEach(() => env.end())

const FIRST = ['create-keychain', 'set-keychain-settings', 'unlock-keychain']
function calls(): string[] {
  const lines = readFileSync(join(home, 'calls'), 'utf8').trim().split('\n')
  return lines.map((line) => {
    const [command, variables] = line.split('|')
    expect(variables!.trim()).toBe(`HOME=${home} PATH=/usr/bin:/bin:/usr/sbin:/sbin`)
    return command!
  })
}

it('makes one keychain for agents that start together, and opens it again from time to time', async () => {
  // The trailing slash falls away in `resolve`, so all three calls share one entry in the map and
  // one run of the three commands.
  const outcomes = await Promise.all([prepare(), prepare(`${home}/`), prepare()])
  expect(outcomes).toEqual(Array(3).fill({ status: 'created' }))
  await prepare()
  expect(calls()).toEqual(FIRST)

  // An hour is past the interval of ten minutes. The time of the unlock is noted before the tool
  // is awaited, so the second call of the pair starts none. `prepare` does not wait for this
  // unlock, hence the poll.
  now += 3_600_000
  await Promise.all([prepare(), prepare()])
  await expect.poll(calls).toEqual([...FIRST, 'unlock-keychain'])
})

it('takes over a keychain that opens, and sets one aside that does not', async () => {
  mkdirSync(keychains, { recursive: true })
  writeFileSync(join(keychains, 'login.keychain-db'), '')
  expect(await prepare()).toEqual({ status: 'ready' })
  expect(calls()).toEqual(['unlock-keychain'])

  const other = join(env.root, 'other')
  mkdirSync(join(other, 'Library', 'Keychains'), { recursive: true })
  // The script compares the file's content with the password it is handed. Here they differ, so
  // the unlock exits with 51 and the file is renamed; the suffix 1000 is the test's clock.
  writeFileSync(join(other, 'Library', 'Keychains', 'login.keychain-db'), 'a password')
  expect(await prepare(other)).toEqual({ status: 'created' })
  const files = readdirSync(join(other, 'Library', 'Keychains'))
  expect(files).toEqual(['login.keychain-db', 'login.keychain-db.aside-1000'])
})

it('never fails, and tries again after a failure', async () => {
  // This file makes `create-keychain` exit with 28. A failed home is dropped from the map, which
  // is why the next call starts afresh instead of returning the old outcome.
  writeFileSync(join(home, 'full'), '')
  expect(await prepare()).toEqual({ status: 'failed' })
  expect(env.logged.join()).toContain('no space')
  rmSync(join(home, 'full'))
  expect(await prepare()).toEqual({ status: 'created' })

  // A plain file as home makes `mkdir` reject before any command runs; that too has to come back
  // as a status, not as an exception.
  writeFileSync(join(env.root, 'file'), '')
  expect(await prepare(join(env.root, 'file'))).toEqual({ status: 'failed' })
})

it('leaves other systems alone', async () => {
  const elsewhere = createExecutionDomainKeychain(env, { platform: 'linux' })
  expect(await elsewhere.ensureExecutionDomainKeychain(home)).toEqual({ status: 'skipped' })
  expect(await prepare('')).toEqual({ status: 'skipped' })
  expect(existsSync(keychains)).toBe(false)
})
