/*
 * Wires the server together around one shared object. Each factory that needs neighbours gets that
 * object while it is still being filled, so it may keep the reference, but during its own creation
 * it finds only what was assigned further up. Neighbours that need each other are possible because
 * they look one another up later, when they are called. The order of the assignments therefore
 * matters only to a factory that reads a neighbour at once.
 */
import { createIntents, type Intents } from './agent/intents/index.ts'
import { createLive, type Live } from './agent/live/index.ts'
import { createPermissions, type Permissions } from './agent/permissions/index.ts'
import { createProgress, type Progress } from './agent/progress/index.ts'
import { createRooms, type Rooms } from './agent/rooms/index.ts'
import { createRuns, type PreparedSession, type Runs, type Turn } from './agent/runs/index.ts'
import { createTitles, type Titles } from './agent/titles/index.ts'
import { createTools, type Tools } from './agent/tools/index.ts'
import type { Environment } from './base/environment.ts'
import { type Accounts, createAccounts } from './host/accounts/index.ts'
import { createHttp, type Http } from './host/http/index.ts'
import { createIdentity, type Identity } from './host/identity/index.ts'
import { createModels, type Models } from './host/models/index.ts'
import { createSettings, type Settings } from './host/settings/index.ts'
import { type Chat, createChat } from './host/socket/chat/index.ts'
import { createSockets, type Sockets } from './host/socket/index.ts'
import { type Academy, createAcademy } from './office/academy/index.ts'
import { type Assistant, createAssistant } from './office/assistant/index.ts'
import { createEmployees, type Employees } from './office/employees/index.ts'
import { createOnboarding, type Onboarding } from './office/onboarding/index.ts'
import { createPlaybooks, type Playbooks } from './office/playbooks/index.ts'
import { createRoutines, type Routines } from './office/routines/index.ts'
import { createSkills, type Skills } from './office/skills/index.ts'
import { createWork, type Work } from './office/work/index.ts'
import { type Clients, createClients } from './outside/clients/index.ts'
import { type Cloud, createCloud } from './outside/cloud/index.ts'
import { type Companion, createCompanion } from './outside/companion/index.ts'
import { type Connectors, createConnectors } from './outside/connectors/index.ts'
import { createInbound, createMail, type Inbound, type Mail } from './outside/mail/index.ts'
import { createMcp, type Mcp } from './outside/mcp/index.ts'
import { createPlugins, type Plugins } from './outside/plugins/index.ts'
import { type Artifacts, createArtifacts } from './records/artifacts/index.ts'
import { createDatasets, type Datasets } from './records/datasets/index.ts'
import { createDeliveries, type Deliveries } from './records/deliveries/index.ts'
import { createLedger, type Ledger } from './records/ledger/index.ts'
import { createMemory, type Memory } from './records/memory/index.ts'
import { createVersions, type Versions } from './records/versions/index.ts'
import { type Catalogue, createCatalogue } from './workspaces/catalogue/index.ts'
import { createFiles, type Files } from './workspaces/files/index.ts'
import { createGit, type Git } from './workspaces/git/index.ts'
import { createPlace, type Place } from './workspaces/place/index.ts'
import { createSessions, type Sessions } from './workspaces/sessions/index.ts'
import { createSnapshots, type Snapshots } from './workspaces/snapshots/index.ts'

