import { expand } from 'brace-expansion'
import type { Word, WordPart } from 'unbash'

/** One word as the shell hands it to a program, as far as that can be known without running anything. */
export interface ShellWord {
  /** With quotes and escapes removed and known variables filled in; what is unknown stands as it was written. */
  text: string
  /** Holds something that only the running shell knows. */
  isDynamic: boolean
  /** As it was written, for messages. */
  source: string
}

/** The values of variables that the command itself sets; several for the variable of a loop. */
export type ShellVariables = ReadonlyMap<string, readonly string[]>

/** Beyond this a list of words tells nothing new, and variables within variables would grow without end. */
const WORD_LIMIT = 200
const TEXT_LIMIT = 100_000

interface Field {
  text: string
  isDynamic: boolean
}

/** A word in the making: a variable without quotes may end it and begin further ones. */
type Fields = readonly Field[]

/** The words that one written word becomes. */
export function expandWord(word: Word, variables: ShellVariables): ShellWord[] {
  const parts = word.parts ?? [{ type: 'Literal', value: word.value } as WordPart]
  let readings: readonly Fields[] = [[{ text: '', isDynamic: false }]]
  for (const part of parts) readings = appendPart(readings, part, variables)
  const fields = readings.flatMap((reading) =>
    reading.length === 1 ? reading : reading.filter((field) => field.text !== ''),
  )
  const hasBraces = parts.some((part) => part.type === 'BraceExpansion')
  const words = hasBraces
    ? fields.flatMap(({ text, isDynamic }) =>
        expand(text, { max: WORD_LIMIT }).map((expanded) => ({ text: expanded, isDynamic })),
      )
    : fields
  return words.slice(0, WORD_LIMIT).map((field) => ({ ...field, source: word.text }))
}

function appendPart(
  readings: readonly Fields[],
  part: WordPart,
  variables: ShellVariables,
): readonly Fields[] {
  switch (part.type) {
    case 'Literal':
    case 'SingleQuoted':
    case 'AnsiCQuoted':
      return appendText(readings, part.value)
    case 'DoubleQuoted':
    case 'LocaleString': {
      let quoted = readings
      for (const child of part.parts) {
        const values = valuesOf(child, variables)
        if (child.type === 'Literal') quoted = appendText(quoted, child.value)
        else if (values) quoted = values.flatMap((value) => appendText(quoted, value)).slice(0, WORD_LIMIT)
        else quoted = appendText(quoted, child.text, true)
      }
      return quoted
    }
    case 'SimpleExpansion':
    case 'ParameterExpansion': {
      const values = valuesOf(part, variables)
      if (!values) return appendText(readings, part.text, true)
      const split = values.flatMap((value) => {
        const [first = '', ...others] = value.split(/\s+/, WORD_LIMIT)
        return appendText(readings, first).map((fields) => [
          ...fields,
          ...others.map((text) => ({ text, isDynamic: false })),
        ])
      })
      return split.slice(0, WORD_LIMIT)
    }
    case 'CommandExpansion':
    case 'ArithmeticExpansion':
    case 'ProcessSubstitution':
      return appendText(readings, part.text, true)
    default:
      // Patterns of file names and braces.
      return appendText(readings, part.text)
  }
}

function appendText(readings: readonly Fields[], text: string, isDynamic = false): readonly Fields[] {
  return readings.map((fields) => {
    const last = fields.at(-1)!
    if (last.text.length + text.length > TEXT_LIMIT)
      return [...fields.slice(0, -1), { ...last, isDynamic: true }]
    return [...fields.slice(0, -1), { text: last.text + text, isDynamic: last.isDynamic || isDynamic }]
  })
}

function valuesOf(part: WordPart, variables: ShellVariables): readonly string[] | undefined {
  if (part.type === 'SimpleExpansion') return variables.get(part.text.slice(1))
  const isPlain =
    part.type === 'ParameterExpansion' && !part.operation && !part.prefix && part.index === undefined
  return isPlain ? variables.get(part.parameter) : undefined
}
