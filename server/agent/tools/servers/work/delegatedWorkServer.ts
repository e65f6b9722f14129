import {
  completedButMissingUnits,
  parseSubmission,
  submissionSchema,
} from '../../../../../contracts/work/submission.ts'
import { validationIssues } from '../../../../../contracts/work/validationIssues.ts'
import { WorkError } from '../../../../../contracts/work/workError.ts'
import { reviseWorkContractInputSchema } from '../../../../../contracts/work/workInputs.ts'
import { isTerminalWorkPhase } from '../../../../../contracts/work/workPhases.ts'
import type { Log } from '../../../../base/log.ts'
import type { WorkService } from '../../../../office/work/service/index.ts'
import type { WorkStore } from '../../../../office/work/store/index.ts'
import type { findSubmissionTechnicalText } from '../../../../office/work/technicalText.ts'
import type { findForeignMaterialClaims } from '../../../../office/work/workInbox.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import type { RunCapabilities, WorkRun } from '../../../runs/request/runCapabilities.ts'
import { declareWorkTools } from './workTools.ts'

export interface DelegatedWorkServerNeeds {
  runs: Pick<RunCapabilities, 'getWorkRunCapability'>
  work: {
    continuousWorkService: Pick<WorkService, 'reviseWorkFromExecution'>
    continuousWorkStore: Pick<
      WorkStore,
      | 'appendSubmission'
      | 'getWorkForHost'
      | 'listInputs'
      | 'listOutcomes'
      | 'listWorkspaceSupplementsForHost'
    >
    findForeignMaterialClaims: typeof findForeignMaterialClaims
    findSubmissionTechnicalText: typeof findSubmissionTechnicalText
  }
}

const SERVER = 'delegated-work'
const MOST_ISSUES = 8

const RECEIVED =
  '完成声明已收到。宿主会对照正式成果核对后再回报给用户；不要再修改已提交的成果，可以用一两句话收尾。'
const MALFORMED = '完成声明格式不对，请按字段要求修正后重新提交'
const TECHNICAL =
  '摘要、待处理和补充处理会原样给用户看，请改成业务语言后重新提交：不写目录或文件路径、工具名、字段名和请求编号（编号放在 outputs、sourceRefs、checks 里）。'
const CONTRADICTION =
  '声明了全部完成，missingUnits 却写了缺失的部分，两者矛盾。约定要的部分确实没做到：改成 partial，并用 gaps 写清缺什么；这部分已经不在约定里：把它从 missingUnits 去掉。'
const FOREIGN =
  '声明里用到的这些材料是同一空间里另一件工作收到的，不属于这件工作，不能算作本件的输入或补充。请只按约定里的输入和交给本件的补充重新统计；仍缺材料就先发布已有部分，提交 partial 并在 gaps 里写清缺什么。'
/** A declaration that was right must not be rewritten because the disk was busy. */
const NOT_STORED = '完成声明这次没能记下来，内容没有问题；请稍等一下，用同样的内容再提交一次。'
const NOT_REVISED = '改约定时出了内部错误，没有改动；可以继续按当前约定做。'

const unclear = (message: string, issues: readonly string[]) =>
  new WorkError('WORK_SCOPE_UNCLEAR', message, { issues: issues.slice(0, MOST_ISSUES) })

/** What the employee who carries out a delegated work says of it. Only its own run has these tools. */
export function createDelegatedWorkServer(log: Log, needs: DelegatedWorkServerNeeds): MakeTools {
  return ({ turnRef }) => {
    const { work, runs } = needs

    function requireRun(what: string): WorkRun {
      const run = turnRef.request && runs.getWorkRunCapability(turnRef.request)
      if (run) return run
      throw new WorkError('WORK_PERMISSION_REQUIRED', `这次运行不是正在进行的委托执行，不能${what}`)
    }

    /** Whatever is refused is not stored, so that the one declaration of a run is not used up. */
    function submit(input: unknown): object {
      const { workId, runId, contractHash } = requireRun('提交完成声明')
      const body = parse(input)
      const technical = work.findSubmissionTechnicalText(body)
      if (technical.length > 0) throw unclear(TECHNICAL, technical)
      const missing = completedButMissingUnits(body)
      if (missing.length > 0) throw unclear(CONTRADICTION, missing)

      const store = work.continuousWorkStore
      const present = store.getWorkForHost(workId)
      if (!present || isTerminalWorkPhase(present.phase)) {
        const message = '这件工作已经结束（例如已被停止），不再接收完成声明'
        throw new WorkError('WORK_STATE_CONFLICT', message)
      }
      const foreign = work.findForeignMaterialClaims(body, {
        ownWorkId: workId,
        ownInputs: store.listInputs(workId),
        ownSupplements: store.listOutcomes(workId, { kind: 'supplement' }),
        foreignSupplements: store.listWorkspaceSupplementsForHost(present.target.workspaceId, {
          excludeWorkId: workId,
        }),
      })
      if (foreign.length > 0) {
        throw unclear(
          FOREIGN,
          foreign.map(({ declared, material }) => `${declared}: ${material}`),
        )
      }
      const { replayed } = store.appendSubmission({ workId, runId, contractHash, body })
      return { ok: true, received: true, replayed, note: RECEIVED }
    }

    return declareWorkTools(log, SERVER, [
      {
        name: 'submit_work_outcome',
        description:
          '声明这件受托工作做到了什么程度。成果正式交付之后、结束之前提交一次。summary、openIssues 和 gaps 会原样给用户看，用业务语言写。没有全部完成时用 partial 或 blocked，并在 gaps 里写清缺什么、怎样能补上。',
        input: submissionSchema,
        failure: NOT_STORED,
        call: async (input) => flat(() => submit(input)),
      },
      {
        name: 'revise_work_contract',
        description:
          '用户在这个会话里直接说要改约定时，按他的原话更改：contract 是完整的新约定，userQuote 逐字引用他的话。改了之后这次处理会停下，按新约定重新开始。用户没有直接说过就不能用。',
        input: reviseWorkContractInputSchema,
        failure: NOT_REVISED,
        call: (input) =>
          flat(() => work.continuousWorkService.reviseWorkFromExecution(requireRun('改约定'), input)),
      },
    ])
  }
}

function parse(input: unknown) {
  try {
    return parseSubmission(input)
  } catch (error) {
    const issues = validationIssues(error, MOST_ISSUES)
    throw issues ? unclear(MALFORMED, issues) : error
  }
}

/** The employee finds what is wrong beside the message. */
async function flat(act: () => object | Promise<object>): Promise<object> {
  try {
    return await act()
  } catch (error) {
    if (!(error instanceof WorkError)) throw error
    const { code, message, details } = error
    const { issues, current } = details
    return { ok: false, code, message, ...(issues ? { issues } : {}), ...(current ? { current } : {}) }
  }
}
