/*
 * Finds imports that lead from a subsystem to one on a later line of the order, and weighs them
 * against a list of known pairs. Paths are reduced to subsystems and ranked with the helpers of
 * `imports.ts`, so both checks share one order. The list works both ways: a pair that isn't on it
 * is a fault, and so is an entry that no import bears out any more.
 */
import { posix } from 'node:path'
import { lineOf, subsystemOf } from './imports.ts'

/**
 * Lower rooms that know a higher one by its types. Nothing is added here: what a lower room needs to hear, the higher
 * one tells it, as `env.departures` does for all.
 */
const KNOWN: string[] = [
  'server/agent/runs -> server/office/employees',
  'server/agent/runs -> server/office/skills',
  'server/agent/runs -> server/outside/mcp',
  'server/host/accounts -> server/outside/cloud',
  'server/host/http -> server/agent/rooms',
  'server/host/identity -> server/outside/cloud',
  'server/host/models -> server/office/routines',
  'server/host/settings -> server/agent/live',
  'server/host/settings -> server/outside/cloud',
  'server/host/socket -> server/agent/progress',
  'server/host/socket -> server/agent/rooms',
  'server/host/socket -> server/agent/runs',
  'server/host/socket -> server/office/work',
  'server/office/playbooks -> server/outside/connectors',
  'server/office/routines -> server/outside/cloud',
  'server/office/skills -> server/outside/connectors',
  'server/office/skills -> server/outside/mcp',
  'server/office/work -> server/outside/mcp',
  'server/records/artifacts -> server/agent/runs',
  'server/records/artifacts -> server/office/routines',
  'server/records/artifacts -> server/office/work',
  'server/records/artifacts -> server/outside/connectors',
  'server/records/deliveries -> server/office/skills',
  'server/workspaces/catalogue -> server/agent/intents',
  'server/workspaces/catalogue -> server/agent/progress',
  'server/workspaces/catalogue -> server/agent/runs',
  'server/workspaces/catalogue -> server/office/assistant',
  'server/workspaces/catalogue -> server/office/routines',
  'server/workspaces/files -> server/records/artifacts',
  'server/workspaces/git -> server/agent/live',
  'server/workspaces/sessions -> server/agent/live',
  'server/workspaces/sessions -> server/agent/progress',
  'server/workspaces/sessions -> server/agent/rooms',
  'server/workspaces/sessions -> server/agent/runs',
  'server/workspaces/sessions -> server/records/artifacts',
  'server/workspaces/sessions -> server/records/deliveries',
  'server/workspaces/snapshots -> server/agent/progress',
  'server/workspaces/snapshots -> server/records/deliveries',
]

/** The door of every room for agents. */
const MEETING_PLACE = 'server/agent/tools'
/**
 * Takes in imports and re-exports of types and values alike, also when the names run over several
 * lines. Only relative paths that end in `.ts` count; packages and `import()` calls are passed
 * over.
 */
const IMPORTS = /^(?:import|export) [^'"]*?(?: from )?'(\.[^']+\.ts)'/gm

/**
 * Gives one sentence for each pair, however many files cause it, since a later import replaces an
 * earlier one under the same key. An empty result means that the code and the list agree exactly.
 */
export function findUpwardTypes(files: Map<string, string>, known = KNOWN): string[] {
  const found = new Map<string, string>()
  for (const [from, text] of files) {
    const lower = subsystemOf(from)
    if (lower === MEETING_PLACE) continue
    for (const [, path] of text.matchAll(IMPORTS)) {
      const to = posix.join(from, '..', path!)
      const higher = subsystemOf(to)
      if (lineOf(higher) > lineOf(lower)) found.set(`${lower} -> ${higher}`, `${from} imports ${to}`)
    }
  }
  return [
    ...[...found]
      .filter(([pair]) => !known.includes(pair))
      .map(([, by]) => `A lower room knows a higher one: ${by}`),
    ...known.filter((pair) => !found.has(pair)).map((pair) => `Mended, so take it off the list: ${pair}`),
  ]
}