/** Every subsystem by the name under which its neighbours know it. */
export interface System {
  /**
   * The fields are grouped by the folders their types come from: host, workspaces, agent, records,
   * office, outside. Creation follows the same order, except that `http`, `sockets` and `chat`
   * come last.
   */
  http: Http
  sockets: Sockets
  chat: Chat
  accounts: Accounts
  identity: Identity
  settings: Settings
  models: Models
  place: Place
  catalogue: Catalogue
  files: Files
  sessions: Sessions
  snapshots: Snapshots
  /**
   * The creation of workspaces declares this field in its `CreationNeeds` and takes only
   * `createGitWorkTree` from it, so a new name here has to be followed there.
   */
  git: Git
  intents: Intents
  permissions: Permissions
  progress: Progress
  rooms: Rooms
  runs: Runs
  /**
   * Only here are the types of the runs put into `Live`; `createLive` itself gets nothing but the
   * environment.
   */
  live: Live<PreparedSession, Turn>
  titles: Titles
  tools: Tools
  ledger: Ledger
  datasets: Datasets
  versions: Versions
  deliveries: Deliveries
  artifacts: Artifacts
  memory: Memory
  skills: Skills
  assistant: Assistant
  playbooks: Playbooks
  employees: Employees
  routines: Routines
  work: Work
  onboarding: Onboarding
  academy: Academy
  cloud: Cloud
  connectors: Connectors
  mail: Inbound & Mail
  mcp: Mcp
  plugins: Plugins
  clients: Clients
  companion: Companion
}

/**
 * Creates every subsystem and hands each the whole system, of which it sees the part that it declared.
 * A missing neighbour is a compile error here. Nothing is opened or started yet.
 */
export function createSystem(env: Environment): System {
  // The cast calls an empty object a complete system. The compiler checks that a needed neighbour
  // is declared in `System`, but not that it was assigned below: a forgotten line, or a read that
  // comes too early, shows only at run time as undefined.
  const system = {} as System
  system.accounts = createAccounts(env, system)
  system.identity = createIdentity(env, system)
  system.settings = createSettings(env, system)
  system.models = createModels(env, system)
  system.place = createPlace(env)
  // Git is created a few lines further down, yet the catalogue calls it for each new workspace.
  // That works because the call goes through `needs.git` at that moment; taking `git` out of the
  // needs during creation would yield undefined.
  system.catalogue = createCatalogue(env, system)
  system.files = createFiles(env, system)
  system.sessions = createSessions(env, system)
  // Snapshots need the versions, which are created later and in turn need the snapshots. No order
  // of these two lines would satisfy both at creation.
  system.snapshots = createSnapshots(env, system)
  system.git = createGit(env, system)
  system.intents = createIntents(env, system)
  system.permissions = createPermissions(env, system)
  system.progress = createProgress(env, system)
  system.rooms = createRooms(env, system)
  system.runs = createRuns(env, system)
  system.live = createLive(env)
  system.titles = createTitles(env, system)
  system.tools = createTools(env, system)
  system.ledger = createLedger(env, system)
  system.datasets = createDatasets(env, system)
  // The files' tables are not registered by `createFilesDatabase` itself but at the first
  // statement or write, which goes to the ledger through the needs it was given.
  system.versions = createVersions(env, system)
  system.deliveries = createDeliveries(env, system)
  system.artifacts = createArtifacts(env, system)
  system.memory = createMemory(env, system)
  system.skills = createSkills(env, system)
  system.assistant = createAssistant(env, system)
  system.playbooks = createPlaybooks(env, system)
  system.employees = createEmployees(env, system)
  system.routines = createRoutines(env, system)
  system.work = createWork(env, system)
  system.onboarding = createOnboarding(env, system)
  system.academy = createAcademy(env, system)
  system.cloud = createCloud(env, system)
  system.connectors = createConnectors(env, system)
  // Two factories share one name. The spread copies their own properties into a new object: of two
  // with the same name the inbound one would win, methods on a prototype would be lost, and a
  // getter would be read just once, here.
  system.mail = { ...createMail(env, system), ...createInbound(env, system) }
  system.mcp = createMcp(env, system)
  system.plugins = createPlugins(env, system)
  system.clients = createClients(env, system)
  system.companion = createCompanion(env, system)
  system.sockets = createSockets(env, system)
  system.chat = createChat(env, system)
  // By now everything but `http` itself is in the object, so this factory could read any other
  // subsystem at once.
  system.http = createHttp(env, system)
  return system
}
