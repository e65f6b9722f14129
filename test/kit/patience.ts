/** How long whoever waits for an event gives it; `measureMachine.ts` knows how slow this machine is. */
export const PATIENCE_MS = 45_000 * Number(process.env.TEST_SLOWNESS || 1)
