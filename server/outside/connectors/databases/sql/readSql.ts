import { refusal } from '../../refusal.ts'

export type SqlDialect = 'postgresql' | 'mysql' | 'sqlite'

export interface SqlToken {
  kind: 'word' | 'quoted' | 'text' | 'number' | 'sign'
  /** Lower-case and without quotes, as names are compared. */
  name: string
  /** Where it begins and ends in the statement. */
  from: number
  to: number
}

/** A statement as the database reads it. */
export interface SqlStatement {
  dialect: SqlDialect
  /** Without comments, each of which has left a blank. */
  sql: string
  /** The same with every literal text empty: what stands here are words of the statement. */
  blanked: string
  tokens: readonly SqlToken[]
}

type Rule = [kind: SqlToken['kind'] | 'blank' | 'comment' | 'refused', pattern: RegExp]

const NAME = String.raw`[A-Za-z_\u0080-\uffff][\w$\u0080-\uffff]*`
const NUMBER = /(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/y
const PLAIN_TEXT = /'(?:[^']|'')*'/y
const BACKTICKS = /`(?:[^`]|``)*`/y
const BLOCK_COMMENT = /\/\*[\s\S]*?\*\//y

/**
 * What each engine takes for what, the first that fits. Nothing may be a comment here and a statement there, or the
 * other way round: sessions are opened so that the engines keep to these rules, whatever their settings.
 */
const RULES: Readonly<Record<SqlDialect, readonly Rule[]>> = {
  postgresql: [
    ['comment', /--[^\n\r]*/y],
    // A text with backslashes that goes on in the next line, and names that are written in codes.
    [
      'refused',
      /[eE]'(?:[^'\\]|\\[\s\S]|'')*'(?:[ \t\f]|--[^\n\r]*(?=[\n\r]))*[\n\r](?:\s|--[^\n\r]*[\n\r])*'|[uU]&"/y,
    ],
    ['text', /[eE]'(?:[^'\\]|\\[\s\S]|'')*'/y],
    ['text', PLAIN_TEXT],
    ['text', /\$(?:[A-Za-z_\u0080-\uffff][\w\u0080-\uffff]*)?\$/y],
    ['quoted', /"(?:[^"]|"")*"/y],
    ['word', new RegExp(NAME, 'y')],
    ['number', NUMBER],
  ],
  mysql: [
    // Its contents would be executed.
    ['refused', /\/\*M?!/y],
    ['comment', /#[^\n]*|--(?=[\s\x01-\x1f\x7f]|$)[^\n]*/y],
    ['comment', BLOCK_COMMENT],
    ['text', /'(?:[^'\\]|\\[\s\S]|'')*'|"(?:[^"\\]|\\[\s\S]|"")*"/y],
    ['quoted', BACKTICKS],
    ['number', /\d+[eE][+-]?\d+/y],
    ['word', /\d*[A-Za-z_$\u0080-\uffff][\w$\u0080-\uffff]*/y],
    ['number', NUMBER],
  ],
  sqlite: [
    ['comment', /--[^\n]*/y],
    ['comment', BLOCK_COMMENT],
    ['text', PLAIN_TEXT],
    ['quoted', /"(?:[^"]|"")*"|\[[^\]]*\]/y],
    ['quoted', BACKTICKS],
    ['word', new RegExp(NAME, 'y')],
    ['number', NUMBER],
  ],
}

const BLANKS: Rule = ['blank', /[ \t\n\r\f\v]+/y]
/** Whatever begins like this and fitted no rule above has no end. */
const UNFINISHED = /\/\*|['"`]/y

/** Fails for a statement that can't be read for certain. */
export function readSql(text: string, dialect: SqlDialect): SqlStatement {
  // Drivers end a statement here.
  if (text.includes('\0')) throw refusal('SQL contains a character that no statement may have')
  const tokens: SqlToken[] = []
  let sql = ''
  let blanked = ''
  for (let at = 0; at < text.length; ) {
    const { kind, length } = partAt(text, at, dialect)
    const part = text.slice(at, at + length)
    at += length
    if (kind === 'comment' || kind === 'blank') {
      const blank = kind === 'comment' ? ' ' : part
      if (sql !== '') sql += blank
      if (blanked !== '') blanked += blank
      continue
    }
    const from = sql.length
    sql += part
    blanked += kind === 'text' ? "''" : part
    tokens.push({ kind, name: nameOf(kind, part), from, to: sql.length })
  }
  return { dialect, sql: sql.trimEnd(), blanked: blanked.trimEnd(), tokens }
}

function partAt(
  text: string,
  at: number,
  dialect: SqlDialect,
): { kind: Exclude<Rule[0], 'refused'>; length: number } {
  if (dialect === 'postgresql' && text.startsWith('/*', at)) {
    return { kind: 'comment', length: nestedComment(text, at) }
  }
  for (const [kind, pattern] of [BLANKS, ...RULES[dialect]]) {
    pattern.lastIndex = at
    const found = pattern.exec(text)?.[0]
    if (!found) continue
    if (kind === 'refused') throw refusal(`SQL may not be written with ${found.slice(0, 3)}`)
    if (!found.startsWith('$') || kind !== 'text') return { kind, length: found.length }
    // The text ends where the same mark stands again.
    const end = text.indexOf(found, at + found.length)
    if (end === -1) throw unfinished()
    return { kind, length: end + found.length - at }
  }
  UNFINISHED.lastIndex = at
  if (UNFINISHED.test(text)) throw unfinished()
  return { kind: 'sign', length: 1 }
}

function nestedComment(text: string, from: number): number {
  const marks = /\/\*|\*\//g
  marks.lastIndex = from
  let depth = 0
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    depth += mark[0] === '/*' ? 1 : -1
    if (depth === 0) return marks.lastIndex - from
  }
  throw unfinished()
}

const unfinished = () => refusal('SQL ends inside a quotation or a comment')

/** Quotation marks inside a name are doubled where they are also its limits. */
function nameOf(kind: SqlToken['kind'], part: string): string {
  if (kind !== 'quoted' && kind !== 'text') return part.toLowerCase()
  const mark = part[0] === '[' ? ']' : part[0]!
  return part
    .slice(1, -1)
    .replaceAll(mark + mark, mark)
    .toLowerCase()
}
