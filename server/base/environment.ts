import { type AppPaths, createAppPaths } from './appPaths.ts'
import { type Closing, createClosing } from './closing.ts'
import { createDatabases, type Databases } from './data/databases.ts'
import { type Arrivals, createArrivals, createDepartures, type Departures } from './departures.ts'
import { createStateFiles, type StateFiles } from './files/stateFiles.ts'
import { readAppVersion } from './installation/appVersion.ts'
import { createLog, type Log, type LogSink } from './log.ts'
import { createMetrics, type Metrics } from './metrics.ts'
import { createProcesses, type Processes, type Variables } from './processes/processes.ts'

/** What every subsystem stands on. Each system has one of its own, so that two can run in one process. */
export interface Environment {
  /** The process's environment variables, read when they are needed. */
  variables: Variables
  paths: AppPaths
  log: Log
  /** Writes a line that only helps to find a fault. People switch these on in the settings. */
  debug: Log['info']
  /** The least that the log takes from now on: "debug", "info", "warn" or "error". */
  setLogLevel(name: string): void
  metrics: Metrics
  databases: Databases
  stateFiles: StateFiles
  processes: Processes
  closing: Closing
  arrivals: Arrivals
  departures: Departures
  appVersion: string | null
}

export function createEnvironment(
  variables: Variables = process.env,
  options: { logSink?: LogSink } = {},
): Environment {
  const log = createLog(options.logSink)
  const closing = createClosing(log)
  return {
    variables,
    paths: createAppPaths(variables),
    log,
    debug: log.debug,
    setLogLevel: log.setLevel,
    metrics: createMetrics(),
    databases: createDatabases(closing),
    stateFiles: createStateFiles(log),
    processes: createProcesses(variables, closing),
    closing,
    arrivals: createArrivals(),
    departures: createDepartures(),
    appVersion: readAppVersion(variables),
  }
}
