import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { contentHash } from '../../base/data/canonicalJson.ts'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { readFolder } from '../../base/files/readFolder.ts'
import { pickServers, type Servers, type StoredServer } from './serverEntry.ts'

interface Readers {
  readLeniently(path: string): unknown
  readServersLeniently(configPath: string): Servers
}

/**
 * Which tool servers somebody has added here. The files in which they stand can be written by others, too: those of
 * workspaces by whoever has made the folder, those of people by their agents.
 */
export function createConfirmations(
  { paths, stateFiles, log }: Environment,
  { readLeniently, readServersLeniently }: Readers,
) {
  const ofWorkspaces = () => join(paths.getSorvaneDir(), 'mcp-confirmed.json')
  /** A file of its own: that it is there says that nothing is taken over any more. */
  const ofUsers = () => join(paths.getSorvaneDir(), 'mcp-confirmed-of-users.json')
  const options = { mode: 0o600, damaged: 'setAside' } as const
  /** What was taken over and couldn't be written down yet. */
  let unwritten: Record<string, unknown> | undefined

  const isOfUser = (configPath: string) => isPathInside(paths.getSystemDir(), configPath)
  const fileFor = (configPath: string) => (isOfUser(configPath) ? ofUsers() : ofWorkspaces())
  /** By their paths, which follow a folder that is renamed. Earlier releases wrote the way from the data folder. */
  const placesIn = (known: unknown) =>
    Object.entries(isJsonObject(known) ? known : {}).map(
      ([place, servers]) => [resolve(paths.getAppHomeDir(), place), servers] as const,
    )
  function confirmedIn(known: unknown, place: string): Record<string, unknown> {
    const servers = Object.fromEntries(placesIn(known))[place]
    return isJsonObject(servers) ? servers : {}
  }

  /**
   * Moving the whole installation changes nothing, nor does another name of the workspace, whether or not their paths in
   * the entry follow.
   */
  function fingerprintsOf(entry: StoredServer, configPath: string): string[] {
    const [root, folder] = [paths.getAppHomeDir(), dirname(configPath)].map((path) =>
      JSON.stringify(path).slice(1, -1),
    )
    const text = JSON.stringify(entry)
    const forms = [text.replaceAll(folder!, '{folder}'), text.replaceAll(root!, '{root}'), text]
    return [...new Set(forms)].map((form) => contentHash(parseJson(form)))
  }

  const isKnown = (fingerprints: unknown, entry: StoredServer, configPath: string) =>
    fingerprintsOf(entry, configPath).some((fingerprint) => [fingerprints].flat().includes(fingerprint))

  /** Remembers a server, and of its present namesake whether it was confirmed. */
  async function remember(
    configPath: string,
    name: string,
    { wanted, present }: { wanted?: StoredServer; present?: StoredServer | undefined },
    place = configPath,
  ): Promise<void> {
    const isThere = (known: string) => isOfUser(configPath) || existsSync(fileOf(known))
    const change = (current: unknown = isOfUser(configPath) ? unwritten : undefined) => {
      const places = placesIn(current).filter(([known]) => isThere(known))
      const { [name]: known, ...others } = confirmedIn(current, place)
      const kept = present && isKnown(known, present, configPath) ? [present] : []
      const fingerprints = new Set(
        [...(wanted ? [wanted] : []), ...kept].flatMap((entry) => fingerprintsOf(entry, configPath)),
      )
      const servers = { ...others, ...(fingerprints.size > 0 && { [name]: [...fingerprints] }) }
      return { ...Object.fromEntries(places), [place]: servers }
    }
    await stateFiles.update(fileFor(configPath), change, options)
  }

  return {
    /** Of the servers that stand in a file, those that may be started. */
    confirmedOf(configPath: string, servers: Servers): Servers {
      if (Object.keys(servers).length === 0) return servers
      const known = readLeniently(fileFor(configPath)) ?? (isOfUser(configPath) ? unwritten : undefined)
      const confirmed = confirmedIn(known, configPath)
      return pickServers(servers, (name, entry) => isKnown(confirmed[name], entry, configPath))
    },

    /**
     * For a server that comes from the host, or from somebody who uses it, before it is written in place of the
     * present one: whatever a kill in between leaves there is confirmed.
     */
    confirmServer: (configPath: string, name: string, wanted: StoredServer, present?: StoredServer) =>
      remember(configPath, name, { wanted, present }),

    /** Afterwards, also after a removal: what doesn't stand there any more needs a new yes. */
    async forgetReplacedServer(configPath: string, name: string): Promise<void> {
      // In the file's turn: somebody may have added the next one already.
      await stateFiles.inTurn(configPath, () =>
        remember(configPath, name, { present: readServersLeniently(configPath)[name] }),
      )
    },

    /** For a server that is set aside: what else stands there by then, an agent has written. */
    noteAside: (configPath: string, name: string, entry: StoredServer) =>
      remember(configPath, name, { wanted: entry }, configPath + ASIDE),
    wasSetAside: (configPath: string, name: string, entry: StoredServer): boolean =>
      isKnown(confirmedIn(readLeniently(fileFor(configPath)), configPath + ASIDE)[name], entry, configPath),
    forgetAside: (configPath: string, name: string) => remember(configPath, name, {}, configPath + ASIDE),

    /**
     * People had their servers before anybody kept count of them. Once, and before the first agent runs, all that
     * stand in their files are taken over.
     */
    async adoptUserServers(): Promise<void> {
      if (existsSync(ofUsers())) return
      const folder = join(paths.getSystemDir(), 'users')
      const users = await readFolder(folder)
      const adopted = users.map((userId) => {
        const configPath = paths.getUserClaudeConfigPath(userId)
        const servers = Object.entries(readServersLeniently(configPath))
        const fingerprints = servers.map(([name, entry]) => [name, fingerprintsOf(entry, configPath)])
        return [configPath, Object.fromEntries(fingerprints)]
      })
      unwritten = Object.fromEntries(adopted)
      // On a full disk the server starts all the same, so that people can make room. The next yes is written with these.
      await stateFiles
        .update(ofUsers(), () => unwritten, options)
        .catch((error) =>
          log.warn('[McpRegistry] People’s tool servers are not written down:', messageOf(error)),
        )
    },

    /** The files of workspaces in which confirmed servers stand. */
    listConfirmedWorkspaces(): string[] {
      return [...new Set(placesIn(readLeniently(ofWorkspaces())).map(([place]) => fileOf(place)))]
    },

    /** With a workspace that is deleted: the next folder in its place may bring along the same file. */
    async forgetWorkspaceServers(folder: string): Promise<void> {
      const change = (current: unknown) => {
        const places = placesIn(current)
        const kept = places.filter(([place]) => !isPathInside(folder, place))
        return kept.length < places.length ? Object.fromEntries(kept) : undefined
      }
      await stateFiles.update(ofWorkspaces(), change, options)
    },

    async forgetWorkspaces(): Promise<void> {
      await stateFiles.update(ofWorkspaces(), (current) => (current === undefined ? undefined : {}), options)
    },
  }
}

/** Behind the name of a file, for the servers that are set aside in it. */
const ASIDE = '#aside'
const fileOf = (place: string) => (place.endsWith(ASIDE) ? place.slice(0, -ASIDE.length) : place)
