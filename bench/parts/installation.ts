import { openConversation } from '../../test/kit/conversation.ts'
import { startScriptedModel } from '../../test/kit/scriptedModel.ts'
import { startServer } from '../../test/kit/startServer.ts'

/** As an installed server runs. */
export const installed = { NODE_ENV: 'production', JWT_SECRET: 'only for measuring, and long enough' }

/**
 * Uses a new installation a little, so that every database in it is there, and answers the variables with which
 * a server starts on its files.
 */
export async function useInstallation(): Promise<Record<string, string>> {
  const model = await startScriptedModel()
  const server = await startServer({ ...installed, ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any' })
  try {
    await server.signIn()
    const { key } = await server.addWorkspace('letters')
    const socket = await server.openSocket()
    await openConversation(socket, key).say('Please write "Dear Ada" into letter.txt').ended
    await socket.close()
    return server.variables
  } finally {
    await server.stop()
    await model.close()
  }
}
