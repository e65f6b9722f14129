/*
 * Joins the title and the progress generators into one object, which offers the checks of a
 * finished turn, direct generation and scheduling in the background. It only wires them together;
 * what must be remembered between calls lives inside the generators.
 */
import type { Environment } from '../../../base/environment.ts'
import type { SessionProgressNeeds } from './generateSessionProgress.ts'
import { generateSessionTitle } from './generateSessionTitle.ts'
import {
  createSessionProgressGenerator,
  isSessionProgressEligibleTerminal,
  type SessionProgressGenerator,
} from './sessionProgress.ts'
import {
  createSessionTitleGenerator,
  isSessionTitleEligibleTerminal,
  type SessionTitleGenerator,
} from './sessionTitles.ts'

export type TitlesNeeds = SessionProgressNeeds

/** What lists of conversations say about each: its name, and how far it has come. Models write both. */
export interface Titles extends SessionTitleGenerator, SessionProgressGenerator {
  isSessionTitleEligibleTerminal: typeof isSessionTitleEligibleTerminal
  generateSessionTitle: typeof generateSessionTitle
  isSessionProgressEligibleTerminal: typeof isSessionProgressEligibleTerminal
}

/**
 * Each call builds generators with their own memory of attempted titles and waiting sentences, so
 * callers that should share these must share one object. The options reach only the progress
 * generator.
 */
export function createTitles(
  env: Environment,
  needs: TitlesNeeds,
  options: { debounceMs?: number } = {},
): Titles {
  return {
    isSessionTitleEligibleTerminal,
    generateSessionTitle,
    ...createSessionTitleGenerator(env),
    isSessionProgressEligibleTerminal,
    ...createSessionProgressGenerator(env, needs, options),
  }
}
