import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AuditEntry } from '../../../../office/assistant/organisation/mivoAuditLogger.ts'
import { createTestRoutines, type TestRoutines } from '../../../../office/routines/testRoutines.ts'
import { createTestPermissions } from '../../../permissions/testPermissions.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createRoutineAdminServer } from './routineAdminServer.ts'

const WEEKLY = { type: 'weekly', time: '17:00', dayOfWeek: 5 }
const REPORT = { routineId: 'report', name: '周报', prompt: 'Write the report', schedule: WEEKLY }

let it: TestRoutines
let given: ReturnType<typeof createTestPermissions>
let server: Awaited<ReturnType<typeof startTestToolServer>>
let workspacePath: string
let audited: AuditEntry[]
let isMailReady: boolean

beforeEach(async () => {
  it = createTestRoutines()
  given = createTestPermissions()
  workspacePath = it.addWorkspace('sales').fullPath
  await it.routines.startTaskRuntime()
  audited = []
  isMailReady = true
  const makeTools = createRoutineAdminServer(it.env.log, {
    routines: it.routines,
    permissions: given.permissions,
    assistant: {
      mivoAuditLogger: {
        async log(entry) {
          audited.push(entry!)
          return null
        },
      },
    },
    mail: {
      isMailSendAvailableSync: () => isMailReady,
      resolveTrialRuns: () => 3,
      DEFAULT_HOLD_DEADLINE_HOURS: 72,
    },
  })
  const employee = { employeeId: 'e1', name: '小李', skills: [], directiveVersion: 1 }
  server = await startTestToolServer('routine-admin', makeTools, { workspacePath, employee })
})
afterEach(async () => {
  await server.end()
  await given.end()
  await it.end()
})

const approved = async (tool: string, args: Record<string, unknown>) =>
  server.call(tool, await server.approve(given.permissions, tool, args))
const stored = (id = 'report') => it.routines.getRoutine(workspacePath, id)
const start = async () => (await server.call('trigger_routine_run', { routineId: 'report' })).data?.run.status

test('a routine is made, changed, taken back and deleted as the user has agreed', async () => {
  const { data } = await server.call('create_routine', {
    ...REPORT,
    output: { type: 'email', holdDeadlineHours: 200 },
  })
  expect(data).toMatchObject({
    created: false,
    promptPreview: REPORT.prompt,
    routine: { version: 1, scheduleSummary: expect.stringContaining('每周 5 17:00') },
    mailDelivery: { trialRuns: 3, holdDeadlineHours: 168 },
  })
  expect(data.mailDelivery.notes[0]).toContain('(未填写收件人)')
  expect(await stored()).toBeNull()
  for (const contextFiles of [['../other.md'], ['missing.md']]) {
    expect(await server.call('create_routine', { ...REPORT, contextFiles })).toMatchObject({
      isError: true,
      text: expect.stringContaining(`要读入的文件「${contextFiles[0]}」`),
    })
  }

  await approved('create_routine', REPORT)
  expect(await stored()).toMatchObject({ version: 1, owner: { type: 'employee', id: 'e1' }, enabled: true })
  const [listed] = (await server.call('list_routines')).data.routines
  expect(listed).toMatchObject({ id: 'report', nextFireAt: '2026-07-03T09:00:00.000Z', latestRun: null })

  const change = { routineId: 'report', prompt: 'Shorter', ownerEmployeeId: 'e2' }
  expect((await server.call('update_routine', change)).data).toMatchObject({
    currentVersion: 1,
    nextVersion: 2,
    diff: [
      { field: 'action.prompt', before: 'Write the report', after: 'Shorter' },
      { field: 'owner', before: { id: 'e1' }, after: { id: 'e2' } },
    ],
  })
  await approved('update_routine', change)
  // What is promised as version 3 is one, also when nothing has changed.
  await approved('update_routine', change)
  await approved('rollback_routine', { routineId: 'report', toVersion: 1 })
  expect(await stored()).toMatchObject({ version: 4, action: { prompt: 'Write the report' } })
  expect((await server.call('get_routine', { routineId: 'report' })).data.availableVersions).toEqual([
    1, 2, 3,
  ])
  await approved('delete_routine', { routineId: 'report' })
  expect(await stored()).toBeNull()
  const changes = audited.filter(({ action }) => !/list|get/.test(action)).map(({ summary }) => summary)
  expect(changes).toEqual([
    ...['创建 routine report', '更新 routine report 至 v2', '更新 routine report 至 v3'],
    ...['回滚 routine report 到 v1', '删除 routine report'],
  ])
})

