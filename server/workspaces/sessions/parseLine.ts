import { isRecord } from '../../../contracts/isRecord.ts'
import { parseJson } from '../../base/jsonValues.ts'
import type { TranscriptEntry } from './transcriptEntry.ts'

interface ParsedLine {
  entries: TranscriptEntry[]
  /** What could not be parsed: the rest of a line that is still being written, or was cut by a crash. */
  remainder: string
}

/** The entries of one line: one, or several when the line break between two was never written. */
export function parseLine(line: string): ParsedLine {
  const entries: TranscriptEntry[] = []
  const take = (value: unknown) => {
    if (isRecord(value)) entries.push(value)
  }
  let rest = line.trim()
  while (rest !== '') {
    const whole = parseJson(rest)
    if (whole !== undefined) {
      take(whole)
      return { entries, remainder: '' }
    }
    const end = endOfFirstObject(rest)
    const first = end === -1 ? undefined : parseJson(rest.slice(0, end))
    if (first === undefined) return { entries, remainder: rest }
    take(first)
    rest = rest.slice(end).trim()
  }
  return { entries, remainder: '' }
}

/** The place after the first object; a brace inside a string closes nothing. */
function endOfFirstObject(text: string): number {
  let depth = 0
  for (let at = 0; at < text.length; at++) {
    switch (text[at]) {
      case '"':
        at = endOfString(text, at)
        if (at === -1) return -1
        break
      case '{':
        depth++
        break
      case '}':
        depth--
        if (depth <= 0) return at + 1
    }
  }
  return -1
}

/** The place of the quotation mark that closes the string which opens here. */
function endOfString(text: string, opening: number): number {
  for (let end = text.indexOf('"', opening + 1); end !== -1; end = text.indexOf('"', end + 1)) {
    let before = end
    while (text[before - 1] === '\\') before--
    if ((end - before) % 2 === 0) return end
  }
  return -1
}
