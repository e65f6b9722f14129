import { randomUUID } from 'node:crypto'
import { AppError } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyConversations } from './dutyConversations.ts'
import { BLUEPRINT_DUTY } from './playbookFacts.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Works } from './works.ts'
import { type WorkTurns, workBusy } from './workTurns.ts'

export interface PlaybookTalksNeeds {
  identity: Pick<Identity, 'currentEpoch'>
}

export interface PlaybookTalks {
  /**
   * The user is talking about a playbook of the organisation: from now on this is the conversation in which the assistant
   * follows it up, and it begins no second one. Until the answered function is called, the assistant keeps its hands off.
   * `isFirst` is for a playbook that is being built, which the user may begin wherever they are.
   */
  associateBlueprintConversation(
    playbook: { source: string; cloud?: { catalog_id?: string; orgId?: string } | undefined },
    talk: { conversationId: string | null; projectName: string | null },
    options?: { isFirst?: boolean },
  ): () => void
}

export function createPlaybookTalks(
  needs: PlaybookTalksNeeds,
  parts: {
    conversations: Pick<DutyConversations, 'joinUser' | 'registerProactiveSession'>
    database: ProactiveDatabase
    works: Works
    workTurns: Pick<WorkTurns, 'enter' | 'isFree' | 'hasUser'>
  },
): PlaybookTalks {
  const { conversations, database, works, workTurns } = parts
  const nothing = () => {}

  return {
    associateBlueprintConversation({ source, cloud }, { conversationId, projectName }, { isFirst } = {}) {
      const epoch = needs.identity.currentEpoch()
      const catalogId = cloud?.catalog_id
      if (source !== 'cloud' || !catalogId || !conversationId || epoch?.orgId !== cloud?.orgId || !epoch) {
        return nothing
      }
      const { localEpoch } = epoch
      const work = works.ensureWork({ localEpoch, catalogId, dutyId: BLUEPRINT_DUTY })
      const { workKey } = work
      if (!workTurns.isFree(workKey) && !workTurns.hasUser(workKey)) throw workBusy()
      const isElsewhere = work.visibility === 'user_visible' && work.conversationId !== conversationId
      if (isElsewhere && !isFirst) {
        const message = '这项蓝图工作已有协作会话，请回到该会话继续，以保留约定与授权上下文。'
        throw new AppError('PLAYBOOK_TALK_ELSEWHERE', message, { statusCode: 409 })
      }
      const leave = workTurns.enter(workKey, { onWait: nothing }) as () => void
      if (isElsewhere) return leave
      const at = new Date().toISOString()
      database.inTransaction(() => {
        const wakeId = work.wakeId ?? randomUUID()
        conversations.registerProactiveSession({ conversationId, work, wakeId, projectName })
        conversations.joinUser(conversationId)
        // They know of it already.
        works.updateWork(workKey, {
          conversationId,
          visibility: 'user_visible',
          mustDeliveredAt: at,
          // On their first voyage it is theirs to decide now.
          ...(work.state === 'deferred_to_voyage' && { state: 'waiting_user' }),
        })
        works.dropWakes(workKey)
      })
      return leave
    },
  }
}
