import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../base/errors.ts'
import { changeProtected } from '../../base/files/changeProtected.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createMivoAuditLogger } from '../assistant/organisation/mivoAuditLogger.ts'
import { createMivoStore } from '../assistant/organisation/mivoStore.ts'
import { reconcileWorkspaceSkillAgentsSync } from '../skills/agents/workspaceAgents.ts'
import { createSkillConfigs } from '../skills/workspace/skillConfig.ts'
import { createEmployees } from './index.ts'

/** Employees on a temporary workspace root with the workspace "sales", beside a real registry and audit log. */
export function createTestEmployees() {
  const env = createTestEnvironment()
  const workspace = join(env.root, 'sales')
  mkdirSync(workspace)
  // Read at each check, so a key that a test adds counts from the next call on.
  const archived = new Set<string>()
  const secured: string[] = []
  const assistant = { mivoStore: createMivoStore(env), mivoAuditLogger: createMivoAuditLogger(env) }
  const employees = createEmployees(env, {
    assistant,
    academy: { classroomRulesFor: async (skills) => (skills.includes('lesson') ? '## 课堂' : null) },
    files: {
      changeProtected({ items }, change) {
        const paths = items.map(({ path }) => path)
        // Reads the files when the protection point is taken and keeps their contents. The count
        // is what push returns, the length of the whole list so far.
        const take = async () => ({ committed: true, count: secured.push(...paths.map(readText)) })
        return changeProtected(paths, take, change)
      },
    },
    playbooks: {
      assertWorkspaceAvailable(keys) {
        if (keys.some((key) => archived.has(key)))
          throw new AppError('WORKSPACE_ARCHIVED', 'WORKSPACE_ARCHIVED: …')
      },
    },
    skills: {
      ...createSkillConfigs(env),
      // True only if not one agent failed.
      syncWorkspaceSkillAgents: (path) => reconcileWorkspaceSkillAgentsSync(path).failed.length === 0,
    },
  })
  return {
    env,
    workspace,
    archived,
    /** What each protection point has of the files for which it was taken. */
    secured,
    employees,
    end: env.end,
    store: assistant.mivoStore,
    hire: async (name = '小王') => (await employees.hireEmployee({ name })).employeeId,
    /** What was written down, oldest first. */
    async audited(): Promise<{ action: string; actor: string; summary: string }[]> {
      const { items } = await assistant.mivoAuditLogger.list({ limit: 1000 })
      // Turns the logger's order round, so that tests can compare from the first action on.
      return (items as { action: string; actor: string; summary: string }[]).reverse()
    },
  }
}

/**
 * Takes one parameter on purpose: map also passes an index, which readFileSync would take for its
 * options.
 */
const readText = (path: string) => readFileSync(path, 'utf8')
