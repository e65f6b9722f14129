/** Shown under an answer that was neither searched nor read from the organisation's data. */
export const UNSEARCHED_NOTICE = '未检索，凭模型知识作答，请核实时效。'

/** Shown under an answer that rests on the organisation's live data. */
export const ORG_FACTS_NOTICE = '组织数据由服务端实时读取，未联网检索。'

const NOTICE_IN_TEXT = `\n\n${UNSEARCHED_NOTICE}`

/** The answer alone: answers stored before `retrieved` existed carry the notice at the end of their text. */
export function roomAnswerText(content: string | null | undefined, retrieved?: boolean | null): string {
  const text = content ?? ''
  return retrieved === false && text.endsWith(NOTICE_IN_TEXT) ? text.slice(0, -NOTICE_IN_TEXT.length) : text
}
