/*
 * Times reading the whole history of one large transcript over the server's route, beside a bare
 * process that goes through the entries of the same file. The first read serves to measure the
 * growth of the server's memory, and only then do the timed turns begin.
 */
import type { Figure } from '../figure.ts'
import { besideBareServer } from '../parts/besideBareServer.ts'
import { growthDuring } from '../parts/memoryOf.ts'
import { askBare } from '../parts/serverProcess.ts'
import { writeTranscript } from '../parts/transcripts.ts'
import { unpacked } from '../parts/unpacked.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const TRANSCRIPT_BYTES = 200_000_000
/**
 * Less than a third of the transcript's 200 MB, so a server that held the whole file at once would
 * miss it.
 */
const MEMORY_LIMIT_MB = 64

export const history: Figure = {
  name: 'history',
  what: 'history of a transcript of 200 MB',
  unit: 'ms',
  goal: { atMost: 2 },

  measure: () =>
    besideBareServer(async (server, bare) => {
      const { key, folder } = await server.addWorkspace('harvest')
      const id = crypto.randomUUID()
      const file = writeTranscript(server, folder, { id, bytes: TRANSCRIPT_BYTES, endedAt: Date.now() })
      const path = `/api/projects/${encodeURIComponent(key)}/sessions/${id}/messages`
      const read = async () => {
        const answer = await server.request('GET', path, undefined, unpacked)
        if (!answer.ok) throw new Error(await answer.text())
        // Waits for the last byte, so the time covers the whole answer and not only its headers.
        await answer.arrayBuffer()
      }
      // The first time, since the memory that a server has taken once it mostly keeps.
      const value = await growthDuring(server.process, read)
      const measured = await takeTurns(7, {
        ours: () => timeOf(read),
        bare: () => timeOf(() => askBare(bare, 'entries', [file])),
      })
      return { ...measured, also: [{ what: 'memory up by', value, unit: 'MB', below: MEMORY_LIMIT_MB }] }
    }),
}
