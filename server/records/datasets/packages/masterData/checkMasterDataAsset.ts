/*
 * Checks one master-data asset against the ids and hashes that its files state about one another,
 * and describes a checked asset in words. The path leads from the registry entry to the
 * deployment, from there to the manifest, and on to the listed files and the status file; each
 * step supplies the path or hash that the next one needs. An asset and its release are returned
 * only when every check has held; otherwise the call throws. The description for the assistant's
 * memory goes through the same check first. Nothing is written here.
 */
import { posix } from 'node:path'
import { canonicalJson, contentHash } from '../../../../base/data/canonicalJson.ts'
import {
  type Asset,
  assetFormat,
  deploymentFormat,
  invalidPackage,
  joinPackagePath,
  type ListedFile,
  manifestFormat,
  parseFormat,
  parseMasterDataNamespace,
  readFormat,
  readListedFile,
  readPackageFile,
  registryFormat,
  statusFormat,
} from './packageFile.ts'

/** Whose package it must be. */
interface AssetQuestion {
  masterRoot: string
  assetId: string
  /**
   * Compared strictly, so null matches only an asset whose own org_id is null.
   */
  orgId: string | null
  /**
   * The catalogue sync passes its user id here, which is 'default' when none was given.
   */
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
  /**
   * Null when the deployment file states no id.
   */
  deploymentId: string | null
  /**
   * Relative to the master root, as is releasePath: 'releases/R1/manifest.json' gives
   * 'releases/R1'.
   */
  manifestPath: string
  manifestSha256: string
  /** The folder of the manifest. */
  releasePath: string
  /** By their paths inside the release. */
  files: ReadonlyMap<string, ListedFile>
}

const REGISTRY = 'registry.json'

/**
 * The entries are held against the asset format later, one asset at a time. As a Map they can be
 * looked up by any id without meeting names that plain objects inherit.
 */
export async function readRegistry(masterRoot: string) {
  const { schema, assets } = readFormat(registryFormat, await readPackageFile(masterRoot, REGISTRY), REGISTRY)
  const namespace = parseMasterDataNamespace(schema)
  if (!namespace) throw invalidPackage('Invalid master-data registry schema')
  return { namespace, assets: new Map(Object.entries(assets)) }
}

/** Follows the fingerprints from the registry to the last file. Any fault refuses the whole asset. */
export async function checkMasterDataAsset(question: AssetQuestion): Promise<CheckedAsset> {
  const { masterRoot, assetId } = question
  // The registry is read again for each asset, so the asset is judged by the present entry even if
  // the caller listed the ids earlier.
  const { namespace, assets } = await readRegistry(masterRoot)
  ensure(assets.has(assetId), `asset is not registered: ${assetId}`)
  const asset = parseFormat(assetFormat, assets.get(assetId), assetId)
  checkDescription(asset, question)
  const deployment = readFormat(
    deploymentFormat(namespace),
    await readPackageFile(masterRoot, asset.current_ref),
    asset.current_ref,
  )
  // current_ref is only a path, so the file it leads to must itself name the asset it belongs to.
  ensure(deployment.asset_id === assetId, 'asset mismatch in the deployment')
  return { namespace, asset, release: await checkRelease(masterRoot, namespace, asset, deployment) }
}

/**
 * Compares the registry entry with what the caller expects, before any file of the release is
 * read.
 */
