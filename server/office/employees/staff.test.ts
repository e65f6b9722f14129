/*
 * Tries out hiring, assigning, training and retiring through the employees' own methods, and looks
 * at what agents are told as a result. Each test works with an `it` of its own, made before it and
 * ended after it. Some tests read or edit the files on disk directly, as a person would, so they
 * depend on file names and on how the profile is written.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEmployees } from './testEmployees.ts'

let it: ReturnType<typeof createTestEmployees>
beforeEach(() => {
  it = createTestEmployees()
})
afterEach(() => it.end())

const workspaceId = 'sales'

test('an employee works where it is assigned, and is chosen by itself only where it is alone', async () => {
  const { employees } = it
  const wang = await it.hire()
  const lin = (await employees.hireEmployee({ name: '小林', isDefault: true })).employeeId
  const promptOf = (employeeId: string) =>
    employees.resolveAssignedEmployeePrompt({ employeeId, workspaceId })
  // Being hired as the default gives nobody a workspace: without an assignment there is no prompt.
  expect(await promptOf(lin)).toBeNull()

  // The blanks around the name are dropped before it is stored, as the plain `workspaceId` in the
  // next check shows.
  const first = await employees.assignEmployee({ employeeId: wang, workspaceId: ' sales ' }, { actor: '1' })
  expect(first).toMatchObject({ employeeId: wang, workspaceId, status: 'active', assignedBy: '1' })
  expect(await employees.resolveDefaultAssignedEmployeeId(workspaceId)).toBe(wang)
  expect(await promptOf(wang)).toMatchObject({ name: '小王', directiveVersion: 1, skills: [] })

  await employees.assignEmployee({ employeeId: lin, workspaceId })
  // With two at work the answer is null, not the first of them.
  expect(await employees.resolveDefaultAssignedEmployeeId(workspaceId)).toBeNull()
  await employees.unassignEmployee({ employeeId: wang, workspaceId })
  expect(await promptOf(wang)).toBeNull()
  await employees.assignEmployee({ employeeId: wang, workspaceId })
  // Coming back revives the former assignment. An array in toMatchObject has to match in length,
  // too, so a second entry would fail here.
  expect((await employees.getEmployee(wang))!.assignments).toMatchObject([{ status: 'active' }])

  await employees.retireEmployee(wang)
  expect(await promptOf(wang)).toBeNull()
  const listed = async (filter: object) => (await employees.listEmployees(filter)).map(({ id }) => id)
  // The name of a renamed workspace may be that of another one by now, which keeps its own.
  const formerly = { projectName: workspaceId, folder: '/sales' }
  await it.env.arrivals.workspace.tell({ projectName: 'old', folder: '/old', formerly })
  expect(await listed({ workspaceId })).toEqual([lin])
  expect(await listed({})).toEqual([lin])
  expect(await listed({ includeRetired: true })).toEqual([wang, lin])
  // Retiring has to show in three places: the employee, its profile and its assignments.
  expect(await employees.getEmployee(wang)).toMatchObject({
    status: 'retired',
    profile: { status: 'retired', name: '小王' },
    assignments: [{ status: 'inactive' }],
  })
  expect((await it.audited()).map(({ summary }) => summary)).toContain(
    `撤驻员工 小王（${wang}），离开工作空间 sales`,
  )
})

test('what is refused changes nothing', async () => {
  const { employees, archived } = it
  // A name of 64 characters is the longest that passes; the 65 below are refused.
  const active = await it.hire('王'.repeat(64))
  const retired = await it.hire('小赵')
  await employees.retireEmployee(retired)
  archived.add('closed')
  const path = join(it.env.paths.getMivoDir(), 'registry.json')
  // Taken after the hires and the retirement, so the comparison at the end covers the refused
  // attempts alone.
  const before = [readFileSync(path, 'utf8'), await it.audited()]
  // Each attempt stands with a part of its message: toThrow looks for a string anywhere within it,
  // so `必填` is enough.
  for (const [attempt, message] of [
    [() => employees.hireEmployee({ name: '  ' }), '员工姓名不能为空'],
    [() => employees.hireEmployee({ name: '王'.repeat(65) }), '员工姓名过长（最大64字符）'],
    [() => employees.assignEmployee({ employeeId: active, workspaceId: ' ' }), '必填'],
    [() => employees.assignEmployee({ employeeId: active, workspaceId: ' closed' }), 'WORKSPACE_ARCHIVED'],
    [() => employees.assignEmployee({ employeeId: 'toString', workspaceId }), '员工不存在：toString'],
    [() => employees.assignEmployee({ employeeId: retired, workspaceId }), '员工已退役，无法派驻：'],
    [
      () => employees.unassignEmployee({ employeeId: active, workspaceId }),
      `未找到派驻关系：${active} → sales`,
    ],
    [() => employees.retireEmployee('../..'), '员工不存在：../..'],
    [() => employees.readEmployeeFile('../..'), '员工不存在：../..'],
    [() => employees.updateDirectives(retired, []), '员工已退役，无法训练：'],
  ] as [() => Promise<unknown>, string][]) {
    await expect(attempt(), message).rejects.toThrow(message)
  }
  expect([readFileSync(path, 'utf8'), await it.audited()]).toEqual(before)
})

test('whoever was hired is told as hired, also when nobody can write that down', async () => {
  // A folder in the place of the log file makes writing to it fail. Hiring and assigning must
  // succeed all the same, and the summary has to turn up in the ordinary log.
  mkdirSync(it.env.paths.getMivoAuditLogPath())
  const employeeId = await it.hire()
  expect(await it.employees.assignEmployee({ employeeId, workspaceId })).toMatchObject({ employeeId })
  expect(it.env.logged.join()).toContain(`入职数字员工 小王（${employeeId}）`)
})

test('the employee of older versions retires once', async () => {
  const { employeeId } = await it.employees.hireEmployee({ name: '助理', isDefault: true })
  expect(await it.employees.retireDefaultEmployeeIfPresent()).toEqual({ retired: true, employeeId })
  // The second call finds no default employee any more and says so instead of failing.
  expect(await it.employees.retireDefaultEmployeeIfPresent()).toEqual({ retired: false, employeeId: null })
  expect(await it.employees.listEmployees()).toEqual([])
})

test('a description gives way before the rules do, and damaged rules still hold', async () => {
  const { employees } = it
  // At 7004 characters this is longer than the whole prompt block may be, so the cut falls among
  // the repeated characters and the last two never appear.
  const personaPrompt = `说话${'很'.repeat(7000)}慢。`
  const hire = { name: '小王', role: '客服', personaPrompt, skills: ['lesson'] }
  const { employeeId } = await employees.hireEmployee(hire)
  await employees.assignEmployee({ employeeId, workspaceId })
  const read = async () =>
    (await employees.resolveAssignedEmployeePrompt({ employeeId, workspaceId }))!.promptBlock
  expect(await read()).toMatch(/你是数字员工「小王」，职务是客服.*说话很+\n\n## 课堂$/s)
  await employees.updateDirectives(employeeId, [{ op: 'add', id: 'refunds', content: '退款先道歉。' }])
  const path = join(employees.employeeDir(employeeId), 'directives.md')
  // Doubles everything from the first marker to the end, so that the same id stands twice. Both
  // copies of the rule are expected in the prompt.
  const twice = readFileSync(path, 'utf8').replace(/<!-- .*/s, (entry) => entry + entry)
  writeFileSync(path, twice)
  const block = await read()
  expect(block).toMatch(/说话很+\n\n## 课堂\n\n## 行为准则\n\n退款先道歉。\n退款先道歉。$/)
  // The description gets exactly what is left of 6000 after the introduction, the rules and two
  // separators of two characters each, so the block is full to the last character.
  expect(block).toHaveLength(6000)
  expect(await read()).toBe(block)
})

