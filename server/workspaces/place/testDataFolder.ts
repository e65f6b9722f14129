import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import Sqlite from 'better-sqlite3'

export interface TestDataFolder {
  path: string
  /** Its key, with which those of its workspaces begin. */
  key: string
  /** Texts and bytes as they are, everything else as JSON; `null` makes a folder. */
  write(files: Record<string, unknown>): void
  read(file: string): string
  json(file: string): unknown
  sql(file: string, ...statements: string[]): void
  rows(file: string, query: string): unknown[]
  remove(): void
}

/** A data folder with just what a test needs, in a folder of its own. */
export function createTestDataFolder(name = 'root'): TestDataFolder {
  const parent = mkdtempSync(join(tmpdir(), 'relocation-test-'))
  const path = join(parent, name)
  mkdirSync(path)
  const inDatabase = <T>(file: string, work: (database: Sqlite.Database) => T): T => {
    mkdirSync(dirname(join(path, file)), { recursive: true })
    const database = new Sqlite(join(path, file))
    try {
      return work(database)
    } finally {
      database.close()
    }
  }
  const read = (file: string) => readFileSync(join(path, file), 'utf8')
  return {
    path,
    key: path.slice(1).replaceAll('/', '-'),
    write(files) {
      for (const [file, contents] of Object.entries(files)) {
        mkdirSync(contents === null ? join(path, file) : dirname(join(path, file)), { recursive: true })
        if (contents === null) continue
        const isPlain = typeof contents === 'string' || Buffer.isBuffer(contents)
        writeFileSync(join(path, file), isPlain ? contents : JSON.stringify(contents))
      }
    },
    read,
    json: (file) => JSON.parse(read(file)),
    sql: (file, ...statements) => inDatabase(file, (database) => void database.exec(statements.join(';\n'))),
    rows: (file, query) => inDatabase(file, (database) => database.prepare(query).raw().all()),
    remove: () => rmSync(parent, { recursive: true, force: true }),
  }
}
