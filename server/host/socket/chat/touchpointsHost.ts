import { AppError } from '../../../base/errors.ts'
import { type StopConversation, toUserId } from './runningTurns.ts'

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

/** By which the cloud knows this installation, once it is enrolled. */
export type InstanceCredentials = object

/** Where a person's device can be woken. */
export interface WakeAddress {
  platform: string
  address: string
  environment: string
  /** Of which app, where the platform tells them apart. */
  bundle: string | null
}

interface Cancelable {
  signal?: AbortSignal
}

export interface CloudWakeNeeds {
  cloud: {
    isKavroOAuthConfigured(): boolean
    resolveInstanceCredentials(): InstanceCredentials | null | Promise<InstanceCredentials | null>
    putOzaWakeAddress(
      bodyId: string,
      address: WakeAddress,
      credentials: InstanceCredentials,
      options: Cancelable,
    ): Promise<unknown>
    deleteOzaWakeAddress(
      bodyId: string,
      credentials: InstanceCredentials,
      options: Cancelable,
    ): Promise<unknown>
    sendOzaWake(request: object, credentials: InstanceCredentials, options: Cancelable): Promise<unknown>
  }
}

/** Wakes a person's devices through the cloud, which alone can reach them while they sleep. */
export interface CloudWakeHost {
  available(): Promise<boolean>
  putAddress(bodyId: string, address: WakeAddress, options?: Cancelable): Promise<unknown>
  deleteAddress(bodyId: string, options?: Cancelable): Promise<unknown>
  send(request: object, options?: Cancelable): Promise<unknown>
}

/** Null where nobody signs in through the cloud. */
export function createCloudWakeHost({ cloud }: CloudWakeNeeds): CloudWakeHost | null {
  if (!cloud.isKavroOAuthConfigured()) return null
  const credentials = () => requireInstanceCredentials(cloud)
  return {
    available: () =>
      credentials().then(
        () => true,
        () => false,
      ),
    putAddress: async (bodyId, address, options = {}) =>
      cloud.putOzaWakeAddress(bodyId, address, await credentials(), options),
    deleteAddress: async (bodyId, options = {}) =>
      cloud.deleteOzaWakeAddress(bodyId, await credentials(), options),
    send: async (request, options = {}) => cloud.sendOzaWake(request, await credentials(), options),
  }
}

/** Asked anew each time: they come with the first member who signs in. */
export async function requireInstanceCredentials(
  cloud: Pick<CloudWakeNeeds['cloud'], 'resolveInstanceCredentials'>,
): Promise<InstanceCredentials> {
  const credentials = await Promise.try(() => cloud.resolveInstanceCredentials()).catch(() => null)
  if (!credentials) {
    throw new AppError('NO_INSTANCE_CREDENTIALS', 'instance credentials missing', { statusCode: 503 })
  }
  return credentials
}
