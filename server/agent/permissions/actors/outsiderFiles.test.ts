import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { outsiderFileDenial } from './outsiderFiles.ts'

let workspace: string

beforeAll(() => {
  const root = mkdtempSync(join(tmpdir(), 'outsider-'))
  workspace = join(root, '报表 (2024) [a]')
  for (const folder of ['.email-inbox/hers', '.email-inbox/others', 'other workspace', 'docs']) {
    mkdirSync(join(workspace, folder), { recursive: true })
  }
  writeFileSync(join(root, 'secret'), '')
  symlinkSync(join(root, 'secret'), join(workspace, 'docs', 'link'))
  symlinkSync(join(workspace, '.email-inbox/others'), join(workspace, '.email-inbox/hers/way'))
  symlinkSync(join(workspace, 'new', 'CLAUDE.md'), join(workspace, 'docs', 'harmless.md'))
})

test.each([
  ['Read', 'docs/a.txt', true],
  ['Edit', 'docs/new/a.txt', true],
  ['Read', 'CLAUDE.md', true],
  ['Read', '.email-inbox/hers/a.txt', true],
  ['Edit', '.email-inbox/hers/a.txt', true],
  ['Read', '.email-inbox/others/a.txt', false],
  ['Read', '.email-inbox/hers/way/a.txt', false],
  ['Read', '.email-inbox/hers/../others/a.txt', false],
  ['Read', '.workspace/service.json', false],
  ['Read', 'docs/.env', false],
  ['Read', 'docs/link', false],
  ['Read', '../secret', false],
  ['Read', 'other workspace/a.txt', false],
  ['Read', '~/.ssh/id_rsa', false],
  ['Read', ' /etc/passwd', false],
  ['Edit', 'docs/harmless.md', false],
  ['Edit', 'docs/Claude.MD', false],
  ['Edit', 'AGENTS.md.', false],
  ['Edit', '.email-inbox/hers/MEMORY.md', false],
  ['Read', '', false],
])('%s of "%s" for an outsider: %s', (toolName, path, isOpen) => {
  const run = {
    externalChannel: 'email',
    outsiderFiles: {
      ownFolder: join(workspace, '.email-inbox/hers'),
      closed: [join(workspace, 'other workspace')],
    },
  }
  const call = { workingDir: workspace, toolName, input: { file_path: path } }
  expect(outsiderFileDenial({ run, ...call }) === null).toBe(isOpen)
  expect(outsiderFileDenial({ run: {}, ...call })).toBeNull()
})
