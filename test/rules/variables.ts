/** Ways in which the code asks for an environment variable; what follows an assignment isn't asked for. */
const READS = [
  /\bvariables\??\.([A-Z][A-Z0-9_]*)\b(?! = )/g,
  /(?:(?<![\w.])|\bprocess\.)(?:env|agentEnv)\.([A-Z][A-Z0-9_]*)\b(?! = )/g,
  /\bvariables, '([A-Z][A-Z0-9_]*)'/g,
  /\bdisabledFlag: '([A-Z][A-Z0-9_]*)'/g,
  /\w\[`([A-Z][A-Z0-9_]*\$\{[^`]*\}[A-Z0-9_]*)`\](?! = )/g,
]
const TAKEN_APART = /\{([^{}]*)\}(?:: (?:Variables\b|Environment\['variables'\])| = (?:\w+\.)*variables\b)/g
const BY_NAME = /\b(?:variables|hostEnv|env)\[\w+\](?! = )/
const BY_CONSTANT = /\b(?:variables|hostEnv|env)\[([A-Z][A-Z0-9_]*)\](?! = )/g
const NAMES = /'([A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+)'|^ +([A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+): '/gm

/** The environment variables that the code reads; a part of a name that is only known later is an ellipsis. */
export function readVariables(files: Map<string, string>): Set<string> {
  const names = new Set<string>()
  const everything = [...files.values()].join('\n')
  for (const [, constant] of everything.matchAll(BY_CONSTANT)) {
    const name = new RegExp(`\\b${constant} = '([A-Z0-9_]+)'`).exec(everything)?.[1]
    if (name) names.add(name)
  }
  for (const text of files.values()) {
    for (const way of READS) {
      for (const [, name] of text.matchAll(way)) names.add(name!.replace(/\$\{.*\}/, '…'))
    }
    for (const [, taken] of text.matchAll(TAKEN_APART)) {
      for (const [name] of taken!.matchAll(/\b[A-Z][A-Z0-9_]+\b/g)) names.add(name)
    }
    // Names that are looked up from a list stand in the same file as texts.
    if (BY_NAME.test(text)) {
      for (const [, quoted, key] of text.matchAll(NAMES)) names.add((quoted ?? key)!)
    }
  }
  return names
}

/** What the code reads and the document doesn't name, or the other way round. */
export function findVariableFaults(files: Map<string, string>, document: string): string[] {
  const read = readVariables(files)
  const entries = [...document.matchAll(/^- ((?:`[^`]+`(?:, )?)+):/gm)].map(([, names]) => names!)
  const named = new Set(entries.flatMap((names) => names.split(', ').map((name) => name.slice(1, -1))))
  return [
    ...[...read.difference(named)].map((name) => `Read, but missing in docs/settings.md: ${name}`),
    ...[...named.difference(read)].map((name) => `In docs/settings.md, but read nowhere: ${name}`),
  ]
}
