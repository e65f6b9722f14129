/*
 * Sets up a records layer beside a master-data folder for tests and fills that folder with
 * released packages. A test first takes the folder from createTestPackages, then hands it to
 * releasePackage as often as it needs releases. The files of a release are chained by hash: data
 * files go into the status and the manifest, the status into the manifest, the manifest into the
 * deployment. The registry in the root is shared by the assets and points at their deployments.
 * readFiles turns a folder back into text by path, which also lets a release find the registry of
 * an earlier one.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { BindingRow } from '../../../host/identity/binding.ts'
import { openDatasets, rosterSchema } from '../testDatasets.ts'
import { masterDataHash } from './masterData/packageFile.ts'

/** The records layer of an installation that belongs to "org-1", beside an empty master-data folder. */
export function createTestPackages() {
  const env = createTestEnvironment()
  const system = openDatasets(env)
  // The system and the test hold the same object, so a test that changes org_id here changes what
  // getBinding answers from then on.
  const binding = { org_id: 'org-1' } as BindingRow
  system.identity = { kavroDb: { getBinding: () => binding }, currentEpoch: () => null }
  const masterRoot = join(env.paths.getUserDataDir(), 'master-data')
  mkdirSync(masterRoot, { recursive: true })
  return { env, system, datasets: system.datasets, binding, masterRoot }
}

/** As the skill declares it that keeps the roster in a package and has it written out for its scripts. */
export const rosterDeclaration = {
  id: 'roster',
  label: '员工花名册',
  declaredBy: 'hr-skill',
  businessKey: 'employee_id',
  schema: rosterSchema,
  package: { file: 'data/roster.json', rows: 'employees' },
  materialize: { file: 'roster.json', envelope: { schema: 'hr-skill/roster.v1', rows: 'employees' } },
}

interface PackageContents {
  releaseId?: string
  assetId?: string
  orgId?: string
  /** The contents of each dataset's file, by the dataset's id. */
  data?: Record<string, unknown>
}

/** Releases a package as its maintainer does: files first, and each fingerprint where the next file needs it. */
export function releasePackage(
  masterRoot: string,
  { releaseId = 'R1', assetId = 'hr:main', orgId = 'org-1', data = {} }: PackageContents = {},
) {
  // The hash is taken from the very text that was written, so it matches the file until a test
  // edits that file afterwards.
  const write = (path: string, value: unknown) => {
    const text = JSON.stringify(value)
    mkdirSync(dirname(join(masterRoot, path)), { recursive: true })
    writeFileSync(join(masterRoot, path), text)
    return masterDataHash(text)
  }
  const scope = { org_id: orgId, entity_id: 'e-1', book_id: null, business_domain: 'hr' }
  const release = `releases/${releaseId}`
  const datasets = Object.keys(data)
  // The keys are relative to the release folder, not to the root: "roster" is written to
  // releases/R1/data/roster.json but listed as data/roster.json.
  const hashes = Object.fromEntries(
    datasets.map((id) => [`data/${id}.json`, write(`${release}/data/${id}.json`, data[id])]),
  )
  const status = {
    schema: 'hr-skill/master-status.v1',
    release_id: releaseId,
    scope,
    input_hashes: hashes,
    capabilities: { audit: { state: 'ready' } },
  }
  const statusHash = write(`${release}/status.json`, status)
  const manifestSha256 = write(`${release}/manifest.json`, {
    schema: 'hr-skill/release.v1',
    release_id: releaseId,
    scope,
    files: Object.entries({ ...hashes, 'status.json': statusHash }).map(([path, sha256]) => ({
      path,
      sha256,
    })),
    datasets: datasets.map((id) => ({ dataset_id: id, path: `data/${id}.json`, schema: 's', version: '1' })),
    validation: { path: 'status.json' },
  })
  // One file per asset: "hr:main" gives deployments/hr-main.json. A second release of the same
  // asset overwrites it, while the folder of the first one stays if its releaseId differs.
  const currentRef = `deployments/${assetId.replace(':', '-')}.json`
  write(currentRef, {
    schema: 'hr-skill/deployment.v1',
    asset_id: assetId,
    deployment_id: `D-${releaseId}`,
    release_id: releaseId,
    manifest_path: `${release}/manifest.json`,
    manifest_sha256: manifestSha256,
  })

  // The description is hashed before owner_id and current_ref join it in the registry, so those
  // two aren't covered by description_hash.
  const description = {
    asset_id: assetId,
    scope,
    maintenance_workspace_id: 'hr',
    maintenance_workspace_name: '人事',
    datasets,
  }
  // Assets released earlier into the same root are carried over; only the entry under this assetId
  // is replaced.
  const known = readFiles(masterRoot)['registry.json']
  const assets = known ? JSON.parse(known).assets : {}
  assets[assetId] = {
    ...description,
    owner_id: 'default',
    current_ref: currentRef,
    description_hash: contentHash(description),
  }
  write('registry.json', { schema: 'hr-skill/registry.v1', revision: 1, assets })
  return {
    manifestSha256,
    folder: join(masterRoot, release),
    registryPath: join(masterRoot, 'registry.json'),
  }
}

/** Every file below a folder with its contents, by its path; files behind links included. */
export function readFiles(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  )
  const paths = files.map((entry) => join(entry.parentPath, entry.name))
  // Cuts off the folder and one separator, so the folder must be given in normalised form without
  // a slash at its end.
  return Object.fromEntries(paths.map((path) => [path.slice(folder.length + 1), readFileSync(path, 'utf8')]))
}
