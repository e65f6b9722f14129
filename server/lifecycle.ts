import { createEnvironment, type Environment } from './base/environment.ts'
import { codeOf, messageOf } from './base/errors.ts'
import { isPathInside } from './base/files/pathInside.ts'
import { removeLeftovers } from './base/files/removeLeftovers.ts'
import { finishReplacements } from './base/files/replaceFolder.ts'
import { lockDataFolder } from './base/installation/lockDataFolder.ts'
import { startMemoryMonitor } from './base/processes/memoryMonitor.ts'
import { mountRoutes } from './mounts.ts'
import { createSystem, type System } from './system.ts'

/** A hanging neighbour can't keep the process alive for longer than this. */
const SHUTDOWN_LIMIT_MS = 10_000

type Step = [words: string, run: (system: System, env: Environment) => unknown]

/** Without these there is no server: the first that fails ends the start. */
const FOUNDATION: Step[] = [
  // Before anything is read or opened: its old names would lead nowhere.
  ['find everything again in a data folder that was copied or moved', ({ place }) => place.settle()],
  ['let workspaces keep their things whose folders were renamed', ({ place }) => place.followAtStart()],
  [
    'make sure that secrets of the cloud can be enciphered',
    ({ cloud }) => cloud.assertKavroEncryptionReady(),
  ],
  ['make the application folders', (_, env) => env.paths.ensureAppHomeStructure()],
  ['open the application database and bring it up to date', ({ accounts }) => accounts.initializeDatabase()],
  // Later, agents could have added some.
  ['let people keep the tool servers of an earlier version', ({ mcp }) => mcp.adoptUserServers()],
]

/** Then these, in this order; one that fails is logged and the next one runs. */
const START: Step[] = [
  ['log as much as people have set', ({ settings }) => settings.loadGlobalSettings()],
  ['leave the conversations with whoever had them', ({ cloud }) => cloud.passAccountNumber()],
  [
    'write down now and then how much memory is used',
    (_, env) =>
      startMemoryMonitor(env.log, env.closing, { intervalMs: env.variables.KAVRO_MEMORY_LOG_INTERVAL_MS }),
  ],
  ['let a small process start the programs', (_, env) => env.processes.useStarter()],
  [
    'encipher the passwords of mailboxes',
    async ({ connectors }, env) => {
      const { migrated } = await connectors.migrateEmailSecretsToEncryptedStore()
      if (migrated > 0) env.log.info(`[Connectors] ${migrated} mailbox passwords are enciphered now`)
    },
  ],
  ['encipher what people have typed in for their tool servers', ({ mcp }) => mcp.sealSecrets()],
  [
    'say of mails that were leaving when the last process ended that nobody knows',
    ({ mail }) => mail.startMailOutbox(),
  ],
  ['offer the tool servers that the organisation publishes', ({ cloud }) => cloud.publishConnectors()],
  [
    'say whether agents have a wall, where the server is there for others',
    ({ live }, { variables, log }) => {
      // A missing one is told by whoever looks for it.
      const hasWall = variables.NODE_ENV === 'production' && live.isWalled()
      if (hasWall) log.info('[AgentWall] Each agent runs behind a wall')
    },
  ],
  ['prepare the home of the agents', ({ live }) => live.initializeAgentRuntimeConfig()],
  ['put the skills in order that a kill has left halfway', ({ skills }) => skills.putSkillsInOrder()],
  [
    'end the answers that the last process left in the rooms',
    ({ rooms }) => rooms.initializeSessionRoomFeature(),
  ],
  [
    'put tool servers and plugins in order whose installation was cut off',
    async ({ mcp, plugins }) => {
      await mcp.finishPresetInstallations()
      await plugins.initialize()
    },
  ],
  // Before anything works by itself: it may still be there for the former one.
  ['finish a change of the organisation that a kill has cut off', ({ cloud }) => cloud.settleOwner()],
  [
    'end the jobs that the assistant had taken over in the last process',
    ({ work }) => work.settleTakeovers(),
  ],
  [
    'end the tasks that other programs had given to the last process',
    ({ clients }) => clients.failInterruptedTasks(),
  ],
  ['call the assistant by its present name', ({ assistant }) => assistant.runAssistantRenameMigration()],
  [
    'put the assistant’s own skills in order that a kill has left halfway',
    ({ assistant }) => assistant.finishDrafts(),
  ],
  ['let the assistant answer in the rooms', ({ assistant }) => assistant.answerInRooms()],
  [
    'end what the agents of the last process had in the background',
    ({ progress }) => progress.taskExecutions.recoverTaskExecutionsOnStartup(),
  ],
  // Before somebody can make a new one in its place.
  [
    'finish the deletion of workspaces that a kill has cut off',
    ({ catalogue }) => catalogue.finishDeletions(),
  ],
  [
    'let workspaces leave or come back whose way a kill has cut off',
    ({ playbooks }) => playbooks.finishLifecycleChanges(),
  ],
  [
    'say of playbooks whose building a kill has cut off that it has failed',
    ({ playbooks }) => playbooks.settlePlaybooks(),
  ],
  [
    'finish the deletion of conversations that a kill has cut off',
    ({ sessions }) => sessions.finishSessionDeletions(),
  ],
]

