import type { ArtifactTypeManifest } from './manifest.ts'

/** The types of artifacts that are more than a card. They can come and go while the server runs. */
export interface ArtifactTypes {
  /** Null also for no name. */
  getArtifactTypeModule(artifactType: string | null | undefined): ArtifactTypeManifest | null
  /** In the order in which they were registered. */
  listArtifactTypeModules(): ArtifactTypeManifest[]
  /** Changes with every type that comes or goes. */
  getArtifactTypeRegistryVersion(): number
  /** Answers what takes the type away again. */
  registerArtifactType(manifest: ArtifactTypeManifest): () => boolean
  /** False when there was none. */
  removeArtifactType(artifactType: string): boolean
}

/** Fails at a manifest that is not in order: otherwise nobody would notice that its type is never recognised. */
export function createArtifactTypes(manifests: readonly ArtifactTypeManifest[]): ArtifactTypes {
  const types = new Map<string, ArtifactTypeManifest>()
  let version = 0

  const add = (manifest: ArtifactTypeManifest): string => {
    const name = validateManifest(manifest, types)
    types.set(name, manifest)
    version += 1
    return name
  }
  const removeArtifactType = (artifactType: string): boolean => {
    const removed = types.delete(artifactType)
    if (removed) version += 1
    return removed
  }
  for (const manifest of manifests) add(manifest)

  return {
    getArtifactTypeModule: (artifactType) => types.get(artifactType ?? '') ?? null,
    listArtifactTypeModules: () => [...types.values()],
    getArtifactTypeRegistryVersion: () => version,
    removeArtifactType,
    registerArtifactType(manifest) {
      const name = add(manifest)
      return () => types.get(name) === manifest && removeArtifactType(name)
    },
  }
}

function validateManifest(
  { artifactType, buildFromData, trigger }: ArtifactTypeManifest,
  registered: ReadonlyMap<string, unknown>,
): string {
  const name = String(artifactType ?? '').trim()
  if (name === '') throw new Error('artifact type manifest is missing artifactType')
  if (registered.has(name)) throw new Error(`duplicate artifact type manifest: ${name}`)
  if (typeof buildFromData !== 'function') {
    throw new Error(`artifact type manifest ${name} is missing buildFromData()`)
  }
  if (trigger?.gated === true && !trigger.intent?.criterion?.trim()) {
    throw new Error(`artifact type manifest ${name} is gated but declares no trigger.intent.criterion`)
  }
  return name
}
