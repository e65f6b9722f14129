import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Projection } from './projection.ts'
import type { UpdateOperation } from './updateJournal.ts'

const OBJECTS = ['workspaces', 'employees'] as const

/**
 * The way back from an update that has stopped halfway. What it has written already is compared with what it meant to
 * write, so that only what people have changed since counts as theirs.
 */
export function findRecovery(
  { before, intended }: Pick<UpdateOperation, 'before' | 'intended'>,
  current: Projection,
  /** With what was let go of. */
  present: Projection,
): { base: Projection; target: Projection } {
  const [base, target] = [structuredClone(intended), structuredClone(before)]
  for (const kind of OBJECTS) {
    for (const slug of Object.keys(current[kind])) {
      // Made by the update, and perhaps only half: it stays, and is let go of.
      if (!Object.hasOwn(before[kind], slug)) Object.assign(base[kind], { [slug]: current[kind][slug] })
    }
    for (const slug of Object.keys(target[kind])) {
      // Gone for good: nobody can bring it back.
      if (!Object.hasOwn(present[kind], slug)) delete target[kind][slug]
    }
  }
  for (const key of Object.keys(target.assignments)) {
    const [employee, workspace] = key.split('@') as [string, string]
    const isWhole = Object.hasOwn(target.employees, employee) && Object.hasOwn(target.workspaces, workspace)
    if (!isWhole) delete target.assignments[key]
  }
  return { base, target }
}

/** What both sides have in common without any of their values: whatever differs then has to be decided. */
export function skeletonOf(one: unknown, other: unknown): Record<string, unknown> | undefined {
  if (!isJsonObject(one) || !isJsonObject(other)) return undefined
  const common = Object.keys(one).filter((key) => Object.hasOwn(other, key))
  return Object.fromEntries(common.map((key) => [key, skeletonOf(one[key], other[key])]))
}
