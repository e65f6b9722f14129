import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import { type Mapping, scalarText } from './yaml.ts'

const UTF8_BOM = '\uFEFF'
const FENCE = '---'

/** The head of a Markdown file, not yet parsed, and what follows it. */
interface SplitMarkdown {
  yamlSource: string
  body: string
}

export type SplitSkillFrontmatter = (
  content: unknown,
  options?: { tag?: string; source?: string },
) => SplitMarkdown | null

/** The same file saved on another system, or with a byte-order mark, must declare the same. */
function normalizeSkillMarkdown(content: unknown): string {
  if (typeof content !== 'string') return ''
  const text = content.startsWith(UTF8_BOM) ? content.slice(UTF8_BOM.length) : content
  return text.replace(/\r\n?/g, '\n')
}

/** Null without a front matter. */
export function splitFrontmatter(content: unknown): SplitMarkdown | null {
  const text = normalizeSkillMarkdown(content)
  const start = FENCE.length + 1
  const end = text.startsWith(`${FENCE}\n`) ? text.indexOf(`\n${FENCE}`, start) : -1
  if (end === -1) return null
  const rest = text.slice(end + 1 + FENCE.length)
  return { yamlSource: text.slice(start, end), body: rest.startsWith('\n') ? rest.slice(1) : rest }
}

/**
 * The one reader of the head of a `SKILL.md`. A skill whose head can't be split looks installed and declares nothing,
 * so that is written to the log.
 */
export function createSplitSkillFrontmatter(log: Log): SplitSkillFrontmatter {
  return (content, { tag = 'skillFrontmatter', source } = {}) => {
    const split = splitFrontmatter(content)
    if (!split && normalizeSkillMarkdown(content).startsWith(FENCE)) {
      const where = source ? ` (${source})` : ''
      log.warn(
        `[${tag}] SKILL.md starts with "${FENCE}" but no frontmatter block could be parsed${where}; treating as no frontmatter`,
      )
    }
    return split
  }
}

const VERSION = /^v?(\d+)(?:\.(\d+)(?:\.(\d+))?)?/

/**
 * What the skill says itself goes before what the organisation's cloud noted when it placed the skill. There is no
 * default version.
 */
export function resolveSkillVersion(
  frontmatter: Mapping | null,
  cloudManifest?: { version?: unknown } | null,
): string | null {
  const own = recordOf(frontmatter)
  const stated = [own.version, recordOf(own.metadata).version, cloudManifest?.version]
  return stated.map(scalarText).find((version) => version !== '') ?? null
}

/** -1 when the left one is older. Null when the two can't be compared; then nobody may speak of an update. */
export function compareSkillVersions(left: unknown, right: unknown): -1 | 0 | 1 | null {
  const a = numbersOf(left)
  const b = numbersOf(right)
  if (!a || !b) return null
  const differing = a.findIndex((number, index) => number !== b[index])
  if (differing === -1) return 0
  return a[differing]! < b[differing]! ? -1 : 1
}

/** Major, minor and patch; whatever follows them doesn't count. */
function numbersOf(version: unknown): number[] | null {
  const found = VERSION.exec(scalarText(version))
  return found ? found.slice(1).map((digits) => Number(digits ?? 0)) : null
}
