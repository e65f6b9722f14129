/*
 * Checks skills from their files on disk up to what an agent run and the dataset ledger make of
 * them. Before each test, the run options, the skills and the datasets are built on one shared
 * environment and wired to each other, so files that a test writes are seen by all three. The
 * tests then build options, run a turn against a scripted model, or scan the declarations.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startScriptedModel } from '../../../test/kit/scriptedModel.ts'
import { createTestOptions, runTurn } from '../../agent/runs/options/testOptions.ts'
import { openDatasets } from '../../records/datasets/testDatasets.ts'
import type { Workspace } from '../../workspaces/catalogue/workspace.ts'
import { reconcileWorkspaceSkillAgentsSync } from './agents/workspaceAgents.ts'
import { createTestSkills, markdown, writeFiles } from './testSkills.ts'

let options = {} as ReturnType<typeof createTestOptions>
let { places, workspace, skills } = {} as ReturnType<typeof createTestSkills>
let records = {} as ReturnType<typeof openDatasets>
beforeEach(() => {
  options = createTestOptions()
  ;({ places, workspace, skills } = createTestSkills(options.env))
  records = openDatasets(options.env)
  records.identity = { kavroDb: { getBinding: () => null }, currentEpoch: () => null }
  records.catalogue = {
    listProjectsMetadata: async () => [
      { id: 'sales', name: 'sales-key', displayName: '销售', fullPath: workspace } as Workspace,
    ],
  }
  records.skills = skills
  // The run has to use the very objects that the test holds, or it would not see what is mounted
  // and declared here.
  options.system.skills = skills
  options.system.datasets = records.datasets
})
afterEach(() => options.end())

/**
 * Shared by all three tests, which expect its values again: the effort, the delivery path, the
 * description and the dataset with version 2. A change here has to be followed there.
 */
const hr = markdown(
  `title: 人事
description: 维护员工花名册
metadata:
  effort: high
  delivery: { kind: directory, path: outputs/hr/* }
  datasets:
    - { id: hr.roster, label: 员工花名册, version: 2, businessKey: employee_id }
requires:
  ledger: true`,
  '# 人事\n\n先读花名册。',
)

test('a run is told of a mounted skill, and does what it declares', async () => {
  writeFiles(places.pool, { 'hr/SKILL.md': hr })
  // The skill lies in the pool, and this list is what mounts it in the workspace.
  writeFiles(workspace, { '.claude/workspace-skills.yaml': 'skills:\n  mounted:\n    - hr\n' })
  const { options: built, skillDeliveryContracts } = await options.build({ command: '核对花名册' })
  expect(JSON.stringify(built.systemPrompt)).toContain('- hr: 维护员工花名册')
  expect(built.effort).toBe('high')
  expect(skillDeliveryContracts).toMatchObject([{ skillName: 'hr', contract: { path: 'outputs/hr/*' } }])
})

test('the agent finds mounted and picked skills with their sub-agents', async () => {
  const model = await startScriptedModel()
  try {
    Object.assign(options.env.variables, {
      ANTHROPIC_BASE_URL: model.url,
      ANTHROPIC_API_KEY: 'key',
      ANTHROPIC_MODEL: 'test-model',
    })
    const agent = (name: string) => markdown(`name: ${name}\ndescription: Checks it.`, 'Check.')
    writeFiles(places.workspace, { 'hr/SKILL.md': hr, 'hr/agents/a.md': agent('roster-checker') })
    // Comes after the agent file is written and before the options are built, so that the run can
    // find `roster-checker`.
    reconcileWorkspaceSkillAgentsSync(workspace)
    writeFiles(places.pool, { 'pay/SKILL.md': '先算工资。', 'pay/agents/a.md': agent('pay-checker') })
    const offered = await skills.listInvocableSkills({ workspacePath: workspace })
    // `pay` is in the pool but not mounted, so it reaches the run only through this reference.
    const skillRefs = offered.filter(({ name }) => name === 'pay')

    const messages = await runTurn(await options.build({ command: '核对', skillRefs }), '核对')
    const start = messages.find((message) => message.type === 'system' && message.subtype === 'init')
    expect(start).toMatchObject({
      skills: expect.arrayContaining(['hr']),
      agents: expect.arrayContaining(['roster-checker', 'pay-checker']),
    })
    // The picked skill is expected in the system prompt of the first request, with its full text
    // and not just its name.
    expect(JSON.stringify(model.requests[0]!.body.system)).toContain('先算工资。')
  } finally {
    // In `finally`, so that a failed expectation does not leave the server of the model running.
    await model.close()
  }
})

test('the datasets of a skill are declared in the ledger', async () => {
  writeFiles(places.workspace, {
    'hr/SKILL.md': hr,
    'pay/SKILL.md': markdown('requires: { datasets: hr.roster }'),
  })
  // Both skills are counted, but only `hr` declares a dataset; `pay` merely requires it and so
  // turns up as a consumer. The version is the number 2 in the front matter and the text `'2'` in
  // the ledger.
  expect(await records.datasets.scanInstanceDatasetDeclarations()).toMatchObject({ skills: 2, registered: 1 })
  expect(records.datasets.getDataset('hr.roster')).toMatchObject({
    label: '员工花名册',
    declaredBy: 'hr',
    declaredVersion: '2',
    consumers: ['pay'],
  })
})
