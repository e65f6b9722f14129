/*
 * Turns one recorded run into many, in three places: transcripts, the notes in session-meta.json
 * and the rows of two databases. The name of the transcript gives the old conversation id, and
 * with it findRun gets the old run id. Transcripts and rows are copied by replacing the old ids
 * and times in their text. An index means the same conversation and minute everywhere, and in the
 * databases the same run.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { createAppPaths } from '../../server/base/appPaths.ts'
import { agentFolderName } from '../../server/workspaces/sessions/transcriptFolders.ts'

const MINUTE_MS = 60_000

interface Workspace {
  key: string
  folder: string
}

/**
 * Makes of the one run that a routine had in this workspace as many as it would have had with one each minute: their
 * rows and transcripts, and what an earlier release noted about their conversations. No server may run meanwhile.
 */
export function repeatRun(
  variables: Record<string, string>,
  { key, folder }: Workspace,
  minutes: number,
): void {
  const paths = createAppPaths(variables)
  const conversations = Array.from({ length: minutes }, () => crypto.randomUUID())
  const runs = conversations.map((_, index) => `run_of_minute_${index}`)
  // The start of the minute before the current one. At 12:05:30 it is 12:04, and with three
  // minutes the runs fall on 12:01, 12:02 and 12:03.
  const lastMinute = Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS - MINUTE_MS
  const timeOf = (index: number) => lastMinute - (minutes - index) * MINUTE_MS

  const transcripts = join(paths.getUserClaudeProjectsDir(), agentFolderName(folder))
  const [name] = readdirSync(transcripts).filter((each) => each.endsWith('.jsonl'))
  const original = name!.slice(0, -'.jsonl'.length)
  // Keeps the lines of user and assistant; the rest of the transcript is not copied.
  const words = readFileSync(join(transcripts, name!), 'utf8')
    .split('\n')
    .filter((line) => /"type":"(user|assistant)"/.test(line))
  const metadata: Record<string, object> = {}
  for (const [index, id] of conversations.entries()) {
    const time = new Date(timeOf(index))
    const text = words
      .map((line) => line.replaceAll(original, id))
      .map((line) => line.replace(/"timestamp":"[^"]+"/g, `"timestamp":"${time.toISOString()}"`))
    const file = join(transcripts, `${id}.jsonl`)
    writeFileSync(file, `${text.join('\n')}\n`)
    // The file's own date has to agree with the times inside it, or all copies would seem to be
    // from now.
    utimesSync(file, time, time)
    const displayNameSource = 'auto'
    metadata[id] = { employeeId: null, employeeName: null, displayName: `例行 ${index}`, displayNameSource }
  }
  const noted = join(paths.getUserClaudeProjectsDir(), key)
  mkdirSync(noted, { recursive: true })
  writeFileSync(join(noted, 'session-meta.json'), JSON.stringify(metadata, null, 2))

  const runsOfRoutines = join(folder, '.task', 'tasks.db')
  const run = findRun(runsOfRoutines, original)
  // Both databases get the same new ids and times, so that their rows still match each other.
  for (const path of [runsOfRoutines, join(paths.getSorvaneDir(), 'rundata.db')]) {
    repeatRows(path, { original, run, conversations, runs, timeOf })
  }
}

function findRun(path: string, conversation: string): string {
  const database = new Sqlite(path, { readonly: true })
  const sql = 'SELECT id FROM runs WHERE conversation_id = ?'
  const run = database.prepare<[string], string>(sql).pluck().get(conversation)
  database.close()
  if (!run) throw new Error('There is no run to repeat')
  return run
}

interface Repetition {
  /** The run that is there, and its conversation. */
  run: string
  original: string
  conversations: string[]
  runs: string[]
  timeOf(index: number): number
}

/** Whatever a table has about the run, it gets about each of the others, under their ids and at their times. */
function repeatRows(path: string, { original, run, conversations, runs, timeOf }: Repetition): void {
  const database = new Sqlite(path)
  database.pragma('foreign_keys = OFF')
  const tables = database
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite%'")
    .pluck()
    .all()
  database.transaction(() => {
    for (const table of tables) {
      // Reads all rows of the table before the first insert, so that copies are not copied again.
      for (const row of database.prepare<[], Record<string, unknown>>(`SELECT * FROM "${table}"`).all()) {
        // Numbers are given out anew.
        const fields = Object.entries(row).filter(
          ([column, value]) => column !== 'id' || typeof value === 'string',
        )
        const text = JSON.stringify(Object.fromEntries(fields))
        // An id counts in whatever kept column it stands, also inside longer text.
        if (!text.includes(run) && !text.includes(original)) continue
        const columns = fields.map(([column]) => `"${column}"`)
        const insert = database.prepare(
          `INSERT INTO "${table}" (${columns}) VALUES (${columns.map(() => '?')})`,
        )
        // The agent's run has an id of its own.
        const own = typeof row.run_id === 'string' ? row.run_id : run
        for (const [index, id] of conversations.entries()) {
          const time = new Date(timeOf(index)).toISOString()
          // Numbers and null stay as they are. Text gets the new time only if the whole value
          // looks like 2026-01-05T08:00:00.000Z; a timestamp in the middle of a sentence stays.
          const values = fields.map(([, value]) =>
            typeof value !== 'string'
              ? value
              : value
                  .replaceAll(original, id)
                  .replaceAll(own, runs[index]!)
                  .replace(/^\d{4}-\d\d-\d\dT.*Z$/, time),
          )
          insert.run(...values)
        }
      }
    }
  })()
  database.close()
}
