/*
 * Runs the Bash danger analysis on commands and checks the level it returns, the reason text in a
 * few cases, and the processor time on input that grows explosively. Most cases come from a text
 * table, read while tests are collected; the folders and links they meet are made in `beforeAll`,
 * so `judge` works only inside a running test.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestPermissions, isInsideRunScratchDir } from '../testPermissions.ts'
import { createAnalyzeBashCommandDanger } from './shellDanger.ts'

let given: ReturnType<typeof createTestPermissions>
const judge = (command: string) => {
  const { env, workspace: workingDir } = given
  const analyze = createAnalyzeBashCommandDanger({
    isInsideRunScratchDir,
    isWalled: () => false,
    workspacesRoot: env.paths.getAppHomeDir,
    homeOf: env.paths.getUserClaudeHomeDir,
    mivoDir: env.paths.getMivoDir,
  })
  return analyze(command, { workingDir })
}

beforeAll(() => {
  given = createTestPermissions()
  mkdirSync(join(given.env.root, 'elsewhere'))
  symlinkSync(join(given.env.root, 'elsewhere'), join(given.workspace, 'linked'))
  mkdirSync(join(given.workspace, 'letters'))
  // The links are made before their target is written further down; a symlink may dangle until
  // then.
  for (const link of ['letter', 'letters/a']) {
    symlinkSync(join(given.env.paths.getSorvaneDir(), '.token-secret'), join(given.workspace, link))
  }
  mkdirSync(join(given.env.paths.getSystemDir(), 'ssh'))
  writeFileSync(join(given.env.paths.getSystemDir(), 'ssh', 'id_ed25519'), '')
  writeFileSync(join(given.env.paths.getSorvaneDir(), '.token-secret'), '')
})
afterAll(() => given.end())

const table = readFileSync(new URL('judgedCommands.txt', import.meta.url), 'utf8')
/**
 * Lines that don't start with a level and a space are skipped.
 */
const cases = [...table.matchAll(/^(deny|ask|none) +(.*)$/gm)].map(([, level, command]) => [level, command])

it.each(cases)('%s: %s', (level, command) => {
  // A case takes one table line, so `⏎` stands for a line break within it.
  expect(judge(command!.replaceAll('⏎', '\n')).level).toBe(level)
})

it('names the target, and tells a hidden command from an open one', () => {
  expect(judge('rm -rf build "$HOME/x"').reason).toBe(
    'rm 递归操作目标在工作区之外（"$HOME/x"），任何档位不放行。',
  )
  expect(judge('echo $(sudo id)').reason).toBe('命令替换中包裹提权或磁盘级命令，任何档位不放行。')
  expect(judge('sudo id').reason).toBe('提权命令任何档位不放行。')
})

it('stays fast on texts that are made to explode', () => {
  // Of this thread alone: the machine may be busy with other things.
  const start = process.threadCpuUsage()
  judge(`a=xxxxxxxx;${'a="$a$a$a$a$a$a";'.repeat(40)} echo $a`)
  // Each level holds 60 evals, so a depth limit of 6 alone would still admit 60^6 commands.
  judge(`X='${'eval "$X";'.repeat(60)}'; eval "$X"`)
  // Full brace expansion would give 2^60 words.
  judge(`echo ${'{a,b}'.repeat(60)}`)
  judge(`cat x${'; cd a'.repeat(1000)}`)
  judge(`cat ${'@('.repeat(3000)}`)
  judge(`echo "${'/proc/ '.repeat(20_000)}"`)
  expect(judge(`${'$('.repeat(10_000)}rm -rf ~${')'.repeat(10_000)}`).level).not.toBe('none')
  const { user, system } = process.threadCpuUsage(start)
  // Microseconds become milliseconds, so the bound is ten seconds.
  expect((user + system) / 1000).toBeLessThan(10_000)
})
