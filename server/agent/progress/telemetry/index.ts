import type { Environment } from '../../../base/environment.ts'
import { type AgentRuns, createAgentRuns } from './agentRuns.ts'
import { createCompanionMetrics } from './companionMetrics.ts'
import { createDatasetReads, type DatasetReads } from './datasetReads.ts'
import { createProactiveMetrics } from './proactiveMetrics.ts'
import { createRunDatabase } from './runDatabase.ts'
import {
  createGetRunStats,
  createListRecentRuns,
  createListRunTimingsBetween,
  RUN_DATA_CONSTANTS,
  resolveStatsWindow,
} from './runViews.ts'
import { createRecordSdkSessionCost } from './sessionCosts.ts'
import { createGetTypicalDuration } from './typicalDurations.ts'

export type { TypicalDuration } from './typicalDurations.ts'

/**
 * The system's own measurements of its agent runs. They stand beside the work: a run never fails because
 * its row can't be written. Only who reads statistics is told when the file can't be read.
 */
export interface Telemetry
  extends AgentRuns,
    DatasetReads,
    ReturnType<typeof createProactiveMetrics>,
    ReturnType<typeof createCompanionMetrics> {
  isRunDataEnabled(): boolean
  /** What this run has cost so far, from what the engine's session has cost in all; null when unknown. */
  recordSdkSessionCost: ReturnType<typeof createRecordSdkSessionCost>
  getRunStats: ReturnType<typeof createGetRunStats>
  listRecentRuns: ReturnType<typeof createListRecentRuns>
  listRunTimingsBetween: ReturnType<typeof createListRunTimingsBetween>
  getTypicalDuration: ReturnType<typeof createGetTypicalDuration>
  resolveStatsWindow: typeof resolveStatsWindow
  RUN_DATA_CONSTANTS: typeof RUN_DATA_CONSTANTS
}

export function createTelemetry(env: Environment): Telemetry {
  const database = createRunDatabase(env)
  const datasetReads = createDatasetReads(database)
  return {
    isRunDataEnabled: database.isRunDataEnabled,
    ...createAgentRuns(database, datasetReads),
    ...datasetReads,
    ...createProactiveMetrics(database),
    ...createCompanionMetrics(database),
    recordSdkSessionCost: createRecordSdkSessionCost(database),
    getRunStats: createGetRunStats(database),
    listRecentRuns: createListRecentRuns(database),
    listRunTimingsBetween: createListRunTimingsBetween(database),
    getTypicalDuration: createGetTypicalDuration(database),
    resolveStatsWindow,
    RUN_DATA_CONSTANTS,
  }
}
