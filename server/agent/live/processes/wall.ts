import { type ChildProcess, spawnSync } from 'node:child_process'
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { AppPaths } from '../../../base/appPaths.ts'
import { blobsElsewhere, databasesElsewhere } from '../../../base/data/databasesElsewhere.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { OWN_FOLDERS, openingsBehindWall } from '../../../base/files/openPlaces.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { CLOUD_MANIFEST_FILE, controlPlaneIn } from '../../../base/files/systemPaths.ts'
import { pageProfileIn } from '../../../base/installation/desktopShell.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { RUN_SCRATCH_PARENT } from '../environment/runScratchDir.ts'

/**
 * A wall of the operating system around each agent, on Linux with bubblewrap. Neither an agent nor anything that it
 * starts sees the server's databases and keys, the homes of other people's agents, or a process of anybody else, and
 * what it leaves behind ends with it. Everything else is as it would be without.
 */
export interface Wall {
  /** Without one, the guard of shell commands stands alone. */
  stands(): boolean
  /** How a program is started behind the wall. Without an agent it sees what is there for all of them. */
  around(program: Program, agent?: WalledAgent): Program
}

interface Program {
  command: string
  args: readonly string[]
}

interface WalledAgent {
  variables: Variables
  /** The workspace whose repositories it may write: its key and its folder. */
  projectName: string | null | undefined
  workspacePath: string | undefined
}

/**
 * The request to end goes to everybody in the agent's group. bubblewrap would obey it at once, and take the agent
 * along in the middle of a sentence: so it is started deaf to it, and ends with the agent.
 */
const DEAF = `trap '' TERM; "$@"; exit $?`
/** Programs inherit their deafness. Where this can't undo it, the agent program does so itself while it starts. */
const HEARING = [['/usr/bin/env', '--default-signal=TERM'], []]

const NAMESPACES = ['--dev-bind', '/', '/', '--unshare-pid', '--proc', '/proc', '--die-with-parent']
/** With these an administrator, as whom containers run the server, could tear the wall down or reach past it. */
const WITHHELD = ['--cap-drop', 'CAP_SYS_ADMIN', '--cap-drop', 'CAP_DAC_READ_SEARCH']

const NOBODY: WalledAgent = { variables: {}, projectName: null, workspacePath: undefined }

const TRIAL_LIMIT_MS = 5000
/** What the shell answers for a program that isn't there. */
const NOT_INSTALLED = 127

/** The next start would run what an agent has written there, outside its wall. */
const PROGRAM_FOLDER = fileURLToPath(new URL('../../../..', import.meta.url))

export function createWall(
  { log, paths, variables }: Pick<Environment, 'log' | 'paths' | 'variables'>,
  programFolder = PROGRAM_FOLDER,
): Wall {
  const bubblewrap = [
    ...['-c', DEAF, 'sh', 'bwrap', ...NAMESPACES],
    ...(process.getuid?.() === 0 ? WITHHELD : []),
  ]
  let hearing: readonly string[] | null | undefined

  /** Many systems have the program and forbid what it does. */
  function tryOut(): readonly string[] | null {
    const isLinux = process.platform === 'linux'
    let complaint = isLinux ? '' : 'this system has no wall'
    for (const prefix of isLinux ? HEARING : []) {
      const trial = spawnSync('/bin/sh', [...bubblewrap, '--', ...prefix, 'true'], {
        env: { PATH: variables.PATH },
        timeout: TRIAL_LIMIT_MS,
        encoding: 'utf8',
      })
      if (trial.status === 0) return prefix
      if (trial.status === NOT_INSTALLED && !complaint) complaint = 'bubblewrap is not installed'
      complaint ||= trial.stderr.trim()
    }
    log.warn('[AgentWall] Nothing but their guard separates the agents from the server:', complaint)
    return null
  }

  const stands = () => {
    if (hearing === undefined) hearing = tryOut()
    return hearing !== null
  }

  return {
    stands,
    around(program, agent = NOBODY) {
      if (!stands() || !hearing) return program
      const sight = [
        ...protectProgram(realpathSync(programFolder), paths, agent),
        ...limitSight(paths, agent),
        ...keepControlPlane(paths),
        ...hideOutside(paths, variables, agent),
        ...(process.getuid?.() === 0 ? [] : hideForeignSettings()),
      ]
      const words = [...bubblewrap, ...sight, '--', ...hearing]
      return { command: '/bin/sh', args: [...words, program.command, ...program.args] }
    },
  }
}

