import { readSql, type SqlDialect, type SqlToken } from './readSql.ts'
import { containsName } from './sqlGuard.ts'
import { findTables } from './statementTables.ts'

/** A view, with its columns in lower case. */
export interface StoredView {
  /** The statement behind it; null where the connector's user may not read it. */
  definition: string | null
  /** Without a definition only those that no table has. */
  columns: readonly string[]
}

/**
 * The names under which views show what stands in sensitive columns, together with those columns themselves. What a view
 * counts or sums is nobody's value.
 */
export function withRenamedColumns(
  views: readonly StoredView[],
  sensitive: Iterable<string>,
  dialect: SqlDialect,
): ReadonlySet<string> {
  const hidden = new Set(sensitive)
  const read = views.map(({ definition, columns }) => ({
    columns,
    text: definition?.toLowerCase() ?? null,
    outputs: definition === null ? null : outputsOf(definition, dialect),
  }))
  // A view may show another one's columns.
  for (let known = -1; known !== hidden.size; ) {
    known = hidden.size
    for (const { text, columns, outputs } of read) {
      const isHidden = (name: string) => name === WHOLE_ROW || hidden.has(name)
      const isTouched = text === null || [...hidden].some((name) => containsName(text, name))
      const renamed = outputs?.filter(({ from }) => from.some(isHidden)).map(({ name }) => name)
      for (const name of renamed ?? (isTouched ? columns : [])) hidden.add(name)
    }
  }
  return hidden
}

/** A column that a SELECT puts out, and every name that it is made of. */
interface Output {
  name: string
  from: readonly string[]
}

/** Stands for all columns of a table at once. */
const WHOLE_ROW = '*'
const SET_OPERATIONS = ['union', 'intersect', 'except']
const ENDS_LIST = ['from', 'into', 'where', 'group', 'order', 'limit', ...SET_OPERATIONS]

/** Those of every SELECT in a definition; null when its text doesn't tell under which names they leave it. */
function outputsOf(definition: string, dialect: SqlDialect): Output[] | null {
  try {
    const statement = readSql(definition, dialect)
    const start = statement.tokens.findIndex(({ name }) => name === 'select' || name === 'with')
    // Columns may get their names in a list of their own: behind the view, an entry of a WITH or a table.
    const isNamedApart = statement.tokens.slice(0, start).some(({ name }) => name === '(')
    if (
      isNamedApart ||
      findTables(statement).renamesColumns ||
      /\)\s*as\s+(not\s+)?(materialized\s*)?\(/i.test(statement.blanked)
    ) {
      return null
    }
    return readLists(statement.tokens.slice(start))
  } catch {
    return null
  }
}

function readLists(tokens: readonly SqlToken[]): Output[] | null {
  const outputs: Output[] = []
  /** The list that gives a UNION its names, by the depth of parentheses. */
  const naming = new Map<number, readonly Output[]>()
  let depth = 0
  let continued = 0
  for (const [at, { kind, name }] of tokens.entries()) {
    if (kind === 'sign' && name === '(') depth++
    if (kind === 'sign' && name === ')') naming.delete(depth--)
    if (kind !== 'word' || name !== 'select') continue
    const list = listFrom(tokens, at + 1).map(toOutput)
    if (!list.every((output) => output !== null)) return null
    const isContinued = tokens.slice(Math.max(0, at - 2), at).some(isSetOperation)
    if (isContinued) continued++
    const names = (isContinued && naming.get(depth)) || list
    if (names !== list && !areAlike(names, list)) return null
    naming.set(depth, names)
    outputs.push(...list.map(({ from }, index) => ({ name: names[index]!.name, from })))
  }
  // The other half may stand in parentheses, or be none that has a list.
  return continued === tokens.filter(isSetOperation).length ? outputs : null
}

const isSetOperation = ({ kind, name }: SqlToken) => kind === 'word' && SET_OPERATIONS.includes(name)

/** Whether the columns of two lists stand behind each other in the same places. */
const areAlike = (one: readonly Output[], other: readonly Output[]) =>
  one.length === other.length && ![...one, ...other].some(({ name }) => name === WHOLE_ROW)

/** What stands between the commas, up to the end of the list. */
function listFrom(tokens: readonly SqlToken[], start: number): SqlToken[][] {
  const items: SqlToken[][] = [[]]
  let depth = 0
  for (const token of tokens.slice(start)) {
    const isSign = token.kind === 'sign'
    if (isSign && token.name === '(') depth++
    if (isSign && token.name === ')') depth--
    if (depth < 0 || (depth === 0 && token.kind === 'word' && ENDS_LIST.includes(token.name))) break
    if (depth === 0 && isSign && token.name === ',') items.push([])
    else items.at(-1)!.push(token)
  }
  return items
}

/** Null for something worked out that has no name. */
function toOutput(item: readonly SqlToken[]): Output | null {
  const last = item.at(-1)
  const before = item.at(-2)
  if (!last) return null
  if (last.name === '*' && last.kind === 'sign') return { name: WHOLE_ROW, from: [] }
  if (last.kind === 'sign' || last.kind === 'number' || last.name === 'end') return null
  const isNamed = before?.kind === 'word' && before.name === 'as'
  const isColumn = item.length === 1 || before?.name === '.'
  const expression = isNamed ? item.slice(0, -2) : isColumn ? item : item.slice(0, -1)
  return { name: last.name, from: isCount(expression) ? [] : namesIn(expression) }
}

const namesIn = (tokens: readonly SqlToken[]) =>
  tokens
    .filter(({ kind, name }, at) => kind === 'word' || kind === 'quoted' || isWholeRow(name, tokens[at - 1]))
    .map(({ name }) => name)

const isWholeRow = (name: string, before: SqlToken | undefined) => name === WHOLE_ROW && before?.name === '.'

/** Whether the whole of it is one count or sum, as another type perhaps. */
function isCount([first, ...rest]: readonly SqlToken[]): boolean {
  if (first?.name !== 'count' && first?.name !== 'sum') return false
  let depth = 0
  const end = rest.findIndex(({ kind, name }) => {
    if (kind === 'sign') depth += name === '(' ? 1 : name === ')' ? -1 : 0
    return depth === 0
  })
  return rest.slice(end + 1).every(({ kind, name }) => kind === 'word' || name === ':')
}
