import { refusal } from '../../refusal.ts'
import { readSql, type SqlStatement, type SqlToken } from './readSql.ts'

/** They run a statement that is given to them as a text, and do no more than that does. */
export const RUNS_TEXT = /^((query|cursor)_to_xml\w*|ts_stat|ts_rewrite|crosstab\w*|connectby|xpath_table)$/

/**
 * The functions that a statement calls, also in texts that are run in their turn. Fails for such a text that the
 * statement puts together: nobody can tell what it will be.
 */
export function calledFunctions({ sql, tokens, dialect }: SqlStatement): string[] {
  const isSign = (at: number, sign: string) => tokens[at]?.kind === 'sign' && tokens[at].name === sign
  return tokens.flatMap(({ kind, name }, at) => {
    if ((kind !== 'word' && kind !== 'quoted') || !isSign(at + 1, '(')) return []
    if (!RUNS_TEXT.test(name)) return name
    const called = [name]
    for (let next = at + 2; next < tokens.length && !isSign(next, ')'); next++) {
      const token = tokens[next]!
      if (token.kind === 'text') called.push(...calledFunctions(readSql(plainText(sql, token), dialect)))
      else if (!isPlain(token)) throw refusal(`${name} may only be given a plain text here`)
    }
    return called
  })
}

const isPlain = ({ kind, name }: SqlToken) =>
  kind === 'number' ||
  (kind === 'sign' ? [',', ':'].includes(name) : ['true', 'false', 'text'].includes(name))

/** As the database reads it: in the statement's own letters, without its quotation marks. */
function plainText(sql: string, { from, to }: SqlToken): string {
  const text = sql.slice(from, to)
  if (text.startsWith("'")) return text.slice(1, -1).replaceAll("''", "'")
  const mark = /^\$\w*\$/.exec(text)?.[0]
  if (mark) return text.slice(mark.length, -mark.length)
  throw refusal('A statement inside a statement may not be written with codes')
}
