/*
 * Gives the run that carries out a delegated work two tools: one declares how far it got, the
 * other changes the contract on the user's word. A call first finds the work run behind the
 * current request, then hands it to the work service with the input. A WorkError becomes an
 * ordinary answer with `ok: false`, so the employee can correct the input; other errors are thrown
 * on, and the tool's own failure text applies.
 */
import { submissionSchema } from '../../../../../contracts/work/submission.ts'
import { WorkError } from '../../../../../contracts/work/workError.ts'
import { reviseWorkContractInputSchema } from '../../../../../contracts/work/workInputs.ts'
import type { Log } from '../../../../base/log.ts'
import type { WorkService } from '../../../../office/work/index.ts'
import type { MakeTools, RunCapabilities, WorkRun } from '../../../runs/index.ts'
import { declareWorkTools } from './workTools.ts'

export interface DelegatedWorkServerNeeds {
  runs: Pick<RunCapabilities, 'getWorkRunCapability'>
  work: {
    continuousWorkService: Pick<WorkService, 'reviseWorkFromExecution' | 'submitOutcome'>
  }
}

const SERVER = 'delegated-work'
/** A declaration that was right must not be rewritten because the disk was busy. */
const NOT_STORED = '完成声明这次没能记下来，内容没有问题；请稍等一下，用同样的内容再提交一次。'
const NOT_REVISED = '改约定时出了内部错误，没有改动；可以继续按当前约定做。'

/** What the employee who carries out a delegated work says of it. Only its own run has these tools. */
export function createDelegatedWorkServer(log: Log, needs: DelegatedWorkServerNeeds): MakeTools {
  return ({ turnRef }) => {
    const service = () => needs.work.continuousWorkService

    function requireRun(what: string): WorkRun {
      // Read anew at each call, because the request changes from turn to turn and the run's rights
      // can end in between.
      const run = turnRef.request && needs.runs.getWorkRunCapability(turnRef.request)
      if (run) return run
      throw new WorkError('WORK_PERMISSION_REQUIRED', `这次运行不是正在进行的委托执行，不能${what}`)
    }

    return declareWorkTools(log, SERVER, [
      {
        name: 'submit_work_outcome',
        description:
          '声明这件受托工作做到了什么程度。成果正式交付之后、结束之前提交一次。summary、openIssues 和 gaps 会原样给用户看，用业务语言写。没有全部完成时用 partial 或 blocked，并在 gaps 里写清缺什么、怎样能补上。',
        input: submissionSchema,
        failure: NOT_STORED,
        // The run is looked up inside the function given to `flat`; outside it, a missing
        // permission would not become a flat answer.
        call: (input) => flat(() => service().submitOutcome(requireRun('提交完成声明'), input)),
      },
      {
        name: 'revise_work_contract',
        description:
          '用户在这个会话里直接说要改约定时，按他的原话更改：contract 是完整的新约定，userQuote 逐字引用他的话。改了之后这次处理会停下，按新约定重新开始。用户没有直接说过就不能用。',
        input: reviseWorkContractInputSchema,
        failure: NOT_REVISED,
        call: (input) => flat(() => service().reviseWorkFromExecution(requireRun('改约定'), input)),
      },
    ])
  }
}

/** The employee finds what is wrong beside the message. */
async function flat(act: () => object | Promise<object>): Promise<object> {
  try {
    // The await matters: without it a rejected promise would leave the try block uncaught.
    return await act()
  } catch (error) {
    if (!(error instanceof WorkError)) throw error
    const { code, message, details } = error
    // Both move from `details` to the top level of the answer and are left out when absent.
    const { issues, current } = details
    return { ok: false, code, message, ...(issues ? { issues } : {}), ...(current ? { current } : {}) }
  }
}
