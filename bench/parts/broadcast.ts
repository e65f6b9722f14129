/** What the two socket servers are told: to send a text so many times to everybody who listens. */
export interface Broadcast {
  text: string
  times: number
}

/** Sends each frame in a turn of its own, as they come from an agent that writes. */
export function onBroadcast(send: (text: string) => void): void {
  process.on('message', ({ text, times }: Broadcast) => {
    const next = (left: number) => {
      if (left === 0) return
      send(text)
      setImmediate(next, left - 1)
    }
    next(times)
  })
}
