/*
 * Times how long delivering a folder takes beside git adding, committing and archiving the same
 * folder. Both sides share one folder and one counter: each turn first rewrites all files,
 * untimed, and then times its own work on them. The deliveries are closed before the server that
 * they belong to is stopped.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startServer } from '../../test/kit/startServer.ts'
import type { Figure } from '../figure.ts'
import { createBareGit } from '../parts/bareGit.ts'
import { installed } from '../parts/installation.ts'
import { openDeliveries } from '../parts/openDeliveries.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const FILES = 2000

export const delivery: Figure = {
  name: 'delivery',
  what: `delivering a folder of ${FILES} files; git writing and reading them`,
  unit: 'ms',
  goal: { atMost: 2 },

  async measure() {
    const server = await startServer(installed)
    try {
      await server.signIn()
      const { key: projectName, folder: workspacePath } = await server.addWorkspace('report')
      const folder = join(workspacePath, 'out')
      mkdirSync(folder)
      let changes = 0
      /** What was there before costs neither of them anything. */
      const writeAll = () => {
        // The count stands in every line, so each round changes all 2000 files. With unchanged
        // text git would have nothing to commit and would end with an error.
        changes++
        for (let file = 0; file < FILES; file++) {
          writeFileSync(join(folder, `${file}.txt`), `Line of ${file}, written ${changes}\n`.repeat(100))
        }
      }
      writeAll()
      const deliveries = openDeliveries(server.variables, { projectName, workspacePath })
      const git = await createBareGit(join(tmpdir(), 'bare-repository'), folder)
      try {
        return await takeTurns(7, {
          ours() {
            writeAll()
            return timeOf(() => deliveries.deliver({ kind: 'directory', root: 'out', entry: '0.txt' }))
          },
          // The commit alone would only store the files; the archive reads them all out again,
          // into a tar that each turn overwrites.
          bare() {
            writeAll()
            return timeOf(async () => {
              await git.run('add', '-A')
              await git.run('commit', '--quiet', '-m', 'a report')
              await git.run('archive', '--format=tar', '--output', join(tmpdir(), 'read.tar'), 'HEAD')
            })
          },
        })
      } finally {
        await deliveries.close()
      }
    } finally {
      await server.stop()
    }
  },
}
