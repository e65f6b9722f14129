/** An error as the log keeps it: with the way it came, where it knows it. */
export function describeError(error: unknown): string {
  if (error === undefined || error === null || error === '') return 'unknown error'
  if (!(error instanceof Error)) return String(error)
  return error.stack || error.message || String(error)
}
