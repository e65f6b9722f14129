import { withTimeout } from '../../../base/async/withTimeout.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { DatabaseConfig, DatabaseEngine, DatabaseTarget, OpenDatabase } from './engines/engine.ts'

/**
 * One transaction on a connection of its own. What takes longer than the limit is ended in the database itself; what
 * fails is taken back, and told in words.
 */
export async function useDatabase<Result>(
  engine: DatabaseEngine,
  target: DatabaseTarget,
  transaction: {
    mode: 'read' | 'write'
    timeoutMs: number
    /** Takes everything back. */
    dryRun?: boolean
    /** The tables that are changed. */
    changes?: readonly string[]
  },
  work: (database: OpenDatabase) => Promise<Result>,
): Promise<Result> {
  const { mode, timeoutMs, dryRun = false, changes = [] } = transaction
  const opening = engine.open(target, transaction)
  let keepsParts = false
  try {
    const open = await withTimeout(opening, OPENING_LIMIT_MS)
    const withinLimit = <T>(running: Promise<T>) =>
      withTimeout(running, timeoutMs).catch((error) => {
        if (codeOf(error) === 'TIMEOUT') open.abort()
        throw error
      })
    if (!dryRun && changes.length > 0 && open.keepsParts) {
      keepsParts = await withinLimit(open.keepsParts(changes))
    }
    const result = await withinLimit(work(open))
    if (mode === 'write' && !dryRun) {
      await withinLimit(open.commit()).catch((error) => {
        throw isBroken(error) ? outcomeUnknown(error) : error
      })
    }
    return result
  } catch (error) {
    throw inWords(error, target.config, timeoutMs, keepsParts)
  } finally {
    // Nobody waits for the end: the answer goes first. A connection may still come after everybody has given it up.
    setImmediate(() => void opening.then((open) => open.close()).catch(() => {}))
  }
}

/** For a server that takes a connection and then says nothing. */
const OPENING_LIMIT_MS = 30_000

/** Of a change in tables without transactions. */
const PARTS_KEPT = '这个表不支持事务，改动可能已经做了一部分，请先查询确认'

const BROKEN = /^(TIMEOUT|ECONNRESET|EPIPE|ETIMEDOUT|PROTOCOL_CONNECTION_LOST|57P0[1-3]|08\w{3})$/
/** How drivers say it without a code. What a database says of a statement may quote any word. */
const BROKEN_IN_WORDS =
  /^(Connection terminated|Client (has encountered|was closed)|Can't add new command|The program that reads)/
const REFUSED = /^(ECONNREFUSED|ENOENT|EHOSTUNREACH|ENETUNREACH)$/
const TIMED_OUT = /^(57014|ER_QUERY_TIMEOUT|ER_QUERY_INTERRUPTED)$/
/** One of the engines has no code for it that its driver knows. */
const TIMED_OUT_IN_WORDS = /^Query execution was interrupted/
const NOT_LET_IN = /^(password authentication failed|access denied for user .* \(using password)/i
const CERTIFICATE = /CERT|SIGNATURE|UNABLE_TO_|ERR_TLS|SSL_ERROR/

const isBroken = (error: unknown) =>
  BROKEN.test(codeOf(error) ?? '') || BROKEN_IN_WORDS.test(messageOf(error))

/** Whether a statement has never begun: something in it is written wrongly, or isn't there. */
const isFaulty = (error: unknown) => String((error as { sqlState?: unknown }).sqlState).startsWith('42')

/** What a driver says, for people. A statement's own fault the database tells best. */
function inWords(
  error: unknown,
  { host, port }: DatabaseConfig,
  timeoutMs: number,
  keepsParts: boolean,
): AppError {
  const effect = keepsParts ? PARTS_KEPT : '没有任何改动'
  if (codeOf(error) === 'TIMEOUT') return tookTooLong(timeoutMs, effect)
  if (error instanceof AppError) return error
  // Of a host with several addresses each has failed.
  const cause = error instanceof AggregateError ? error.errors[0] : error
  const code = codeOf(cause) ?? ''
  const address = `${host}:${port}`
  if (TIMED_OUT.test(code) || TIMED_OUT_IN_WORDS.test(messageOf(cause))) return tookTooLong(timeoutMs, effect)
  if (REFUSED.test(code))
    return failure(`连接不上数据库 ${address}，请检查地址和端口，以及数据库是否在运行。`, cause)
  if (/^(ENOTFOUND|EAI_AGAIN)$/.test(code)) return failure(`找不到数据库主机 ${host}。`, cause)
  if (code === 'ETIMEDOUT' || /^(timeout expired|connect ETIMEDOUT)/.test(messageOf(cause))) {
    return failure(`连接数据库 ${address} 超时。`, cause)
  }
  if (CERTIFICATE.test(code)) return failure(`数据库 ${address} 的证书无法验证：${messageOf(cause)}`, cause)
  if (NOT_LET_IN.test(messageOf(cause))) {
    return failure(`数据库拒绝了登录，请检查用户名和密码：${messageOf(cause)}`, cause)
  }
  // A pool has one code for whatever it refuses, and says what it was.
  if (isBroken(cause) && code !== '08P01') return failure(`与数据库的连接中断了，${effect}。`, cause)
  const said = messageOf(cause) || code
  return failure(keepsParts && !isFaulty(cause) ? `${said}（${PARTS_KEPT}）` : said, cause)
}

const failure = (message: string, cause: unknown) =>
  new AppError('DATABASE_ERROR', message, { statusCode: 400, cause })

const tookTooLong = (timeoutMs: number, effect: string) =>
  new AppError('DATABASE_TIMEOUT', `数据库在 ${timeoutMs / 1000} 秒内没有完成，已中止，${effect}。`, {
    statusCode: 400,
  })

/** The answer to a commit was lost, not necessarily the commit. */
const outcomeUnknown = (cause: unknown) =>
  new AppError(
    'DATABASE_OUTCOME_UNKNOWN',
    '提交时与数据库的连接中断了：改动可能已经生效。请先查询确认，不要直接重试。',
    {
      statusCode: 400,
      cause,
    },
  )
