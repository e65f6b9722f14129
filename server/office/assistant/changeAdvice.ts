/*
 * Turns a configuration change into one summary sentence and a few recommendations through a
 * one-shot model call. The generator is defined on the first call and reused; each call then looks
 * up the bound user and runs in that user's context.
 */
import { listOf, textOf } from '../../base/data/jsonValues.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Models, OneShotGenerator } from '../../host/models/index.ts'

export interface ChangeAdviceNeeds {
  identity: Pick<Identity, 'boundUserFor' | 'buildRuntimeUserContext' | 'resolveBoundIdentity'>
  models: Pick<Models, 'defineOneShotGenerator'>
}

interface Change {
  items: readonly object[]
}

interface Advice {
  summaryText: string
  recommendations: string[]
}

const SYSTEM = `你是企业工作台的助手。公司刚刚更新了这位员工的配置。用一句话说明变了什么，再给出最多三条员工可以马上做的建议。
只依据给出的变更，不编造。只输出 JSON：{"summary": "…", "recommendations": ["…"]}`

const MOST_RECOMMENDATIONS = 3

/** Explains a change of the organisation's configuration to its member. Null when the model has nothing to say. */
export function createAdviseOnChange(needs: ChangeAdviceNeeds) {
  let generator: OneShotGenerator<Change, Advice> | null = null

  return async function adviseOnChange(change: Change): Promise<Advice | null> {
    // Defined once per createAdviseOnChange, so nothing that varies between calls may be captured
    // here; the change comes in through buildPrompt.
    generator ??= needs.models.defineOneShotGenerator<Change, Advice>({
      scope: 'ConfigAdvice',
      system: SYSTEM,
      buildPrompt: ({ items }) => ({ prompt: JSON.stringify(items) }),
      // The model's output is unchecked, so both fields are converted first and empty
      // recommendations dropped.
      accept({ summary, recommendations }) {
        const summaryText = textOf(summary)
        const texts = listOf(recommendations).map(textOf).filter(Boolean)
        // Cut after filtering, so blanks take no place. Without a summary, recommendations are
        // discarded too.
        return summaryText ? { summaryText, recommendations: texts.slice(0, MOST_RECOMMENDATIONS) } : null
      },
    })
    const { boundUserFor, buildRuntimeUserContext, resolveBoundIdentity } = needs.identity
    const user = boundUserFor(resolveBoundIdentity())
    // Without a bound user the model is not called.
    return user && (await generator.run(change, { user: buildRuntimeUserContext(user) })).value
  }
}
