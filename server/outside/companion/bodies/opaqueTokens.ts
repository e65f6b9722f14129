/*
 * Mints random tokens of 43 characters, checks the shape of presented ones and hashes them for
 * lookup.
 */
import { createHash, randomBytes } from 'node:crypto'

export const newOpaqueToken = (): string => randomBytes(32).toString('base64url')
export const isOpaqueToken = (token: string): boolean => /^[\w-]{20,200}$/.test(token)
/** What is kept of it. */
export const hashOf = (token: string): string => createHash('sha256').update(token).digest('hex')
