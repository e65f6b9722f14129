import type { ChildProcess } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** What a process has computed so far, as Linux counts it: in hundredths of a second. */
export function computingMsOf({ pid }: ChildProcess): number {
  const [, fields = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')
  const [user, system] = fields.split(' ').slice(11, 13).map(Number)
  return (user! + system!) * 10
}
