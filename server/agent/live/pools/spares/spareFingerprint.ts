/** What a process got with its start and can't be given later, by the name of each dimension. */
export type SpareFingerprint = Readonly<Record<string, unknown>>

/** Names a dimension in which they differ. */
export type DiffFingerprints = (expected: SpareFingerprint, actual: SpareFingerprint) => string | null

export const defaultDiff: DiffFingerprints = (expected, actual) => {
  const names = new Set([...Object.keys(expected), ...Object.keys(actual)])
  return [...names].sort().find((name) => expected[name] !== actual[name]) ?? null
}
