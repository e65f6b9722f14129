import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { type ArtifactServerNeeds, createArtifactServer } from './artifactServer.ts'
import { createDocumentServer } from './documentServer.ts'

export type ArtifactToolServersNeeds = ArtifactServerNeeds

/** The tools with which an agent reads documents, and shows what it has made. */
export const createArtifactToolServers = (
  env: Pick<Environment, 'log' | 'processes' | 'variables'>,
  needs: ArtifactToolServersNeeds,
) =>
  ({
    artifact: createArtifactServer(env, needs),
    document: createDocumentServer(env),
  }) satisfies Record<string, MakeTools>
