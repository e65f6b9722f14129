import { createEnvironment } from '../../server/base/environment.ts'
import type { Deliveries } from '../../server/records/deliveries/index.ts'
import { createSystem } from '../../server/system.ts'

export interface OpenDeliveries {
  /** Delivers a folder or a file of the workspace, as a script of an agent does. */
  deliver(source: object): Promise<{ deliveryId: string; revision: number }>
  close(): Promise<void>
}

/** The deliveries of a server's workspace, in this process: nothing else is measured with them. */
export function openDeliveries(
  variables: Record<string, string>,
  workspace: Pick<Parameters<Deliveries['submitDeliveryOutput']>[0], 'projectName' | 'workspacePath'>,
): OpenDeliveries {
  const env = createEnvironment(variables)
  const { deliveries } = createSystem(env)
  return {
    async deliver(source) {
      const receipt = await deliveries.submitDeliveryOutput({ ...workspace, source })
      const { status, deliveryId, revision } = receipt
      if (status !== 'published') throw new Error(`It was not delivered: ${JSON.stringify(receipt)}`)
      return { deliveryId: deliveryId!, revision: revision! }
    },
    close: () => env.closing.closeAll(),
  }
}
