/*
 * Leads a classroom through a first task: offering and confirming it, teaching one requirement,
 * trying again, and reading the progress from recorded runs. createHouse sets a test environment
 * beside faked neighbours, which answer from one mutable house object, so a test changes the world
 * between two calls by assigning to it. The longer tests are therefore sequences whose steps rely
 * on the ones before. Two smaller ones cover where sample material is read and which file name an
 * instruction yields.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import type { PlaybookManifest } from '../../playbooks/index.ts'
import { type ClassroomNeeds, createClassroom } from '../classroom.ts'
import { deriveRetryInstruction } from './firstTaskTexts.ts'

const improvement = { label: '按日期排', directive: '待办按日期排列。' }
const manifest: PlaybookManifest = {
  meta: { id: 'desk', name: '前台', version: '1.0.0', tagline: '一间小办公室' },
  workspaces: [{ id: 'front', name: 'front', displayName: '前台' }],
  employees: [{ id: 'wang', name: '小王' }],
  assignments: [{ employee: 'wang', workspace: 'front' }],
  teaching: {
    spotlight: 'wang',
    firstTasks: [
      {
        id: 'todo',
        label: '整理待办',
        material: { skill: 'notes', path: 'sample.md' },
        instruction: '把记录整理成待办，存为「待办.md」。',
        improvements: [improvement],
      },
    ],
  },
}

/** An organisation's playbook that builds one employee in one workspace. */
function createHouse() {
  const env = createTestEnvironment()
  // Tied to the running test, so createHouse must be called inside one; the environment is ended
  // even if that test fails.
  onTestFinished(env.end)
  const house = {
    ...env,
    manifestHash: 'h1',
    built: 0,
    isEmployed: true,
    directives: new Map<string, string>(),
    runs: [] as object[],
  }
  // Made anew at each call, so that a changed manifestHash shows the next time the playbook is
  // listed or loaded.
  const playbook = () => ({
    id: 'desk',
    source: 'cloud',
    dir: join(env.root, 'desk'),
    valid: true,
    manifest,
    manifestHash: house.manifestHash,
  })
  const needs = asNeighbours<ClassroomNeeds>({
    assistant: { mivoAuditLogger: { note: async () => {} } },
    catalogue: { listProjectsMetadata: async () => [], resolveProjectFullPath: async () => env.root },
    cloud: { pendingDeclaredPlaybooks: async () => [] },
    employees: {
      getBackpack: async () => [],
      getEmployee: async () => ({ name: '小王' }),
      // The employee exists only after a build and while isEmployed holds. Clearing that flag
      // plays a departure without undoing the build.
      listEmployees: async () => (house.built > 0 && house.isEmployed ? [{ id: 'emp-1' }] : []),
      readDirectiveEntries: async () => [...house.directives.keys()].map((id) => ({ id })),
      readEmployeeFile: async () => ({}),
      async updateDirectives(_employeeId, [change]) {
        // An update needs an entry that exists, and any other operation one that doesn't. Teaching
        // twice under one id must therefore arrive first as an addition and then as an update, or
        // the fake throws.
        if ((change!.op === 'update') !== house.directives.has(change!.id)) throw new Error('Not so')
        house.directives.set(change!.id, change!.content!)
        return { version: 2 }
      },
    },
    live: { getRuntimeEnvironmentSnapshot: () => ({ environment: 'desktop_local' }) },
    onboarding: {
      loadOnboardingState: async () => ({ completed: true, ceremony: null }),
      resolveAiReadiness: async () => ({ configured: true }),
    },
    permissions: { isMivoProject: () => false },
    playbooks: {
      listPlaybooks: async () => [playbook()],
      loadPlaybook: async () => playbook(),
      // The plan's id follows the build, plan-0 before and plan-1 after, so an offer from before
      // the build can be told from a later one.
      planPlaybook: async () => ({ id: `plan-${house.built}`, ready: true, needsBuild: house.built === 0 }),
      async buildPlaybook() {
        house.built = 1
      },
      // The built workspace has another key than the manifest's id, "key-front" for "front", so
      // confusing the two would show in the assertions.
      loadPlaybookState: async () => ({
        workspaces: { front: { projectName: 'key-front' } },
        employees: { wang: 'emp-1' },
      }),
    },
    progress: { telemetry: { listRunTimingsBetween: () => house.runs } },
    runs: { clearAllTriageScriptDecisions: () => 0 },
    sessions: { getSessionMetadata: async () => undefined, updateSessionMetadata: async () => ({}) },
  })
  return { house, classroom: createClassroom(env, needs) }
}

