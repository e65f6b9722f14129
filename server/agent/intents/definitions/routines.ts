/*
 * Two intents around recurring work are declared here. The first matches by actor, anyone but
 * `mivo`, and its hosting gate then settles whether the run gets the routine tools with
 * instructions for them, or a text saying where routines can be set up. The second looks at the
 * run itself: one triggered by a routine that has experiences in its context gets a single reading
 * tool, provided the governance gate is open and the channel is not untrusted.
 */
import { MEMORY_GOVERNANCE_GATE, ROUTINE_HOSTING_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'

const ROUTINE_HOSTING_UNAVAILABLE_REASON = 'routine_hosting_unavailable'

const ROUTINE_GUIDANCE = Object.freeze([
  'When the user wants something done regularly or at a set time, that is a routine (例行工作). Look at the existing ones with mcp__routine-admin__list_routines first, and change one that fits instead of adding its twin.',
  'Set up routines only with the routine tools, never with cron, timers or background loops: those end unseen with this run. Creating, changing or deleting a routine shows a preview first, and nothing has happened until the user has confirmed it.',
])

const NO_HOSTING_GUIDANCE =
  'Routines do not run on this installation. Do not set up any schedule yourself, with cron, timers or background loops either. When the user wants something done regularly or at a set time, say that routines (例行工作) are set up and run in the cloud workbench (云端工作台), or on a server that is always on, once whoever runs it has set KAVRO_LOCAL_ROUTINES=1.'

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
  // Without the tools, the text depends on the reason: if there is one, the user can be told about
  // hosting; if there is none, `&&` passes the empty reason on and no text results.
  guidance: ({ present, unavailableReason }) =>
    present ? ROUTINE_GUIDANCE : unavailableReason && NO_HOSTING_GUIDANCE,
  legacy: { projection: { exposureToolsKey: false } },
})

const ROUTINE_EXPERIENCE_GUIDANCE = Object.freeze([
  '例行任务提示里「可参考的履职经验」是过往运行沉淀的做法:工具报错或结果异常时,先看索引里有没有对应的情形,有就用 read_experience 按句柄读全文再处理;经验只供参考,与技能或例行任务定义冲突时以定义为准。',
])

/** What earlier runs of a routine learnt, readable in its later ones. */
export const routineExperienceIntent = defineIntent({
  key: 'routine-experience',
  exposure: {
    mcpServer: 'employee-memory',
    toolPack: 'employee-memory',
    tools: () => ['mcp__employee-memory__read_experience'],
    excludeActors: ['mivo'],
  },
  sources: {
    snapshot(_snapshot, { triggerType, routineContext }) {
      // A missing context or an unparsable count gives NaN, which `|| 0` turns into 0, so the
      // comparison below and the evidence get a real number: "3" becomes 3, undefined becomes 0.
      const count = Number(routineContext?.experienceCount) || 0
      // Both conditions have to hold: a run with 3 experiences but another trigger is no match,
      // nor is a routine run with 0.
      if (triggerType !== 'routine' || count <= 0) return null
      return {
        matchedBy: 'routine_experience_index',
        reason: 'routine run has published experiences in scope',
        evidence: { count },
      }
    },
  },
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate(MEMORY_GOVERNANCE_GATE),
  guidance: whenPresent(ROUTINE_EXPERIENCE_GUIDANCE),
})