function checkDescription(asset: Asset, { assetId, orgId, ownerId, workspaceId }: AssetQuestion): void {
  const { asset_id, scope, maintenance_workspace_id, maintenance_workspace_name, datasets } = asset
  ensure(asset_id === assetId, 'asset mismatch in the registry')
  ensure(scope.org_id === orgId, 'organization mismatch')
  ensure(asset.owner_id === ownerId, 'owner mismatch')
  ensure(workspaceId === undefined || maintenance_workspace_id === workspaceId, 'workspace mismatch')
  ensure(new Set(datasets).size === datasets.length, 'dataset listed twice')
  const description = { asset_id, scope, maintenance_workspace_id, maintenance_workspace_name, datasets }
  // The hash covers just these five fields. current_ref is not among them, so a new release leaves
  // the description hash as it is, while a change of datasets or workspace alters it.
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
  // The deployment vouches for the manifest, and the manifest for the listed files, so a changed
  // byte in any of them breaks the chain.
  const manifestBytes = await readListedFile(masterRoot, manifestFile)
  const manifest = readFormat(manifestFormat(namespace), manifestBytes, manifestPath)
  ensure(manifest.release_id === deployment.release_id, 'release mismatch in the manifest')
  ensure(isSame(manifest.scope, asset.scope), 'scope mismatch in the manifest')

  const releasePath = posix.dirname(manifestPath)
  const files = new Map<string, ListedFile>()
  for (const { path, sha256 } of manifest.files) {
    // The map is keyed by the path as the manifest writes it, while the value holds the path from
    // the master root: 'data/roster.json' leads to 'releases/R1/data/roster.json'.
    const file = { path: joinPackagePath(releasePath, path), sha256 }
    // Read only for the check of its hash; the bytes are dropped.
    await readListedFile(masterRoot, file)
    files.set(path, file)
  }
  const listed = (path: string) => {
    const file = files.get(path)
    if (!file) throw invalidPackage(`Master-data file is not listed in the manifest: ${path}`)
    return file
  }

  // The status file has to be listed as well, so its hash is covered like that of the data.
  const statusFile = listed(manifest.validation.path)
  const statusBytes = await readListedFile(masterRoot, statusFile)
  const status = readFormat(statusFormat(namespace), statusBytes, statusFile.path)
  ensure(status.release_id === manifest.release_id, 'release mismatch in the status file')
  ensure(isSame(status.scope, asset.scope), 'scope mismatch in the status file')
  // A status file that says nothing about the audit counts as ready; any state other than 'ready'
  // refuses the asset.
  ensure((status.capabilities?.audit?.state ?? 'ready') === 'ready', 'audit not ready')

  const released = manifest.datasets.map((dataset) => dataset.dataset_id)
  // Both sides are sorted because arrays are compared in order. sort may change released, which
  // map has just created, but asset.datasets must keep its order for the callers. As the registry
  // lists no dataset twice, a repeated one in the manifest fails here too.
  ensure(isSame(released.sort(), asset.datasets.toSorted()), 'dataset mismatch in the manifest')
  for (const { path } of manifest.datasets) {
    // The status must have been given for exactly these bytes: the hash of its input has to equal
    // the one in the manifest.
    ensure(status.input_hashes[path] === listed(path).sha256, `hash mismatch in the status file: ${path}`)
  }
  const { release_id: releaseId, deployment_id: deploymentId = null } = deployment
  return { releaseId, deploymentId, manifestPath, manifestSha256, releasePath, files }
}

/**
 * Canonical JSON makes the order of keys irrelevant.
 */
const isSame = (a: unknown, b: unknown) => canonicalJson(a) === canonicalJson(b)

function ensure(isRight: boolean, fault: string): void {
  if (!isRight) throw invalidPackage(`Master-data ${fault}`)
}

/** What the assistant may tell its memory about an asset: that it exists and where, never what stands in it. */
export interface AssetInspection {
  assetId: string
  namespace: string
  /** The fingerprint of the description as the registry states it, by which its maintainer names it too. */
  descriptionHash: string
  text: string
}

/** Checks an asset from end to end and describes it; fails with what is wrong. */
export async function inspectMasterDataAsset({
  datasetLabels,
  ...question
}: Required<AssetQuestion> & {
  datasetLabels?: ReadonlyMap<string, string> | null
}): Promise<AssetInspection> {
  const { namespace, asset } = await checkMasterDataAsset(question)
  return {
    assetId: asset.asset_id,
    namespace,
    descriptionHash: asset.description_hash,
    text: describe(asset, datasetLabels ?? new Map()),
  }
}

function describe(asset: Asset, labels: ReadonlyMap<string, string>): string {
  const { org_id, entity_id, book_id, business_domain } = asset.scope
  // Parts of the scope without a value are left out, label included.
  const scope = [
    ['组织', org_id],
    ['主体', entity_id],
    ['账簿', book_id],
    ['业务领域', business_domain],
  ].flatMap(([name, value]) => (value ? `${name} ${value}` : []))
  // With a label this reads 员工花名册（roster）, without one just roster.
  const datasets = asset.datasets.map((id) => (labels.has(id) ? `${labels.get(id)}（${id}）` : id))
  // Each line has its runs of whitespace, line breaks included, reduced to one space before
  // joining. A workspace name with a line break in it therefore can't add a line of its own.
  return [
    `主数据资产 ${asset.asset_id} 由工作空间「${asset.maintenance_workspace_name}」（${asset.maintenance_workspace_id}）维护。`,
    `适用范围：${scope.join('，')}。`,
    `包含的数据：${datasets.join('、') || '无'}。`,
    '这里只说明有哪些数据、由谁维护；要用其中的内容时，请读取当前的主数据，不要凭这段说明作答。',
  ]
    .map((line) => line.replace(/\s+/g, ' '))
    .join('\n')
}
