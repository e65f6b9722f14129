import { randomUUID } from 'node:crypto'
import { parseJson } from '../../../base/data/jsonValues.ts'
import type { Prepare } from '../../../base/data/preparedStatements.ts'

/** The file of one workspace's deliveries. */
export interface WorkspaceDatabase {
  /** Recorded in every row: the name of the folder in which the file lies is not the workspace's key. */
  projectName: string
  prepare: Prepare
  /** All of it or nothing. Nobody else writes from its start on, so whatever a write depends on is read in here. */
  transact<T>(work: () => T): T
  /** Several reads that see one state of the file. */
  read<T>(work: () => T): T
}

/** Of one width, so that the order of the texts is the order in time. */
export const now = (): string => new Date().toISOString()

export const newId = (prefix: string): string => `${prefix}_${randomUUID().replaceAll('-', '')}`

/** Null for what is absent or damaged. */
export function readJson<Value>(text: string | null): Value | null {
  return text === null ? null : ((parseJson(text) ?? null) as Value | null)
}

export function toJson(value: unknown): string | null {
  return value === undefined || value === null ? null : JSON.stringify(value)
}
