import { compare, hash } from '@node-rs/bcrypt'
import { createTurns } from '../../base/async/createTurns.ts'

/**
 * Passwords take a quarter of a second of computing each, by intention. One at a time, on a thread of its own:
 * whoever tries many at once holds up nobody else's requests.
 */
export function createPasswords() {
  const inTurn = createTurns()
  return {
    hashPassword: (password: string): Promise<string> => inTurn(() => hash(password, 12)),
    isPassword: (password: string, stored: string): Promise<boolean> =>
      inTurn(() => compare(password, stored)),
  }
}
