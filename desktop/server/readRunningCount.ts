import { requestServer } from './requestServer.ts'

const TIMEOUT_MS = 5000

/** How many works an end of the server would stop; 0 when there is nobody to ask. */
export async function readRunningCount(port: number | null): Promise<number> {
  if (port === null) return 0
  try {
    const { text } = await requestServer(port, '/api/desktop/running-count', TIMEOUT_MS)
    const { count } = JSON.parse(text ?? '{}') as { count?: unknown }
    return typeof count === 'number' && count > 0 ? count : 0
  } catch {
    return 0
  }
}
