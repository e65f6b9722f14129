import { z } from 'zod'
import { normalizeDatasetId } from '../../datasetId.ts'
import { invalidPackage, parsePackageJson } from './packageFile.ts'

/**
 * The files of a package, as the skill writes them that maintains it: what is read of them here. All of one asset
 * carry the same namespace, which is the skill's own.
 */

const id = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/)
const hash = z.string().regex(/^[0-9a-f]{64}$/)
const datasetId = z.string().refine((value) => value !== '' && normalizeDatasetId(value) === value)
const name = z.string().nullish()

const scope = z.looseObject({ org_id: z.string(), entity_id: name, book_id: name, business_domain: name })

export const registryFormat = z.object({ schema: z.string(), assets: z.record(z.string(), z.unknown()) })

/** An entry of the registry. */
export const assetFormat = z.object({
  asset_id: id,
  scope,
  maintenance_workspace_id: z.string(),
  maintenance_workspace_name: z.string(),
  datasets: z.array(datasetId),
  owner_id: z.string(),
  current_ref: z.string(),
  description_hash: hash,
})

export type Asset = z.infer<typeof assetFormat>

export const deploymentFormat = (namespace: string) =>
  z.object({
    schema: z.literal(`${namespace}/deployment.v1`),
    asset_id: id,
    deployment_id: id.nullish(),
    release_id: id,
    manifest_path: z.string(),
    manifest_sha256: hash,
  })

/** Its paths are relative to its own folder. */
export const manifestFormat = (namespace: string) =>
  z.object({
    schema: z.literal(`${namespace}/release.v1`),
    release_id: id,
    scope,
    files: z.array(z.object({ path: z.string(), sha256: hash })),
    datasets: z.array(z.object({ dataset_id: datasetId, path: z.string() })),
    validation: z.object({ path: z.string() }),
  })

/** What the maintainer's own checks have found, and of which data. */
export const statusFormat = (namespace: string) =>
  z.object({
    schema: z.literal(`${namespace}/master-status.v1`),
    release_id: id,
    scope,
    input_hashes: z.record(z.string(), hash),
    capabilities: z.object({ audit: z.object({ state: z.string() }).nullish() }).nullish(),
  })

/** The namespace in the `schema` of a registry; null when the text is of something else. */
export function parseMasterDataNamespace(schema: string): string | null {
  return /^([a-z0-9][a-z0-9_-]{0,63})\/registry\.v1$/.exec(schema)?.[1] ?? null
}

export function readFormat<Format extends z.ZodType>(format: Format, bytes: Uint8Array, path: string) {
  return parseFormat(format, parsePackageJson(bytes, path), path)
}

export function parseFormat<Format extends z.ZodType>(format: Format, value: unknown, place: string) {
  const read = format.safeParse(value)
  if (read.success) return read.data
  const { path, message } = read.error.issues[0]!
  throw invalidPackage(`Invalid master-data file: ${[place, ...path].join(' › ')}: ${message}`)
}
