import { MEMORY_URI_PREFIX } from '../../../../contracts/memory/memoryEntries.ts'

/** The only memories that people see, and can stop. */
export const GOVERNED_MEMORY_TYPES = [
  { type: 'profile', uri: `${MEMORY_URI_PREFIX}profile.md`, kind: 'file' },
  { type: 'preferences', uri: `${MEMORY_URI_PREFIX}preferences`, kind: 'dir' },
  { type: 'entities', uri: `${MEMORY_URI_PREFIX}entities`, kind: 'dir' },
  { type: 'events', uri: `${MEMORY_URI_PREFIX}events`, kind: 'dir' },
] as const

export type GovernedMemoryType = (typeof GOVERNED_MEMORY_TYPES)[number]['type']

/** The service names the user in an address, and the house doesn't: both are one memory. */
export function normalizeMemoryUri(uri: string | null | undefined): string {
  const text = (uri ?? '').trim()
  return text.replace(/^viking:\/\/user\/(?!(?:memories|sessions)\/)[^/]+\/(?=memories\/)/, 'viking://user/')
}

/** Each memory once. */
export function normalizeUriList(uris: readonly (string | null | undefined)[]): string[] {
  return [...new Set(uris.map(normalizeMemoryUri))].filter((uri) => uri !== '')
}

export function governedMemoryType(normalizedUri: string): GovernedMemoryType | null {
  const found = GOVERNED_MEMORY_TYPES.find(({ uri, kind }) =>
    kind === 'file' ? normalizedUri === uri : normalizedUri.startsWith(`${uri}/`),
  )
  return found?.type ?? null
}

interface Addressed {
  uri?: string | null
  id?: string | null
}

export const uriOf = ({ uri, id }: Addressed) => normalizeMemoryUri(uri || id)

/** What routines have learnt reaches them on a way of its own, and nobody else. */
const AGENT_EVOLUTION = /\/memories\/(?:experiences|cases|trajectories)(?:\/|$)/

export function filterAgentEvolutionItems<Item extends Addressed>(
  items: readonly Item[],
): { items: Item[]; removed: number } {
  const kept = items.filter((item) => !AGENT_EVOLUTION.test(item.uri || item.id || ''))
  return { items: kept, removed: items.length - kept.length }
}

/** A name from an address, or as it stands when it was never encoded. */
export function decoded(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
