import { z } from 'zod'

/** Texts and ids: some clouds write ids as numbers, and an empty text says nothing. */
const text = z
  .union([z.string(), z.number()])
  .nullish()
  .transform((value) => String(value ?? '').trim() || null)

/** An id without which nobody knows who is meant. */
export const cloudId = text.pipe(z.string())

/** Null when the cloud sent no list at all, which is not an empty one. */
const entries = z.array(z.looseObject({})).nullable().default(null)

const aiSettings = z.object({
  api_key: text,
  base_url: text,
  model: text,
  auth_style: text,
  model_policy: z
    .object({ slots: z.record(z.string(), z.unknown()).default({}) })
    .nullable()
    .default(null),
  quota: z.number().nullable().default(null),
})

const contextPlane = z.object({
  provider: text,
  status: text,
  base_url: text,
  api_key: text,
  account_id: text,
  user_id: text,
})

const entitlementsSchema = z.object({
  org_id: cloudId,
  sub: cloudId,
  company_id: text,
  company_name: text,
  config_version: text,
  ai: aiSettings.nullable().default(null),
  context_plane: contextPlane.nullable().default(null),
  connectors: entries,
  connector_presets: entries,
  mcp_presets: entries,
  role_template: z.unknown().optional(),
  skills: entries,
  playbooks: z
    .array(z.looseObject({ catalog_id: text, manifest_hash: text, owner_company_id: text }))
    .nullable()
    .default(null),
})

/** What an organisation configures for one of its members. */
export interface KavroEntitlements extends z.infer<typeof entitlementsSchema> {
  /** The members that have lost an entry: what isn't in such a list may still be meant to be there. */
  incomplete: readonly string[]
}

/**
 * Fails for anything that doesn't say whose configuration it is. One malformed entry keeps nobody from signing
 * in: it's left out, and named to `report`.
 */
export function normalizeEntitlements(raw: unknown, report: (leftOut: string[]) => void): KavroEntitlements {
  const { data, error } = entitlementsSchema.safeParse(raw)
  if (data) return { ...data, incomplete: [] }
  // Of a list the whole entry goes: without one of its members it would be another.
  const paths = error.issues.map(({ path }) => path.slice(0, typeof path[1] === 'number' ? 2 : undefined))
  const entitlements = entitlementsSchema.parse(without(raw, paths))
  report([...new Set(paths.map((path) => path.join('.')))])
  return { ...entitlements, incomplete: [...new Set(paths.map(([name]) => String(name)))] }
}

type Path = readonly PropertyKey[]

/** A list of which nothing is left counts as not sent: it isn't known to be empty. */
function without(value: unknown, paths: readonly Path[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  const members = Object.entries(value).flatMap(([name, member]) => {
    const below = paths.filter(([first]) => String(first) === name).map((path) => path.slice(1))
    if (below.some((path) => path.length === 0)) return []
    return [[name, below.length === 0 ? member : without(member, below)] as const]
  })
  if (!Array.isArray(value)) return Object.fromEntries(members)
  return members.length === 0 ? undefined : members.map(([, member]) => member)
}
