import {
  type CloudWakeHost,
  type CloudWakeNeeds,
  createCloudWakeHost,
  type InstanceCredentials,
  requireInstanceCredentials,
} from './cloudWakeHost.ts'
import { type StopConversation, toUserId } from './stopConversation.ts'

interface CloudMember {
  id: number
  kavro_sub: string | null
}

export interface TouchpointsHostNeeds extends CloudWakeNeeds {
  cloud: CloudWakeNeeds['cloud'] & {
    exchangeCloudHandoff(code: string, credentials: InstanceCredentials): Promise<unknown>
  }
  accounts: {
    jwtSecret: string
    userDb: {
      listKavroCloudUsers(): readonly CloudMember[]
      getUserById(id: number): Pick<CloudMember, 'kavro_sub'> | undefined
    }
  }
}

/** What a person's other devices may ask of this server. They reach neither the accounts nor the agent by themselves. */
export interface TouchpointsHost {
  /** Other keys are derived from it. */
  readonly jwtSecret: string
  readonly cloudWake: CloudWakeHost | null
  /** The identity of a person who has just signed in through the cloud. */
  exchangeHandoff(code: string): Promise<unknown>
  ownerBySub(sub: string): { userId: number } | null
  /** Null for a local account; nothing for one that doesn't exist. */
  subOf(userId: string | number): string | null | undefined
  stopConversation(stop: { userId: string | number; sessionIds: readonly unknown[] }): Promise<boolean>
}

export function createTouchpointsHost(
  needs: TouchpointsHostNeeds,
  stopConversation: StopConversation,
): TouchpointsHost {
  const { accounts, cloud } = needs
  return {
    jwtSecret: accounts.jwtSecret,
    cloudWake: createCloudWakeHost(needs),
    exchangeHandoff: async (code) =>
      cloud.exchangeCloudHandoff(code, await requireInstanceCredentials(cloud)),
    ownerBySub(sub) {
      const members = accounts.userDb.listKavroCloudUsers()
      const owner = members.find(({ kavro_sub: known }) => known && String(known) === String(sub))
      return owner ? { userId: owner.id } : null
    },
    subOf(userId) {
      const account = accounts.userDb.getUserById(toUserId(userId) as number)
      return account && (account.kavro_sub || null)
    },
    stopConversation: ({ userId, sessionIds }) =>
      stopConversation({ userId, sessionIds, clientRequestId: null }),
  }
}
