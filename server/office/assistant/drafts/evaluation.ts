/*
 * Checks a skill folder for faults and grades a draft. Validation reads SKILL.md and gathers
 * errors about its frontmatter; it changes nothing, so publishing can run it on whichever folder
 * it is about to install. Grading builds on validation, adds weighted shortcomings, stores the
 * result in the draft's registry record and writes an audit note. The two differ in effect: errors
 * make requireValid throw, while a low score just comes with advice.
 */
import { join } from 'node:path'
import { pathExists } from '../../../base/files/pathExists.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { scalarText } from '../../skills/frontmatter/yaml.ts'
import type { Mapping } from '../../skills/index.ts'
import { ownEntry } from '../organisation/registry.ts'
import { draftRefusal, isSemanticVersion } from './skillDocument.ts'
import type { By, DraftNeeds, DraftParts } from './skillDrafts.ts'

interface Validation {
  valid: boolean
  errors: string[]
  frontmatter: Mapping
  body: string
}

export interface Evaluation {
  /**
   * From 0 to 100, where 100 means no errors and no shortcomings.
   */
  score: number
  issues: string[]
  recommendations: string[]
  evaluatedAt: string
}

/** What is wrong with a skill, and how good it is. */
export interface SkillEvaluation {
  /** A draft by its name; with a folder, the skill that lies there. */
  validateSkill(which: { name: string; skillPath?: string | undefined }): Promise<Validation>
  evaluateSkill(name: string, by?: By): Promise<Evaluation>
}

const DESCRIPTION_CHARS = 20
const BODY_CHARS = 120

export function createSkillEvaluation(
  needs: DraftNeeds,
  { files, store, auditLogger }: DraftParts,
): SkillEvaluation {
  // For a folder or SKILL.md that is missing: nothing can be read, so frontmatter and body are
  // empty and this is the single error.
  const invalid = (error: string): Validation => ({
    valid: false,
    errors: [error],
    frontmatter: {},
    body: '',
  })

  async function readSkill(folder: string) {
    const content = await readSmallFile(join(folder, 'SKILL.md'))
    return { content, ...needs.skills.extractFrontmatter(content) }
  }

  // `name` matters even when `skillPath` is given, because frontmatter.name is compared with it
  // and not with the folder's own name. A staging copy called something else can thus be validated
  // under the draft's name.
  const validateSkill: SkillEvaluation['validateSkill'] = async ({ name, skillPath }) => {
    const folder = skillPath ?? files.folderOf(name)
    if (!(await pathExists(folder))) return invalid('技能目录不存在')
    if (!(await pathExists(join(folder, 'SKILL.md')))) return invalid('缺少 SKILL.md')
    const { frontmatter, body } = await readSkill(folder)
    const { version, description, triggers } = frontmatter
    const named = scalarText(frontmatter.name)
    // A check that does not apply yields false, undefined or '' and is dropped by the filter. A
    // missing version gives one error, not two, since the format is tested only when there is a
    // version; a missing name is no error at all.
    const errors = [
      !version && 'frontmatter.version 缺失',
      version && !isSemanticVersion(version) && 'frontmatter.version 非语义化版本号',
      !description && 'frontmatter.description 缺失',
      !isFilled(triggers) && 'frontmatter.triggers 缺失',
      named && named !== name && 'frontmatter.name 与目录名不一致',
    ].filter((error) => typeof error === 'string' && error !== '')
    return { valid: errors.length === 0, errors: errors as string[], frontmatter, body }
  }

  return {
    validateSkill,

    async evaluateSkill(name, { actor = 'system' } = {}) {
      // Names a draft, and leads nowhere else.
      await files.draftState(name)
      const { errors } = await validateSkill({ name })
      const { content, frontmatter, body } = await readSkill(files.folderOf(name))
      // These are independent of the errors, so one fault can count twice: a missing version costs
      // 20 here and also brings on the flat deduction for errors.
      const shortcomings: [isFound: boolean, points: number, advice: string][] = [
        [
          scalarText(frontmatter.description).length < DESCRIPTION_CHARS,
          10,
          '补充更清晰的技能描述（>=20 字）',
        ],
        [!isFilled(frontmatter.triggers), 15, '补充至少 2 个触发关键词'],
        [!isFilled(frontmatter.tags), 5, '补充 tags 以便检索'],
        [body.replace(/\s/g, '').length < BODY_CHARS, 10, '补充更完整的指令/边界说明'],
        [!/\n###? 示例/.test(content), 10, '补充至少 1 条示例'],
        [!isSemanticVersion(frontmatter.version), 20, '确保 version 为语义化版本号'],
      ]
      const found = shortcomings.filter(([isFound]) => isFound)
      // Starts at 20 if there are errors, however many, and adds the points of what was found. A
      // valid skill that lacks just tags and an example loses 5 + 10 and scores 85.
      const lost = found.reduce((sum, [, points]) => sum + points, errors.length > 0 ? 20 : 0)
      const evaluation: Evaluation = {
        score: Math.max(0, 100 - lost),
        issues: errors,
        recommendations: found.map(([, , advice]) => advice),
        evaluatedAt: new Date().toISOString(),
      }
      // A draft without a registry record is graded all the same; the result is then returned but
      // not stored.
      await store.update(({ skills }) => {
        const record = ownEntry(skills, name)
        if (record) Object.assign(record, { evaluation, updatedAt: evaluation.evaluatedAt })
      })
      await auditLogger.note({
        action: 'evaluate_skill',
        actor,
        scope: 'mivo',
        summary: `评测技能 ${name}`,
        metadata: { name, score: evaluation.score },
      })
      return evaluation
    },
  }
}

/**
 * A single string does not count as filled, nor does an empty list.
 */
const isFilled = (value: unknown) => Array.isArray(value) && value.length > 0

/** For whoever needs a skill without faults. */
export function requireValid({ valid, errors }: Pick<Validation, 'errors' | 'valid'>): void {
  if (!valid) throw draftRefusal(`技能校验失败: ${errors.join(', ')}`)
}
