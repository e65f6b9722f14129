/*
 * Checks when a default window is set, which errors count as an overflow and what is sent after a
 * forced compaction. The loops pass the input as the assertion's message, so a failure shows it.
 */
import { expect, it } from 'vitest'
import {
  applyAutoCompactWindowDefault,
  buildOverflowRetryPrompt,
  isContextOverflowError,
} from './compaction.ts'

it('tells the agent program when to compact for models that it doesn’t know', () => {
  const cases: [Record<string, string>, string | undefined][] = [
    [{ ANTHROPIC_MODEL: 'deepseek-flash[1M] ' }, '600000'],
    [{ ANTHROPIC_DEFAULT_OPUS_MODEL: 'glm-5[1m]' }, '600000'],
    [{ ANTHROPIC_MODEL: 'my-claude-5[1m]' }, undefined],
    [{ ANTHROPIC_MODEL: 'opus[1m]', ANTHROPIC_DEFAULT_SONNET_MODEL: 'sonnet' }, undefined],
    [{ ANTHROPIC_MODEL: 'opusish[1m]' }, '600000'],
    [{ ANTHROPIC_MODEL: 'deepseek-flash[1m]', CLAUDE_CODE_AUTO_COMPACT_WINDOW: '786432' }, '786432'],
  ]
  for (const [env, window] of cases) {
    // Taken before the call, which writes the window into `env` itself.
    const label = JSON.stringify(env)
    expect(applyAutoCompactWindowDefault(env).CLAUDE_CODE_AUTO_COMPACT_WINDOW, label).toBe(window)
  }
})

it('takes only a real overflow for one', () => {
  // With this category, status and text decide: 400 with `too many tokens` fails on the pattern,
  // 429 on the status although its text matches.
  const category = 'context_too_long'
  const cases: [Parameters<typeof isContextOverflowError>[0], boolean][] = [
    [{ category, rawText: 'API Error: prompt is too long' }, true],
    [{ category, statusCode: 413, rawText: 'exceeds the context_length' }, true],
    [{ category, statusCode: 400, rawText: 'too many tokens' }, false],
    [{ category, statusCode: 429, rawText: 'context window' }, false],
    [{ category: 'bad_request', rawText: 'context window' }, false],
    [null, false],
  ]
  for (const [error, expected] of cases) {
    expect(isContextOverflowError(error), error?.rawText ?? 'none').toBe(expected)
  }
})

it('repeats a prompt only when nothing was done for it', () => {
  expect(buildOverflowRetryPrompt({ originalPrompt: 'send it', toolsRan: false })).toBe('send it')
  // Only the absence of the old prompt is checked, so the replacement's wording may change.
  expect(buildOverflowRetryPrompt({ originalPrompt: 'send it', toolsRan: true })).not.toContain('send it')
})
