import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import type { SayReason } from '../../../../contracts/body/say.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Identity, RuntimeUserContext } from '../../../host/identity/index.ts'
import type { Assistant } from '../../../office/assistant/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Cloud } from '../../cloud/index.ts'
import type { AssistantProject } from './uploads.ts'

export interface SayOwnerNeeds {
  assistant: Pick<Assistant, 'aiUnavailableReason'>
  catalogue: Pick<Catalogue, 'createProjectAutomatically'>
  cloud: Pick<Cloud, 'isMemberRefused'>
  identity: Pick<Identity, 'boundUserFor' | 'buildRuntimeUserContext' | 'currentEpoch'>
}

/** The member to whom the installation belongs: the only one who can say anything here. */
export interface SayOwner {
  userId: string
  id: number
  localEpoch: string
  /** By which the model is chosen; without a password or a token. */
  user: RuntimeUserContext
}

export interface SayOwners {
  /** Null for anybody else, and for a member whom the organisation has dismissed. */
  find(userId: string): Promise<SayOwner | null>
  /** The assistant's own workspace, made at its first use. */
  mivoProject(userId: string): Promise<AssistantProject | null>
  /** Why the assistant can't answer now; null when it can, and when nobody knows. */
  aiUnavailable(owner: SayOwner): SayReason | null
}

export function createSayOwners({ log }: Pick<Environment, 'log'>, needs: SayOwnerNeeds): SayOwners {
  return {
    async find(userId) {
      const epoch = needs.identity.currentEpoch()
      const account = needs.identity.boundUserFor(epoch)
      if (!epoch || !account || String(account.id) !== userId) return null
      if (await needs.cloud.isMemberRefused(account.id)) return null
      const user = needs.identity.buildRuntimeUserContext(account)
      return { userId, id: account.id, localEpoch: epoch.localEpoch, user }
    },

    async mivoProject(userId) {
      try {
        const { createProjectAutomatically } = needs.catalogue
        const options = { type: 'mivo', userId: Number(userId) }
        const { name, fullPath } = await createProjectAutomatically(ASSISTANT_NAME, null, options)
        return { name, path: fullPath }
      } catch (error) {
        log.warn("[Touchpoints] the assistant's workspace is not available:", messageOf(error))
        return null
      }
    },

    aiUnavailable({ localEpoch, user }) {
      try {
        return needs.assistant.aiUnavailableReason({ localEpoch, orgId: user.kavro_org_id ?? null })
      } catch (error) {
        log.warn('[Touchpoints] ai availability unknown:', messageOf(error))
        return null
      }
    },
  }
}
