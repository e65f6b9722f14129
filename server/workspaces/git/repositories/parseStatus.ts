export interface StatusEntry {
  /** From the top of the repository; an untracked folder ends in "/". */
  path: string
  /** Two letters: what differs between the last commit and the index, and between the index and the file. */
  code: string
}

/** Reads what `git status --porcelain -z` prints: names stand there as they are, whatever they consist of. */
export function parseStatus(output: string): StatusEntry[] {
  const entries: StatusEntry[] = []
  // What stands behind the last end mark was cut off.
  const records = output.split('\0').slice(0, -1).values()
  for (const record of records) {
    const code = record.slice(0, 2)
    entries.push({ path: record.slice(3), code })
    // The old name of a file follows its new one.
    if (/[RC]/.test(code)) records.next()
  }
  return entries
}
