import { existsSync, lstatSync, readFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { hasTooManyValues } from '../../base/data/hasTooManyValues.ts'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { assertRealPathInside, isPathInside } from '../../base/files/pathInside.ts'
import { redact, redactUrlSecrets } from '../../base/text/redaction.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import { createConfirmations } from './confirmations.ts'
import { createSealedSecrets, isSecretFlag } from './sealedSecrets.ts'
import {
  type McpScope,
  normalizeMcpScope,
  pickServers,
  type Servers,
  type StoredServer,
  stripMcpEntryCredentials,
} from './serverEntry.ts'

export interface ConfigFilesNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName' | 'findProjectByWorkspacePath' | 'listProjectsMetadata'>
}

/** Which servers somebody means. Without a scope, all of a name. */
export interface ServerPlace {
  userId?: string | undefined
  scope?: McpScope | undefined
  workspaceId?: string | null | undefined
  workspaceName?: string | null | undefined
  workspacePath?: string | null | undefined
}

/** A configuration file of the agent, as far as it holds tool servers. */
export interface ConfigTarget {
  scope: 'user' | 'project'
  workspaceId: string | null
  workspaceName: string | null
  workspacePath: string | null
  configPath: string
}

/** Without any, there is no path either. */
export interface ServersOfFile {
  configPath: string
  servers: Servers
}

export type ConfigDocument = Record<string, unknown> & { mcpServers: Servers }

/** The agent program keeps its history in the user's file; what people send has no need to be this long. */
const LARGEST_FILE_BYTES = 32 * 1024 * 1024
const FILE_NAME = '.claude.json'

/** What plugins and the organisation bring is written for this one, and everybody has it. */
export const DEFAULT_USER = 'default'

export type ConfigFiles = ReturnType<typeof createConfigFiles>

