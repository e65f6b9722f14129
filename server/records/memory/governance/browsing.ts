import { stringOf } from '../../../base/data/jsonValues.ts'
import type { ContextNode, OpenVikingClient } from '../service/openVikingClient.ts'
import { isOpenVikingNotFoundError } from '../service/openVikingErrors.ts'
import {
  GOVERNED_MEMORY_TYPES,
  type GovernedMemoryType,
  governedMemoryType,
  normalizeMemoryUri,
} from './memoryUris.ts'

/** A memory as lists show it. */
export interface MemoryEntry {
  /** As the service names it. */
  uri: string
  type: GovernedMemoryType
  /** Below the folder of its type. */
  name: string
  abstract: string | null
  modTime: string | null
  size: number | null
}

export type ContentLevel = 'abstract' | 'full' | 'overview'

const TREE_LEVEL_LIMIT = 6
const TREE_NODE_LIMIT = 500
const FILE_ABSTRACT_LINES = 12

/**
 * Reads memories for somebody who looks at them: from the service itself every time, so that nobody sees an old one,
 * and a failure is told.
 */
export type BrowseService = ReturnType<typeof createBrowseService>

export function createBrowseService(client: OpenVikingClient) {
  /** Of those who ask for the same at the same time only the first reaches the service. */
  const reads = new Map<string, Promise<unknown>>()

  function shared<T>(key: string, read: () => Promise<T>): Promise<T> {
    const known = reads.get(key) as Promise<T> | undefined
    if (known) return known
    const reading = read().finally(() => reads.delete(key))
    reads.set(key, reading)
    return reading
  }

  const stat = (uri: string) => shared(`stat ${uri}`, () => client.statContext(uri))

  async function listType({
    type,
    uri,
    kind,
  }: (typeof GOVERNED_MEMORY_TYPES)[number]): Promise<MemoryEntry[]> {
    try {
      if (kind === 'file') return [toEntry(type, uri, { uri, ...(await client.statContext(uri)) })]
      const limits = { level_limit: TREE_LEVEL_LIMIT, node_limit: TREE_NODE_LIMIT }
      const nodes = await client.treeContext(uri, limits)
      return nodes.filter(({ isDir, uri }) => isDir !== true && uri).map((node) => toEntry(type, uri, node))
    } catch (error) {
      // Nothing of the kind is remembered yet.
      if (isOpenVikingNotFoundError(error)) return []
      throw error
    }
  }

  async function readLevel(uri: string, level: ContentLevel): Promise<string> {
    return shared(`${level} ${uri}`, async () => {
      if (level === 'full') return client.readContent(uri)
      if ((await stat(uri)).isDir === true) {
        return level === 'abstract' ? client.readAbstract(uri) : client.readOverview(uri)
      }
      // The service's summary of a file is that of its folder.
      return client.readContent(uri, level === 'abstract' ? { limit: FILE_ABSTRACT_LINES } : {})
    })
  }

  return {
    async listMemoryEntries({ types }: { types?: readonly string[] | null } = {}): Promise<MemoryEntry[]> {
      const asked = GOVERNED_MEMORY_TYPES.filter(({ type }) => !types || types.includes(type))
      return (await Promise.all(asked.map(listType))).flat()
    },

    readLevel,

    async getEntryDetail(uri: string) {
      const type = governedMemoryType(normalizeMemoryUri(uri))
      const [node, abstract] = await Promise.all([stat(uri), readLevel(uri, 'abstract')])
      const base = GOVERNED_MEMORY_TYPES.find((each) => each.type === type)?.uri ?? ''
      return { ...toEntry(type, base, { ...node, uri }), abstract: abstract || null }
    },

    /** One that can't be read has no summary. */
    enrichWithAbstracts: (uris: readonly string[]) =>
      Promise.all(
        uris.map(async (uri) => ({ uri, abstract: await readLevel(uri, 'abstract').catch(() => null) })),
      ),

    /** Fails when the service can't tell. */
    async entryExists(uri: string): Promise<boolean> {
      try {
        await stat(uri)
        return true
      } catch (error) {
        if (isOpenVikingNotFoundError(error)) return false
        throw error
      }
    },
  }
}

function toEntry<Type extends GovernedMemoryType | null>(type: Type, base: string, node: ContextNode) {
  const uri = stringOf(node.uri)
  const path = normalizeMemoryUri(uri)
  const name = path.startsWith(`${base}/`) ? path.slice(base.length + 1) : (path.split('/').at(-1) ?? path)
  return {
    uri,
    type,
    name,
    abstract: stringOf(node.abstract).trim() || null,
    modTime: stringOf(node.modTime) || null,
    size: typeof node.size === 'number' ? node.size : null,
  }
}
