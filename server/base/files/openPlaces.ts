import { join } from 'node:path'
import { sanitizeSystemPathSegment } from '../appPaths.ts'
import { resolveLinksSync, segmentsOf } from './resolveLinksSync.ts'

/** What is open at a place, and to whom. Whoever isn't named finds it closed. */
export interface Opening {
  /** Below the workspace root. `*` fits anything, `{user}` only the one for whom the agent works. */
  place: string
  /** It is there for agents behind a wall, which can't close anything in it again. */
  wall?: 'read' | 'write'
  /** The agents' commands may name it. */
  commands?: true
  /** The agents' tools for files read it without a question. */
  tools?: true
  /** Pages may read it, where a link in a workspace leads here. */
  pages?: true
}

/**
 * The system's own folders. Everything in them is closed to agents and pages, also what comes to be there later and
 * nobody has thought of: the wall, the guard of shell commands, the agents' tools and the file routes all ask here.
 */
export const OWN_FOLDERS: readonly string[] = ['.sorvane', '.system', '.claude/projects']

const HOME = '.system/users/{user}/claude-home'

/** Except for these, each for its reason. Of several that fit, the longest counts. */
const OPENINGS: readonly Opening[] = [
  // Agents work with skills, run their scripts and improve them. Those of a workspace are links to here.
  { place: '.system/skills', wall: 'write', commands: true, tools: true, pages: true },
  // Agents start the tool servers that lie here.
  { place: '.system/mcp-servers', wall: 'write', commands: true },
  { place: '.system/plugins', wall: 'write', commands: true },
  // The agent program begins here, with what it may know of a workspace's settings.
  { place: '.system/cache/agent-config', wall: 'read' },
  // People's git runs behind the wall, too, and asks this program for their logins. It holds none itself.
  { place: '.system/cache/git-askpass', wall: 'read' },
  // The repositories of workspaces. Which of them an agent may write, the wall knows.
  { place: '.system/projects', wall: 'read', commands: true },
  // Agents lay down packages of master data, which are taken in from here.
  { place: '.system/users/{user}/master-data', wall: 'write', commands: true },
  // Programs keep their settings and their packages at home.
  { place: HOME, wall: 'write', commands: true },
  // Closed again, since the agent program keeps it for itself.
  { place: `${HOME}/.claude.json*` },
  { place: `${HOME}/.claude` },
  { place: `${HOME}/.claude/skills`, commands: true, tools: true },
  { place: `${HOME}/.claude/agents`, commands: true, tools: true },
  // What the user has talked about with agents.
  { place: `${HOME}/.claude/projects`, commands: true },
  // Answers of tools that are too long for a conversation: the agent is told to read them here.
  { place: `${HOME}/.claude/projects/*/*/tool-results`, commands: true, tools: true },
]

const openings = OPENINGS.map((opening) => ({ ...opening, steps: opening.place.split('/') })).sort(
  (a, b) => b.steps.length - a.steps.length,
)

/** Where nobody says whose agent it is, it could be anybody's. */
type User = string | null | undefined

/** What is open at the end of these steps, which lead from the workspace root into one of the system's own folders. */
export function openingAt(steps: readonly string[], user?: User): Opening & { below: readonly string[] } {
  const found = openings.find(
    (opening) =>
      opening.steps.length <= steps.length && opening.steps.every((name, at) => fits(name, steps[at]!, user)),
  )
  return { place: '', ...found, below: steps.slice(found?.steps.length ?? 0) }
}

function fits(name: string, step: string, user: User): boolean {
  // A pattern could also mean somebody else.
  if (name === '{user}') return !/[*?[{$]/.test(step) && (!user || step === user)
  return name.endsWith('*') ? fold(step).startsWith(name.slice(0, -1)) : fold(step) === name
}

/** Many disks take other letters for the same name. */
const fold = (name: string) => name.normalize('NFC').toLowerCase()

/** Whether anything is open in one of the system's own folders. */
export const isPartlyOpen = (folder: string) =>
  OPENINGS.some(({ place }) => place.startsWith(`${fold(folder)}/`))

/** The same for real paths. Where the system's own folders really are is found out once, and may change. */
export function findOwnPlaces(root: string, user?: User) {
  const folders = OWN_FOLDERS.map((folder) => {
    const path = join(root, folder)
    return { steps: folder.split('/'), ways: [path, resolveLinksSync(path)].map(segmentsOf) }
  })
  const leads = (way: readonly string[], to: readonly string[]) =>
    way.length <= to.length && way.every((step, at) => fold(step) === fold(to[at]!))

  return {
    /** Undefined where the system keeps nothing of its own. */
    openingAt(path: string) {
      const steps = segmentsOf(path)
      for (const folder of folders) {
        const way = folder.ways.find((each) => leads(each, steps))
        if (way) return openingAt([...folder.steps, ...steps.slice(way.length)], user)
      }
      return undefined
    },

    /** Whether commands would find something closed somewhere in that folder. */
    holdClosed(path: string): boolean {
      const closed = OPENINGS.filter(({ commands }) => !commands).map(({ place }) => {
        const named = place.replace('{user}', sanitizeSystemPathSegment(user))
        return segmentsOf(join(root, named))
      })
      return [...folders.flatMap(({ ways }) => ways), ...closed].some((way) => leads(segmentsOf(path), way))
    },
  }
}

/** What of the system's own folders is there for this user's agents behind a wall. */
export function openingsBehindWall(user: User): { place: string; wall: 'read' | 'write' }[] {
  return OPENINGS.flatMap(({ place, wall }) => {
    if (!wall || (!user && place.includes('{user}'))) return []
    return [{ place: place.replace('{user}', user ?? ''), wall }]
  })
}
