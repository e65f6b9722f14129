/** What the functions of definitions ask of the system that they run in. */
export interface DefinitionNeeds {
  tools: {
    listSystemTools(filters: ToolFilters): { server: string; name: string; readOnly: boolean }[]
    listSystemMcpToolNames(filters: ToolFilters): string[]
  }
  datasets: {
    collectDatasetDeclarations(skills: readonly object[]): {
      declarations: unknown[]
      usage: Record<string, string[]>
      conflicts: unknown[]
    }
  }
  artifacts: {
    listArtifactTypeModules(): readonly ArtifactTypeModule[]
    getArtifactTypeRegistryVersion(): number
  }
}

export interface ToolFilters {
  server?: string
  toolPack?: string
  actor?: string
}

export interface ArtifactTypeModule {
  artifactType: string
  trigger?: { gated?: boolean; intent?: object }
}

/** A set of definitions that is only known while the system runs. */
export interface IntentContributor {
  source: string
  provide: (needs: DefinitionNeeds) => readonly unknown[]
  /** Changes whenever the set does. */
  version?: (needs: DefinitionNeeds) => number
}
