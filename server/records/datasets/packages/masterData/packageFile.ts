import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, open, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { AppError, codeOf } from '../../../../base/errors.ts'
import { normalizeDatasetId } from '../../../ledger/cites.ts'
import { parseRowsJson } from '../../writes/parseRowsJson.ts'

const MAX_FILE_BYTES = 32 * 1024 * 1024

/** A file that a package names, with the fingerprint that its contents must have. */
export interface ListedFile {
  path: string
  sha256: string
}

/** SHA-256 of bytes or of a text, as 64 lower-case hexadecimal digits. */
export function masterDataHash(contents: string | Uint8Array): string {
  return createHash('sha256').update(contents).digest('hex')
}

/** Whatever is wrong with a package of master data, in words for whoever maintains it. */
export function invalidPackage(message: string, cause?: unknown): AppError {
  return new AppError('MASTER_DATA_INVALID', message, { statusCode: 422, cause })
}

/** True for a path that stays below the folder that it is joined to. */
export function isPackagePath(path: string): boolean {
  return !path.includes('\\') && path.split('/').every((part) => !['', '.', '..'].includes(part))
}

/** Paths inside a release are relative to the folder of its manifest, which may be the root. */
export function joinPackagePath(folder: string, path: string): string {
  return folder === '.' ? path : `${folder}/${path}`
}

/** The bytes of a file below the master-data root. Packages come from outside, so no path and no link leads away. */
export async function readPackageFile(masterRoot: string, path: string): Promise<Buffer> {
  if (!isPackagePath(path)) throw invalidPackage('Invalid master-data path')
  try {
    return await readBelow(masterRoot, path)
  } catch (error) {
    // The system's own words would name a folder of this machine.
    if (!['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) throw error
    throw invalidPackage(`Master-data file is missing: ${path}`, error)
  }
}

async function readBelow(masterRoot: string, path: string): Promise<Buffer> {
  let target = await realpath(masterRoot)
  for (const part of path.split('/')) {
    target = join(target, part)
    if ((await lstat(target)).isSymbolicLink()) {
      throw invalidPackage('Master-data symlinks are not allowed')
    }
  }
  const file = await open(target, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    if ((await file.stat()).size > MAX_FILE_BYTES) {
      throw invalidPackage('Master-data metadata/file exceeds size limit')
    }
    return await file.readFile()
  } finally {
    await file.close()
  }
}

/** The same for a file whose fingerprint is known: other contents are refused. */
export async function readListedFile(masterRoot: string, { path, sha256 }: ListedFile): Promise<Buffer> {
  const bytes = await readPackageFile(masterRoot, path)
  if (masterDataHash(bytes) !== sha256) throw invalidPackage(`Master-data hash mismatch: ${path}`)
  return bytes
}

export function parsePackageJson(bytes: Uint8Array, path: string): unknown {
  try {
    return parseRowsJson(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch (cause) {
    throw invalidPackage(`Master-data file is no JSON: ${path}`, cause)
  }
}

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
