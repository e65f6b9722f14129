import type { ChatSocket } from '../chatSocket.ts'
import type { Sockets } from '../index.ts'

export interface PresenceNeeds {
  sockets: Pick<Sockets, 'countChatClients'>
  companion: {
    /** Whether the user is at the screen, as far as their pages tell. */
    reportWorkbenchPresence(
      userId: number,
      signal: { connections: number; event: string; connectionId: string; [told: string]: unknown },
    ): unknown
  }
}

/** Never fails: nobody's connection depends on who else wants to know of it. */
export function reportChatPresence(
  { sockets, companion }: PresenceNeeds,
  { user, clientInstanceKey }: ChatSocket,
  event: string,
  signal: object = {},
): void {
  try {
    const connections = sockets.countChatClients(user.userId)
    const known = { connections, event, connectionId: clientInstanceKey }
    companion.reportWorkbenchPresence(user.userId, { ...signal, ...known })
  } catch {}
}
