/*
 * Tries both tools of the workspace server, each with just the needs that it touches: files with a
 * catalogue over files written here, skills with the test tools and a short list of installed
 * ones.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { Log } from '../../../../base/log.ts'
import type { TestNeighbours } from '../../../../base/testNeighbours.ts'
import { createTestCatalogue } from '../../../../workspaces/catalogue/testCatalogue.ts'
import type { EmployeeContext } from '../../../runs/types.ts'
import { createTestTools } from '../../testTools.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createWorkspaceServer, type WorkspaceServerNeeds } from './workspaceServer.ts'

/**
 * The needs may be partial, as a test gives only those that its tool reaches for.
 */
const serve = (
  log: Log,
  needs: Partial<TestNeighbours<WorkspaceServerNeeds>>,
  run: { workspacePath: string; employee?: EmployeeContext },
) => startTestToolServer('workspace', createWorkspaceServer(log, needs as WorkspaceServerNeeds), run)

it('finds the files of the workspace, and tells the next run what they take', async () => {
  const { env, root, catalogue, write, end } = createTestCatalogue()
  write('w/报告/合同.pdf', 'w/notes.txt', 'other/secret.pdf')
  const server = await serve(env.log, { catalogue }, { workspacePath: join(root, 'w') })
  // workspacePath is no input of this tool; passing the root must not bring in files from outside
  // w.
  const listed = await server.call('list_workspace_files', { nameContains: '合同', workspacePath: root })
  expect(listed).toMatchObject({
    files: [{ path: '报告/合同.pdf' }],
    summary: { count: 1 },
    recommendedToolPack: 'document',
    toolPackHints: { document: { availableNextRun: true } },
  })
  expect(env.logged.at(-1)).toMatch(/hasNameContains: true.*resultSize: 1/)
  // That a name was looked for is logged, but not the name.
  expect(env.logged.at(-1)).not.toContain('合同')
  await server.end()
  await end()
})

it('tells through what the skills of this turn are at hand', async () => {
  const { env, held, tools, end } = createTestTools()
  held.mounted.add('quotes')
  // Known and installed but not picked, so translate is missing from the first list.
  held.skills.set('/pool/translate', { title: '翻译' })
  const skills = { listInstalledSkills: async () => [{ name: 'translate', baseDir: '/pool/translate' }] }
  const employee = { employeeId: 'e1', name: '小李', skills: ['pdf'], directiveVersion: 1 }
  const server = await serve(env.log, { tools, skills }, { workspacePath: '/sales', employee })
  const axes = async () => {
    const { skills } = await server.call('list_workspace_skills')
    return skills.map(({ name, axis }: Record<string, string>) => `${name} ${axis}`)
  }
  expect(await axes()).toEqual(['quotes workspace', 'pdf employee'])
  // Picked while the server runs, so the names have to be read at each call.
  server.turnRef.invokedSkills = ['translate']
  expect(await axes()).toEqual(['quotes workspace', 'pdf employee', 'translate invocation'])
  await server.end()
  await end()
})
