import { isRecord } from '../../../contracts/isRecord.ts'
import type { ActorSpec, IntentDefinition } from './intentDefinition.ts'

const isNameList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((name) => typeof name === 'string' && name.trim() !== '')

export function isActorSpec(actor: unknown): actor is ActorSpec {
  if (actor === '*') return true
  if (Array.isArray(actor)) return actor.length > 0 && isNameList(actor)
  return isRecord(actor) && Object.keys(actor).join() === 'except' && isNameList(actor.except)
}

/** An unknown actor gets nothing, "every actor" included. */
export function actorSpecMatches(
  actor: string | null | undefined,
  spec: ActorSpec | null | undefined,
): boolean {
  if (!actor || !spec) return false
  if (spec === '*') return true
  return 'except' in spec ? !spec.except.includes(actor) : spec.includes(actor)
}

/** Whether an actor is told of the intent and doesn't get its tools. */
export function isExcludedActor({ exposure }: IntentDefinition, actor: string | null): boolean {
  return actor !== null && exposure?.excludeActors?.includes(actor) === true
}
