import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { codeOf } from '../../../base/errors.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'

const MIB = 1024 ** 2

export interface DeliveryBudgets {
  maxMembers: number
  maxTotalBytes: number
  maxMemberBytes: number
  /** Everything that is looked at on the way counts, also what is left out. */
  maxEntries: number
  maxDepth: number
}

export function getDeliveryBudgets(variables: Variables): DeliveryBudgets {
  return {
    maxMembers: budget(variables.KAVRO_DELIVERY_MAX_MEMBERS, 2000),
    maxTotalBytes: budget(variables.KAVRO_DELIVERY_MAX_TOTAL_BYTES, 256 * MIB),
    maxMemberBytes: budget(variables.KAVRO_DELIVERY_MAX_MEMBER_BYTES, 256 * MIB),
    maxEntries: budget(variables.KAVRO_DELIVERY_MAX_SCAN_ENTRIES, 20_000),
    maxDepth: budget(variables.KAVRO_DELIVERY_MAX_DEPTH, 32),
  }
}

/** All or nothing: nothing is left out to fit. */
export function assertBudgets(
  candidates: readonly { path: string; size: number }[],
  { maxMembers, maxMemberBytes, maxTotalBytes }: DeliveryBudgets,
): void {
  const refuse = (message: string, details: Record<string, unknown>) =>
    new DeliveryError(DELIVERY_ERROR_CODES.LIMIT_EXCEEDED, message, details)
  const count = candidates.length
  if (count > maxMembers) {
    throw refuse(`成员数 ${count} 超过上限 ${maxMembers}`, { limit: 'members', value: count })
  }
  const large = candidates.find(({ size }) => size > maxMemberBytes)
  if (large) throw tooLargeMember(large.path)
  const total = totalOf(candidates)
  if (total > maxTotalBytes) {
    throw refuse(`成果总量超过上限 ${maxTotalBytes} 字节`, { limit: 'total_bytes', value: total })
  }
}

export const tooLargeMember = (path: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.LIMIT_EXCEEDED, `成员 ${path} 超过单文件上限`, {
    limit: 'member_bytes',
    path,
  })

export const totalOf = (files: readonly { size: number }[]) => files.reduce((sum, { size }) => sum + size, 0)

/** What all deliveries of a workspace may keep. Nothing delivered is ever given up, so it has to last for years. */
const WORKSPACE_BYTES = 1024 * 1024 * MIB
const MIN_FREE_BYTES = 512 * MIB

const workspaceBudget = (variables: Variables) =>
  budget(variables.KAVRO_DELIVERY_WORKSPACE_BUDGET_BYTES, WORKSPACE_BYTES)

export const isWithinWorkspaceBudget = (variables: Variables, value: number) =>
  value <= workspaceBudget(variables)

export function assertWorkspaceBudget(variables: Variables, value: number): void {
  if (isWithinWorkspaceBudget(variables, value)) return
  throw new DeliveryError(
    DELIVERY_ERROR_CODES.LIMIT_EXCEEDED,
    '这个工作空间保留的交付内容已达容量上限，新的提交被拒绝；已发布的版本不受影响',
    { limit: 'workspace_storage', value, budget: workspaceBudget(variables) },
  )
}

/** Where the free space isn't known, the write itself will tell. */
export async function assertFreeDisk(
  variables: Variables,
  folder: string,
  writeBytes: number,
): Promise<void> {
  const minFreeBytes = budget(variables.KAVRO_DELIVERY_MIN_FREE_BYTES, MIN_FREE_BYTES)
  const free = await freeBytesAt(folder)
  if (free === null || free - writeBytes >= minFreeBytes) return
  throw new DeliveryError(
    DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE,
    '磁盘剩余空间不足，交付内容暂时无法封存',
    { limit: 'disk_free', free },
  )
}

async function freeBytesAt(folder: string): Promise<number | null> {
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize
  } catch (error) {
    // It is made with the first delivery.
    const parent = dirname(folder)
    return codeOf(error) === 'ENOENT' && parent !== folder ? freeBytesAt(parent) : null
  }
}

/** Anything but a positive whole number leaves the usual one. */
function budget(text: string | undefined, usual: number): number {
  const value = Number(text)
  return Number.isSafeInteger(value) && value > 0 ? value : usual
}
