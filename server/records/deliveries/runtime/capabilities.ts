import { randomBytes } from 'node:crypto'
import type { AddressInfo } from 'node:net'
import { AppError } from '../../../base/errors.ts'

export const RUNTIME_DELIVERY_ROUTE = '/api/runtime-delivery'
export const DELIVERY_CAPABILITY_HEADER = 'x-mivo-delivery-capability'
const DELIVERY_ENDPOINT_ENV = 'MIVO_DELIVERY_URL'
const DELIVERY_CAPABILITY_ENV = 'MIVO_DELIVERY_CAPABILITY'

/** It ends with its process, which may live on between turns for weeks. */
const LIFETIME_MS = 365 * 24 * 60 * 60 * 1000

interface DeliveryRun {
  runId: string
  sessionId: string | null
}

interface CapabilityScope {
  projectName: string
  workspacePath: string
  /** Asked at every use: one process serves many runs, one after the other. */
  resolveRun: () => DeliveryRun | null
}

/** On whose behalf a script delivers. Nothing of it comes from the script. */
export interface ScriptIdentity extends DeliveryRun {
  projectName: string
  workspacePath: string
}

/**
 * Lets the scripts of one agent process deliver into the run that the process serves at the moment, and into nothing
 * else. Known to this process alone.
 */
export interface Capabilities {
  /** Where the server can be reached on this machine; without it nobody gets a capability. */
  setRuntimeDeliveryEndpoint(address: AddressInfo | string | null): void
  issueDeliveryCapability(scope: CapabilityScope): { env: Record<string, string>; revoke(): void } | null
  resolveDeliveryCapability(id: unknown): ScriptIdentity
  /** The same for something that takes time: the end of the run waits for its release. */
  acquireDeliveryCapability(id: unknown): ScriptIdentity & { release(): void }
  /** Takes nothing more for the run; ends when what was under way is done. */
  closeDeliveryRun(runId: string): Promise<void>
}

interface Capability extends CapabilityScope {
  expiresAt: number
  closedRuns: Set<string>
}

export function createCapabilities(): Capabilities {
  const capabilities = new Map<string, Capability>()
  const inFlight = new Map<string, Set<Promise<void>>>()
  let endpoint: string | null = null

  const runOf = ({ resolveRun }: CapabilityScope): DeliveryRun | null => {
    try {
      return resolveRun()
    } catch {
      return null
    }
  }

  function resolveDeliveryCapability(id: unknown): ScriptIdentity {
    if (typeof id !== 'string' || id.length < 32 || id.length > 128) {
      throw refusal('CAPABILITY_INVALID', '缺少有效的交付能力')
    }
    const capability = capabilities.get(id)
    if (!capability) throw refusal('CAPABILITY_INVALID', '交付能力无效或已吊销')
    if (capability.expiresAt <= Date.now()) {
      capabilities.delete(id)
      throw refusal('CAPABILITY_EXPIRED', '交付能力已过期')
    }
    const run = runOf(capability)
    if (!run?.runId) throw refusal('RUN_NOT_ACTIVE', '当前没有进行中的运行', 409)
    if (capability.closedRuns.has(run.runId)) {
      throw refusal('RUN_CLOSED', '这一轮运行已经结束，不能再提交交付', 409)
    }
    const { projectName, workspacePath } = capability
    return { projectName, workspacePath, runId: run.runId, sessionId: run.sessionId }
  }

  return {
    resolveDeliveryCapability,

    setRuntimeDeliveryEndpoint(address) {
      const base = runtimeDeliveryLoopbackBase(address)
      endpoint = base && base + RUNTIME_DELIVERY_ROUTE
    },

    issueDeliveryCapability({ projectName, workspacePath, resolveRun }) {
      if (!endpoint || !projectName || !workspacePath) return null
      for (const [id, { expiresAt }] of capabilities) if (expiresAt <= Date.now()) capabilities.delete(id)
      const id = randomBytes(32).toString('base64url')
      const expiresAt = Date.now() + LIFETIME_MS
      capabilities.set(id, { projectName, workspacePath, resolveRun, expiresAt, closedRuns: new Set() })
      return {
        env: { [DELIVERY_ENDPOINT_ENV]: endpoint, [DELIVERY_CAPABILITY_ENV]: id },
        revoke: () => void capabilities.delete(id),
      }
    },

    acquireDeliveryCapability(id) {
      const identity = resolveDeliveryCapability(id)
      const { runId } = identity
      const { promise, resolve } = Promise.withResolvers<void>()
      const operations = inFlight.get(runId) ?? new Set()
      inFlight.set(runId, operations.add(promise))
      return {
        ...identity,
        release() {
          operations.delete(promise)
          if (operations.size === 0 && inFlight.get(runId) === operations) inFlight.delete(runId)
          resolve()
        },
      }
    },

    async closeDeliveryRun(runId) {
      if (!runId) return
      for (const capability of capabilities.values()) {
        // A retry of the run has a process of its own, which may still deliver.
        if (runOf(capability)?.runId === runId) capability.closedRuns.add(runId)
      }
      await Promise.all(inFlight.get(runId) ?? [])
    },
  }
}

/** Null for a server that doesn't listen on this machine's own address. */
export function runtimeDeliveryLoopbackBase(address: AddressInfo | string | null): string | null {
  if (!address || typeof address === 'string' || !Number.isInteger(address.port)) return null
  if (address.address === '::' || address.address === '::1') return `http://[::1]:${address.port}`
  const isOwn = address.address === '0.0.0.0' || address.address === '127.0.0.1'
  return isOwn ? `http://127.0.0.1:${address.port}` : null
}

const refusal = (code: string, message: string, statusCode = 401) =>
  new AppError(code, message, { statusCode })
