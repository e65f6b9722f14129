/*
 * Asks the running server for the inventory of its data folder and puts the counts into one
 * sentence for the person. A failed request or an answer that isn't JSON ends in null, just as an
 * empty inventory does.
 */
import { requestServer } from '../server/requestServer.ts'

const TIMEOUT_MS = 5000

/** Says in numbers what the current data folder keeps; null when there is nothing, or no server to ask. */
export async function whatStaysBehind(port: number | null): Promise<string | null> {
  if (port === null) return null
  try {
    const { text } = await requestServer(port, '/api/desktop/workspace-inventory', TIMEOUT_MS)
    const kept = describe(JSON.parse(text ?? '{}') as Record<string, unknown>)
    return kept.length > 0 ? `这些内容会留在当前的数据文件夹里，不会带过去：${kept.join('、')}。` : null
  } catch {
    return null
  }
}

function describe(inventory: Record<string, unknown>): string[] {
  const count = (name: string, unit: string) => {
    const value = inventory[name]
    // Zero, null and a missing name give an empty text, which the filter below drops.
    return typeof value === 'number' && value > 0 ? `${value} ${unit}` : ''
  }
  // With 2 routines and 1 enabled the text becomes 2 个例行任务（1 个已启用）.
  const enabled = count('enabledRoutineCount', '个已启用')
  const routines = count('routineCount', '个例行任务')
  const { activeProviderLabel: provider, hasAccountDb } = inventory
  return [
    count('workspaceCount', '个工作空间'),
    count('sessionCount', '个会话'),
    routines && enabled ? `${routines}（${enabled}）` : routines,
    count('suppressedMemoryCount', '条记忆更正'),
    provider ? `AI 连接“${provider}”` : '',
    hasAccountDb ? '登录账号' : '',
  ].filter(Boolean)
}