function protectProgram(program: string, paths: AppPaths, { workspacePath }: WalledAgent): string[] {
  const data = realpathSync(paths.getAppHomeDir())
  const holdsData = isPathInside(program, data)
  const workspace = workspacePath && existsSync(workspacePath) ? realpathSync(workspacePath) : null
  const isElsewhere = workspace === null || (holdsData && isPathInside(data, workspace))
  // Somebody may have this very program improved.
  if (!isElsewhere && (isPathInside(workspace, program) || isPathInside(program, workspace))) return []
  return ['--ro-bind', program, program, ...(holdsData ? ['--bind', data, data] : [])]
}

/**
 * Agents may read who is employed and what was changed; people change it, through the server. A registry that the server
 * has replaced is open to the agents that are at work, and only their guard keeps them from it.
 */
const keepControlPlane = (paths: AppPaths): string[] =>
  controlPlaneIn(paths.getMivoDir())
    .filter(existsSync)
    .flatMap((path) => ['--ro-bind', realpathSync(path), realpathSync(path)])

const findOwnFolders = (paths: AppPaths) =>
  OWN_FOLDERS.map((folder) => join(paths.getAppHomeDir(), folder)).filter(existsSync)

/** Empties the system's own folders, and puts back what is open to agents, and to this one. */
function limitSight(paths: AppPaths, { variables, workspacePath, projectName }: WalledAgent): string[] {
  const root = paths.getAppHomeDir()
  const hidden = findOwnFolders(paths)
  const users = join(paths.getSystemDir(), 'users')
  const home = variables.HOME && isPathInside(users, variables.HOME) ? variables.HOME : null
  const user = home && relative(users, home).split(sep)[0]!
  const ownState = projectName ? paths.getProjectStateDir(projectName) : null

  const shown: (readonly [right: '--bind-try' | '--ro-bind-try', path: string | null])[] = [
    // What is mounted can't be put aside either.
    ...openingsBehindWall(user).map(({ place, wall }) => {
      const path = join(root, place)
      if (wall === 'read') return ['--ro-bind-try', path] as const
      // Around it an agent can make nothing.
      mkdirSync(path, { recursive: true })
      return ['--bind-try', path] as const
    }),
    // Later agents obey them. When the host replaces one of them, it is open to the agents that are at work, so that
    // nothing in there is believed unseen.
    ['--ro-bind-try', home && join(home, '.claude', 'settings.json')],
    ['--ro-bind-try', home && join(home, '.claude.json')],
    ...findLockedSkills(paths.getSystemSkillsDir()).map((path) => ['--ro-bind-try', path] as const),
    // Of its own workspace, too, an agent changes nothing but the repositories: neither protection points nor
    // deliveries, also those that are still to come.
    ...findRepositories(ownState).map((path) => ['--bind-try', path] as const),
    ['--bind-try', workspacePath ? findEarlierRepository(paths, workspacePath) : null],
  ]
  // Mounts don't follow links.
  const asMounted = (path: string) => {
    const folder = hidden.find((each) => isPathInside(each, path))!
    return join(realpathSync(folder), relative(folder, path))
  }
  return [
    ...hidden.flatMap((folder) => ['--tmpfs', realpathSync(folder)]),
    ...shown.flatMap(([right, path]) =>
      path && existsSync(path) ? [right, realpathSync(path), asMounted(path)] : [],
    ),
    ...(home ? ['--tmpfs', asMounted(join(home, SESSIONS))] : []),
    // Nobody shall believe that something was kept there.
    ...hidden.flatMap((folder) => ['--remount-ro', realpathSync(folder)]),
  ]
}

/** The git directories of a workspace lie beside what the server knows of it. */
function findRepositories(ownState: string | null): string[] {
  if (!ownState) return []
  // For folders that get a repository while the agent works.
  mkdirSync(join(ownState, 'git-repos'), { recursive: true })
  return listOwn(ownState).filter((path) => /^git(-|$)/.test(basename(path)))
}

