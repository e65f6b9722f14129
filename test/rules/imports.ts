import { posix } from 'node:path'

/**
 * Who stands on whom: values are imported from the same line and from those above it, never from below.
 * Types may come from anywhere, for neighbours meet in `createSystem`.
 */
const ORDER = [
  ['contracts'],
  ['server/base'],
  ['server/host'],
  ['server/workspaces'],
  ['server/records'],
  ['server/agent'],
  ['server/office'],
  ['server/outside'],
  ['server'],
  ['desktop'],
  ['test', 'bench'],
]

/** Imports that break a rule and are still to be mended. Nothing is added here. */
const TO_BE_MENDED: string[] = []

/** One import of a value, by the paths of both files. */
export interface Import {
  from: string
  to: string
}

/** What breaks the rules, in sentences. `excused` names pairs of subsystems that are let off for now. */
export function findImportFaults(imports: Import[], excused = TO_BE_MENDED): string[] {
  const pairs = new Map<string, Import & { by: string }>()
  for (const { from, to } of imports) {
    const pair = { from: subsystemOf(from), to: subsystemOf(to), by: `${from} imports ${to}` }
    if (pair.from !== pair.to) pairs.set(`${pair.from} -> ${pair.to}`, pair)
  }
  const found = new Map<string, string>()
  for (const [name, { from, to, by }] of pairs) {
    if (lineOf(to) <= lineOf(from)) continue
    found.set(name, `Against the order of the rooms: ${by}`)
    pairs.delete(name)
  }
  for (const [name, { from, to, by }] of pairs) {
    const back = wayBetween(to, from, pairs)
    if (back) found.set(name, `In a circle, ${[from, ...back].join(' -> ')}: ${by}`)
  }
  return [
    ...[...found].filter(([name]) => !excused.includes(name)).map(([, fault]) => fault),
    ...excused.filter((name) => !found.has(name)).map((name) => `Mended, so take it off the list: ${name}`),
  ]
}

/** The folder on the second level of the server; elsewhere the folder on the first. */
export function subsystemOf(path: string): string {
  const folders = path.split('/').slice(0, -1)
  return folders.slice(0, folders[1] === 'base' ? 2 : folders[0] === 'server' ? 3 : 1).join('/')
}

export function lineOf(subsystem: string): number {
  const room = subsystem.split('/').slice(0, 2).join('/')
  const line = ORDER.findIndex((rooms) => rooms.includes(room))
  if (line < 0) throw new Error(`${room} has no place in the order of the rooms`)
  return line
}

function wayBetween(start: string, end: string, pairs: Map<string, Import>): string[] | null {
  const ways = [[start]]
  const seen = new Set([start])
  for (const way of ways) {
    if (way.at(-1) === end) return way
    for (const { from, to } of pairs.values()) {
      if (from !== way.at(-1) || seen.has(to)) continue
      seen.add(to)
      ways.push([...way, to])
    }
  }
  return null
}

const OF_TYPES = /^import type [^'"]*? from '(\.[^']+\.ts)'/gm
/** These are the agent program's own types, and not the subsystem's. */
const OPEN = ['server/agent/live/agentSdk.ts']

/** Types that are taken past the `index.ts` of the subsystem that offers them. */
export function findSideDoors(files: Map<string, string>): string[] {
  return [...files].flatMap(([from, text]) =>
    [...text.matchAll(OF_TYPES)].flatMap(([, path]) => {
      const to = posix.join(from, '..', path!)
      const subsystem = subsystemOf(to)
      const frontDoor = `${subsystem}/index.ts`
      if (subsystemOf(from) === subsystem || !files.has(frontDoor)) return []
      return to === frontDoor || OPEN.includes(to) ? [] : [`Past ${frontDoor}: ${from} imports ${to}`]
    }),
  )
}

const STATIC = /^(?:import|export) (?!type )([^'"]*?)(?: from )?'(\.[^']+\.ts)'/gm
const DYNAMIC = /\bimport\('(\.[^']+\.ts)'\)/g

/** The values that files import from each other. */
export function readImports(files: Map<string, string>): Import[] {
  return [...files].flatMap(([from, text]) => {
    const ofValues = [...text.matchAll(STATIC)].filter(([, names]) => !onlyTypes(names!))
    const paths = [
      ...ofValues.map(([, , path]) => path!),
      ...[...text.matchAll(DYNAMIC)].map(([, path]) => path!),
    ]
    return paths.map((path) => ({ from, to: posix.join(from, '..', path) }))
  })
}

function onlyTypes(names: string): boolean {
  const each = /^\{([^}]*)\}$/s
    .exec(names.trim())?.[1]
    ?.split(',')
    .filter((name) => name.trim())
  return Boolean(each?.length && each.every((name) => name.trim().startsWith('type ')))
}
