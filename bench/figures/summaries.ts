/*
 * Times the first page of session summaries in a workspace with a gigabyte of transcripts, beside
 * a bare process reading only the files that belong on that page. The files are written once;
 * before each of its turns the own side adds to the shown ones, untimed.
 */
import { appendFileSync } from 'node:fs'
import type { Figure } from '../figure.ts'
import { besideBareServer } from '../parts/besideBareServer.ts'
import { askBare } from '../parts/serverProcess.ts'
import { writeTranscript } from '../parts/transcripts.ts'
import { unpacked } from '../parts/unpacked.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const TRANSCRIPTS = 2000
const TRANSCRIPT_BYTES = 500_000
const SHOWN = 20

export const summaries: Figure = {
  name: 'summaries',
  what: `first page of session summaries, ${TRANSCRIPTS} transcripts`,
  unit: 'ms',
  goal: { atMost: 3 },

  measure: () =>
    besideBareServer(async (server, bare) => {
      const { key, folder } = await server.addWorkspace('harvest')
      const now = Date.now()
      // Each ended a minute before the one ahead of it, so the first 20 files are the newest 20.
      const files = Array.from({ length: TRANSCRIPTS }, (_, index) =>
        writeTranscript(server, folder, {
          id: crypto.randomUUID(),
          bytes: TRANSCRIPT_BYTES,
          endedAt: now - index * 60_000,
        }),
      )
      const shown = files.slice(0, SHOWN)
      const path = `/api/projects/${encodeURIComponent(key)}/sessions/summary?limit=${SHOWN}`

      return await takeTurns(25, {
        async ours() {
          // Each has gone on since the server read it.
          for (const file of shown) appendFileSync(file, '\n')
          return timeOf(async () => {
            const answer = await server.request('GET', path, undefined, unpacked)
            const page = (await answer.json()) as { sessions: object[]; total: number }
            // The page holds 20 while the total still has to count all 2000, so an answer that
            // left out the older ones would fail here.
            if (page.sessions.length !== SHOWN || page.total !== TRANSCRIPTS)
              throw new Error('Sessions are missing')
          })
        },
        bare: () => timeOf(() => askBare(bare, 'bytes', shown)),
      })
    }),
}
