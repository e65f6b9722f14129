/*
 * Answers every HTTP request alike, which also satisfies the health check of startProcess, and
 * sends each broadcast text to the open clients.
 */
import { createServer } from 'node:http'
import { WebSocketServer } from 'ws'
import { onBroadcast } from './broadcast.ts'

const http = createServer((_request, response) => response.end('{}'))
const sockets = new WebSocketServer({ server: http })
http.listen(Number(process.env.PORT), '127.0.0.1')

onBroadcast((text) => {
  for (const socket of sockets.clients) if (socket.readyState === socket.OPEN) socket.send(text)
})
process.on('SIGTERM', () => process.exit(0))
