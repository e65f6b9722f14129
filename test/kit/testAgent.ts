import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findAgentProgram } from '../../server/agent/live/agentSdk.ts'

/** Only those that look for a title keep no transcript. */
const END_IF_FOR_TITLE = `case " $* " in *' --no-session-persistence '*) exit 0 ;; esac`
/** No agent of a test lives long enough to gain from optimised code. */
const SWITCHES = 'BUN_JSC_useDFGJIT=0'

/**
 * The agent program, without what costs tests much and shows them nothing: runs that only look for a title end at
 * once, and the conversation goes without one. Undefined where the SDK has to choose its program.
 */
export function createTestAgent(): string | undefined {
  const real = findAgentProgram()
  if (!real) return undefined
  const program = join(mkdtempSync(join(tmpdir(), 'programs-')), 'agent')
  const lines = ['#!/bin/sh', END_IF_FOR_TITLE, `export ${SWITCHES}`, `exec '${real}' "$@"`, '']
  writeFileSync(program, lines.join('\n'), { mode: 0o755 })
  return program
}
