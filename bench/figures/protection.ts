/*
 * Times a protection point after one small change in a large workspace, beside git adding and
 * committing the same change. Both work on one folder, and each turn writes its change before the
 * clock starts.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startServer } from '../../test/kit/startServer.ts'
import type { Figure } from '../figure.ts'
import { createBareGit } from '../parts/bareGit.ts'
import { installed } from '../parts/installation.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const FOLDERS = 500
const FILES_EACH = 100

export const protection: Figure = {
  name: 'protection',
  what: `protection point after one change in ${FOLDERS * FILES_EACH} files`,
  unit: 'ms',
  goal: { atMost: 1.3 },

  async measure() {
    const server = await startServer(installed)
    try {
      await server.signIn()
      const { key, folder } = await server.addWorkspace('archive')
      for (let index = 0; index < FOLDERS; index++) {
        // Twenty year folders with 25 cases each: case 43 lies in year 3.
        const inside = join(folder, `year ${index % 20}`, `case ${index}`)
        mkdirSync(inside, { recursive: true })
        for (let file = 0; file < FILES_EACH; file++) {
          writeFileSync(join(inside, `letter ${file}.txt`), `Letter ${file} of case ${index}\n`.repeat(20))
        }
      }
      let changes = 0
      // The rising number makes every text differ from the last, so there is something to commit
      // in each turn of either side.
      const change = () => writeFileSync(join(folder, 'notes.txt'), `${++changes} notes\n`)
      const protect = async () => {
        const snapshots = `/api/projects/${encodeURIComponent(key)}/snapshots`
        const { committed } = await server.json('POST', snapshots, { reason: 'a change' })
        if (!committed) throw new Error('The change was not seen')
      }
      // Untimed, since this first point has to take in all 50,000 files. The turns after it then
      // measure one changed file.
      await protect()
      const git = await createBareGit(join(tmpdir(), 'bare-repository'), folder)

      return await takeTurns(11, {
        ours() {
          change()
          return timeOf(protect)
        },
        bare() {
          change()
          return timeOf(async () => {
            await git.run('add', '-A')
            await git.run('commit', '--quiet', '-m', 'a change')
          })
        },
      })
    } finally {
      await server.stop()
    }
  },
}
