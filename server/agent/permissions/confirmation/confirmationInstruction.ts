/**
 * Words what an agent reads when a gated call has not run: how to repeat it so that the user gets
 * asked.
 */
const PREVIEW =
  '这只是预览，什么都没有执行，也还没有确认卡。要执行，就在本轮用同样的参数再次调用这个工具，把 dryRun 设为 false 并带上 confirmationPlanId，系统会请用户当面确认，得到同意后才执行。这份预览只在本轮有效。确认卡出现之前，不得说确认卡已提交，也不要说事情已经办好。'

const TOKEN_ONLY =
  '这次没有执行，也还没有确认卡。要执行，就在本轮用同样的参数再次调用这个工具并带上 confirmationPlanId，系统会请用户当面确认，得到同意后才执行。这份 confirmationPlanId 只在本轮有效。确认卡出现之前，不得说确认卡已提交，也不要说事情已经办好。'

const STALE = '你带来的 confirmationPlanId 已失效，所以没有弹出确认卡，系统重新做了一次预览。'

/** Tells the agent how a gated change gets confirmed. */
export function confirmationInstruction({ tokenOnly = false, stalePlan = false } = {}): string {
  // The stale notice goes in front, and either instruction still follows.
  return `${stalePlan ? STALE : ''}${tokenOnly ? TOKEN_ONLY : PREVIEW}`
}
