import { contentHash } from '../../../../base/canonicalJson.ts'
import type { Options } from '../../../runs/agentSdk.ts'
import { buildProviderFingerprint } from './providerFingerprint.ts'

type Maybe<T> = T | null | undefined

/** A run and the surface of tools for which it warms a process. */
export interface WarmRun {
  workspaceId?: Maybe<string>
  projectionHash?: Maybe<string>
  /**
   * An id of this one run. A process has the run's prompt, callbacks and session to resume in it, of which the
   * hash of the tools knows nothing: no other run may ever get it.
   */
  runScopeId?: Maybe<string>
}

interface WarmIdentityFields {
  workspaceId: string | null
  projectionHash: string | null
  runScopeId: string | null
  userRuntimeHome: string | null
  providerFingerprint: string
  /** A digest: a key that was corrected since the start has to reach the agent. */
  environment: string
}

export interface WarmIdentity extends WarmIdentityFields {
  readonly key: string
}

export function buildWarmIdentity(run: WarmRun & { options: Options }): WarmIdentity {
  const { env = {} } = run.options
  const identity = {
    workspaceId: run.workspaceId ?? null,
    projectionHash: run.projectionHash ?? null,
    runScopeId: run.runScopeId ?? null,
    userRuntimeHome: env.HOME ?? null,
    providerFingerprint: buildProviderFingerprint(run.options),
    environment: contentHash(env),
  }
  return { ...identity, key: keyOf(identity) }
}

export const keyOf = (identity: WarmIdentityFields): string =>
  JSON.stringify([
    identity.workspaceId,
    identity.projectionHash,
    identity.runScopeId,
    identity.userRuntimeHome,
    identity.providerFingerprint,
    identity.environment,
  ])
