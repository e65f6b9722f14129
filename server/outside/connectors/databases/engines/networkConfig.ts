/*
 * Prepares and opens connections for engines reached over a network. normalizeNetworkConfig turns
 * loose input into complete settings, and connectWithTls takes these and tries the engine's own
 * connect function, once or twice depending on the SSL mode.
 */
import { textOf } from '../../../../base/data/jsonValues.ts'
import { refusal } from '../../refusal.ts'
import { type DatabaseConfig, type DatabaseTarget, SSL_MODES, type SslMode } from './engine.ts'

const CONNECTION_TIMEOUT_MS = 10_000

export interface NetworkConfig extends DatabaseConfig {
  host: string
  port: number
  database: string
  username: string
  sslMode: SslMode
  connectionTimeoutMs: number
}

export function normalizeNetworkConfig(
  label: string,
  config: Record<string, unknown>,
  { port, schemaOf }: { port: number; schemaOf(database: string): string },
): NetworkConfig {
  // Host, database and user have no fallback: the first one missing, in that order, is refused by
  // name.
  const textFor = (name: 'host' | 'database' | 'username') => {
    const value = textOf(config[name])
    if (value) return value
    throw refusal(`${label} ${name} is required`)
  }
  const [host, database, username] = [textFor('host'), textFor('database'), textFor('username')]
  return {
    host,
    port: positive(config.port, port),
    database,
    username,
    sslMode: SSL_MODES.find((mode) => mode === textOf(config.sslMode).toLowerCase()) ?? 'prefer',
    defaultSchema: textOf(config.defaultSchema) || schemaOf(database),
    connectionTimeoutMs: positive(config.connectionTimeoutMs, CONNECTION_TIMEOUT_MS),
    statementTimeoutMs: positive(config.statementTimeoutMs, 30_000),
  }
}

const positive = (value: unknown, fallback: number) => {
  const number = Number(value)
  // "3307.9" becomes 3307; 0, an empty text or "abc" gives the fallback.
  return Number.isFinite(number) && number >= 1 ? Math.trunc(number) : fallback
}

/** The certificate is looked at only in the modes that say so. */
export function tlsOptionsOf(mode: SslMode) {
  if (mode === 'disable') return undefined
  return { rejectUnauthorized: mode === 'verify-ca' || mode === 'verify-full' }
}

/** Connects as the mode says; "prefer" makes do without encryption where the server has none. */
export async function connectWithTls<Connection>(
  label: string,
  { config, password }: DatabaseTarget,
  connect: (config: NetworkConfig, password: string, mode: SslMode) => Promise<Connection>,
  isWithoutTls: (error: unknown) => boolean,
): Promise<Connection> {
  if (!password) throw refusal(`${label} password is missing`)
  // The cast checks nothing, so the config must have come from normalizeNetworkConfig.
  const target = config as NetworkConfig
  try {
    // The await matters: without it a failed connection would skip the catch, and "prefer" would
    // never try again.
    return await connect(target, password, target.sslMode)
  } catch (error) {
    // Other failures, such as a wrong password, are passed on without a second try.
    if (target.sslMode === 'disable' || !isWithoutTls(error)) throw error
    if (target.sslMode === 'prefer') return connect(target, password, 'disable')
    throw refusal(`当前 ${label} 服务端不支持 SSL。请把 SSL Mode 改为 prefer 或 disable 后重新测试连接。`)
  }
}
