const PHASES = {
  preparing: '正在准备',
  working: '正在处理',
  reasoning: '正在分析',
  writing: '正在撰写回复',
  finalizing: '正在收尾',
} as const

export type RuntimePhase = keyof typeof PHASES

export const describeRuntimePhase = (phase: string): string =>
  Object.hasOwn(PHASES, phase) ? PHASES[phase as RuntimePhase] : PHASES.working

/** Counted in hundreds, so that the line doesn't change at every word. */
export function describeThinkingProgress(chars: number): string {
  if (!(chars >= 100)) return PHASES.reasoning
  const count = (Math.floor(chars / 100) * 100).toLocaleString('zh-CN')
  return `${PHASES.reasoning} · 已思考约 ${count} 字`
}
