import { statfs } from 'node:fs'
import type { FastifyInstance } from 'fastify'
import { isJsonObject, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { DISK_FULL } from '../../base/http/errorAnswers.ts'

/** How this process and its databases say it. */
const NO_ROOM = /\b(ENOSPC|EDQUOT): |database or disk is full/
/** How programs say it: git of this disk, but also somebody else's database or git server of theirs. */
const NO_ROOM_SOMEWHERE = /no space left on device|out of diskspace/i
/** A program that needs more than this finds the disk full. */
const LITTLE_ROOM_BYTES = 100 * 1024 * 1024
/** Below this nothing can be written that is worth it. */
const LEAST_FREE_BYTES = 64 * 1024

/**
 * Many routes tell a failure in the words of whoever failed, and others in fixed ones. Where the disk is full, people
 * read that instead: they can help themselves.
 */
export function tellFullDisk(app: FastifyInstance, { paths }: Pick<Environment, 'paths'>): void {
  app.addHook('preSerialization', (_request, reply, payload, done) => {
    const field = isJsonObject(payload) && ['error', 'message'].find((name) => stringOf(payload[name]))
    if (!field || (reply.statusCode < 400 && field !== 'error')) return done(null, payload)
    const told = payload as Record<string, unknown>
    const tellFull = () => {
      if (reply.statusCode >= 400) reply.code(507)
      done(null, { ...told, [field]: DISK_FULL, ...('code' in told && { code: 'DISK_FULL' }) })
    }
    if (NO_ROOM.test(stringOf(told[field]))) return tellFull()
    const isSaid = NO_ROOM_SOMEWHERE.test(stringOf(told[field]))
    if (!isSaid && reply.statusCode !== 500) return done(null, payload)
    // Git complains of a file that it can't write, and some routes never say why they have failed.
    const needed = isSaid ? LITTLE_ROOM_BYTES : LEAST_FREE_BYTES
    statfs(paths.getAppHomeDir(), (error, disk) => {
      if (!error && disk.bavail * disk.bsize < needed) tellFull()
      else done(null, payload)
    })
  })
}
