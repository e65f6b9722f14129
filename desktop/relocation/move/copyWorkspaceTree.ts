import { cp, mkdir } from 'node:fs/promises'
import type { Processes } from '../../../server/base/processes/processes.ts'

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024

/**
 * Copies a whole tree with its times, permissions and links. The system's own tools also keep what Node.js knows
 * nothing of, and are many times faster with small files.
 */
export async function copyWorkspaceTree(
  processes: Processes,
  os: NodeJS.Platform,
  source: string,
  target: string,
  signal: AbortSignal,
): Promise<void> {
  if (os === 'darwin') return runCopy(processes, 'ditto', [source, target], signal)
  if (os === 'win32') return copyTree(source, target)
  await mkdir(target, { recursive: true })
  await runCopy(processes, 'cp', ['-a', '--', `${source}/.`, target], signal)
}

export async function copyTree(source: string, target: string): Promise<void> {
  // Links stay what they say: made absolute, they would lead back into the old folder.
  await cp(source, target, {
    recursive: true,
    force: true,
    preserveTimestamps: true,
    verbatimSymlinks: true,
  })
}

async function runCopy(
  processes: Processes,
  tool: string,
  args: string[],
  signal: AbortSignal,
): Promise<void> {
  const { code, stderr } = await processes.run(tool, args, { maxOutputBytes: MAX_OUTPUT_BYTES, signal })
  if (code === 0) return
  // On a full disk there is one line for every file.
  throw new Error(stderr.toString().trim().split('\n')[0] || '复制失败')
}
