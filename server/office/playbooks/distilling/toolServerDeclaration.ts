import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { isSecretName } from '../../../base/text/redaction.ts'
import type { ToolServerDeclaration } from '../manifest/manifest.ts'

/** A tool server as somebody has configured it here, or as a playbook declares it. */
export interface ToolServerEntry {
  name: string
  type?: string | undefined
  command?: string | undefined
  args?: readonly string[] | undefined
  url?: string | undefined
  env?: Readonly<Record<string, unknown>> | undefined
  headers?: Readonly<Record<string, unknown>> | undefined
  envRequired?: readonly string[] | undefined
}

export interface DeclarationNeeds {
  mcp: { withoutSecrets(entry: Record<string, unknown>): Record<string, unknown> }
}

export interface DeclaredServer {
  declaration: ToolServerDeclaration
  envKeys: string[]
  headerKeys: string[]
  /** A secret stood among its arguments or in its address: whoever gets the playbook has to fill it in there. */
  hasLostSecret: boolean
}

/** Anything shorter is a switch, and stands in other words. */
const SHORTEST_SECRET = 6
export const LEFT_OUT = 'REDACTED'
/** A key may begin with one of these signs, too. */
const IS_SWITCH = /^--|^-.$/

/**
 * What may be told of a tool server: how it starts, and the names of what it has to be given. Servers of playbooks and
 * those at work are compared in this form, in which the same server always looks the same.
 */
export function toMcpDeclaration(needs: DeclarationNeeds, entry: ToolServerEntry): DeclaredServer {
  const [envKeys, headerKeys] = [entry.env, entry.headers].map(keysOf) as [string[], string[]]
  const envRequired = [...new Set([...envKeys, ...headerKeys, ...(entry.envRequired ?? [])])].sort()
  const type = (entry.type || (entry.url ? 'http' : 'stdio')) as NonNullable<ToolServerDeclaration['type']>
  const told = needs.mcp.withoutSecrets({ args: entry.args ?? [], url: entry.url ?? '' })
  const ownSecrets = secretsOf(entry)
  const withoutOwn = (text: string) =>
    ownSecrets.reduce((left, secret) => left.replaceAll(secret, LEFT_OUT), text)
  const args = (told.args as unknown[]).map((each) => withoutOwn(String(each)))
  const url = withoutOwn(textOf(told.url))
  return {
    declaration: {
      name: entry.name.trim(),
      type,
      ...(type === 'stdio' && entry.command && { command: entry.command }),
      ...(type === 'stdio' && args.length > 0 && { args }),
      ...(type !== 'stdio' && url && { url }),
      ...(envRequired.length > 0 && { envRequired }),
    },
    envKeys,
    headerKeys,
    hasLostSecret:
      type === 'stdio' ? args.some((each, at) => each !== entry.args?.[at]) : url !== textOf(entry.url),
  }
}

const keysOf = (values: ToolServerEntry['env']) =>
  Object.keys(recordOf(values)).filter((key) => key.trim() !== '')

/** What people have typed in for it under a telling name. */
export const secretsOf = ({ env, headers }: Pick<ToolServerEntry, 'env' | 'headers'>): string[] =>
  [env, headers].flatMap((values) =>
    Object.entries(recordOf(values)).flatMap(([name, value]) =>
      isSecretName(name) && typeof value === 'string' && value.length >= SHORTEST_SECRET ? value : [],
    ),
  )

/**
 * The arguments of a release, with what was left out of them as it stands here, each once: after the same argument, since
 * others may have come or gone, or at the same place, or the only one that is left.
 */
export function fillIn(args: readonly string[], present: readonly string[]): string[] {
  const left = new Set(present.keys())
  /** Nobody has filled these in. */
  const said = args.filter((each) => !each.includes(LEFT_OUT))
  return args.map((each, at) => {
    const parts = each.split(/\[?REDACTED\]?/)
    if (parts.length === 1) return each
    const isWhole = parts.join('') === ''
    const fits = (text: string) =>
      isWhole
        ? !IS_SWITCH.test(text) && !said.includes(text)
        : text.startsWith(parts[0]!) && text.endsWith(parts.at(-1)!)
    const places = [...left].filter((place) => fits(present[place]!))
    const isAtSame = present.length === args.length && places.includes(at)
    const place =
      places.find((place) => present[place - 1] === args[at - 1]) ??
      (isAtSame ? at : places.length === 1 ? places[0]! : -1)
    left.delete(place)
    return present[place] ?? each
  })
}