test('whoever is trained by hand works anew, and in every conversation alike', async () => {
  const { employees } = it
  const employeeId = await it.hire()
  await employees.assignEmployee({ employeeId, workspaceId })
  const atWork = async () => (await employees.resolveAssignedEmployeePrompt({ employeeId, workspaceId }))!
  const versionNow = async () => (await atWork()).directiveVersion
  // The first call only remembers what was told, and the second finds it unchanged. Without them,
  // the edits below would have nothing to be compared with and the version would stay at 1.
  expect([await versionNow(), await versionNow()]).toEqual([1, 1])
  const folder = employees.employeeDir(employeeId)
  appendFileSync(join(folder, 'directives.md'), '\n- 报价前先问数量。\n')
  const profile = readFileSync(join(folder, 'employee.yaml'), 'utf8')
  // Relies on an empty role being written as `role: ""`; otherwise nothing is replaced and the
  // check for 客服 below fails.
  writeFileSync(join(folder, 'employee.yaml'), profile.replace('role: ""', 'role: 客服'))
  // Both calls may notice the edit while the version is 1. It is raised only if the stored one is
  // still the one that was seen, so both end at 2 and not at 3.
  expect(await Promise.all([versionNow(), versionNow()])).toEqual([2, 2])
  expect((await atWork()).promptBlock).toMatch(/小王」，职务是客服。.*\n\n## 行为准则\n\n- 报价前先问数量。$/)
  await employees.updateDirectives(employeeId, [{ op: 'add', id: 'refunds', content: '退款先道歉。' }])
  // Training through the service raises the version by itself. As 3 differs from the remembered 2,
  // the new text isn't taken for another edit by hand, which would make it 4.
  expect([await versionNow(), await versionNow()]).toEqual([3, 3])
  // The line added by hand has outlived the change and stands above the new rule.
  expect((await atWork()).promptBlock).toMatch(/\n\n- 报价前先问数量。\n\n退款先道歉。$/)
})
