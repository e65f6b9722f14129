/*
 * Joins the writer of names and the writer of progress sentences into one object, so that callers
 * deal with a single interface. Both writers get the same environment.
 */
import type { Environment } from '../../base/environment.ts'
import {
  createSessionProgressGenerator,
  isSessionProgressEligibleTerminal,
  type SessionProgressGenerator,
  type SessionProgressNeeds,
} from './progressWriter.ts'
import {
  createSessionTitleGenerator,
  isSessionTitleEligibleTerminal,
  type SessionTitleGenerator,
} from './titleWriter.ts'

export type TitlesNeeds = SessionProgressNeeds

/** What lists of conversations say about each: its name, and how far it has come. Models write both. */
export interface Titles extends SessionTitleGenerator, SessionProgressGenerator {
  isSessionTitleEligibleTerminal: typeof isSessionTitleEligibleTerminal
  isSessionProgressEligibleTerminal: typeof isSessionProgressEligibleTerminal
}

/**
 * `needs` and `options` reach the progress writer alone; `debounceMs` has no effect on names.
 */
export function createTitles(
  env: Environment,
  needs: TitlesNeeds,
  options: { debounceMs?: number } = {},
): Titles {
  // Were both generators to have a method of the same name, the later spread would win.
  return {
    isSessionTitleEligibleTerminal,
    ...createSessionTitleGenerator(env),
    isSessionProgressEligibleTerminal,
    ...createSessionProgressGenerator(env, needs, options),
  }
}
