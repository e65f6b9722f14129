/*
 * Supplies the templates for skills and subagents by joining a fixed set with those read from a
 * folder of YAML or JSON files. Nothing is cached: each call, a lookup of a single template
 * included, reads the folder again, so edits show at once. A file that can't be read or parsed
 * contributes nothing and doesn't stop the others.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isJsonObject, listOf, parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { loadYaml } from '../../skills/frontmatter/yaml.ts'

/** A starting point for a skill or a helper: what its creation is given. */
export interface Template {
  id: string
  name: string
  description: string
  payload: Record<string, unknown>
}

export interface TemplateCatalogue {
  skills: Template[]
  subagents: Template[]
}

export interface MivoTemplateService {
  /** The built-in ones first, then those that an administrator has put into the folder. */
  loadTemplates(): Promise<TemplateCatalogue>
  /** A built-in one can't be replaced. */
  getTemplate(type: string, id: string): Promise<Template | undefined>
}

/**
 * Every catalogue holds these same objects, not copies, so changing a returned template would
 * change it for later calls.
 */
const BUILT_IN: TemplateCatalogue = {
  skills: [
    {
      id: 'skill-basic-training',
      name: '基础技能模板',
      description: '用于快速创建包含目标、触发词、指令与示例的技能草稿',
      payload: {
        description: '描述技能适用场景与触发关键词。',
        triggers: ['示例触发词'],
        instructions: '写明步骤、边界、输入输出格式。',
        examples: ['示例输入 -> 示例输出'],
        tags: ['mivo', 'template'],
      },
    },
    {
      id: 'skill-reviewer',
      name: '评审型技能模板',
      description: '偏重检查清单与风险点识别的技能模板',
      payload: {
        description: '用于评审/审核类任务。',
        triggers: ['review', '审查', '检查'],
        instructions: '输出风险点、建议与可执行项列表。',
        examples: ['输入: PR 变更摘要 -> 输出: 风险/建议清单'],
        tags: ['review', 'quality'],
      },
    },
  ],
  subagents: [
    {
      id: 'agent-analyst',
      name: '分析型子智能体模板',
      description: '强调结构化拆解与结论输出',
      payload: {
        description: '用于分析与归纳任务。',
        skills: [],
        tools: ['read', 'search'],
        model: 'inherit',
        prompt: '你擅长结构化分析，请输出结论、证据与行动建议。',
      },
    },
    {
      id: 'agent-runner',
      name: '执行型子智能体模板',
      description: '强调执行步骤与交付清单',
      payload: {
        description: '用于执行与交付类任务。',
        skills: [],
        tools: ['read', 'write', 'terminal'],
        model: 'inherit',
        prompt: '请分步骤执行任务，并在每一步说明结果。',
      },
    },
  ],
}

export function createMivoTemplateService({
  paths,
  variables,
}: Pick<Environment, 'paths' | 'variables'>): MivoTemplateService {
  async function readTemplateFile(path: string): Promise<Record<string, unknown>> {
    try {
      const text = await readSmallFile(path)
      // The ending decides, in lower case only: `.yaml` and `.yml` are read as YAML, anything else
      // as JSON.
      return recordOf(/\.ya?ml$/.test(path) ? loadYaml().parse(text, { logLevel: 'error' }) : parseJson(text))
    } catch {
      return {}
    }
  }

  async function loadTemplates(): Promise<TemplateCatalogue> {
    // `||` rather than `??`, so that a variable set to nothing also falls back to the usual
    // folder.
    const folder = variables.MIVO_TEMPLATES_DIR || paths.getMivoTemplatesDir()
    // A missing folder counts as an empty one. Sorting fixes the order of the templates, and with
    // it which of two equal ids is found.
    const names = (await readdir(folder).catch(() => [])).sort()
    const files = await Promise.all(names.map((name) => readTemplateFile(join(folder, name))))
    // One file can bring several templates of both kinds. Entries that aren't objects are dropped,
    // but the fields of the rest aren't checked, whatever the cast says.
    const templatesIn = (kind: keyof TemplateCatalogue) => [
      ...BUILT_IN[kind],
      ...(files.flatMap((file) => listOf(file[kind])).filter(isJsonObject) as unknown as Template[]),
    ]
    return { skills: templatesIn('skills'), subagents: templatesIn('subagents') }
  }

  return {
    loadTemplates,
    async getTemplate(type, id) {
      const { skills, subagents } = await loadTemplates()
      // The first match wins, and the built-in ones stand first. Any type other than `subagent` is
      // looked up among the skills.
      return (type === 'subagent' ? subagents : skills).find((template) => template.id === id)
    },
  }
}
