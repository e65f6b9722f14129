/*
 * Times the first text of a conversation that is given five tool servers, without preparing a
 * process.
 */
import { fileURLToPath } from 'node:url'
import type { Figure } from '../figure.ts'
import { compareFirstTexts } from '../parts/firstTexts.ts'

const program = fileURLToPath(new URL('../../test/kit/toolProgram.ts', import.meta.url))
const names = ['first', 'second', 'third', 'fourth', 'fifth']
/**
 * Five names for one and the same program, each run by the Node that runs this.
 */
const programs = Object.fromEntries(
  names.map((name) => [name, { command: process.execPath, args: [program] }]),
)

export const toolServers: Figure = {
  name: 'tool-servers',
  what: 'first text of a new conversation with five tool servers',
  unit: 'ms',
  goal: { atMost: 1.15 },
  measure: () => compareFirstTexts(async () => {}, programs),
}
