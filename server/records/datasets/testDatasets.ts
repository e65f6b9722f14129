import type { Environment } from '../../base/environment.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createLedger, type Ledger, type LedgerNeeds } from '../ledger/index.ts'
import { createDatasets, type Datasets, type DatasetsNeeds } from './index.ts'

export const actor = { type: 'workspace_agent', id: 'employee-1' }

export const rosterSchema = {
  fields: [
    { name: 'employee_id', type: 'string', required: true },
    { name: 'name', type: 'string', required: true },
    { name: 'level', type: 'integer' },
  ],
}

/** The records layer on a real ledger. */
export function openDatasets(env: Environment) {
  const system = {} as LedgerNeeds & DatasetsNeeds & { ledger: Ledger; datasets: Datasets }
  system.ledger = createLedger(env, system)
  system.datasets = createDatasets(env, system)
  return system
}

/** With the dataset "roster", whose records are known by `employee_id`. */
export function createTestDatasets() {
  const env = createTestEnvironment()
  const opened = openDatasets(env)
  register(opened.datasets, 'roster')
  return { env, ...opened }
}

export function register(datasets: Datasets, id: string, declaration = {}): void {
  datasets.registerDataset({
    id,
    label: '花名册',
    declaredBy: 'hr-skill',
    businessKey: 'employee_id',
    schema: rosterSchema,
    ...declaration,
  })
}

/** Rows of the roster by their keys, each with the given name. */
export const people = (name: string, ...ids: string[]) =>
  ids.map((id) => ({ employee_id: id, name: `${name}-${id}` }))
