import { fork } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { cleanVariables } from './cleanVariables.ts'

const PROGRAM = fileURLToPath(new URL('./routesProgram.ts', import.meta.url))

export interface Route {
  method: string
  /** With the names of its parameters. */
  url: string
}

/** Every route that a server with these variables has. */
export async function listRoutes(variables: Record<string, string>): Promise<Route[]> {
  const { WORKSPACE_PATH: _, HOME: __, ...settings } = variables
  const program = fork(PROGRAM, { env: cleanVariables(settings), execArgv: [], silent: true })
  const [routes] = (await once(program, 'message')) as [Route[]]
  return routes
}