/** Nobody waits for these: they begin when the server listens. */
const AFTERWARDS: Step[] = [
  [
    'let the workspaces work by themselves, go on with what was delegated, and let the assistant look after it',
    async ({ assistant, catalogue, routines, runs, work }, env) => {
      // First: what waits in a renamed one is known by its present name only then.
      await guarded(env, 'follow workspaces that come and go as folders', () =>
        catalogue.watchWorkspaceFolders(),
      )
      await work.takeDelegatedRuns()
      // What they have delivered counts for the works to which they belong.
      await runs.findInterruptedRuns()
      const isQueueRunning = await routines.startTaskRuntime()
      await work.startBackgroundWork({ isQueueRunning })
      // Only now it can be told which routines are still broken.
      await assistant.startProactiveWaker()
    },
  ],
  ["let the assistant reach people's phones, and be reached from them", ({ companion }) => companion.start()],
  [
    'follow what the organisation changes, and tell the pages',
    ({ assistant, cloud, sockets }) => {
      cloud.onConfigChangeApplied((data) => sockets.broadcastToAll({ type: 'config-change-applied', data }))
      cloud.onConfigAdviceReady((data) => sockets.broadcastToAll({ type: 'config-advice-ready', data }))
      cloud.setConfigChangeAdviceGenerator(assistant.adviseOnChange)
      cloud.startConfigChangeAdvisor()
      cloud.startConfigProbe()
    },
  ],
  ['fetch the mails that people write to the workspaces', ({ mail }) => mail.startMailInbound()],
  [
    'say whose the things are that an organisation has delivered long ago',
    ({ cloud }) => cloud.runOrgMigrationBackfill(),
  ],
  [
    'tell the organisation how far its member has come with the mailbox',
    ({ mail }) => mail.installMailBindingReceiptRelay(),
  ],
  [
    'bring files of two states, which a killed process has left, into one',
    ({ snapshots }) => snapshots.finishRollbacks(),
  ],
  [
    'make the cards of runs that were over when the last process was killed',
    ({ runs }) => runs.finishInterruptedRuns(),
  ],
  [
    'remove what was never finished among the kept contents',
    ({ versions }) => versions.sweepUnfinishedBlobs(),
  ],
  [
    'finish the deliveries and the undos that were left, now and from time to time',
    ({ deliveries }) => deliveries.startDeliveryRecoveryLoop(),
  ],
  [
    'give the assistant the skills for running the organisation, and mount all that lie in workspaces and stand in no register',
    async ({ assistant, skills }, { log }) => {
      const presets = await assistant.ensureMivoPresetSkills()
      const changed = presets.filter(({ action }) => action !== 'unchanged')
      if (changed.length > 0) log.info('[MivoPresetSkills]', JSON.stringify(changed))
      await skills.reconcileAllWorkspaceSkillMounts()
    },
  ],
  ['renew the copies of skills that have missed an update', ({ skills }) => skills.renewOutdatedCopies()],
  [
    'bring workspaces the new versions of the skills that came with their playbooks',
    ({ playbooks }) => playbooks.refreshBundledSkills(),
  ],
  [
    'give plugins the tool servers that are theirs, and remove those of plugins that are gone',
    ({ plugins }) => plugins.putServersInOrder(),
  ],
  [
    'remove what killed servers have left half written',
    async ({ catalogue }, { paths }) => {
      const root = paths.getAppHomeDir()
      await finishReplacements(root)
      await removeLeftovers(root)
      for (const { fullPath } of await catalogue.listProjectsMetadata()) {
        if (!isPathInside(root, fullPath)) await removeLeftovers(fullPath)
      }
    },
  ],
  [
    'remove the keys of providers that have another address now',
    ({ settings }) => settings.finishKeyChanges(),
  ],
  ['clear the temporary folders of the agents', ({ live }) => live.startScratchCleanup()],
  ['give older records their fingerprints', ({ ledger }) => ledger.startFingerprintBackfill()],
  [
    'take in the datasets that skills declare, and then the packages that belong to them',
    async ({ datasets, identity }) => {
      await datasets.scanInstanceDatasetDeclarations()
      const common = await datasets.syncMasterDataCatalogQuietly()
      // Agents lay packages down in the folder of the member for whom they work.
      const member = identity.boundUserFor(identity.currentEpoch())
      if ('skipped' in common && member) {
        await datasets.syncMasterDataCatalogQuietly({ userId: String(member.id) })
      }
    },
  ],
]

