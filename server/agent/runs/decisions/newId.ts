/*
 * Makes ids from a kind, the time and random hex digits.
 */
import { randomBytes } from 'node:crypto'

export const newId = (kind: 'ask' | 'elicitation' | 'grant') =>
  `${kind}-${Date.now()}-${randomBytes(3).toString('hex')}`
