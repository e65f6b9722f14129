import { open, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { WITHOUT_WAITING } from '../../../base/files/openMode.ts'
import { isPathInside, isPlainName } from '../../../base/files/pathInside.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { FirstTaskDeclaration, PlaybookRecord } from '../../playbooks/index.ts'

/** What an organisation may publish is half of it. */
const MATERIAL_MAX_BYTES = 8192

/** The task as it is sent, with what there is to work on. */
export function buildFirstTaskOpener(task: {
  instruction: string
  material: string
  ownMaterial?: boolean
}): string {
  const { instruction, material, ownMaterial = false } = task
  if (material.trim() === '') return instruction
  return `${instruction}\n\n${ownMaterial ? '【我的材料】' : '【材料】'}\n${material}`
}

/** Of a skill that is installed, or else of the playbook that brings it; empty when there is nothing to read. */
export async function readSampleMaterial(
  { paths }: Pick<Environment, 'paths'>,
  playbook: Pick<PlaybookRecord, 'dir'>,
  material: FirstTaskDeclaration['material'],
): Promise<string> {
  if (!material || !isSkillName(material.skill)) return ''
  const steps = material.path.split('/')
  if (!steps.every(isPlainName)) return ''
  const pool = paths.getSystemSkillsDir()
  const places = [
    { folder: pool, path: join(pool, material.skill, ...steps) },
    { folder: playbook.dir, path: join(playbook.dir, 'skills', material.skill, ...steps) },
  ]
  for (const { folder, path } of places) {
    const text = await readBeginning(folder, path).catch(() => null)
    if (text !== null) return text
  }
  return ''
}

/** By its real path: a link in a skill could lead to anything on this machine. */
async function readBeginning(folder: string, path: string): Promise<string | null> {
  const [realFolder, realPath] = await Promise.all([realpath(folder), realpath(path)])
  if (!isPathInside(realFolder, realPath)) return null
  const file = await open(realPath, WITHOUT_WAITING)
  try {
    if (!(await file.stat()).isFile()) return null
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MATERIAL_MAX_BYTES))
    // Half a character at the end is left out.
    return new TextDecoder().decode(buffer.subarray(0, bytesRead), { stream: true })
  } finally {
    await file.close()
  }
}

/** In quotes, after a word that says where to, or in plain letters. */
const OUTPUT_FILE =
  /(?<=[`「《“"])[^`「」《》“”"/\\\n]+\.[a-z]\w{0,4}(?=[`」》”"])|(?<=写成|写到|写入|写进|存为|存到|存成|命名为)[\p{L}\p{N}_-]+\.[a-z]\w{0,4}|[\w-]+\.[a-z]\w{0,4}/iu
const RETRY_SUFFIX = '-再试'

/** The same task once more, whose result stands beside the first one so that both can be compared. */
export function deriveRetryInstruction(instruction: string): {
  instruction: string
  files: { before: string; after: string } | null
} {
  const text = instruction.trim()
  const before = OUTPUT_FILE.exec(text)?.[0]
  if (!before) return { instruction: `${text}\n这一版另存为新文件，不要覆盖之前的文件。`, files: null }
  const dot = before.lastIndexOf('.')
  const after = `${before.slice(0, dot)}${RETRY_SUFFIX}${before.slice(dot)}`
  return { instruction: text.replace(before, () => after), files: { before, after } }
}
