/*
 * Looks up the engine for a database by name; the engines are put together once, and the returned
 * function only reads them.
 */
import type { Environment } from '../../../../base/environment.ts'
import { refusal } from '../../refusal.ts'
import type { DatabaseEngine } from './engine.ts'
import { mysql } from './mysql.ts'
import { postgresql } from './postgresql.ts'
import { createSqlite } from './sqlite.ts'

/** Fails for an engine that nobody has built a bridge to. */
export function createGetDatabaseEngine(env: Environment): (name: string) => DatabaseEngine {
  const engines = new Map(Object.entries({ postgresql, mysql, sqlite: createSqlite(env) }))
  // A Map knows just its own keys, so "constructor" is refused like any unknown name.
  return (name) => {
    const engine = engines.get(name)
    if (engine) return engine
    throw refusal(`Unsupported database engine: ${name}`)
  }
}
