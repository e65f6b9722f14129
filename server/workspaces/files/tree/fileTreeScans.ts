import { stat } from 'node:fs/promises'
import type { Environment } from '../../../base/environment.ts'
import { addFileTreeRelativePaths, type FileTreeNode, getFileTree } from './fileTree.ts'

const DEFAULT_DEPTH = 10
/** Sizes and times of files can be this old; names never are. */
const CACHED_FOR_MS = 5000
/** The clock of a file system ticks more coarsely than ours. */
const CLOCK_TICK_MS = 20

interface CachedTree {
  data: FileTreeNode[]
  /** When the scan began, not when it ended: later changes are not in it. */
  timestamp: number
}

interface Scan {
  cacheKey: string
  promise: Promise<FileTreeNode[]>
  /** The one scan that starts when this one has ended, for all who want to see what happened meanwhile. */
  followUp?: Promise<FileTreeNode[]>
  /** Something has changed since it began, so that its result is of no use to later readers. */
  isOutdated: boolean
}

export interface FileTreeScans {
  /** The tree as it is on the disk now, quickly when nothing has changed since it was last read. */
  readProjectFileTree(
    projectName: string,
    fullPath: string,
    options: { showHidden: boolean; fresh: boolean },
  ): Promise<FileTreeNode[]>
  /** Joins a running scan; only `fresh` asks for one that begins after the call. */
  scanProjectFileTree(
    cacheKey: string,
    fullPath: string,
    showHidden: boolean,
    options?: { fresh?: boolean },
  ): Promise<FileTreeNode[]>
  /** To be called after every change of a workspace's folders: its next reader sees the change. */
  clearProjectFileCache(projectName: string): void
}

export function createFileTreeScans(env: Pick<Environment, 'variables' | 'log'>): FileTreeScans {
  const fileApiCache = new Map<string, CachedTree>()
  const fileTreeScans = new Map<string, Scan>()

  function startFileTreeScan(
    scanKey: string,
    cacheKey: string,
    fullPath: string,
    showHidden: boolean,
  ): Promise<FileTreeNode[]> {
    const running = fileTreeScans.get(scanKey)
    if (running) return running.promise
    const walk = async () => {
      const timestamp = Date.now()
      try {
        const nodes = await getFileTree(env.log, fullPath, maxDepth(), 0, showHidden)
        const data = addFileTreeRelativePaths(nodes)
        if (!scan.isOutdated) keep(cacheKey, { data, timestamp })
        return data
      } finally {
        fileTreeScans.delete(scanKey)
      }
    }
    const scan: Scan = { cacheKey, isOutdated: false, promise: Promise.resolve().then(walk) }
    fileTreeScans.set(scanKey, scan)
    return scan.promise
  }

  /** Trees can be large: those that have become too old go when a new one comes. */
  function keep(cacheKey: string, tree: CachedTree): void {
    for (const [key, { timestamp }] of fileApiCache) {
      if (isExpired(timestamp)) fileApiCache.delete(key)
    }
    fileApiCache.set(cacheKey, tree)
  }

  function maxDepth(): number {
    const depth = Number.parseInt(env.variables.FILE_TREE_MAX_DEPTH ?? '', 10)
    return Number.isNaN(depth) ? DEFAULT_DEPTH : depth
  }

  const scanProjectFileTree: FileTreeScans['scanProjectFileTree'] = (
    cacheKey,
    fullPath,
    showHidden,
    { fresh = false } = {},
  ) => {
    const scanKey = `${cacheKey}\0${fullPath}`
    const start = () => startFileTreeScan(scanKey, cacheKey, fullPath, showHidden)
    const running = fileTreeScans.get(scanKey)
    if (!running || !fresh) return start()
    running.followUp ??= running.promise.then(start, start)
    return running.followUp
  }

  return {
    scanProjectFileTree,

    async readProjectFileTree(projectName, fullPath, { showHidden, fresh }) {
      const cacheKey = `${projectName}\0${showHidden}\0${fullPath}`
      const scan = (options?: { fresh: boolean }) =>
        scanProjectFileTree(cacheKey, fullPath, showHidden, options)
      if (fresh) return scan({ fresh })
      const known = fileApiCache.get(cacheKey)
      if (!known || isExpired(known.timestamp)) await scan()
      const tree = fileApiCache.get(cacheKey)
      // Nothing was kept because of a change: whatever scan runs by now has begun after it.
      if (!tree) return scan()
      return (await hasChanged(fullPath, tree)) ? scan({ fresh: true }) : tree.data
    },

    clearProjectFileCache(projectName) {
      const isOfProject = (cacheKey: string) => cacheKey.startsWith(`${projectName}\0`)
      for (const cacheKey of fileApiCache.keys()) {
        if (isOfProject(cacheKey)) fileApiCache.delete(cacheKey)
      }
      for (const scan of fileTreeScans.values()) {
        if (isOfProject(scan.cacheKey)) scan.isOutdated = true
      }
    },
  }
}

/** Also what comes from the future: the clock was set back, and no change would look newer. */
function isExpired(timestamp: number): boolean {
  const age = Date.now() - timestamp
  return age < 0 || age > CACHED_FOR_MS
}

/**
 * Agents and other programs change files without telling us. A folder's own time moves on with every name
 * that comes or goes in it, and there are far fewer folders than files.
 */
async function hasChanged(fullPath: string, { data, timestamp }: CachedTree): Promise<boolean> {
  const since = timestamp - CLOCK_TICK_MS
  const folders = [fullPath, ...openFolders(data)]
  for (let start = 0; start < folders.length; start += 64) {
    const times = folders.slice(start, start + 64).map(async (folder) => (await stat(folder)).ctimeMs)
    const latest = await Promise.all(times).catch(() => [Number.POSITIVE_INFINITY])
    if (latest.some((time) => time >= since)) return true
  }
  return false
}

function openFolders(nodes: readonly FileTreeNode[]): string[] {
  return nodes.flatMap((node) => (node.children ? [node.path, ...openFolders(node.children)] : []))
}
