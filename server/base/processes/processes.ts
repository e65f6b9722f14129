import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
import type { Closing } from '../closing.ts'
import { createProgramStarter } from './programStarter.ts'

export type Variables = Record<string, string | undefined>

interface StartOptions {
  cwd?: string
  /** Added to the few variables that every program needs; nothing else of ours reaches a child. */
  variables?: Variables
  stdio?: SpawnOptions['stdio']
  serialization?: 'advanced'
}

export interface RunOptions extends StartOptions {
  input?: string | Uint8Array
  timeoutMs?: number
  /** Output beyond this is dropped, and the answer says so. */
  maxOutputBytes?: number
  signal?: AbortSignal
}

export interface ProcessResult {
  /** Null when a signal ended the process. */
  code: number | null
  stdout: Buffer
  stderr: Buffer
  timedOut: boolean
  truncated: boolean
}

/** The one starter of child processes: each is awaited or ended by its own id, and none outlives the server. */
export interface Processes {
  /** Starts a program that lives on; the caller listens to it. */
  start(command: string, args: readonly string[], options?: StartOptions): ChildProcess
  /** Runs a program to its end. Fails only when it can't be started. */
  run(command: string, args: readonly string[], options?: RunOptions): Promise<ProcessResult>
  /** The variables that a child gets before its own are added. */
  baseVariables(): Record<string, string>
  /** From now on a small process runs them, for a server that others wait for while it starts a program. */
  useStarter(): void
}

/** How long the output of a killed program may still be held open by something that it had let go. */
const OUTPUT_GRACE_MS = 500
/** How long what an ended program had started may take. Where nobody reaps the dead, they never seem to end. */
const LEFTOVERS_GRACE_MS = 500

const PASSED_ON = [
  ...[
    'PATH',
    'HOME',
    'USER',
    'LOGNAME',
    'SHELL',
    'LANG',
    'LC_ALL',
    'LC_CTYPE',
    'TZ',
    'TMPDIR',
    'TEMP',
    'TMP',
  ],
  ...['SystemRoot', 'windir', 'ComSpec', 'PATHEXT', 'APPDATA', 'LOCALAPPDATA', 'USERPROFILE', 'ProgramData'],
]

export function createProcesses(variables: Variables, closing: Closing): Processes {
  const baseVariables = () => {
    const base: Record<string, string> = {}
    for (const name of PASSED_ON) {
      const value = variables[name]
      if (value !== undefined) base[name] = value
    }
    return base
  }

  function start(command: string, args: readonly string[], options: StartOptions = {}): ChildProcess {
    const child = spawn(command, args, {
      cwd: options.cwd,
      env: { ...baseVariables(), ...options.variables },
      stdio: options.stdio ?? 'pipe',
      ...(options.serialization && { serialization: options.serialization }),
      windowsHide: true,
      // A group of its own, so that what the program started itself ends with it.
      detached: process.platform !== 'win32',
    })
    const forget = closing.add(`the program ${command}`, () => endProcess(child))
    child.once('exit', forget)
    child.once('error', forget)
    return child
  }

  async function runHere(
    command: string,
    args: readonly string[],
    options: RunOptions = {},
  ): Promise<ProcessResult> {
    options.signal?.throwIfAborted()
    return runToEnd(start(command, args, options), options)
  }

  let run = runHere
  return {
    start,
    run: (...program) => run(...program),
    baseVariables,
    useStarter() {
      // Elsewhere a program doesn't begin as a copy of this one.
      if (process.platform !== 'linux' || run !== runHere) return
      run = createProgramStarter({ start, run: runHere, baseVariables }, closing, variables)
    },
  }
}

/** Waits for a program that has just been started, and keeps its limits. */
export function runToEnd(child: ChildProcess, options: RunOptions): Promise<ProcessResult> {
  return new Promise((resolve, reject) => {
    const limit = options.maxOutputBytes ?? Number.POSITIVE_INFINITY
    const stdout = collect(child.stdout, limit)
    const stderr = collect(child.stderr, limit)
    let timedOut = false
    let outputTimer: NodeJS.Timeout | undefined
    const kill = () => {
      killGroup(child, 'SIGKILL')
      outputTimer ??= setTimeout(() => {
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, OUTPUT_GRACE_MS)
    }
    const timer =
      options.timeoutMs === undefined
        ? undefined
        : setTimeout(() => {
            timedOut = true
            kill()
          }, options.timeoutMs)
    options.signal?.addEventListener('abort', kill, { once: true })
    const finish = () => {
      clearTimeout(timer)
      clearTimeout(outputTimer)
      options.signal?.removeEventListener('abort', kill)
    }
    child.once('error', (error) => {
      finish()
      reject(error)
    })
    child.once('close', (code) => {
      finish()
      if (options.signal?.aborted) return reject(options.signal.reason)
      const truncated = stdout.truncated() || stderr.truncated()
      resolve({ code, stdout: stdout.bytes(), stderr: stderr.bytes(), timedOut, truncated })
    })
    // A program that ends without reading its input is no failure of ours.
    child.stdin?.on('error', () => {})
    child.stdin?.end(options.input)
  })
}

/** Asks a child and what it started to end, and ends what hasn't after the grace period. */
export async function endProcess(child: ChildProcess, graceMs = 2000): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  killGroup(child, 'SIGTERM')
  const timer = setTimeout(() => killGroup(child, 'SIGKILL'), graceMs)
  await ended
  clearTimeout(timer)
  // A shell ends at once and leaves the program that it had started behind.
  const deadline = Date.now() + Math.min(graceMs, LEFTOVERS_GRACE_MS)
  while (groupLives(child.pid) && Date.now() < deadline) await pause(20)
  killGroup(child, 'SIGKILL')
}

function groupLives(groupId: number): boolean {
  try {
    return process.platform !== 'win32' && process.kill(-groupId, 0)
  } catch {
    return false
  }
}

/** Reaches the child and what it has started, also what it has left behind when it ended just now. */
export function killGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return
  try {
    if (process.platform === 'win32') child.kill(signal)
    else process.kill(-child.pid, signal)
  } catch {
    child.kill(signal)
  }
}

function collect(stream: NodeJS.ReadableStream | null, limit: number) {
  const chunks: Buffer[] = []
  let size = 0
  let dropped = false
  stream?.on('data', (chunk: Buffer) => {
    const room = limit - size
    if (chunk.length > room) dropped = true
    if (room <= 0) return
    const kept = chunk.length > room ? chunk.subarray(0, room) : chunk
    chunks.push(kept)
    size += kept.length
  })
  return { bytes: () => Buffer.concat(chunks), truncated: () => dropped }
}
