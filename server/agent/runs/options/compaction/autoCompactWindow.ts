import type { Variables } from '../../../../base/processes.ts'

/** The context window, in tokens, at which the agent program compacts a conversation. */
export const AUTO_COMPACT_WINDOW_ENV = 'CLAUDE_CODE_AUTO_COMPACT_WINDOW'

/**
 * The program looks at the window between turns only, and one turn of parallel reads can add a quarter of a
 * million tokens: this leaves room for two of them below a limit of a million.
 */
export const THIRD_PARTY_1M_AUTO_COMPACT_WINDOW = 600_000

const MAIN_MODEL_VARIABLES = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_FABLE_MODEL',
]

/**
 * Models of other vendors with a window of a million tokens: only for their own models does the program know
 * when to compact, and otherwise waits until the provider refuses.
 */
export function applyAutoCompactWindowDefault<Env extends Variables>(env: Env): Env {
  if (env[AUTO_COMPACT_WINDOW_ENV]) return env
  const isConcerned = MAIN_MODEL_VARIABLES.some((name) => isThirdPartyMillionModel(env[name] ?? ''))
  return isConcerned
    ? Object.assign(env, { [AUTO_COMPACT_WINDOW_ENV]: String(THIRD_PARTY_1M_AUTO_COMPACT_WINDOW) })
    : env
}

function isThirdPartyMillionModel(model: string): boolean {
  const name = model.trim().toLowerCase()
  const isNative = name.includes('claude') || /^(opus|sonnet|haiku|fable|best)(\[|$)/.test(name)
  return name.endsWith('[1m]') && !isNative
}
