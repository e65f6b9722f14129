import { posix } from 'node:path'
import { canonicalJson, contentHash } from '../../../../base/canonicalJson.ts'
import {
  invalidPackage,
  joinPackagePath,
  type ListedFile,
  readListedFile,
  readPackageFile,
} from './packageFile.ts'
import {
  type Asset,
  assetFormat,
  deploymentFormat,
  manifestFormat,
  parseFormat,
  parseMasterDataNamespace,
  readFormat,
  registryFormat,
  statusFormat,
} from './packageFormats.ts'

/** Whose package it must be. */
export interface AssetQuestion {
  masterRoot: string
  assetId: string
  orgId: string | null
  ownerId: string
  /** Where it must be maintained; anywhere when it isn't said. */
  workspaceId?: string
}

/** An asset whose every file is the one that its maintainer released. */
export interface CheckedAsset {
  namespace: string
  asset: Asset
  release: Release
}

export interface Release {
  releaseId: string
  deploymentId: string | null
  manifestPath: string
  manifestSha256: string
  /** The folder of the manifest. */
  releasePath: string
  /** By their paths inside the release. */
  files: ReadonlyMap<string, ListedFile>
}

const REGISTRY = 'registry.json'

export async function readRegistry(masterRoot: string) {
  const { schema, assets } = readFormat(registryFormat, await readPackageFile(masterRoot, REGISTRY), REGISTRY)
  const namespace = parseMasterDataNamespace(schema)
  if (!namespace) throw invalidPackage('Invalid master-data registry schema')
  return { namespace, assets: new Map(Object.entries(assets)) }
}

/** Follows the fingerprints from the registry to the last file. Any fault refuses the whole asset. */
export async function checkMasterDataAsset(question: AssetQuestion): Promise<CheckedAsset> {
  const { masterRoot, assetId } = question
  const { namespace, assets } = await readRegistry(masterRoot)
  ensure(assets.has(assetId), `asset is not registered: ${assetId}`)
  const asset = parseFormat(assetFormat, assets.get(assetId), assetId)
  checkDescription(asset, question)
  const deployment = readFormat(
    deploymentFormat(namespace),
    await readPackageFile(masterRoot, asset.current_ref),
    asset.current_ref,
  )
  ensure(deployment.asset_id === assetId, 'asset mismatch in the deployment')
  return { namespace, asset, release: await checkRelease(masterRoot, namespace, asset, deployment) }
}

function checkDescription(asset: Asset, { assetId, orgId, ownerId, workspaceId }: AssetQuestion): void {
  const { asset_id, scope, maintenance_workspace_id, maintenance_workspace_name, datasets } = asset
  ensure(asset_id === assetId, 'asset mismatch in the registry')
  ensure(scope.org_id === orgId, 'organization mismatch')
  ensure(asset.owner_id === ownerId, 'owner mismatch')
  ensure(workspaceId === undefined || maintenance_workspace_id === workspaceId, 'workspace mismatch')
  ensure(new Set(datasets).size === datasets.length, 'dataset listed twice')
  const description = { asset_id, scope, maintenance_workspace_id, maintenance_workspace_name, datasets }
  ensure(contentHash(description) === asset.description_hash, 'hash mismatch of the description')
}

async function checkRelease(
  masterRoot: string,
  namespace: string,
  asset: Asset,
  deployment: ReturnType<typeof deploymentFormat>['_output'],
): Promise<Release> {
  const { manifest_path: manifestPath, manifest_sha256: manifestSha256 } = deployment
  const manifestFile = { path: manifestPath, sha256: manifestSha256 }
  const manifestBytes = await readListedFile(masterRoot, manifestFile)
  const manifest = readFormat(manifestFormat(namespace), manifestBytes, manifestPath)
  ensure(manifest.release_id === deployment.release_id, 'release mismatch in the manifest')
  ensure(isSame(manifest.scope, asset.scope), 'scope mismatch in the manifest')

  const releasePath = posix.dirname(manifestPath)
  const files = new Map<string, ListedFile>()
  for (const { path, sha256 } of manifest.files) {
    const file = { path: joinPackagePath(releasePath, path), sha256 }
    await readListedFile(masterRoot, file)
    files.set(path, file)
  }
  const listed = (path: string) => {
    const file = files.get(path)
    if (!file) throw invalidPackage(`Master-data file is not listed in the manifest: ${path}`)
    return file
  }

  const statusFile = listed(manifest.validation.path)
  const statusBytes = await readListedFile(masterRoot, statusFile)
  const status = readFormat(statusFormat(namespace), statusBytes, statusFile.path)
  ensure(status.release_id === manifest.release_id, 'release mismatch in the status file')
  ensure(isSame(status.scope, asset.scope), 'scope mismatch in the status file')
  ensure((status.capabilities?.audit?.state ?? 'ready') === 'ready', 'audit not ready')

  const released = manifest.datasets.map((dataset) => dataset.dataset_id)
  ensure(isSame(released.sort(), asset.datasets.toSorted()), 'dataset mismatch in the manifest')
  for (const { path } of manifest.datasets) {
    ensure(status.input_hashes[path] === listed(path).sha256, `hash mismatch in the status file: ${path}`)
  }
  const { release_id: releaseId, deployment_id: deploymentId = null } = deployment
  return { releaseId, deploymentId, manifestPath, manifestSha256, releasePath, files }
}

const isSame = (a: unknown, b: unknown) => canonicalJson(a) === canonicalJson(b)

function ensure(isRight: boolean, fault: string): void {
  if (!isRight) throw invalidPackage(`Master-data ${fault}`)
}
