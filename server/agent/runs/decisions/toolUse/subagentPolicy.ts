import type { BridgeImplementations } from '../../../live/index.ts'
import type { RunState } from '../../types.ts'

const STOPPED = '这次运行已被停止，不再执行新的操作。'

/**
 * A stop reaches each sub-agent by itself, and with full access the engine brings none of their calls to the permission
 * callback: until the last one has ended, this is what keeps them from going on.
 */
export const createSubagentPolicy =
  ({ handle }: RunState): BridgeImplementations['evaluate'] =>
  async () =>
    handle.mayAct() ? null : { behavior: 'deny', message: STOPPED }
