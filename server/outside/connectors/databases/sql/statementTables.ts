import type { SqlDialect, SqlStatement, SqlToken } from './readSql.ts'

/** What a statement reads and writes, as far as its text tells. */
export interface StatementTables {
  /** Every table, as "schema.table" where it is written so, and every function that stands for one. */
  references: readonly string[]
  /** Names that the statement itself gives to what it has put together. */
  derivedNames: ReadonlySet<string>
  /** Whether a list gives the columns of a table other names. */
  renamesColumns: boolean
  /** Whether some rows may pass through the statement without a word of what they contain. */
  passesWholeRows: boolean
  /** Of a UNION drivers name the origin of one half only. */
  hasSetOperation: boolean
  /**
   * What may show the contents of any table, whichever is named: a function, or a catalogue that quotes others.
   */
  readsAnything: string | null
}

/** What is known between two parentheses. */
interface Scope {
  /** Whether a statement has begun: only there FROM names tables, and not a part of a date. */
  isStatement: boolean
  /** Whether a comma parts tables. */
  listsTables: boolean
  /** The names of a WITH that can be seen from here. */
  named: Set<string>
  /** The entry of a WITH that is written between these parentheses. */
  defines?: string
  /** Whether the whole stands for a table. */
  isTable: boolean
  /** Whether the next entry of a WITH may begin. */
  awaitsEntry: boolean
  isRecursive: boolean
}

const STATEMENTS = ['select', 'values', 'show', 'delete', 'update', 'insert']
const SET_OPERATIONS = ['union', 'intersect', 'except', 'minus']
const AFTER_TABLES = ['where', 'group', 'order', 'having', 'limit']
/**
 * After these a comma parts something else than tables. Only words stand here that the engine takes for no name:
 * a column "offset" in a condition must not hide the tables behind it.
 */
const ENDS_TABLES: Readonly<Record<SqlDialect, readonly string[]>> = {
  postgresql: [...AFTER_TABLES, 'offset', 'fetch', 'window', 'returning', 'for'],
  mysql: [...AFTER_TABLES, 'set'],
  sqlite: AFTER_TABLES,
}
/** They follow a table, and are no other name of it. */
const NO_ALIAS = [
  ...['on', 'using', 'join', 'left', 'right', 'inner', 'full', 'cross', 'natural', 'tablesample'],
  ...['set', 'select', 'values', 'default', 'with', ...SET_OPERATIONS],
]
/** Words between a statement's first word and its table; no table can have such a name there. */
const BEFORE_TABLE: Readonly<Record<SqlDialect, readonly string[]>> = {
  postgresql: ['only', 'lateral'],
  mysql: ['low_priority', 'high_priority', 'delayed', 'ignore'],
  sqlite: [],
}
/** They run SQL that stands in a text, or read the files in which tables lie. */
const READS_ANYTHING =
  /^((query|table|schema|database|cursor)_to_xml\w*|dblink\w*|ts_stat|ts_rewrite|crosstab\w*|connectby|xpath_table|load_file|pg_read_\w+)$/
/** Catalogues that quote the contents of other tables: as statistics, or in the statements of others. */
const QUOTES_OTHERS =
  /(^|\.)(pg_statistic|pg_stats|pg_stat_(get_)?(activity|statements)|sqlite_stat[34]|column_stat|events_statements|general_log|slow_log|processlist)/

/**
 * Finds the tables of a statement. Where it isn't sure it names something that is no table, so that a list of
 * allowed tables refuses too much rather than too little.
 */
