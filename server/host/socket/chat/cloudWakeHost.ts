import { instanceCredentialsMissing } from './errors.ts'

/** By which the cloud knows this installation, once it is enrolled. */
export type InstanceCredentials = object

/** Where a person's device can be woken. */
export interface WakeAddress {
  platform: string
  address: string
  environment: string
  bundle: string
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
  if (!credentials) throw instanceCredentialsMissing()
  return credentials
}
