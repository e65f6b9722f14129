/** About how many tokens a text takes; Chinese characters take more than others. */
export function estimateTokens(text: string | null | undefined): number {
  if (!text) return 0
  const chinese = text.match(/[\u4E00-\u9FA5]/g)?.length ?? 0
  return Math.ceil(chinese / 1.5 + (text.length - chinese) / 4)
}