export function findTables(statement: SqlStatement): StatementTables {
  const { tokens, dialect } = statement
  const references = new Set<string>()
  const derivedNames = new Set<string>()
  /** The names by which a whole row can be taken, and where they don't. */
  const rowNames = new Set<string>()
  const declarations = new Set<number>()
  const outer = [newScope()]
  let renamesColumns = false
  let passesWholeRows = false
  let hasStar = false
  let hasSetOperation = false
  /** Whether a table has to come next. */
  let expectsTable = false

  const isSign = (index: number, sign: string) =>
    tokens[index]?.kind === 'sign' && tokens[index].name === sign
  const isWord = (index: number, ...words: string[]) =>
    tokens[index]?.kind === 'word' && words.includes(tokens[index].name)
  const canBeName = ({ kind }: SqlToken) => kind !== 'sign' && (kind !== 'text' || dialect === 'sqlite')

  for (let at = 0; at < tokens.length; at++) {
    const scope = outer.at(-1)!
    const token = tokens[at]!
    if (isSign(at, '(')) {
      outer.push(openScope(scope))
      continue
    }
    if (isSign(at, ')')) {
      if (outer.length > 1) outer.pop()
      expectsTable = false
      const around = outer.at(-1)!
      if (scope.defines !== undefined) {
        around.named.add(scope.defines)
        derivedNames.add(scope.defines)
        around.awaitsEntry = isSign(at + 1, ',')
      } else if (scope.isTable) {
        const alias = aliasAfter(at)
        if (alias !== undefined) derivedNames.add(alias)
      }
      continue
    }
    if (scope.awaitsEntry) {
      if (isSign(at, ',') || isWord(at, 'recursive')) {
        scope.isRecursive ||= isWord(at, 'recursive')
        continue
      }
      const body = bodyOfEntry(at)
      if (body !== undefined) {
        outer.push({ ...openScope(scope), isTable: false, defines: token.name })
        if (scope.isRecursive) outer.at(-1)!.named.add(token.name)
        at = body
        continue
      }
      scope.awaitsEntry = false
    }
    if (expectsTable && canBeName(token)) {
      at = takeTable(at, scope)
      continue
    }
    if (isSign(at, ',')) expectsTable = scope.listsTables
    else if (isStar(at)) {
      hasStar = true
      passesWholeRows ||= outer.length > 1 || isCarriedOn(at)
    } else if (token.kind === 'word') takeWord(at, scope)
  }
  for (const { name } of tokens.filter((_, at) => isUnnamedSource(at))) references.add(name)
  const readsAnything =
    [...references].find((name) => READS_ANYTHING.test(name) || QUOTES_OTHERS.test(name)) ?? null
  passesWholeRows ||= renamesColumns || (hasStar && hasSetOperation) || tokens.some((_, at) => isWholeRow(at))
  return {
    references: [...references],
    derivedNames,
    renamesColumns,
    passesWholeRows,
    hasSetOperation,
    readsAnything,
  }

  function openScope(scope: Scope): Scope {
    const isTable = expectsTable
    return { ...newScope(), named: new Set(scope.named), isTable, listsTables: isTable }
  }

  function takeWord(at: number, scope: Scope): void {
    const word = tokens[at]!.name
    // Behind a point every word is a name.
    if (isSign(at - 1, '.')) return
    const isFirst = !scope.isStatement
    if (SET_OPERATIONS.includes(word)) hasSetOperation = true
    if (ENDS_TABLES[dialect].includes(word)) scope.listsTables = false

    if (word === 'with' && bodyOfEntry(isWord(at + 1, 'recursive') ? at + 2 : at + 1) !== undefined) {
      scope.awaitsEntry = true
    } else if (word === 'table' && (isFirst || isWord(at - 1, ...SET_OPERATIONS, 'all', 'distinct'))) {
      // Everything that is in it, as by a star.
      hasStar = true
      passesWholeRows ||= outer.length > 1
      scope.isStatement = true
      expectsTable = true
    } else if (STATEMENTS.includes(word)) {
      scope.isStatement = true
      // Elsewhere these words begin nothing: FOR UPDATE, ON CONFLICT DO UPDATE.
      expectsTable = isFirst && (word === 'update' || word === 'insert')
      scope.listsTables = expectsTable && word === 'update' && dialect === 'mysql'
    } else if (word === 'explain') {
      // One engine describes the table that is named here.
      expectsTable = dialect === 'mysql' && !isWord(at + 1, 'select', 'with', 'format', 'extended')
    } else if (word === 'into') {
      expectsTable = true
    } else if (beginsTables(at, scope)) {
      expectsTable = true
      scope.listsTables = true
    }
  }

  function beginsTables(at: number, scope: Scope): boolean {
    const isComparison = isWord(at - 1, 'distinct') && isWord(at - 2, 'is', 'not')
    if (isWord(at, 'from')) return scope.isStatement && !isComparison
    if (isWord(at, 'in')) return isWord(0, 'show')
    if (!scope.listsTables) return false
    // A join's own USING has a list of columns, and USE INDEX FOR JOIN one of indexes.
    if (isWord(at, 'using')) return !isSign(at + 1, '(')
    return isWord(at, 'join', 'straight_join') && !isWord(at - 1, 'for')
  }

  /** Takes the table that begins here, and answers where it ends. */
  function takeTable(from: number, scope: Scope): number {
    if (
      isWord(from, 'into', ...BEFORE_TABLE[dialect]) ||
      (isWord(from, 'lateral') && isSign(from + 1, '('))
    ) {
      return from
    }
    // INSERT OR IGNORE INTO
    if (dialect === 'sqlite' && isWord(from, 'or')) return from + 1
    expectsTable = false
    if (isWord(from, 'select', 'with', 'values', 'table')) {
      takeWord(from, scope)
      return from
    }
    let at = from
    const parts = [tokens[at]!.name]
    for (; isSign(at + 1, '.') && tokens[at + 2]; at += 2) parts.push(tokens[at + 2]!.name)
    const isNamedHere = parts.length === 1 && scope.named.has(parts[0]!)
    if (!isNamedHere) references.add(parts.join('.'))
    rowNames.add(parts.at(-1)!)
    declarations.add(at)
    const alias = aliasAfter(at)
    if (alias !== undefined) rowNames.add(alias)
    return at
  }

  /** The name that the table or subquery before is given. */
  function aliasAfter(end: number): string | undefined {
    const at = isWord(end + 1, 'as') ? end + 2 : end + 1
    const token = tokens[at]
    if (!token || token.kind === 'sign' || isWord(at, ...ENDS_TABLES[dialect], ...NO_ALIAS)) return undefined
    declarations.add(at)
    // Its columns may get other names, too.
    if (isSign(at + 1, '(')) renamesColumns = true
    return token.name
  }

  /** Where the parenthesis opens behind "name (columns) AS MATERIALIZED"; undefined for anything else. */
  function bodyOfEntry(from: number): number | undefined {
    let at = from + 1
    if (isSign(at, '(')) {
      while (at < tokens.length && !isSign(at, ')')) at++
      at++
    }
    if (!isWord(at, 'as')) return undefined
    at++
    while (isWord(at, 'not', 'materialized')) at++
    return isSign(at, '(') ? at : undefined
  }

  /** Whether rows come from here although nothing says FROM. */
  function isUnnamedSource(at: number): boolean {
    const { kind, name } = tokens[at]!
    if (isWord(at, 'processlist')) return isWord(0, 'show')
    return (kind === 'word' || kind === 'quoted') && READS_ANYTHING.test(name) && isSign(at + 1, '(')
  }

  /** Whether a star stands for columns, and for no product or count. */
  function isStar(at: number): boolean {
    const isBehind = isSign(at - 1, '.') || isSign(at - 1, ',') || isWord(at - 1, 'select', 'distinct', 'all')
    return isSign(at, '*') && isBehind
  }

  /** Whether something else is made of the columns than columns of the result. */
  function isCarriedOn(star: number): boolean {
    return !isSign(star + 1, ',') && !isWord(star + 1, 'from') && star + 1 < tokens.length
  }

  /** Whether the name of a table is used like that of a column; one engine answers its rows then. */
  function isWholeRow(at: number): boolean {
    const { kind, name } = tokens[at]!
    if (dialect !== 'postgresql' || (kind !== 'word' && kind !== 'quoted')) return false
    if (!rowNames.has(name) || declarations.has(at)) return false
    return !isSign(at - 1, '.') && !isSign(at + 1, '.') && !isWord(at - 1, 'as')
  }
}

const newScope = (): Scope => ({
  isStatement: false,
  listsTables: false,
  named: new Set(),
  isTable: false,
  awaitsEntry: false,
  isRecursive: false,
})
