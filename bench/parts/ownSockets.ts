import { createEnvironment } from '../../server/base/environment.ts'
import { startSystem, stopSystem } from '../../server/lifecycle.ts'
import { createSystem } from '../../server/system.ts'
import { onBroadcast } from './broadcast.ts'

/** The whole server, which is told from outside what to send to its first user. */
const env = createEnvironment()
const system = createSystem(env)
await startSystem(system, env)

onBroadcast((text) => system.sockets.broadcastToUser(1, JSON.parse(text)))
process.on('SIGTERM', () => void stopSystem(system, env).then(() => process.exit(0)))
