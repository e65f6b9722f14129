/*
 * Measures how fast a server sends frames to many open sockets, its own implementation beside a
 * bare one. Both audiences are opened once and serve all turns. A turn tells the server process to
 * broadcast and waits until the audience has heard the bytes that this must bring.
 */
import type { Figure } from '../figure.ts'
import { type Audience, openAudience } from '../parts/audience.ts'
import type { Broadcast } from '../parts/broadcast.ts'
import { useInstallation } from '../parts/installation.ts'
import { bareSockets, ownSockets, type ServerProcess, startProcess } from '../parts/serverProcess.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

const SOCKETS = 200
const FRAMES = 500

/** A piece of an answer, as pages get it while the agent writes. */
const text = JSON.stringify({
  type: 'claude-response-delta',
  sessionId: '6f1c8c1e-7a55-4d39-9f0e-0d6f3c7a1b2c',
  projectName: 'home-somebody-workspace-letters',
  clientRequestId: '0b8a4c0e-5a0b-4f4e-8a39-57b0c9a3c111',
  data: { blockKey: 'msg_01:0', text: 'and so the harvest was brought in before the rain. ' },
})
/** Behind four bytes of its own, as for every text of this length. */
const FRAME_BYTES = 4 + Buffer.byteLength(text)

export const sockets: Figure = {
  name: 'sockets',
  what: `frames to ${SOCKETS} sockets of one user`,
  unit: 'a second',
  goal: { atLeast: 0.7 },

  async measure() {
    const variables = await useInstallation()
    const own = await startProcess(ownSockets, variables)
    const bare = await startProcess(bareSockets)
    const login = { username: 'somebody', password: 'a long password' }
    const answer = await fetch(`${own.url}/api/auth/login`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(login),
    })
    const { token } = (await answer.json()) as { token: string }
    const toSocket = (server: ServerProcess) => `${server.url.replace('http', 'ws')}/ws?token=${token}`
    const ofOwn = await openAudience(toSocket(own), SOCKETS)
    const ofBare = await openAudience(toSocket(bare), SOCKETS)

    const rateOf = async (server: ServerProcess, audience: Audience) => {
      const time = await timeOf(async () => {
        server.process.send({ text, times: FRAMES } satisfies Broadcast)
        // Called in the same step as the sending, before this process can handle anything from a
        // socket, so no bytes arrive unnoticed in between.
        await audience.hear(FRAMES * FRAME_BYTES)
      })
      // Counts each frame once and not once for each socket: 500 frames in 250 ms are 2000 a
      // second.
      return (FRAMES * 1000) / time
    }
    try {
      return await takeTurns(15, { ours: () => rateOf(own, ofOwn), bare: () => rateOf(bare, ofBare) })
    } finally {
      // The audiences leave first, while their servers still run.
      await Promise.all([ofOwn.end(), ofBare.end()])
      await Promise.all([own.stop(), bare.stop()])
    }
  },
}