/** The files in which tool servers stand: one for each user, and one in each workspace. */
export function createConfigFiles(env: Environment, needs: ConfigFilesNeeds) {
  const { paths, stateFiles, log } = env
  const secrets = createSealedSecrets(env)
  const { confirmedOf, ...confirmations } = createConfirmations(env, { readLeniently, readServersLeniently })
  const reported = new Set<string>()

  const userTarget = (userId = DEFAULT_USER): ConfigTarget => ({
    scope: 'user',
    workspaceId: null,
    workspaceName: null,
    workspacePath: null,
    configPath: paths.getUserClaudeConfigPath(userId),
  })
  const workspaceTarget = (workspace: { id: string; name: string; fullPath: string }): ConfigTarget => ({
    scope: 'project',
    workspaceId: workspace.id,
    workspaceName: workspace.name,
    workspacePath: workspace.fullPath,
    configPath: join(workspace.fullPath, FILE_NAME),
  })

  /** One damaged file must not hide the servers of the others. */
  function readLeniently(path: string): unknown {
    try {
      return readSync(path)
    } catch (error) {
      reportOnce(`[McpRegistry] The tool servers of ${path} are left out: ${messageOf(error)}`)
      return undefined
    }
  }

  function readServersLeniently(configPath: string): Servers {
    return withEach(serversOf(readLeniently(configPath)), (entry) => secrets.open(configPath, entry))
  }

  function reportOnce(words: string, ...facts: object[]): void {
    const report = JSON.stringify([words, ...facts])
    if (reported.has(report)) return
    reported.add(report)
    log.warn(words, ...facts)
  }

  /** Those that may be started; whoever looks for the others finds them in the log. */
  function readConfirmed(configPath: string): Servers {
    const found = readServersLeniently(configPath)
    const confirmed = confirmedOf(configPath, found)
    const others = Object.keys(found).filter((name) => !confirmed[name])
    if (others.length > 0) {
      reportOnce(
        `[McpRegistry] Nobody has confirmed these tool servers of ${configPath}: ${others.join(', ')}`,
      )
    }
    return confirmed
  }

  /** The users' own file lies above that of everybody. */
  function readForUser(userId: string, read: (configPath: string) => Servers): Servers {
    const shared = read(userTarget().configPath)
    if (userId === DEFAULT_USER) return shared
    return pickServers({ ...shared, ...read(userTarget(userId).configPath) }, () => true)
  }

  const readUserServers = (userId: string) => readForUser(userId, readConfirmed)

  /**
   * Changes the file while the agent program keeps away from it. Everything else in it stays; the change answers
   * false to leave the whole as it is.
   */
  async function changeDocument(
    configPath: string,
    change: (document: ConfigDocument) => unknown,
  ): Promise<void> {
    assertPlainFile(configPath)
    // The agent program writes only those in its own home folders.
    const options = { mode: 0o600, withAgent: isPathInside(paths.getSystemDir(), configPath) }
    await stateFiles.update(
      configPath,
      async (current = {}) => {
        if (!isJsonObject(current)) {
          throw new AppError('STATE_FILE_DAMAGED', `The file ${configPath} is damaged and was left untouched`)
        }
        const servers = isJsonObject(current.mcpServers) ? current.mcpServers : {}
        const document: ConfigDocument = withEachServer(
          { ...current, mcpServers: pickServers(servers, () => true) },
          (entry) => secrets.open(configPath, entry),
        )
        if ((await change(document)) === false) return undefined
        return withEachServer(document, (entry) => secrets.seal(configPath, entry))
      },
      options,
    )
  }

  /** The agent program keeps earlier versions of its own file, and with them the passwords of servers that are gone. */
  async function forgetReplacedServer(configPath: string, name: string): Promise<void> {
    await confirmations.forgetReplacedServer(configPath, name)
    await removeCopies(configPath)
  }

  async function removeCopies(configPath: string): Promise<void> {
    const home = dirname(configPath)
    if (!isPathInside(paths.getSystemDir(), home)) return
    const copies = join(home, '.claude', 'backups')
    try {
      // Agents write there, and could have linked it to somewhere else.
      await assertRealPathInside(home, copies)
      await rm(copies, { recursive: true, force: true, maxRetries: 3 })
    } catch (error) {
      log.warn(`[McpRegistry] ${copies} may still hold the secrets of tool servers:`, messageOf(error))
    }
  }

  async function listUserFiles(): Promise<string[]> {
    const users = await readdir(join(paths.getSystemDir(), 'users')).catch(() => [])
    return users.map((userId) => paths.getUserClaudeConfigPath(userId))
  }

  return {
    userTarget,
    changeDocument,
    readServersLeniently,
    readConfirmed,
    reportOnce,
    confirmedOf,
    confirmServer: confirmations.confirmServer,
    noteAside: confirmations.noteAside,
    wasSetAside: confirmations.wasSetAside,
    forgetAside: confirmations.forgetAside,
    forgetReplacedServer,
    adoptUserServers: confirmations.adoptUserServers,
    forgetWorkspaceServers: confirmations.forgetWorkspaceServers,

    /** The servers that are set aside in a file, or that somebody has put there. */
    readQuarantined(configPath: string): Servers {
      const document = readLeniently(configPath)
      return isJsonObject(document) ? serversOf(document.kavroQuarantine) : {}
    },

    /** What the user's agents get, in every workspace. */
    readUserServers,

    /** With those that nobody has confirmed. They hide no other of their name. */
    readAllUserServers(userId: string): Servers {
      const all = readForUser(userId, readServersLeniently)
      return pickServers({ ...all, ...readUserServers(userId) }, () => true)
    },

    /**
     * The servers of the folder in which somebody works, or of the nearest one around it that has any. Beyond the
     * folders of workspaces nothing is looked at.
     */
    readWorkspaceServers(workingDir: string | null | undefined): ServersOfFile {
      const root = paths.getAppHomeDir()
      const steps = workingDir ? relative(root, workingDir).split(sep) : []
      const isOutside = steps[0] === '..' || steps[0] === ''
      for (; steps.length > 0 && !isOutside; steps.pop()) {
        const configPath = join(root, ...steps, FILE_NAME)
        const servers = readConfirmed(configPath)
        if (Object.keys(servers).length > 0) return { configPath, servers }
      }
      return { configPath: '', servers: {} }
    },

    /** Fails when a workspace is meant that the user hasn't got. Without one, the user is meant. */
    async findTarget(place: ServerPlace): Promise<ConfigTarget> {
      const { userId, workspaceId, workspaceName, workspacePath } = place
      const scope = normalizeMcpScope(place.scope, 'user')
      if (scope === 'user' || !(workspaceId || workspaceName || workspacePath)) return userTarget(userId)
      const { catalogue } = needs
      let workspace = workspacePath ? await catalogue.findProjectByWorkspacePath(workspacePath, userId) : null
      if (!workspacePath) {
        const named = workspaceName ? await catalogue.findProjectByName(workspaceName, userId) : null
        const isMeant = ({ id, name }: { id: string; name: string }) =>
          id === workspaceId || name === workspaceId
        workspace = named ?? (await catalogue.listProjectsMetadata(userId)).find(isMeant) ?? null
      }
      if (workspace) return workspaceTarget(workspace)
      throw new AppError('MCP_WORKSPACE_REQUIRED', 'Project scope requires a valid workspace selection', {
        statusCode: 400,
      })
    },

    async listWorkspaceTargets(userId: string): Promise<ConfigTarget[]> {
      return (await needs.catalogue.listProjectsMetadata(userId)).map(workspaceTarget)
    },

    /** For a start: earlier versions, and people by hand, have written them as they are. */
    async sealSecrets(): Promise<void> {
      for (const configPath of [...(await listUserFiles()), ...confirmations.listConfirmedWorkspaces()]) {
        const stored = serversOf(readLeniently(configPath))
        const sealed = withEach(stored, (entry) => secrets.seal(configPath, entry))
        if (JSON.stringify(stored) === JSON.stringify(sealed)) continue
        try {
          await changeDocument(configPath, () => true)
          await removeCopies(configPath)
        } catch (error) {
          log.warn(`[McpRegistry] ${configPath} holds secrets that everybody can read:`, messageOf(error))
        }
      }
    },

    /**
     * For an installation that changes hands. A secret may also stand where nobody recognises it, so that whoever
     * comes next confirms the servers of the workspaces anew. What the house has set up for everybody stays.
     */
    async forgetSecrets(): Promise<void> {
      const people = (await listUserFiles()).filter((path) => path !== userTarget().configPath)
      for (const configPath of [...people, ...confirmations.listConfirmedWorkspaces()]) {
        if (!existsSync(configPath)) continue
        await changeDocument(configPath, (document) => {
          for (const [name, entry] of Object.entries(document.mcpServers)) {
            if (isJsonObject(entry)) document.mcpServers[name] = withoutSecrets(entry)
          }
        }).catch((error) => log.warn(`[McpRegistry] ${configPath} keeps its secrets:`, messageOf(error)))
        await removeCopies(configPath)
      }
      // Last, since it tells where they are.
      await confirmations.forgetWorkspaces()
    },
  }
}

