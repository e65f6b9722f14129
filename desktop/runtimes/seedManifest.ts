import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../contracts/isRecord.ts'

/** Describes the runtimes in a seed: what they are, and for which machine. */
export type SeedManifest = Record<string, unknown>

/** Null for a manifest that is missing or can't be read: such a seed is copied again. */
export function readSeedManifest(seed: string): SeedManifest | null {
  try {
    const manifest: unknown = JSON.parse(readFileSync(join(seed, 'manifest.json'), 'utf8'))
    return isRecord(manifest) ? manifest : null
  } catch {
    return null
  }
}

/** Two seeds with the same identity hold the same; empty for no manifest. */
export function getRuntimeSeedIdentity(manifest: SeedManifest | null): string {
  if (!manifest) return ''
  const { schemaVersion, seedVersion, platform, arch } = manifest
  const node = membersOf(manifest.node)
  const python = membersOf(manifest.python)
  return joined('|', [
    ...[schemaVersion, seedVersion, platform, arch],
    ...[node.version, node.npmVersion, python.version, python.mode],
  ])
}

/** The same for the tool servers in the seed; empty when it was built without them. */
export function getPresetMcpSeedIdentity(manifest: SeedManifest | null): string {
  if (!isRecord(manifest?.mcp) || manifest.mcp.skipped === true) return ''
  const servers = presetServersOf(manifest).map((server) => {
    const { id, type, package: name, packageVersion, pythonModule } = membersOf(server)
    return joined(':', [id, type, name, packageVersion, pythonModule])
  })
  return [getRuntimeSeedIdentity(manifest), ...servers].join('|')
}

export function presetServersOf(manifest: SeedManifest | null): unknown[] {
  const { servers } = membersOf(manifest?.mcp)
  return Array.isArray(servers) ? servers : []
}

/** The folder of the tool servers inside the seed. */
export function presetServersRootOf(manifest: SeedManifest | null): string {
  const { root } = membersOf(manifest?.mcp)
  return typeof root === 'string' && root !== '' ? root : 'mcp-servers'
}

const membersOf = (value: unknown) => (isRecord(value) ? value : {})
const joined = (separator: string, values: unknown[]) =>
  values.map((value) => String(value ?? '')).join(separator)
