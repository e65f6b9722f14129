import { type RunningServer, startServer } from '../../test/kit/startServer.ts'
import { installed } from './installation.ts'
import { bareServer, type ServerProcess, startProcess } from './serverProcess.ts'

/** Runs our server, with somebody signed in, and the bare one for as long as something is measured on both. */
export async function besideBareServer<Result>(
  measure: (server: RunningServer, bare: ServerProcess, token: string) => Promise<Result>,
): Promise<Result> {
  const server = await startServer(installed)
  const bare = await startProcess(bareServer)
  try {
    return await measure(server, bare, await server.signIn())
  } finally {
    await Promise.all([server.stop(), bare.stop()])
  }
}
