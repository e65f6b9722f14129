/*
 * Delivers one large file and then times fetching it from the server, beside a bare server that
 * sends the same file from its path. The delivery is made once, before the turns, so only reading
 * is timed.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Figure } from '../figure.ts'
import { besideBareServer } from '../parts/besideBareServer.ts'
import { openDeliveries } from '../parts/openDeliveries.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const MEGABYTES = 200

export const download: Figure = {
  name: 'download',
  what: `a delivered file of ${MEGABYTES} MB`,
  unit: 'ms',
  goal: { atMost: 1.3 },

  measure: () =>
    besideBareServer(async (server, bare, token) => {
      const { key: projectName, folder: workspacePath } = await server.addWorkspace('films')
      const path = join(workspacePath, 'film.mp4')
      // Megabytes are decimal here: 200,000,000 bytes, the four letters repeated 50,000,000 times.
      writeFileSync(path, Buffer.alloc(MEGABYTES * 1_000_000, 'film'))
      const deliveries = openDeliveries(server.variables, { projectName, workspacePath })
      const { deliveryId } = await deliveries
        .deliver({ kind: 'file', path: 'film.mp4' })
        .finally(deliveries.close)
      const project = `${server.url}/api/projects/${encodeURIComponent(projectName)}`

      const read = async (url: string) => {
        const answer = await fetch(url, { headers: { authorization: `Bearer ${token}` } })
        let bytes = 0
        // Counts the chunks without keeping them, so the client's memory stays small. An error
        // answer fails as well, since its body has another length.
        for await (const chunk of answer.body!) bytes += chunk.length
        if (bytes !== MEGABYTES * 1_000_000) throw new Error(`There came ${bytes} bytes (${answer.status})`)
      }
      return takeTurns(11, {
        ours: () =>
          timeOf(() => read(`${project}/deliveries/${deliveryId}/revisions/1/content?path=film.mp4`)),
        bare: () => timeOf(() => read(`${bare.url}/file?path=${encodeURIComponent(path)}`)),
      })
    }),
}
