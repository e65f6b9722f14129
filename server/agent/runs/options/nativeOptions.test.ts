/*
 * Checks the pure steps around an agent's run without starting an agent: compiling its options,
 * wrapping its tool servers, and judging its answer and its end. Most checks are tables of inputs
 * and expected results, run through one function each. The compiled options come from the run's
 * policy, its structured task and its channel together, so the cases mix these to show which one
 * wins. Nothing is shared but a small task that no test changes.
 */
import { expect, it } from 'vitest'
import type { Options } from '../../live/agentSdk.ts'
import { compareEffort } from './native/effort.ts'
import { compileNativeSdkOptions, type NativeRunPolicy, startServersIn } from './nativeOptions.ts'
import { resolveSdkTerminalErrorKind } from './sdkErrorKind.ts'
import { extractStructuredOutput, validateStructuredOutput } from './structuredOutput.ts'

const task = { id: 't1', outputFormat: { type: 'json_schema', schema: {} } }

it('gives each run the limits and the depth of its channel', () => {
  // Each case holds a policy, the fields expected from it and perhaps a structured task. The
  // policy goes first: its 8 turns beat the task's 5. A limit of 0 or -1 counts as not given, so
  // the delegated run falls back to 150 turns and has no budget.
  const cases: [NativeRunPolicy, Partial<Options>, unknown?][] = [
    [{ channel: 'interactive' }, { effort: 'medium' }],
    [{ channel: 'interactive', effort: ' HIGH ' }, { effort: 'high' }],
    [{ channel: 'interactive', effort: 'endless' }, { effort: 'medium' }],
    [{ channel: 'takeover' }, {}],
    [{}, {}],
    [{ channel: 'routine' }, { effort: 'high', maxTurns: 150 }],
    [
      { channel: 'routine', maxTurns: 30, maxBudgetUsd: '2.5' },
      { effort: 'high', maxTurns: 30, maxBudgetUsd: 2.5 },
    ],
    [
      { channel: 'delegated', maxTurns: 0, maxBudgetUsd: -1 },
      { effort: 'high', maxTurns: 150 },
    ],
    [{ maxTurns: 8 }, { maxTurns: 8 }, { ...task, maxTurns: 5 }],
    [
      { thinking: { type: 'disabled' } },
      { thinking: { type: 'disabled' }, maxTurns: 5 },
      { ...task, maxTurns: '5' },
    ],
  ]
  for (const [runPolicy, expected, structuredTask] of cases) {
    const { effort, maxTurns, maxBudgetUsd, thinking } = compileNativeSdkOptions(
      {},
      { runPolicy, structuredTask },
    )
    // Names the failing case, since all of them share one assertion.
    const label = JSON.stringify(runPolicy)
    expect({ effort, maxTurns, maxBudgetUsd, thinking }, label).toEqual({
      effort: undefined,
      maxTurns: undefined,
      maxBudgetUsd: undefined,
      thinking: undefined,
      ...expected,
    })
  }
})

it('leaves nothing to the settings of the agent program', () => {
  // The cast lets in values that the type would refuse. Both session store fields have to vanish,
  // and `tools` has to give way to the task's empty list.
  const given = { sessionStore: {}, sessionStoreFlush: 'eager', tools: ['Bash'] } as unknown as Options
  const preset = { type: 'preset', preset: 'claude_code' } as const
  const compiled = compileNativeSdkOptions({ ...given, systemPrompt: preset }, { structuredTask: task })
  expect(compiled).toEqual({
    permissionMode: 'default',
    perTaskStopAffordance: true,
    systemPrompt: { ...preset, snapshot: false },
    outputFormat: task.outputFormat,
    tools: [],
    persistSession: false,
    settingSources: [],
  })
  // Dropping the fields must work on a copy, as the caller may still need its own record.
  expect(given).toHaveProperty('sessionStore')
  // Explicit choices survive: the defaults for mode and snapshot step in only for null or
  // undefined.
  const kept = { permissionMode: 'plan', systemPrompt: { ...preset, snapshot: true } } as const
  expect(compileNativeSdkOptions(kept)).toMatchObject(kept)
  // A task without an output format must fail here, before a run can start without the form it was
  // to keep.
  expect(() => compileNativeSdkOptions({}, { structuredTask: { id: 't1' } })).toThrow(TypeError)
})

