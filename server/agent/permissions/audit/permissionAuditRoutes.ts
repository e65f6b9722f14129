import { open } from 'node:fs/promises'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { isOfAnotherUser } from '../../../base/installation/multiUserMode.ts'
import type { Progress } from '../../progress/index.ts'
import { toToolInput } from '../approval/toolInput.ts'
import { permissionAuditPath } from './permissionAudit.ts'

const DAY_MS = 86_400_000

export interface PermissionAuditNeeds {
  progress: Pick<Progress, 'readProgressOwner'>
}

export function createPermissionAuditRoutes(
  env: Environment,
  needs: PermissionAuditNeeds,
): FastifyPluginAsync {
  /** Of the whole house anybody may know the figures, of a conversation only whose it is. */
  function isOfAnother(conversationId: string, { user }: FastifyRequest): boolean {
    const owner = needs.progress.readProgressOwner(conversationId)
    return owner !== null && isOfAnotherUser(env.variables, owner.user_id, user.id)
  }

  return async (app) => {
    app.get<{ Querystring: { days?: unknown; conversationId?: unknown } }>(
      '/api/permissions/audit/summary',
      async (request, reply) => {
        const { query } = request
        const days = Math.min(90, Math.max(1, Number(query.days) || 7))
        const conversationId = typeof query.conversationId === 'string' ? query.conversationId : null
        try {
          const isHidden = conversationId !== null && isOfAnother(conversationId, request)
          const sinceMs = isHidden ? Number.POSITIVE_INFINITY : Date.now() - days * DAY_MS
          const summary = await summarizePermissionAudit(env, { sinceMs, conversationId })
          return { days, ...summary }
        } catch (error) {
          env.log.error('[PermissionAudit] summary failed', error)
          return reply.code(500).send({ error: messageOf(error) || 'summary failed' })
        }
      },
    )
  }
}

/** How often the system decided, how often a person did, and how often nobody was there to be asked. */
interface AuditCounters {
  ask: number
  allow: number
  deny: number
  userAllow: number
  userDeny: number
  headlessFailures: number
}

interface PermissionAuditSummary {
  totals: AuditCounters
  byCategory: Record<string, AuditCounters>
  byTool: Record<string, AuditCounters>
  byPreset: Record<string, AuditCounters>
}

interface SummaryFilter {
  sinceMs: number
  conversationId?: string | null
}

/** Counts the recent events. Lines that can't be read are left out. */
async function summarizePermissionAudit(
  env: Environment,
  { sinceMs, conversationId }: SummaryFilter,
): Promise<PermissionAuditSummary> {
  const totals = counters()
  const [byCategory, byTool, byPreset] = [new Counts(), new Counts(), new Counts()]
  for (const line of await readRecentLines(permissionAuditPath(env))) {
    const event = parseEvent(line)
    if (!(Date.parse(String(event.occurredAt)) >= sinceMs)) continue
    if (conversationId && event.conversationId !== conversationId) continue
    const counter = counterOf(event)
    if (!counter) continue
    const { category, approvalPreset } = toToolInput(event.metadata)
    totals[counter]++
    byCategory.add(category, counter)
    byTool.add(event.toolName, counter)
    byPreset.add(approvalPreset, counter)
  }
  return {
    totals,
    byCategory: Object.fromEntries(byCategory),
    byTool: Object.fromEntries(byTool),
    byPreset: Object.fromEntries(byPreset),
  }
}

const counters = (): AuditCounters => ({
  ask: 0,
  allow: 0,
  deny: 0,
  userAllow: 0,
  userDeny: 0,
  headlessFailures: 0,
})

function parseEvent(line: string) {
  try {
    return toToolInput(JSON.parse(line))
  } catch {
    return {}
  }
}

function counterOf({
  decision,
  source,
  metadata,
}: ReturnType<typeof toToolInput>): keyof AuditCounters | null {
  if (decision !== 'allow' && decision !== 'deny' && decision !== 'ask') return null
  if (decision === 'deny' && toToolInput(metadata).headless === true) return 'headlessFailures'
  if (source !== 'user' || decision === 'ask') return decision
  return decision === 'allow' ? 'userAllow' : 'userDeny'
}

class Counts extends Map<string, AuditCounters> {
  /** An event without a key counts in the totals only. */
  add(key: unknown, counter: keyof AuditCounters): void {
    if (typeof key !== 'string' || key === '') return
    const entry = this.get(key) ?? counters()
    entry[counter]++
    this.set(key, entry)
  }
}

const TAIL_BYTES = 8 * 1024 * 1024

/** The whole lines within the last 8 MiB of a file; none when there is no file. */
export async function readRecentLines(path: string, tailBytes = TAIL_BYTES): Promise<string[]> {
  let file: Awaited<ReturnType<typeof open>>
  try {
    file = await open(path)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
  try {
    const { size } = await file.stat()
    const start = Math.max(0, size - tailBytes)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n')
    // What precedes the first line feed began before the part that was read.
    return (start > 0 ? lines.slice(1) : lines).filter((line) => line !== '')
  } finally {
    await file.close()
  }
}
