import { mkdir, open, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { redactUrlSecrets } from '../../base/text/redaction.ts'
import { productionConfig } from './productionConfig.ts'

/** Lines are written together: one write for each request would be felt by the next ones. */
const FLUSH_MS = 250
const MOST_WAITING = 128 * 1024

/** Writes down each request in the combined format; the server also runs where the file can't be written. */
export async function logAccess(app: FastifyInstance, env: Environment): Promise<void> {
  try {
    const log = await openAccessLog(join(env.paths.getSystemDir(), 'logs', 'access.log'), env)
    const clock = createClock()
    app.addHook('onResponse', (request, reply, done) => {
      log.write(inCombinedFormat(request, reply, clock()))
      done()
    })
  } catch (error) {
    env.log.warn('[WARN] 访问日志初始化失败,已跳过:', messageOf(error))
  }
}

async function openAccessLog(path: string, env: Environment) {
  await mkdir(dirname(path), { recursive: true })
  let file = await open(path, 'a', 0o600)
  let size = (await file.stat()).size
  // As bytes: thousands of small texts that wait for each other cost more than to write them down.
  const waiting = Buffer.allocUnsafe(MOST_WAITING)
  let filled = 0
  let timer: NodeJS.Timeout | undefined
  let written = Promise.resolve()

  function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const lines = Buffer.from(waiting.subarray(0, filled))
    filled = 0
    written = written.then(() => append(lines)).catch(reportOnce)
    return written
  }

  async function append(lines: Buffer): Promise<void> {
    if (size + lines.length > productionConfig.logging.access.maxBytes) {
      await file.close()
      await rename(path, `${path}.1`).finally(async () => {
        file = await open(path, 'a', 0o600)
      })
      size = 0
    }
    await file.appendFile(lines)
    size += lines.length
  }

  let isReported = false
  function reportOnce(error: unknown): void {
    if (!isReported) env.log.warn('[WARN] The access log could not be written:', messageOf(error))
    isReported = true
  }

  env.closing.add('the access log', async () => {
    await flush()
    await file.close()
  })
  return {
    write(line: string) {
      // A character takes three bytes at most.
      if (line.length > (MOST_WAITING - filled) / 3) void flush()
      filled += waiting.write(line, filled)
      timer ??= setTimeout(() => void flush(), FLUSH_MS).unref()
    },
  }
}

function inCombinedFormat(request: FastifyRequest, reply: FastifyReply, time: string): string {
  const { method, httpVersion, headers, socket } = request.raw
  const client = headers['x-forwarded-for'] ? request.ip : socket.remoteAddress
  const url = redactUrlSecrets(request.originalUrl)
  const referrer = headers.referer ? redactUrlSecrets(headers.referer) : '-'
  const length = reply.getHeader('content-length') ?? '-'
  const line = `${method} ${url} HTTP/${httpVersion}`
  const agent = headers['user-agent'] ?? '-'
  return `${client} - - [${time}] ${quoted(line)} ${reply.statusCode} ${length} ${quoted(referrer)} ${quoted(agent)}\n`
}

/** The time in words, worked out once a second. */
function createClock(): () => string {
  let second = 0
  let words = ''
  return () => {
    const now = Math.floor(Date.now() / 1000)
    if (now !== second) {
      const [, day, month, year, time] = new Date(now * 1000).toUTCString().split(' ')
      second = now
      words = `${day}/${month}/${year}:${time} +0000`
    }
    return words
  }
}

/** What a client sends can't end its own field. */
function quoted(text: string): string {
  return `"${/["\\]/.test(text) ? text.replace(/["\\]/g, '\\$&') : text}"`
}
