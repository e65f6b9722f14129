/*
 * Checks the persona reader against a temporary copy of the real implementation folder, so the
 * shipped texts themselves are under test. Each test edits or reads that copy through a fresh
 * reader, whose cache therefore starts empty.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { resolveMivoImplementationDir } from '../implementationDir.ts'
import { createReadPersona, PERSONA_FILES, personaFileOf } from './persona.ts'

let resourceRoot: string
let folder: string

beforeEach(() => {
  resourceRoot = mkdtempSync(join(tmpdir(), 'persona-'))
  folder = join(resourceRoot, 'docs/mivo/implementation')
  // Copied anew for every test, since the edits below would otherwise change the real documents
  // and leak into the next test.
  cpSync(resolveMivoImplementationDir(), folder, { recursive: true })
})
afterEach(() => rmSync(resourceRoot, { recursive: true, force: true }))

function edit(file: string, change: (text: string) => string): void {
  writeFileSync(join(folder, file), change(readFileSync(join(folder, file), 'utf8')))
}

test('each persona speaks with the core’s voice, and only the assistant’s own conversations know the rest', async () => {
  const read = createReadPersona({ resourceRoot })
  const core = readFileSync(join(folder, 'mivo-default.md'), 'utf8')
  // Cuts from the voice heading up to the next second-level heading, independently of the reader's
  // own cutting.
  const voice = core.slice(core.indexOf('## 声音'), core.indexOf('\n## ', core.indexOf('## 声音')))
  // Guards the check below: an empty slice would be contained in any text.
  expect(voice.length).toBeGreaterThan(100)
  for (const [file, mark] of [
    [PERSONA_FILES.default, '[[接活:跟进]]'],
    [PERSONA_FILES.companion, '[[接活:交代]]'],
  ] as const) {
    const { system, version } = await read(file)
    expect(version).toMatch(/^\d+\.\d+\.\d+$/)
    expect(system).toContain(voice)
    expect(system).toContain(mark)
    // Neither a section kept for the assistant's own conversations nor front matter may reach the
    // prompt.
    expect(system).not.toMatch(/长期吩咐\n|^---|version:/m)
  }
  expect(personaFileOf({ origin: { kind: 'companion' } })).toBe(PERSONA_FILES.companion)
  expect(personaFileOf({ origin: null })).toBe(PERSONA_FILES.default)
})

test('an edited persona holds from the next question on', async () => {
  const read = createReadPersona({ resourceRoot })
  const first = await read()
  // The same object, not just an equal one, shows that unchanged files are served from the cache.
  expect(await read()).toBe(first)
  edit('mivo-default.md', (text) => text.replace('## 声音', '## 声音\n\n只说真话。'))
  expect((await read()).system).toContain('只说真话。')
  edit('mivo-ask.md', (text) => text.replace(/version: .*/, 'no: version'))
  expect((await read()).version).toBe('unknown')
  // The heading stays but its section is now empty, which must fail just like a missing heading.
  edit('mivo-default.md', (text) => text.replace('## 声音', '## 声音\n\n## 别的'))
  await expect(read()).rejects.toThrow('Missing Mivo core section: 声音')
})