it('starts tool servers in the workspace on Windows, too', () => {
  const servers = { fetch: { command: 'npx', args: ['fetch', '--from=a?b=1&c=2', 'two words & more'] } }
  // The platform is passed in, so the Windows branch is tested on any system. The ampersand gets a
  // caret in the folder and in the URL-like argument, but not in the one with blanks, which will
  // be quoted. The variable keeps the plain path because cmd.exe doesn't parse it.
  expect(startServersIn('C:\\R&D', servers, { LANG: 'C' }, 'win32')).toEqual({
    fetch: {
      command: 'cmd.exe',
      args: [
        ...['/d', '/c', 'cd', '/d', 'C:\\R^&D', '&&'],
        ...['npx', 'fetch', '--from=a?b=1^&c=2', 'two words & more'],
      ],
      env: { LANG: 'C', CLAUDE_PROJECT_DIR: 'C:\\R&D' },
    },
  })
})

it('checks an answer against the form that its task asked for', () => {
  const schema = {
    type: 'object',
    required: ['a'],
    properties: { b: { type: 'string' }, list: { type: 'array' }, n: { type: 'integer', enum: [1, 2] } },
  }
  const errorsOf = (value: unknown, by: unknown = schema) => validateStructuredOutput(value, by).errors
  // Missing members are reported before wrong ones. `list` and `n` are absent too, but not
  // required, so they cause no error.
  expect(errorsOf({ b: 1 })).toEqual(['missing a', 'b.expected string'])
  // A null `a` counts as present, and no property schema restricts it. The 3.5 fails twice, since
  // a wrong type doesn't stop the check of the enumeration.
  expect(errorsOf({ a: null, list: {}, n: 3.5 })).toEqual([
    'list.expected array',
    'n.expected integer',
    'n.value is not in enum',
  ])
  // There is no "missing a" here: members are looked up only in a value that is an object itself.
  expect(errorsOf([])).toEqual(['expected object'])
  expect(errorsOf(Number.NaN, { type: 'number' })).toEqual(['expected number'])
  expect(validateStructuredOutput('anything', null)).toEqual({ valid: true, errors: [] })

  expect(extractStructuredOutput({ result: { structured_output: { a: 1 } } })).toEqual({ a: 1 })
  // Guards against a test for truth, which would lose this answer.
  expect(extractStructuredOutput({ structured_output: false })).toBe(false)
  expect(extractStructuredOutput({ result: 'text' })).toBeUndefined()
})

it('names why a run has ended', () => {
  // The first case sets a result against an error that says something else, and the result wins.
  // Without a result the error's words decide, whether it is an Error or a plain string; the text
  // with both "Budget" and "turns" counts as a budget error.
  const cases: [unknown, unknown, string | null][] = [
    [{ subtype: 'error_max_turns' }, new Error('budget'), 'max_turns_exceeded'],
    [{ subtype: 'error_max_budget_usd' }, undefined, 'budget_exceeded'],
    [{ subtype: 'error_max_structured_output_retries' }, undefined, 'structured_output_invalid'],
    [{ subtype: 'success' }, undefined, null],
    [null, new Error('Budget for these turns is used up'), 'budget_exceeded'],
    [null, 'the schema was refused', 'structured_output_invalid'],
    [null, new Error('cannot rewind'), 'checkpoint_error'],
    [null, new Error('ECONNRESET'), 'provider_error'],
  ]
  for (const [result, error, kind] of cases) {
    expect(resolveSdkTerminalErrorKind(result, error), kind ?? 'none').toBe(kind)
  }
  expect(compareEffort('max', 'xhigh')).toBeGreaterThan(0)
  // An unknown name ranks -1 and "low" 0, so the difference is -1.
  expect(compareEffort('nonsense', 'low')).toBeLessThan(0)
})
