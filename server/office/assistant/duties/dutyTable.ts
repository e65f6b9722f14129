import type { Duty } from './duty.ts'

/** Everything that the assistant looks after by itself. A new duty is a new entry, with its text, its facts and its tools. */
export interface DutyTable {
  listDuties(): readonly Duty[]
  /** Null for one that this release doesn't know. */
  getDuty(id: string): Duty | null
}

export function createDutyTable(duties: readonly Duty[]): DutyTable {
  const byId = new Map(duties.map((duty) => [duty.id, duty]))
  return { listDuties: () => duties, getDuty: (id) => byId.get(id) ?? null }
}
