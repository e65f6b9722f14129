/*
 * Sorts the route sets that the parts of the system offer into four groups, by the guard they
 * stand in front of or behind. Nothing is mounted here: startSystem hands the result to the HTTP
 * host, which builds the app from it before it listens.
 */
import type { Mounts } from './host/http/index.ts'
import type { System } from './system.ts'

/** Which routes stand in front of which guard, in the order in which they are mounted. */
export function mountRoutes(system: System): Mounts {
  // One part can appear in several groups: accounts has openRoutes under signIn and routes under
  // signedIn, so moving an entry changes who gets to it.
  return {
    // The way in for scripts refuses every page by itself.
    beforeOriginGate: [system.deliveries.previewRoutes, system.deliveries.runtimeRoutes],
    open: [
      system.chat.openRoutes,
      system.catalogue.openRoutes,
      system.artifacts.openRoutes,
      system.clients.clientRoutes,
      system.companion.bodyRoutes,
    ],
    signIn: [system.accounts.openRoutes, system.cloud.openRoutes],
    signedIn: [
      system.accounts.routes,
      system.chat.routes,
      system.settings.routes,
      system.permissions.routes,
      system.catalogue.routes,
      system.files.routes,
      system.sessions.routes,
      system.snapshots.routes,
      system.git.routes,
      system.ledger.routes,
      system.datasets.routes,
      system.versions.routes,
      system.deliveries.routes,
      system.artifacts.routes,
      system.memory.routes,
      system.skills.routes,
      system.assistant.routes,
      system.employees.routes,
      system.connectors.routes,
      system.mail.routes,
      system.mail.inboundRoutes,
      system.mcp.routes,
      system.plugins.routes,
      system.routines.routes,
      system.work.routes,
      system.onboarding.routes,
      system.academy.routes,
      system.clients.routes,
      system.companion.routes,
    ],
  }
}
