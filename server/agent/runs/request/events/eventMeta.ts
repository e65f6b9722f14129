import type { ProgressCapabilities } from '../../../progress/state/progressEvent.ts'

/** Of which run, page tab, workspace and employee a message tells; added to every message of a run. */
export interface EventMeta {
  capabilities: ProgressCapabilities | null | undefined
  runId: string | null | undefined
  clientRequestId: string | null
  clientInstanceId: string | null
  /** The workspace key. */
  projectName: string | null
  projectDisplayName: string | null
  conversationId: string | null
  backend: string | null
  jobId: string | null
  /** An employee's id, "none", or nothing for whoever is responsible. */
  requestedEmployeeId: string | null
  employeeId: string | null
  employeeName: string | null
  employeeInjectedBy: 'explicit' | 'default' | null
  /** Of the directive that this turn works by. */
  employeeDirectiveVersion: number | null
}

export function buildMeta(meta: Partial<EventMeta>): EventMeta {
  return {
    capabilities: meta.capabilities,
    runId: meta.runId,
    clientRequestId: meta.clientRequestId ?? null,
    clientInstanceId: meta.clientInstanceId ?? null,
    projectName: meta.projectName ?? null,
    projectDisplayName: meta.projectDisplayName ?? null,
    conversationId: meta.conversationId ?? null,
    backend: meta.backend ?? null,
    jobId: meta.jobId ?? null,
    requestedEmployeeId: meta.requestedEmployeeId ?? null,
    employeeId: meta.employeeId ?? null,
    employeeName: meta.employeeName ?? null,
    employeeInjectedBy: meta.employeeInjectedBy ?? null,
    employeeDirectiveVersion: meta.employeeDirectiveVersion ?? null,
  }
}

type Message = Readonly<Record<string, unknown>>

/** The message with whatever it doesn't say itself; only the capabilities are always the run's. */
export function mergeMeta(message: Message, { capabilities, ...meta }: Partial<EventMeta>): Message {
  const missing = Object.entries(meta).filter(([name, value]) => isKnown(value) && !isKnown(message[name]))
  return { ...message, ...Object.fromEntries(missing), ...(capabilities && { capabilities }) }
}

const isKnown = (value: unknown) => value !== null && value !== undefined
