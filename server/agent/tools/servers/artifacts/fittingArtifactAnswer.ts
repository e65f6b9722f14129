import { type JsonRecord, recordOf, stringOf } from '../../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import { MOST_ANSWER_CHARACTERS } from '../../builtInTool.ts'

const LEFT_OUT = '卡片内容较长，这里没有重复；用户在卡片上能看到全部。'
const LOST = '卡片没能保存下来，用户只能看到它的开头：请如实告诉用户，稍后再重新创建。'

/** The answer with a card that fits into it. The whole card is kept with its conversation, unless that has failed. */
export function fittingArtifactAnswer<Answer extends JsonRecord & { artifact: JsonRecord }>(
  answer: Answer,
  { isKept }: { isKept: boolean },
): JsonRecord {
  if (isFitting(answer)) return answer
  const { artifact, reviewState, ...rest } = answer
  const { data: _, spec: __, preview, mediaRefs: ___, ...card } = artifact
  const fallbackMarkdown = firstCharacters(stringOf(recordOf(preview).fallbackMarkdown), 1000)
  const short = {
    ...rest,
    notice: [stringOf(answer.notice), isKept ? LEFT_OUT : LOST].filter(Boolean).join(' '),
    ...(reviewState !== undefined && { reviewState }),
    artifact: { ...card, data: {}, spec: {}, preview: { fallbackMarkdown }, contentOmitted: true },
  }
  if (isFitting(short)) return short
  // With hundreds of findings; the state can be read by itself.
  const { verdicts: ____, pending: _____, ...progress } = recordOf(reviewState)
  return { ...short, reviewState: progress }
}

const isFitting = (answer: JsonRecord) => JSON.stringify(answer).length <= MOST_ANSWER_CHARACTERS
