import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import { firstCharacters } from '../../base/text/clipText.ts'
import type { Academy } from '../academy/index.ts'
import type { EmployeeRecord } from '../assistant/index.ts'
import type { Mapping } from '../skills/index.ts'
import { normalizeBackpack } from './backpack/backpacks.ts'
import { DIRECTIVES_HEADER, isDirectiveMarker, linesOf } from './directives/directiveDocument.ts'
import type { EmployeeFolders } from './employeeFiles.ts'
import { type EmployeeRegistryNeeds, employeesIn, requireEmployee } from './employeeRegistry.ts'

export const MAX_PROMPT_BLOCK_CHARS = 6000

/** What an agent is told so that it works as this employee. */
export interface EmployeeAtWork {
  employeeId: string
  name: string
  /** The names of what is in the backpack. */
  skills: string[]
  /** Null for that of the conversation. */
  model: string | null
  /** Agents are started anew when it changes. */
  directiveVersion: number
  promptBlock: string
}

export interface EmployeesAtWork {
  /** The only employee of the workspace; null when there is none, or a choice that is the user's. */
  resolveDefaultAssignedEmployeeId(workspaceId: string): Promise<string | null>
  /** Null unless the employee works in the workspace now. */
  resolveAssignedEmployeePrompt(place: {
    employeeId: string
    workspaceId: string
  }): Promise<EmployeeAtWork | null>
}

export interface EmployeesAtWorkNeeds extends EmployeeRegistryNeeds {
  academy: Pick<Academy, 'classroomRulesFor'>
}

export function createEmployeesAtWork(
  needs: EmployeesAtWorkNeeds,
  folders: EmployeeFolders,
): EmployeesAtWork {
  const findEmployees = async (workspaceId: string) =>
    employeesIn(await needs.assistant.mivoStore.load(), workspaceId)
  /** What agents were last told of each employee. */
  const lastTold = new Map<string, { version: number; told: string }>()

  /** People train employees by editing their files, too: agents that work already have to hear of that. */
  async function versionOf(employee: EmployeeRecord, told: string): Promise<number> {
    const { id, version = 1 } = employee
    const last = lastTold.get(id)
    const isChangedByHand = last?.version === version && last.told !== told
    const current = isChangedByHand ? await raiseVersion(id, version) : version
    lastTold.set(id, { version: current, told })
    return current
  }

  async function raiseVersion(employeeId: string, from: number): Promise<number> {
    const registry = await needs.assistant.mivoStore.update((registry) => {
      const employee = requireEmployee(registry, employeeId)
      // Another conversation may have seen the change, too.
      if ((employee.version ?? 1) === from) {
        Object.assign(employee, { version: from + 1, updatedAt: new Date().toISOString() })
      }
    })
    return requireEmployee(registry, employeeId).version
  }

  return {
    async resolveDefaultAssignedEmployeeId(workspaceId) {
      const [employee, ...others] = await findEmployees(workspaceId)
      return employee && others.length === 0 ? employee.id : null
    },

    async resolveAssignedEmployeePrompt({ employeeId, workspaceId }) {
      const employee = (await findEmployees(workspaceId)).find(({ id }) => id === employeeId)
      if (!employee) return null
      // People change the profile by hand; a damaged one leaves at least a name.
      const { name, role } = employee
      const profile: Mapping = { name, role, ...(await folders.findEmployeeFile(employeeId)) }
      const skills = normalizeBackpack(profile.skills).map(({ name }) => name)
      const classroomRules = await needs.academy.classroomRulesFor(skills)
      const directives = await folders.readDirectives(employeeId)
      const promptBlock = renderPromptBlock(profile, directives, classroomRules)
      const directiveVersion = await versionOf(employee, [promptBlock, ...skills].join('\n'))
      const named = textOf(profile.model)
      const model = named === 'inherit' ? null : named || null
      return { employeeId, name, skills, model, directiveVersion, promptBlock }
    },
  }
}

/** Nothing in it changes by itself, so that the prompt stays in its cache. */
function renderPromptBlock(
  { name, role, persona }: Mapping,
  directives: string,
  classroomRules: string | null,
): string {
  const { prompt, outputStyle } = isJsonObject(persona) ? persona : {}
  const [duty, style] = [textOf(role), textOf(outputStyle)]
  const introduction = [
    '## 你的身份',
    `你是数字员工「${textOf(name)}」${duty && `，职务是${duty}`}。在这个工作空间里，你以这个身份和用户一起工作。`,
    ...(style ? [`表达风格：${style}`] : []),
  ].join('\n')
  // Whoever teaches follows those of the classroom, whatever else there is to say.
  const rules = [classroomRules, renderRules(directives)].filter(Boolean).join('\n\n')
  // Where there is too much, the description gives way before the rules do.
  const room = MAX_PROMPT_BLOCK_CHARS - introduction.length - rules.length - '\n\n'.length * 2
  const description = firstCharacters(textOf(prompt), Math.max(0, room))
  const block = [introduction, description, rules].filter((part) => part !== '').join('\n\n')
  return firstCharacters(block, MAX_PROMPT_BLOCK_CHARS)
}

/**
 * All that stands in the document, also when it is too damaged to be changed: whoever writes a rule by hand knows
 * nothing of markers.
 */
function renderRules(directives: string): string {
  const words = linesOf(directives).filter((line) => !isDirectiveMarker(line) && line !== DIRECTIVES_HEADER)
  const rules = words.join('\n').trim()
  return rules && `${DIRECTIVES_HEADER}\n\n${rules}`
}
