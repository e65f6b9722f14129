/*
 * Offers the routine tools because of who is acting, whatever the message says: every actor but
 * mivo is a source. The hosting gate decides whether they can be used. Guidance is given in both
 * cases, since without hosting the model must still be kept from building a schedule of its own.
 */
import { ROUTINE_HOSTING_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf } from '../defineIntent.ts'

export const ROUTINE_HOSTING_UNAVAILABLE_REASON = 'routine_hosting_unavailable'

const ROUTINE_GUIDANCE = Object.freeze([
  'When the user wants something done regularly or at a set time, that is a routine (例行工作). Look at the existing ones with mcp__routine-admin__list_routines first, and change one that fits instead of adding its twin.',
  'Set up routines only with the routine tools, never with cron, timers or background loops: those end unseen with this run. Creating, changing or deleting a routine shows a preview first, and nothing has happened until the user has confirmed it.',
])

const NO_HOSTING_GUIDANCE =
  'Routines do not run on this installation. Do not set up any schedule yourself, with cron, timers or background loops either. When the user wants something done regularly or at a set time, say that routines (例行工作) are set up and run in the cloud workbench (云端工作台).'

export const routineAdminIntent = defineIntent({
  key: 'routine-admin',
  exposure: {
    mcpServer: 'routine-admin',
    toolPack: 'routine-admin',
    tools: toolsOf({ toolPack: 'routine-admin' }),
  },
  sources: { actor: { except: ['mivo'] } },
  availability: (readGate) => readGate(ROUTINE_HOSTING_GATE),
  unavailableReason: ROUTINE_HOSTING_UNAVAILABLE_REASON,
  // With a reason for its absence the intent explains where routines do run. Absent without a
  // reason, it yields that empty value and so no guidance.
  guidance: ({ present, unavailableReason }) =>
    present ? ROUTINE_GUIDANCE : unavailableReason && NO_HOSTING_GUIDANCE,
  legacy: { projection: { exposureToolsKey: false } },
})
