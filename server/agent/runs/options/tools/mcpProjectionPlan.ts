/*
 * Turns the projection of a run into a plain, ordered description of its tool servers and rules,
 * and puts a hash on it. The builder normalizes first, by sorting, removing duplicates and filling
 * gaps with null or defaults, and hashes last, so that the order in which the input came cannot
 * reach the hash. The hash function can also be called alone with a partial plan, for which it has
 * defaults of its own.
 */
import { createHash } from 'node:crypto'
import { canonicalJson, contentHash } from '../../../../base/data/canonicalJson.ts'
import type { RuntimeToolProjection } from '../../../tools/index.ts'

type Maybe<T> = T | null | undefined
type Version = string | number

/** One of the host's own tool servers. */
export interface PlannedServer {
  id: string
  source: 'workspace' | 'system'
  enabled: true
  alwaysLoad: boolean
  toolNames: string[]
  connectionMode: 'in_process'
  credentialFingerprint: null
}

/** Which of the host's tool servers and tools a run gets; equal surfaces have equal hashes. */
export interface McpProjectionPlan {
  planVersion: 1
  workspaceId: string | null
  actorScope: { actorType: string; scopeType: string; allowedWorkspaceIds: string[] | null }
  /**
   * Sorted by id, and without the servers that are switched off.
   */
  servers: PlannedServer[]
  allowedToolRules: string[]
  /**
   * Ids of the planned servers that are not always loaded; derived from the servers, so the two
   * lists cannot disagree.
   */
  deferredToolPacks: string[]
  warnings: string[]
  /** The versions as they may stand in a log. */
  fingerprints: { capabilitySnapshotVersion: string | null; activationVersion: string | null }
  enabledToolPacks: string[]
  /**
   * The plain version goes into the hash; the fingerprint made from it does not.
   */
  capabilitySnapshotVersion: Version | null
  activationVersion: Version | null
  policyProjectionVersion: Version
  projectionHash: string
}

export interface ProjectionFacts {
  projection?: Partial<RuntimeToolProjection>
  workspaceId?: Maybe<string>
  actorScope?: Maybe<{
    actorType?: Maybe<string>
    scopeType?: Maybe<string>
    /** "*" stands for all and restricts nothing. */
    allowedWorkspaceIds?: Maybe<'*' | readonly string[]>
  }>
  activationVersion?: Maybe<Version>
  capabilitySnapshotVersion?: Maybe<Version>
  policyProjectionVersion?: Version
}

/**
 * These are ids of servers; each other server that is switched on ends up among the deferred
 * packs.
 */
const ALWAYS_LOADED: readonly string[] = ['workspace', 'interaction']
/** Servers whose tools the projection lists under the name of their pack. */
const SERVER_TOOL_KEYS: Readonly<Record<string, string>> = { excel: 'spreadsheet', email: 'mail' }

export function buildMcpProjectionPlan({
  projection = {},
  workspaceId = null,
  actorScope,
  activationVersion = null,
  capabilitySnapshotVersion = null,
  policyProjectionVersion = '1',
}: ProjectionFacts = {}): McpProjectionPlan {
  // Only a list restricts. "*", null and a missing value all become null, while an empty list
  // stays an empty list and hashes differently from null.
  const allowedWorkspaceIds = actorScope?.allowedWorkspaceIds
  const tools = projection.runtimeExposure?.tools ?? {}
  // Only a real true switches a server on: the text 'true' or a 1 leaves it out of the plan
  // altogether.
  const servers = Object.entries(projection.mcpServers ?? {})
    .filter(([, isEnabled]) => isEnabled === true)
    .map(([id]) => planServer(id, tools))
    .sort((one, other) => one.id.localeCompare(other.id))
  const plan = {
    planVersion: 1 as const,
    workspaceId,
    actorScope: {
      actorType: actorScope?.actorType ?? projection.actorType ?? 'workspace_agent',
      scopeType: actorScope?.scopeType ?? projection.scopeType ?? 'workspace',
      allowedWorkspaceIds: Array.isArray(allowedWorkspaceIds) ? [...allowedWorkspaceIds].sort() : null,
    },
    servers,
    allowedToolRules: sortedSet(projection.allowedTools),
    deferredToolPacks: servers.filter((server) => !server.alwaysLoad).map((server) => server.id),
    warnings: Array.isArray(projection.warnings) ? projection.warnings.map(String) : [],
    fingerprints: {
      capabilitySnapshotVersion: redactVersion(capabilitySnapshotVersion),
      activationVersion: redactVersion(activationVersion),
    },
    enabledToolPacks: sortedSet(projection.enabledToolPacks),
    capabilitySnapshotVersion,
    activationVersion,
    policyProjectionVersion,
  }
  // The hash is taken from the finished plan, so whatever is normalized has to be normalized
  // above.
  return { ...plan, projectionHash: hashMcpProjectionPlan(plan) }
}

/** Warnings, and versions in the form for the log, make no difference. */
export function hashMcpProjectionPlan(plan: Partial<McpProjectionPlan>): string {
  // The fields are picked one by one: a new field of the plan makes no difference to the hash
  // until it is listed here. The defaults for versions and workspace equal those of the builder,
  // so that leaving one out and giving its default come to the same.
  return contentHash({
    planVersion: plan.planVersion ?? 1,
    workspaceId: plan.workspaceId ?? null,
    actorScope: plan.actorScope ?? {},
    servers: plan.servers ?? [],
    allowedToolRules: plan.allowedToolRules ?? [],
    deferredToolPacks: plan.deferredToolPacks ?? [],
    enabledToolPacks: plan.enabledToolPacks ?? [],
    capabilitySnapshotVersion: plan.capabilitySnapshotVersion ?? null,
    activationVersion: plan.activationVersion ?? null,
    policyProjectionVersion: plan.policyProjectionVersion ?? '1',
  })
}

/**
 * Looks for tools under the server's own id first and only then under its pack. For "excel"
 * without an entry that is "spreadsheet"; an id without a pack is looked up again under itself and
 * gets an empty list.
 */
function planServer(id: string, tools: Readonly<Record<string, readonly string[]>>): PlannedServer {
  return {
    id,
    source: id === 'workspace' ? 'workspace' : 'system',
    enabled: true,
    alwaysLoad: ALWAYS_LOADED.includes(id),
    toolNames: sortedSet(tools[id] ?? tools[SERVER_TOOL_KEYS[id] ?? id]),
    connectionMode: 'in_process',
    credentialFingerprint: null,
  }
}

/**
 * Works on a copy, so the caller's list keeps its order: ['b', 'a', 'b'] gives ['a', 'b'], and a
 * missing list gives [].
 */
const sortedSet = (names: readonly string[] = []) => [...new Set(names)].sort()

/**
 * Gives a short digest by which two log entries can be compared without showing the version. Null
 * stays null, so a missing version remains visible as missing.
 */
function redactVersion(version: Version | null): string | null {
  if (version === null) return null
  // A text of digits is another version than the number.
  const text = typeof version === 'string' ? JSON.stringify(version) : canonicalJson(version)
  // Sixteen hex digits are the first 64 bits of the digest.
  return createHash('sha256').update(text, 'utf8').digest('hex').slice(0, 16)
}
