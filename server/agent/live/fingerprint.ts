/** What an agent process got with its start and can't be given later, by the name of each dimension. */
export type Fingerprint = Readonly<Record<string, unknown>>

/** Names the first dimension in which they differ; null when the process can serve. */
export function diffFingerprints(held: Fingerprint, wanted: Fingerprint): string | null {
  const names = new Set([...Object.keys(held), ...Object.keys(wanted)])
  return [...names].find((name) => held[name] !== wanted[name]) ?? null
}
