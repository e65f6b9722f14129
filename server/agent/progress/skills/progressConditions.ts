/*
 * Decides whether a nested condition is met by the evidence, and collects the scripts it names.
 * Both functions recurse through lists, "all" and "any" down to a single script, file, tool or
 * artifact.
 */
import { matchesGlob } from 'node:path'
import type { Evidence } from '../state/progressState.ts'
import type { ProgressCondition } from './progressContract.ts'

export function progressConditionsPass(condition: ProgressCondition, evidence: readonly Evidence[]): boolean {
  const passes = (part: ProgressCondition) => progressConditionsPass(part, evidence)
  const seen = (kind: Evidence['kind'], fits: (item: Evidence) => boolean) =>
    evidence.some((item) => item.kind === kind && fits(item))
  // An empty list or "all" would pass, whereas an empty "any" would not.
  if (isList(condition)) return condition.every(passes)
  if ('all' in condition) return condition.all.every(passes)
  if ('any' in condition) return condition.any.some(passes)
  if ('script' in condition) return seen('script', ({ ref }) => ref === condition.script.path)
  // The condition's path is the pattern and the evidence's ref the path tested; the other kinds
  // need an exact match.
  if ('file' in condition) return seen('file', ({ ref }) => matchesGlob(ref, condition.file.path))
  if ('tool' in condition) return seen('tool', ({ ref }) => ref === condition.tool.name)
  return seen('artifact', ({ artifactType }) => artifactType === condition.artifact.type)
}

/** Every script that the condition speaks of. */
export function scriptsIn(condition: ProgressCondition | undefined): string[] {
  if (!condition) return []
  if (isList(condition)) return condition.flatMap(scriptsIn)
  if ('all' in condition) return condition.all.flatMap(scriptsIn)
  if ('any' in condition) return condition.any.flatMap(scriptsIn)
  return 'script' in condition ? [condition.script.path] : []
}

/**
 * A type guard of its own, because Array.isArray doesn't narrow a readonly array out of the union.
 */
const isList = (condition: ProgressCondition): condition is readonly ProgressCondition[] =>
  Array.isArray(condition)
