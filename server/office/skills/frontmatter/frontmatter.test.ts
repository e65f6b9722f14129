/*
 * Pins down how the head of a `SKILL.md` is split from its body, parsed and searched for a
 * version, and how two versions compare. Most cases go through the assembled test skills, so what
 * is written to the log is checked along with the result; the comparison is called directly.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills } from '../testSkills.ts'
import { compareSkillVersions } from './skillFrontmatter.ts'

/**
 * The empty object only gives the variables their types; `beforeEach` fills them before each case,
 * also for each row of `test.each`.
 */
let { env, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, skills, end } = createTestSkills())
})
afterEach(() => end())

test('a file declares the same, on whatever system it was saved', () => {
  const text = '---\nrequires:\n  ledger: true\n---\n# 周报\n\nWrite it.\n'
  const dos = text.replaceAll('\n', '\r\n')
  for (const saved of [text, dos, `\uFEFF${text}`, `\uFEFF${dos}`]) {
    expect(skills.splitSkillFrontmatter(saved)).toEqual({
      yamlSource: 'requires:\n  ledger: true',
      body: '# 周报\n\nWrite it.\n',
    })
    expect(skills.extractFrontmatter(saved)).toEqual({
      frontmatter: { requires: { ledger: true } },
      body: '# 周报\n\nWrite it.',
    })
  }
  expect(env.logged).toEqual([])
})

// The second row fails because the search for the closing fence starts after the first line break,
// which therefore can't serve both fences. The last row has its fences further down, so it counts
// as plain Markdown and logs nothing.
test.each([
  ['---\nname: a\n', 1],
  ['---\n---\ntext', 1],
  ['--- \nname: a\n---\n', 1],
  ['----\nname: a\n---\n', 1],
  ['# 周报\n---\nname: a\n---\n', 0],
])('without a closed head nothing is declared, and the log says so: %j', (text, warnings) => {
  expect(skills.splitSkillFrontmatter(text, { tag: 'Drafts', source: 'a/SKILL.md' })).toBeNull()
  const warning =
    'warn [Drafts] SKILL.md starts with "---" but no frontmatter block could be parsed (a/SKILL.md); treating as no frontmatter'
  expect(env.logged).toEqual(Array(warnings).fill(warning))
})

test('a head may be empty, and its end may stand before text', () => {
  expect(skills.splitSkillFrontmatter('---\n\n---\nbody')).toEqual({ yamlSource: '', body: 'body' })
  expect(skills.splitSkillFrontmatter('---\na: 1\n---- x')).toEqual({ yamlSource: 'a: 1', body: '- x' })
})

// In turn: a list left open, a key given twice, and an alias inside its own anchor, which parses
// but can't be serialised. The body is then the whole text, fences included.
test.each(['a: [1', 'a: 1\na: 2', 'a: &ring [*ring]'])(
  'a head that is no plain YAML declares nothing: %j',
  (yaml) => {
    const text = `---\n${yaml}\n---\nbody\n`
    expect(skills.extractFrontmatter(text)).toEqual({ frontmatter: {}, body: text })
    expect(env.logged[0]).toContain('[SkillRegistry] Error parsing YAML frontmatter: ')
  },
)

test.each([
  [{ version: '2.1.0', metadata: { version: '0.5.0' } }, '2.1.0'],
  [{ version: ' ', metadata: { version: 0.5 } }, '0.5'],
  [{ version: ['3'], metadata: 'x' }, '0.4.2'],
])('the version is the first that is stated: %j', (frontmatter, version) => {
  expect(skills.resolveSkillVersion(frontmatter, { version: '0.4.2' })).toBe(version)
  expect(skills.resolveSkillVersion({}, null)).toBeNull()
})

// Missing parts count as zero and parts compare as numbers: 1.10 becomes 1, 10, 0 and beats 1, 9,
// 9. A capital V doesn't match, so there is no order.
test.each([
  ['1.0.0', '1.1.0', -1],
  ['1.10', 'v1.9.9', 1],
  [1, '1.0.0', 0],
  ['2.1.0-beta', '2.1.0', 0],
  ['unknown', 'unknown', null],
  [null, '1.0.0', null],
  ['V1.0', '1.0', null],
])('%s against %s: %s', (left, right, order) => {
  expect(compareSkillVersions(left, right)).toBe(order)
})

test('a head of hundreds of thousands of characters is left out, and holds nobody up', () => {
  // About 469,000 characters, far above the limit of 65,536, so the length check refuses it before
  // the library parses anything.
  const keys = Array.from({ length: 40_000 }, (_, index) => `key${index}: 1`).join('\n')
  expect(skills.extractFrontmatter(`---\n${keys}\n---\nbody`).frontmatter).toEqual({})
  expect(env.logged).toEqual([expect.stringContaining('The YAML is too long')])
})
