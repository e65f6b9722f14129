import { firstCharacters } from '../../../base/text/clipText.ts'

/** What a suggestion rests on; the page leads there. */
export type SuggestionBasis =
  | { kind: 'session'; label: string; sessionId: string }
  | { kind: 'role'; label: string; role: string }
  | { kind: 'skill'; label: string }
  | { kind: 'static' }

export interface SuggestionMaterial {
  workspaceName: string
  sessions: { id: string; title: string; progress: string }[]
  employees: { name: string; role: string }[]
  skills: { name: string; description: string }[]
  /** Names of what the workspace does already. */
  existingRoutines: string[]
  /** Whether the employee's mailbox may send. */
  mailReady: boolean
}

export const MAX_SESSIONS = 12
const MAX_SESSION_TITLE_CHARS = 60
const MAX_PROGRESS_CHARS = 80
const MAX_EMPLOYEES = 8
const MAX_ROLE_CHARS = 80
const MAX_SKILLS = 12
const MAX_SKILL_DESC_CHARS = 100
const MAX_EXISTING_ROUTINES = 20
const NAME_CHARS = 40

const PLACEHOLDER_TITLES = new Set([
  'new session',
  'new conversation',
  'untitled',
  '新会话',
  '新对话',
  '未命名',
])

/** The same text for the same material: answers are kept by it. The references are what an answer may rest on. */
export function buildRoutineSuggestionMaterial(material: SuggestionMaterial): {
  prompt: string
  refs: Map<string, SuggestionBasis>
  hasMaterial: boolean
} {
  const refs = new Map<string, SuggestionBasis>()
  const lines: string[] = []

  /** A number for each item that has something to say, as long as there is room. */
  function add<Item>(
    letter: string,
    most: number,
    items: readonly Item[],
    describe: (item: Item) => { basis: SuggestionBasis; tag: string; fields: Record<string, string> } | null,
  ): void {
    let count = 0
    for (const item of items) {
      const described = count < most ? describe(item) : null
      if (!described) continue
      const { basis, tag, fields } = described
      const ref = `${letter}${++count}`
      refs.set(ref, basis)
      const inner = Object.entries(fields).map(([name, value]) => `<${name}>${value}</${name}>`)
      lines.push(`<${tag} ref="${ref}">${inner.join('')}</${tag}>`)
    }
  }

  add('S', MAX_SESSIONS, material.sessions, ({ id, title: given, progress }) => {
    const title = safe(given, MAX_SESSION_TITLE_CHARS)
    if (!title || PLACEHOLDER_TITLES.has(title.toLowerCase())) return null
    return {
      basis: { kind: 'session', label: title, sessionId: id },
      tag: 'session',
      fields: { title, progress: safe(progress, MAX_PROGRESS_CHARS) },
    }
  })
  add('E', MAX_EMPLOYEES, material.employees, (employee) => {
    const [name, role] = [safe(employee.name, 20), safe(employee.role, MAX_ROLE_CHARS)]
    if (!name || !role) return null
    return { basis: { kind: 'role', label: name, role }, tag: 'employee', fields: { name, role } }
  })
  add('K', MAX_SKILLS, material.skills, (skill) => {
    const [name, description] = [safe(skill.name, NAME_CHARS), safe(skill.description, MAX_SKILL_DESC_CHARS)]
    if (!name || !description) return null
    return { basis: { kind: 'skill', label: name }, tag: 'skill', fields: { name, description } }
  })
  const existing = material.existingRoutines
    .slice(0, MAX_EXISTING_ROUTINES)
    .flatMap((name) => safe(name, NAME_CHARS) || [])
    .map((name) => `<existing_routine>${name}</existing_routine>`)

  const prompt = [
    '<workspace_data>',
    `<workspace_name>${safe(material.workspaceName, NAME_CHARS)}</workspace_name>`,
    `<mail_ready>${material.mailReady}</mail_ready>`,
    ...lines,
    ...existing,
    '</workspace_data>',
    '',
    '只输出 {"suggestions":[…]},最多 3 条。',
  ].join('\n')
  return { prompt, refs, hasMaterial: refs.size > 0 }
}

/** It can neither end a line nor open or close a tag of the layout. */
function safe(text: string, most: number): string {
  const words = text.replace(/[<>"\p{Cc}]/gu, ' ').replace(/\s+/g, ' ')
  return firstCharacters(words.trim(), most).trim()
}
