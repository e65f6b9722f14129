/*
 * Lets a routine run read what earlier runs learnt, through a single reading tool. The trigger and
 * the number of experiences in the run's context decide, not the message, and the memory gate has
 * a say on availability.
 */
import { MEMORY_GOVERNANCE_GATE } from '../availabilityGates.ts'
import { defineIntent, whenPresent } from '../defineIntent.ts'

export const ROUTINE_EXPERIENCE_GUIDANCE = Object.freeze([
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
      // A missing or unreadable count becomes 0, and '3' becomes 3. Zero and negative counts then
      // give no match.
      const count = Number(routineContext?.experienceCount) || 0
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
