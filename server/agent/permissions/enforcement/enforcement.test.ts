import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'

let given: ReturnType<typeof createTestPermissions>
beforeAll(() => {
  given = createTestPermissions()
})
afterAll(() => given.end())

it.each([
  ['Read', { file_path: '.git/config' }, '宿主层阻止访问受保护路径。'],
  ['Grep', { path: '../.ssh', pattern: 'KEY' }, '宿主层阻止访问受保护路径。'],
  ['NotebookEdit', { notebook_path: '/etc/a.ipynb' }, '宿主层阻止访问受保护路径。'],
  ['Write', { file_path: '.claude/skills/pdf/SKILL.md' }, '宿主层阻止访问受保护路径。'],
  ['Write', { file_path: '.workspace/service.json' }, '宿主层阻止访问受保护路径。'],
  ['Edit', { file_path: '../mivo/registry.json' }, '宿主层阻止访问受保护路径。'],
  ['Write', { file_path: '../mivo/employees/emp-1/directives.md' }, '宿主层阻止访问受保护路径。'],
  ['Read', { file_path: '../mivo/registry.json' }, null],
  ['Read', { file_path: '.claude/skills/pdf/SKILL.md' }, null],
  ['Write', { file_path: '/home/other/a.md' }, null],
  ['LS', {}, null],
  ['Bash', { command: 'cd / && rm -rf *' }, '宿主层阻止危险命令。'],
  ['Bash', { command: 'rm -rf build' }, null],
  ['Bash', { command: 'python3 a.py' }, '宿主层阻止执行缺失运行时：python'],
  ['Bash', { command: '.venv/bin/python3 a.py' }, null],
  ['Bash', { command: 'git status' }, null],
  ['Bash', { command: 'pythonic' }, null],
  ['mcp__github__create_issue', {}, null],
])('%s %j: %s', (toolName, input, refusal) => {
  const runtimeChecks = [
    { name: 'python', status: 'missing' },
    { name: 'git', status: 'ok' },
  ]
  const workingDir = given.workspace
  const decision = given.permissions.enforceLocalToolUse({ toolName, input, workingDir, runtimeChecks })
  expect(decision).toMatchObject(
    refusal ? { decision: 'deny', reason: refusal } : { decision: 'allow', source: 'host-enforcement' },
  )
  expect(Boolean(decision.target)).toBe(refusal !== null)
})

it('keeps the folders of other users closed, even where a skill or a long answer could be read', () => {
  const { env, permissions, workspace: workingDir } = given
  const answer = join(env.paths.getUserClaudeProjectsDir('2'), 'sales/0b9f/tool-results/b1.txt')
  mkdirSync(dirname(answer), { recursive: true })
  symlinkSync(dirname(answer), join(workingDir, 'answers'))
  for (const [toolName, input] of [
    ['Read', { file_path: answer }],
    ['Read', { file_path: 'answers/b1.txt' }],
    ['Bash', { command: `cat ${answer}` }],
  ] as const) {
    const decide = (user: string) => permissions.enforceLocalToolUse({ toolName, input, workingDir, user })
    expect([decide('1').decision, decide('2').decision]).toEqual(['deny', 'allow'])
  }
})

it('finds closed what comes to be in the system’s folders without a word to anybody', () => {
  const { env, permissions, workspace: workingDir } = given
  const home = env.paths.getUserClaudeHomeDir('1')
  mkdirSync(join(workingDir, 'sub'), { recursive: true })
  const places = [env.paths.getSorvaneDir(), env.paths.getSystemDir(), dirname(home), join(home, '.claude')]
  for (const [index, place] of places.entries()) {
    const folder = join(place, 'later')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'state'), 'text')
    symlinkSync(folder, join(workingDir, `later-${index}`))
    const written = relative(env.root, folder)
    const uses: [string, Record<string, string>, string?][] = [
      ['Read', { file_path: join(folder, 'state') }],
      ['Read', { file_path: `later-${index}/state` }],
      ['Grep', { path: folder, pattern: 'text' }],
      ['Glob', { pattern: `../${written}/*` }],
      ['Bash', { command: `cat '${folder}/state'` }],
      ['Bash', { command: `cat later-${index}/state` }],
      ['Bash', { command: `cat ../../${written.replaceAll(/(?<=\w)\w(?=\/)/g, '*')}/state` }, 'sub'],
      ['Bash', { command: 'cat state' }, folder],
    ]
    for (const [toolName, input, shellDirectory = ''] of uses) {
      const use = {
        toolName,
        input,
        workingDir,
        shellDirectory: resolve(workingDir, shellDirectory),
        user: '1',
      }
      expect(permissions.enforceLocalToolUse(use).decision, JSON.stringify(use)).toBe('deny')
    }
  }
})
