import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { splitFrontMatter } from '../../../base/text/frontMatter.ts'
import { CORE_PERSONA_FILE, type ResourceRoots, resolveMivoImplementationDir } from '../implementationDir.ts'

/** How the assistant answers beside a conversation, and in the conversation that its user's devices share. */
export const PERSONA_FILES = { default: 'mivo-ask.md', companion: 'mivo-companion.md' } as const

/** What of the assistant's core persona holds wherever it speaks. The rest is for its own conversations. */
export const PERSONA_CORE_SECTIONS: readonly string[] = ['你是谁', '声音', '说实话']

type PersonaFile = (typeof PERSONA_FILES)[keyof typeof PERSONA_FILES]

export interface Persona {
  /** Tells the files that it was read from, as they were then. */
  key: string
  version: string
  system: string
}

export type ReadPersona = (file?: PersonaFile) => Promise<Persona>

export function personaFileOf(room: { origin?: { kind: string } | null | undefined }): PersonaFile {
  return room.origin?.kind === 'companion' ? PERSONA_FILES.companion : PERSONA_FILES.default
}

/** Reads a persona again only when one of its files has changed. */
export function createReadPersona(resources: ResourceRoots = {}): ReadPersona {
  const known = new Map<PersonaFile, Persona>()

  return async (file = PERSONA_FILES.default) => {
    const folder = resolveMivoImplementationDir(resources)
    const paths = [join(folder, file), join(folder, CORE_PERSONA_FILE)] as const
    const stamps = await Promise.all(paths.map(async (path) => stampOf(await stat(path))))
    const key = [folder, ...stamps].join(':')
    const last = known.get(file)
    if (last?.key === key) return last

    const [own, core] = await Promise.all([readFile(paths[0], 'utf8'), readFile(paths[1], 'utf8')])
    const sections = PERSONA_CORE_SECTIONS.map((heading) => cutSection(core, heading))
    const { version, body } = splitFrontMatter(own)
    const persona = { key, version: version ?? 'unknown', system: `${sections.join('\n')}\n${body}` }
    known.set(file, persona)
    return persona
  }
}

const stampOf = ({ mtimeMs, size }: { mtimeMs: number; size: number }) => `${mtimeMs}:${size}`

/** From the heading's line to the next heading of the second level. */
function cutSection(text: string, heading: string): string {
  const lines = text.split(/\r?\n/)
  const start = lines.findIndex((line) => line.trimEnd() === `## ${heading}`)
  const rest = start < 0 ? [] : lines.slice(start + 1)
  const end = rest.findIndex((line) => line.startsWith('## '))
  const body = end < 0 ? rest : rest.slice(0, end)
  if (body.join('').trim() === '') throw new Error(`Missing Mivo core section: ${heading}`)
  return [lines[start], ...body].join('\n')
}