/** The same without what people have typed in, also where it stands in the address or among the arguments. */
export function withoutSecrets(server: StoredServer): StoredServer {
  const { entry } = stripMcpEntryCredentials(server)
  const { url, args } = entry
  return {
    ...entry,
    ...(typeof url === 'string' && { url: redactUrlSecrets(url) }),
    ...(Array.isArray(args) && {
      args: args.map((each, at) => (isSecretFlag(args[at - 1]) ? '[REDACTED]' : redact(each))),
    }),
  }
}

/** Whatever somebody has put into the file's place, a link or a device, belongs to somebody else or has no end. */
function assertPlainFile(path: string): boolean {
  const facts = lstatSync(path, { throwIfNoEntry: false })
  if (!facts) return false
  if (facts.isFile() && facts.size <= LARGEST_FILE_BYTES) return true
  throw new AppError('MCP_CONFIG_UNUSABLE', `${path} is no plain file, or too large`, { statusCode: 409 })
}

function readSync(path: string): unknown {
  if (!assertPlainFile(path)) return undefined
  try {
    const text = readFileSync(path, 'utf8')
    if (hasTooManyValues(text)) throw new Error('It holds too many values')
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch (cause) {
    if (codeOf(cause) === 'ENOENT') return undefined
    throw new AppError('STATE_FILE_DAMAGED', `The file ${path} can't be read`, { cause })
  }
}

const withEach = (servers: Record<string, unknown>, change: (entry: StoredServer) => StoredServer): Servers =>
  pickServers(
    Object.fromEntries(
      Object.entries(servers).map(([name, entry]) => [name, isJsonObject(entry) ? change(entry) : entry]),
    ),
    () => true,
  )

/** Also with those that are set aside. */
function withEachServer<Document extends Record<string, unknown>>(
  document: Document,
  change: (entry: StoredServer) => StoredServer,
): Document {
  const { mcpServers, kavroQuarantine } = document
  const aside = isJsonObject(kavroQuarantine) ? kavroQuarantine.mcpServers : undefined
  return {
    ...document,
    ...(isJsonObject(mcpServers) && { mcpServers: withEach(mcpServers, change) }),
    ...(isJsonObject(kavroQuarantine) &&
      isJsonObject(aside) && {
        kavroQuarantine: { ...kavroQuarantine, mcpServers: withEach(aside, change) },
      }),
  }
}

function serversOf(document: unknown): Servers {
  const servers = isJsonObject(document) ? document.mcpServers : undefined
  return pickServers(isJsonObject(servers) ? servers : {}, (_, entry) => isJsonObject(entry))
}