test('a task is picked as it was shown, and what was built is taken up again', async () => {
  const { house, classroom } = createHouse()
  const offer = (await classroom.describeFirstTaskOffer('1'))!
  expect(offer).toMatchObject({
    spotlightName: '小王',
    workspaceName: '前台',
    confirmation: { mode: 'build', needsBuild: true },
  })
  const pick = ({ confirmation: { planId, manifestHash } }: typeof offer, ownMaterial = '') =>
    classroom.confirmFirstTask({ taskId: 'todo', planId, manifestHash, ownMaterial }, '1')
  // The playbook changes between being shown and being picked. The pick must be refused before
  // anything is built or the triage leaves pending, which the next two expectations check.
  house.manifestHash = 'h2'
  await expect(pick(offer)).rejects.toMatchObject({ code: 'FIRST_TASK_PLAN_STALE', statusCode: 409 })
  expect([house.built, (await classroom.loadState()).triage.status]).toEqual([0, 'pending'])

  const renewed = (await classroom.describeFirstTaskOffer('1'))!
  // The spaces around the user's material are gone in the opener, and the landing leads to the
  // workspace that was really built.
  expect(await pick(renewed, ' 我的记录 ')).toMatchObject({
    workspaceId: 'key-front',
    employeeId: 'emp-1',
    opener: '把记录整理成待办，存为「待办.md」。\n\n【我的材料】\n我的记录',
    landing: { kind: 'task', binding: { workspaceId: 'key-front' } },
  })
  // The assistant doesn't offer to build the team once more.
  expect(await classroom.buildTriagePromptAppend({ userId: '1' })).toBeNull()
  // The same offer a second time still carries plan-0, while the plan is plan-1 by now.
  await expect(pick(renewed)).rejects.toMatchObject({ code: 'FIRST_TASK_PLAN_STALE' })
  expect((await classroom.describeFirstTaskOffer('1'))!.confirmation.needsBuild).toBe(false)
})

test('a colleague is taught one thing, and shows in a new file that they remember', async () => {
  const { house, classroom } = createHouse()
  const { confirmation } = (await classroom.describeFirstTaskOffer('1'))!
  await classroom.confirmFirstTask({ taskId: 'todo', ...confirmation }, '1')
  await expect(classroom.retryFirstTask()).rejects.toMatchObject({ code: 'FIRST_TASK_NOT_IMPROVED' })
  const teach = (kind: string, content: string) =>
    classroom.improveFirstTask({ kind, index: 0, content }, '1')
  // An option has to come with the text that was shown at its index; index 0 with other words
  // counts as stale. The custom text after it is one character over the limit of 200.
  await expect(teach('option', '别的')).rejects.toMatchObject({ code: 'FIRST_TASK_IMPROVEMENT_STALE' })
  await expect(teach('custom', '长'.repeat(201))).rejects.toThrow('一条要求不超过 200 字')
  await teach('option', improvement.directive)
  await teach('custom', '写上负责人')
  // Both teachings went to the same entry, so the second replaced the first instead of standing
  // beside it.
  expect([...house.directives.values()]).toEqual(['写上负责人'])
  // The second try writes to a file of its own, so that the results before and after can be
  // compared.
  expect(await classroom.retryFirstTask()).toMatchObject({
    opener: '把记录整理成待办，存为「待办-再试.md」。',
    files: { before: '待办.md', after: '待办-再试.md' },
  })

  // A millisecond ahead of now, so that these runs count as begun after the retry.
  const startedAt = Date.now() + 1
  const wrote = { projectName: 'key-front', isError: false, toolStats: { Write: 1 }, startedAt }
  const user = { id: 1 } as never
  const states = async () => (await classroom.getVoyageStatus(user)).journey.steps.map(({ state }) => state)
  // None of these is a result: the first only reads, the second failed, and the third ran in
  // another workspace.
  house.runs = [
    { ...wrote, toolStats: { Read: 3 } },
    { ...wrote, isError: true },
    { ...wrote, projectName: 'other' },
  ]
  expect(await states()).toEqual(['completed', 'in_progress', 'completed', 'in_progress'])
  // This one run began after both the task and the retry, so it serves as first deliverable and as
  // witness, and both open steps complete together.
  house.runs.push({ ...wrote, completedAt: startedAt + 1 })
  expect(await states()).toEqual(Array(4).fill('completed'))

  // The task stays recorded when its employee goes, but it can't be tried again, and the landing
  // no longer leads to it.
  house.isEmployed = false
  await expect(classroom.retryFirstTask()).rejects.toMatchObject({ code: 'FIRST_TASK_EMPLOYEE_GONE' })
  expect((await classroom.getVoyageStatus(user)).landing.kind).toBe('mivo')
})

test('sample material is read where it really is', async () => {
  const { house, classroom } = createHouse()
  const [pool, own] = [join(house.paths.getSystemSkillsDir(), 'notes'), join(house.root, 'desk/skills/notes')]
  for (const folder of [pool, own]) mkdirSync(folder, { recursive: true })
  const secret = join(house.root, 'secret')
  writeFileSync(secret, 'a key')
  // The sample in the system's pool is a link that leads out of its folder. The opener has to end
  // with the playbook's own copy instead of what the link points to.
  symlinkSync(secret, join(pool, 'sample.md'))
  writeFileSync(join(own, 'sample.md'), '周一开会')
  expect((await classroom.describeStarterTask())?.opener).toMatch(/\n\n【材料】\n周一开会$/)
})

// A name may follow a verb without a space, as in the second row, where only 周报.md may be taken.
// Without a file name there is nothing to compare.
test.each([
  ['导出 report-v2.xlsx 给我', 'report-v2.xlsx'],
  ['把结果写成周报.md', '周报.md'],
  ['总结一下', undefined],
])('the result of “%s” is known by its name', (instruction, name) => {
  expect(deriveRetryInstruction(instruction).files?.before).toBe(name)
})
