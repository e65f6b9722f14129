/*
 * Turns a skill's frontmatter and body into the text of its document, and supplies the refusals
 * and the version check that go with it. `buildSkillBody` lays out the Markdown sections, and
 * `composeSkillDocument` puts that body, or one that exists already, beneath the YAML head.
 */
import validVersion from 'semver/functions/valid.js'
import { AppError } from '../../../base/errors.ts'
import { loadYaml } from '../../skills/frontmatter/yaml.ts'
import type { Mapping } from '../../skills/index.ts'

/** A refusal in words for whoever wants to change a draft. */
export const draftRefusal = (message: string) => new AppError('DRAFT_REFUSED', message, { statusCode: 400 })

/** For a change that was decided on by looking at something else than what is there now. */
export const staleDraft = (message: string) => new AppError('PLAN_STALE', message, { statusCode: 409 })

export const isSemanticVersion = (version: unknown): version is string =>
  typeof version === 'string' && validVersion(version) !== null

/**
 * Hands the text back as it came, not in a normalised form: `v1.2.3` passes and keeps its `v`,
 * while `1.2` is refused.
 */
export function requireSemanticVersion(version: unknown): string {
  if (isSemanticVersion(version)) return version
  throw draftRefusal('version 必须为语义化版本号')
}

/** The text of a `SKILL.md`. */
export function composeSkillDocument(frontmatter: Mapping, body: string): string {
  // `trimEnd` takes off the line break at the end of the YAML, so that the closing `---` follows
  // the last key directly.
  const head = loadYaml().stringify(frontmatter, { lineWidth: 120 }).trimEnd()
  return `---\n${head}\n---\n\n${body.trim()}\n`
}

interface BodyParts {
  title?: string | undefined
  description?: string | undefined
  triggers?: readonly string[] | undefined
  instructions?: string | undefined
  examples?: readonly string[] | undefined
}

/**
 * Without triggers a placeholder item fills their section; without a title or examples those parts
 * are left out altogether.
 */
export function buildSkillBody({ title, description, triggers, instructions, examples }: BodyParts): string {
  const listed = (items: readonly string[]) => items.map((item) => `- ${item}`)
  const lines = [
    ...(title ? [`# ${title}`] : []),
    ...['## 目标', description ?? '', ''],
    ...['## 触发关键词', ...(triggers?.length ? listed(triggers) : ['- 待补充']), ''],
    ...['## 指令', instructions ?? ''],
    ...(examples?.length ? ['', '## 示例', ...listed(examples)] : []),
  ]
  return `${lines.join('\n').trim()}\n`
}