/** Everybody works with them, and only the organisation changes them. */
function findLockedSkills(pool: string): string[] {
  return listOwn(pool).filter((skill) => {
    const manifest = parseJson(readText(join(skill, CLOUD_MANIFEST_FILE)))
    return isJsonObject(manifest) && manifest.locked === true
  })
}

/** Without links: an agent could have put them there, and they may lead anywhere. */
function listOwn(folder: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names.map((name) => join(folder, name)).filter((path) => !isLink(path))
}

/**
 * A workspace that was renamed has its repository below its earlier name still. Agents can write the file that says
 * so: it leads to a repository of people's own, or nowhere.
 */
function findEarlierRepository(paths: AppPaths, workspace: string): string | null {
  const pointer = readText(join(workspace, '.git'))
  const way = /^gitdir: (.+?)\r?\n?$/s.exec(pointer)?.[1]
  if (way === undefined) return null
  const [projects, gitDir] = [paths.getSystemProjectsDir(), resolve(realpathSync(workspace), way)]
  if (!existsSync(projects) || !existsSync(gitDir)) return null
  const place = relative(realpathSync(projects), realpathSync(gitDir))
  // A second work tree and a submodule have a place of their own in the repository, and write all over it.
  const repository = /^[^/]+\/(git(-[0-9a-f]+)?|git-repos\/[^/]+)(?=\/|$)/.exec(place)?.[0]
  return repository === undefined ? null : join(projects, repository)
}

/**
 * What lies outside the system's folders: databases and kept contents that people have put elsewhere, the session of the
 * desktop's user, and what other agents keep there.
 */
function hideOutside(
  paths: AppPaths,
  settings: Variables,
  { variables: { TMPDIR = '' } }: WalledAgent,
): string[] {
  const isOwn = basename(dirname(TMPDIR)) === RUN_SCRATCH_PARENT && existsSync(TMPDIR)
  const own = isOwn ? realpathSync(TMPDIR) : null
  const parent = own ? dirname(own) : join(tmpdir(), RUN_SCRATCH_PARENT)
  const all = existsSync(parent) ? realpathSync(parent) : null
  const sockets = join('/tmp', SOCKETS)
  const userData = settings.KAVRO_DESKTOP_USER_DATA_DIR?.trim()
  const page = userData && pageProfileIn(userData)
  // What a setting names in there is hidden by now, and nothing can be mounted on it any more.
  const hidden = findOwnFolders(paths).map((folder) => realpathSync(folder))
  const isHidden = (path: string) => hidden.some((folder) => isPathInside(folder, path))
  const databases = databasesElsewhere(settings).filter((path) => !isHidden(path))
  const blobs = blobsElsewhere(settings)
  return [
    ...databases.flatMap((path) => ['--ro-bind', '/dev/null', path]),
    ...(blobs && !isHidden(blobs) ? ['--tmpfs', blobs] : []),
    ...(all ? ['--tmpfs', all] : []),
    ...(own ? ['--bind', own, own, '--tmpfs', join(own, SOCKETS)] : []),
    ...(all ? ['--remount-ro', all] : []),
    ...(existsSync(sockets) ? ['--tmpfs', sockets] : []),
    ...(page && existsSync(page) ? ['--tmpfs', realpathSync(page)] : []),
  ]
}

/**
 * For whoever is no administrator, the files of all others belong to nobody behind the wall. ssh refuses to read such
 * settings, and with them every connection; without them it works as it was made.
 */
const hideForeignSettings = (): string[] =>
  ['/etc/ssh/ssh_config.d', '/usr/etc/ssh/ssh_config.d']
    .filter(existsSync)
    .flatMap((folder) => ['--tmpfs', realpathSync(folder)])

/**
 * The agent program names files after its process id, which is the same behind every wall: in its temporary folder, and
 * in its home. Each agent gets these places for itself.
 */
export const SOCKETS = 'cc-socks'
const SESSIONS = join('.claude', 'sessions')

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true

function readText(path: string): string {
  try {
    return readSmallFileSync(path)
  } catch {
    return ''
  }
}

/** Lets whoever is behind the wall hear the signals that are meant for them. */
export function signalWholeGroup(child: ChildProcess): void {
  const signalFront = child.kill.bind(child)
  child.kill = (signal) => {
    try {
      if (child.pid !== undefined) process.kill(-child.pid, signal)
    } catch {
      // Everybody is gone.
    }
    return signalFront(signal)
  }
}
