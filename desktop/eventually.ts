import { expect } from 'vitest'

/** Waits for what other processes are doing; a busy machine takes its time. */
export const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 })
