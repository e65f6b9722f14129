/*
 * Checks what an employee declares about a finished run and stores it once nothing speaks against
 * it. The checks run from the body alone, its shape, wording and contradictions, to those that
 * need the stored work: its phase, foreign material and refused operations. Each refusal throws a
 * WorkError before the append at the end, so a refused declaration can be corrected and sent
 * again.
 */
import {
  completedButMissingUnits,
  parseSubmission,
  type Submission,
} from '../../../../contracts/work/submission.ts'
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { WorkRun } from '../../../agent/runs/index.ts'
import type { WorkRuns } from '../execution/workRuns.ts'
import type { Work, WorkStore } from '../store/index.ts'
import { findSubmissionTechnicalText } from '../technicalText.ts'
import { findForeignMaterialClaims } from '../workInbox.ts'

/** How far a work has come, as the employee says who carries it out. The finaliser compares it with what was delivered. */
export interface Declaring {
  /** Whatever is refused is not stored, so that the one declaration of a run is not used up. */
  submitOutcome(
    run: Pick<WorkRun, 'workId' | 'runId' | 'contractHash'>,
    raw: unknown,
  ): Promise<{ ok: true; received: true; replayed: boolean; note: string }>
}

/**
 * Of eleven issues the first eight reach the caller in the details.
 */
const MOST_ISSUES = 8

const RECEIVED =
  '完成声明已收到。宿主会对照正式成果核对后再回报给用户；不要再修改已提交的成果，可以用一两句话收尾。'
const MALFORMED = '完成声明格式不对，请按字段要求修正后重新提交'
const TECHNICAL =
  '摘要、待处理和补充处理会原样给用户看，请改成业务语言后重新提交：不写目录或文件路径、工具名、字段名和请求编号（编号放在 outputs、sourceRefs、checks 里）。'
const CONTRADICTION =
  '声明了全部完成，missingUnits 却写了缺失的部分，两者矛盾。约定要的部分确实没做到：改成 partial，并用 gaps 写清缺什么；这部分已经不在约定里：把它从 missingUnits 去掉。'
const UNANSWERED =
  '这些操作没有人批准，没有执行，完成声明却没有交代。约定要的结果缺了它们：改成 partial，并写进 gaps，kind 填 approval_required；结果不受影响：在 openIssues 里写明有什么没做。'
const FOREIGN =
  '声明里用到的这些材料是同一空间里另一件工作收到的，不属于这件工作，不能算作本件的输入或补充。请只按约定里的输入和交给本件的补充重新统计；仍缺材料就先发布已有部分，提交 partial 并在 gaps 里写清缺什么。'

/**
 * An empty list lets the declaration pass; one entry is enough to throw.
 */
function refuseAny(issues: readonly string[], message: string): void {
  if (issues.length === 0) return
  throw new WorkError('WORK_SCOPE_UNCLEAR', message, { issues: issues.slice(0, MOST_ISSUES) })
}

export function createDeclaring({
  store,
  runs,
}: {
  store: WorkStore
  runs: Pick<WorkRuns, 'listRefusedOperations'>
}): Declaring {
  // Weighs the material that the body names against the work's own inputs and supplements and
  // against the supplements of other works in the same workspace. The answer is flattened to lines
  // of text because refuseAny takes strings.
  const foreignMaterialIn = (body: Submission, { workId, target }: Work) =>
    findForeignMaterialClaims(body, {
      ownWorkId: workId,
      ownInputs: store.listInputs(workId),
      ownSupplements: store.listOutcomes(workId, { kind: 'supplement' }),
      foreignSupplements: store.listWorkspaceSupplementsForHost(target.workspaceId, {
        excludeWorkId: workId,
      }),
    }).map(({ declared, material }) => `${declared}: ${material}`)

  return {
    async submitOutcome({ workId, runId, contractHash }, raw) {
      const body = parseOrRefuse(parseSubmission, raw, MALFORMED)
      refuseAny(findSubmissionTechnicalText(body), TECHNICAL)
      refuseAny(completedButMissingUnits(body), CONTRADICTION)
      const work = store.getWorkForHost(workId)
      // A work that can't be found is refused like one that has ended.
      if (!work || isTerminalWorkPhase(work.phase)) {
        const message = '这件工作已经结束（例如已被停止），不再接收完成声明'
        throw new WorkError('WORK_STATE_CONFLICT', message)
      }
      refuseAny(foreignMaterialIn(body, work), FOREIGN)
      // Refused operations are looked up just for a declaration that admits no gap: a partial one,
      // or a completed one with an open issue, goes straight to the store.
      if (body.outcome === 'completed' && body.openIssues.length === 0) {
        refuseAny(await runs.listRefusedOperations(work.target.projectName, [runId]), UNANSWERED)
      }
      const { replayed } = store.appendSubmission({ workId, runId, contractHash, body })
      return { ok: true, received: true, replayed, note: RECEIVED }
    },
  }
}