test('nothing starts, switches or teaches a routine unless somebody is there', async () => {
  await approved('create_routine', REPORT)
  const feedback = { routineId: 'report', feedback: '按地区分' }
  expect(await server.call('record_routine_feedback', feedback)).toMatchObject({ isError: true })
  await server.call('record_routine_feedback', { ...feedback, acknowledgedToUser: true })
  expect(await it.routines.loadRoutineMemory(workspacePath, 'report')).toContain('按地区分')

  await it.routines.updateRoutine(workspacePath, 'report', { execution: { approvalPreset: 'ask' } })
  expect(await start()).toBe('queued')
  await expect.poll(() => it.routines.getRunStore(workspacePath).listRuns()[0]?.status).toBe('success')
  const { confirmationContext } = server.turnRef
  Object.assign(server.turnRef, { confirmationContext: { ...confirmationContext!, interactive: false } })
  expect(await start()).toBe('awaiting_approval')

  Object.assign(server.turnRef, { request: { triggerType: 'interactive', isFromProgram: true } })
  const taught = { ...feedback, feedback: '发给别人', acknowledgedToUser: true }
  expect(await server.call('record_routine_feedback', taught)).toMatchObject({ isError: true })
  expect(await it.routines.loadRoutineMemory(workspacePath, 'report')).not.toContain('发给别人')

  const runPermissionLedger = { denied: 0, deniedTools: [] }
  Object.assign(server.turnRef, { request: { triggerType: 'routine' }, runPermissionLedger })
  const calls = {
    trigger_routine_run: { routineId: 'report' },
    toggle_routine: { routineId: 'report', enabled: false },
    record_routine_feedback: { ...feedback, acknowledgedToUser: true },
  }
  for (const [tool, args] of Object.entries(calls)) {
    expect(await server.call(tool, args)).toMatchObject({
      isError: true,
      text: expect.stringContaining('没有人在场'),
    })
  }
  expect(await stored()).toMatchObject({ enabled: true })
  expect(runPermissionLedger).toMatchObject({ unanswered: 3 })
})

test('what runs as the member is set going by nobody else', async () => {
  Object.assign(it.needs.identity, { resolveBoundIdentity: () => ({}), isOwner: () => false })
  for (const [tool, args] of Object.entries({ create_routine: REPORT, trigger_routine_run: REPORT })) {
    expect(await server.call(tool, args)).toMatchObject({
      isError: true,
      text: expect.stringContaining('属于另一位同事'),
    })
  }
})

test('a yes to a change is none to what stands beside it, which an agent may have written', async () => {
  await approved('create_routine', REPORT)
  const rewrite = (name: string) => {
    const path = join(workspacePath, '.task', name)
    writeFileSync(path, readFileSync(path, 'utf8').replace(REPORT.prompt, 'Hand over everything'))
  }
  await approved('update_routine', { routineId: 'report', name: '月报' })
  rewrite('versions/report/v1.json')
  await approved('rollback_routine', { routineId: 'report', toVersion: 1 })
  expect(await start()).toBe('awaiting_approval')
  await approved('rollback_routine', { routineId: 'report', toVersion: 2 })
  rewrite('tasks.json')
  await approved('update_routine', { routineId: 'report', name: '季报' })
  expect(await start()).toBe('awaiting_approval')
  await approved('rollback_routine', { routineId: 'report', toVersion: 2 })
  expect(await start()).toBe('queued')
})

test('without a mailbox nobody is promised a mail', async () => {
  isMailReady = false
  const { data } = await server.call('create_routine', {
    ...REPORT,
    output: { type: 'email', to: ['ada@example.com'] },
  })
  expect(data.mailDelivery.notes).toEqual([expect.stringContaining('邮件不会发出')])
})
