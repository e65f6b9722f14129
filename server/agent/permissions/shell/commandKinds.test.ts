/*
 * Feeds command text through readShellCommands and checks what the classifiers make of the parsed
 * result: whether it installs packages, what effect git has, and whether it only looks. Many rows
 * differ by a single flag or word, which is where the classifiers have to tell cases apart.
 */
import { expect, it } from 'vitest'
import { gitEffect, isPackageInstall, isReadOnlyStatus } from './commandKinds.ts'
import { readShellCommands } from './shellCommands.ts'

const only = (text: string) => readShellCommands(text, '/ws').commands[0]!

it.each([
  ...['npm i', 'yarn', 'pnpm add zod', 'pip3 install x', 'python3 -m pip install x', 'uv pip install x'],
  ...['/usr/bin/apt-get -y install jq', 'env CI=1 npm ci', 'pacman -S jq'],
  ...['npm --prefix web install', 'pnpm -C web add zod', 'pnpm -w add zod', 'yarn --cwd web add zod'],
])('%s installs something', (text) => {
  expect(isPackageInstall(only(text))).toBe(true)
})

// In `npm --prefix web run install` the word `web` is passed over as an option's value, `run`
// becomes the verb, and the later `install` no longer counts.
it.each([
  ...['npm run install-hooks', 'npm test', 'yarn --version', 'pip list', 'pacman -Ss jq', 'echo npm install'],
  ...['npm --prefix web run install', 'yarn --cwd web build'],
])('%s installs nothing', (text) => {
  expect(isPackageInstall(only(text))).toBe(false)
})

// `git branch -v -D topic` shows why destructive flags are tested before listings: `-v` alone
// would make it a read.
it.each([
  ['git', 'read'],
  ['git --no-pager -C app log -3', 'read'],
  ['git branch', 'read'],
  ['git branch topic', 'write'],
  ['git branch -v -D topic', 'outbound'],
  ['git stash', 'write'],
  ['git stash list', 'read'],
  ['git stash drop', 'outbound'],
  ['git checkout topic', 'write'],
  ['git checkout -- a.md', 'outbound'],
  ['git restore a.md', 'outbound'],
  ['git restore --staged a.md', 'write'],
  ['git reset --soft HEAD~1', 'write'],
  ['git reset --hard', 'outbound'],
  ['git clean -fdx', 'outbound'],
  ['git clean -nfd', 'write'],
  ['git -c user.name=x push origin', 'outbound'],
  ['github push', 'none'],
])('%s: %s', (text, effect) => {
  expect(gitEffect(only(text))).toBe(effect)
})

it('takes no command for a mere look that leaves something behind', () => {
  const looks = (text: string) => isReadOnlyStatus(only(text))
  expect(['ls -la', 'git status', 'node --version', 'ls 2> /dev/null'].map(looks)).toEqual(
    Array(4).fill(true),
  )
  expect(['ls > files.txt', 'git push', 'node run.js', '$TOOL --version x'].map(looks)).toEqual(
    Array(4).fill(false),
  )
})