/** At a stop these end in this order, each within what is left of the limit, whatever the others do. */
const STOP: Step[] = [
  ['fetch no mails any more', ({ mail }) => mail.stopMailInbound()],
  // Before the turns end: what the server stops has neither failed nor been given up.
  [
    'begin no work any more by itself',
    ({ assistant, routines, work }) => {
      assistant.stopProactiveWaker()
      work.stopBackgroundWork()
      return routines.stopTaskRuntime()
    },
  ],
  // Nor is anybody told of turns that only end with the server.
  ['tell people nothing any more, and take no requests from phones', ({ companion }) => companion.stop()],
  ['end the turns of the agents, so that the pages hear of it', ({ runs }) => runs.endRuns()],
  [
    'close the sessions that live on between turns',
    async ({ live }, env) => {
      const count = await live.shutdownLiveSessionRuntimes('server_shutdown')
      if (count > 0) env.log.info(`✅ 已关闭 ${count} 条长活会话`)
    },
  ],
  ['end the agents that a turn has warmed', ({ live }) => live.shutdownMcpWarmPool()],
  [
    'end the agents that wait for a conversation',
    ({ live }) => live.shutdownSpareProcessPool('server_shutdown'),
  ],
  ['close the sockets of the pages', ({ sockets }) => sockets.close()],
  ['stop answering requests', ({ http }) => http.close()],
  ['close files, databases and child processes', (_, env) => env.closing.closeAll()],
]

/** Runs the server as this process, until a signal ends it. */
export async function runServer(): Promise<void> {
  const env = createEnvironment()
  logWarnings(env)
  try {
    lockDataFolder(env)
    const system = createSystem(env)
    stopOnSignal(system, env)
    await startSystem(system, env)
  } catch (error) {
    env.log.error('❌ The server could not start:', messageOf(error))
    await env.closing.closeAll()
    process.exit(1)
  }
}

export async function startSystem(system: System, env: Environment): Promise<void> {
  for (const [, run] of FOUNDATION) await run(system, env)
  for (const [words, run] of START) await guarded(env, words, () => run(system, env))
  const app = await system.http.build(mountRoutes(system))
  system.sockets.attach(app.server)
  const address = await system.http.listen()
  system.deliveries.setRuntimeDeliveryEndpoint(app.server.address())
  env.log.info(`The workspace is open at ${address}`)
  for (const [words, run] of AFTERWARDS) void guarded(env, words, () => run(system, env))
}

export async function stopSystem(system: System, env: Environment): Promise<void> {
  for (const [words, run] of STOP) await guarded(env, words, () => run(system, env))
}

function stopOnSignal(system: System, env: Environment): void {
  let stopping = false
  const stop = async (signal: string) => {
    if (stopping) {
      env.log.warn(`🛑 Received ${signal} again, forcing shutdown`)
      process.exit(1)
    }
    stopping = true
    setTimeout(() => {
      env.log.error('🛑 Graceful shutdown timed out after 10 seconds, forcing shutdown')
      process.exit(1)
    }, SHUTDOWN_LIMIT_MS).unref()
    env.log.info(`\n📴 Received ${signal} signal, starting graceful shutdown...`)
    await stopSystem(system, env)
    env.log.info('✅ Graceful shutdown complete')
    process.exit(0)
  }
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => void stop(signal))
  onEndOfNpm(env, () => stopping || void stop('end-of-npm'))
}

const NPM_LOOK_MS = 500

/**
 * A signal to npm ends npm and the shell in which it runs the server, and never reaches the server. Only where both
 * wait for it: whoever sends it to the background by another command wants it to go on alone.
 */
function onEndOfNpm({ variables }: Environment, listener: () => void): void {
  const command = variables.npm_lifecycle_script ?? ''
  if (!/^node [^&|;]*server\/main\.js[^&|;]*$/.test(command)) return
  const parent = process.ppid
  setInterval(() => process.ppid !== parent && listener(), NPM_LOOK_MS).unref()
}

/** Every run hears that the question tool needs no permission, which is what it is for. */
const EXPECTED_WARNING = 'CLAUDE_SDK_CAN_USE_TOOL_SHADOWED'

/** Node's own way would print them past the log. */
function logWarnings({ log }: Environment): void {
  process.removeAllListeners('warning')
  process.on('warning', (warning) => {
    if (codeOf(warning) !== EXPECTED_WARNING) log.warn(warning.stack ?? String(warning))
  })
}

async function guarded(env: Environment, words: string, run: () => unknown): Promise<void> {
  try {
    await run()
  } catch (error) {
    env.log.error(`❌ Could not ${words}:`, error)
  }
}
