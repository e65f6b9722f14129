/*
 * Registers the HTTP routes through which an administrator works on skills, helpers, templates and
 * the mirror. A handler that changes something checks a permission, narrows the raw params or body
 * with a zod schema and passes the result to one of four services, together with the actor taken
 * from the request; `success` wraps what comes back. The schemas forgive missing names and odd
 * flags, so such input gets past the parsing and is judged by the service. Applying a template
 * builds a payload and then takes the same schema and create call as a direct request.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import {
  actorOf,
  answerAdministration,
  ADMINISTRATION_PATH as PATH,
  requirePermission,
  success,
} from '../organisation/administration.ts'
import type { MivoSkillService } from './index.ts'
import type { MivoCloudService } from './mirror.ts'
import { draftRefusal } from './skillDocument.ts'
import type { MivoAgentService } from './subagents.ts'
import type { MivoTemplateService } from './templates.ts'

/**
 * Null and a missing field both come out as undefined, because default values in destructuring,
 * such as `type = 'skill'` below, step in for undefined but not for null.
 */
const text = z
  .string()
  .nullish()
  .transform((value) => value ?? undefined)
const texts = z
  .array(z.string())
  .nullish()
  .transform((value) => value ?? undefined)
/**
 * Anything but a real boolean becomes false instead of failing the parse. The string "true"
 * therefore does not count as a confirmation.
 */
const flag = z.boolean().catch(false)

const Name = z.object({ name: z.string() })
const Changes = z.object({
  description: text,
  tags: texts,
  triggers: texts,
  instructions: text,
  examples: texts,
  version: text,
})
/**
 * A missing or non-string name turns into '' here, so the parse does not fail on it and the
 * service receives the empty name.
 */
const NewSkill = Changes.extend({ name: z.string().catch(''), title: text, force: flag })
const Publication = z.object({
  name: z.string().catch(''),
  sourcePath: text,
  confirm: flag,
  reason: text,
})
/**
 * Both name fields stay unknown because the batch route accepts a list as well as a
 * comma-separated string under either of them.
 */
const Batch = z.object({
  names: z.unknown().optional(),
  skillNames: z.unknown().optional(),
  confirm: flag,
  skipErrors: flag,
})
const Rollback = z.object({
  name: z.string().catch(''),
  snapshotId: text,
  version: text,
  confirm: flag,
})

const Helper = z.object({ description: text, skills: texts, tools: texts, model: text, prompt: text })
const NewHelper = Helper.extend({ name: z.string().catch('') })

const FromTemplate = z.object({
  type: text,
  templateId: text,
  name: text,
  overrides: z.record(z.string(), z.unknown()).nullish(),
})
/**
 * Serves the query of the status route and the body of the sync route. A numeric id such as 7
 * becomes '7', since the mirror uses it as a folder name; null becomes undefined, which lets the
 * mirror choose its default user.
 */
const Sync = z.object({
  userId: z
    .union([z.string(), z.number()])
    .nullish()
    .transform((id) => (id == null ? undefined : String(id))),
  direction: text,
  strategy: text,
})

interface Services {
  skills: MivoSkillService
  subagents: MivoAgentService
  templates: MivoTemplateService
  mirror: MivoCloudService
}

/** The assistant's own skills and helpers, for whoever administers the organisation. */
export function createDraftRoutes(
  env: Environment,
  { skills, subagents, templates, mirror }: Services,
): FastifyPluginAsync {
  return async (app) => {
    answerAdministration(app, env)

    app.get(`${PATH}/skills`, async () => success(await skills.listSkills()))

    app.get(`${PATH}/skills/:name`, async (request) => {
      const record = await skills.getSkill(parseInput(Name, request.params).name)
      if (!record) throw new AppError('SKILL_NOT_FOUND', '技能不存在', { statusCode: 404 })
      return success(record)
    })

    app.post(`${PATH}/skills`, async (request) => {
      requirePermission(env, request, 'create_skill')
      const by = { actor: actorOf(request) }
      return success(await skills.createSkill(parseInput(NewSkill, request.body), by))
    })

    app.put(`${PATH}/skills/:name`, async (request) => {
      requirePermission(env, request, 'update_skill')
      const { name } = parseInput(Name, request.params)
      const by = { actor: actorOf(request) }
      return success(await skills.updateSkill(name, parseInput(Changes, request.body), by))
    })

    app.post(`${PATH}/skills/:name/evaluate`, async (request) => {
      requirePermission(env, request, 'evaluate_skill')
      const { name } = parseInput(Name, request.params)
      return success(await skills.evaluateSkill(name, { actor: actorOf(request) }))
    })

    app.post(`${PATH}/skills/publish`, async (request) => {
      requirePermission(env, request, 'publish_skill')
      const publication = parseInput(Publication, request.body)
      return success(await skills.publishSkill(publication, publisherOf(request)))
    })

    app.post(`${PATH}/skills/publish/batch`, async (request) => {
      requirePermission(env, request, 'publish_skill')
      const { names: given, skillNames, ...batch } = parseInput(Batch, request.body)
      // `names` wins over `skillNames`; null falls through like a missing field. With neither, the
      // list is empty and publishBatch refuses it.
      const named = given ?? skillNames ?? []
      // List entries are turned into strings one by one, so [1, 'a'] gives ['1', 'a']; a value
      // that is not a list is read as comma-separated text.
      const names = Array.isArray(named) ? named.map(String) : commaSeparated(String(named))
      return success(await skills.publishBatch({ names, ...batch }, publisherOf(request)))
    })

    app.post(`${PATH}/skills/rollback`, async (request) => {
      requirePermission(env, request, 'rollback_skill')
      const which = parseInput(Rollback, request.body)
      return success(await skills.rollbackSkill(which, publisherOf(request)))
    })

    app.post(`${PATH}/subagents`, async (request) => {
      requirePermission(env, request, 'create_subagent')
      const by = { actor: actorOf(request) }
      return success(await subagents.createSubagent(parseInput(NewHelper, request.body), by))
    })

    app.put(`${PATH}/subagents/:name`, async (request) => {
      requirePermission(env, request, 'update_subagent')
      const { name } = parseInput(Name, request.params)
      const by = { actor: actorOf(request) }
      return success(await subagents.updateSubagent(name, parseInput(Helper, request.body), by))
    })

    app.get(`${PATH}/templates`, async () => success(await templates.loadTemplates()))

    app.post(`${PATH}/templates/apply`, async (request, reply) => {
      const { type = 'skill', templateId, name, overrides } = parseInput(FromTemplate, request.body)
      if (!templateId || !name) throw draftRefusal('templateId 和 name 必填')
      const template = await templates.getTemplate(type, templateId)
      if (!template) return reply.code(404).send({ success: false, error: '模板不存在' })
      // Later spreads win: the template's payload may override the requested name, and `overrides`
      // may replace either. A null `overrides` adds nothing. The merged object is unchecked until
      // NewHelper or NewSkill parses it below.
      const payload = { name, ...template.payload, ...overrides }
      const by = { actor: actorOf(request) }
      // The permission depends on the kind of thing being made, so it is checked inside the
      // branch, ahead of the create call. A type other than 'subagent' is created as a skill.
      if (type === 'subagent') {
        requirePermission(env, request, 'create_subagent')
        return success(await subagents.createSubagent(parseInput(NewHelper, payload), by))
      }
      requirePermission(env, request, 'create_skill')
      return success(await skills.createSkill(parseInput(NewSkill, payload), by))
    })

    app.get(`${PATH}/cloud/status`, async (request) =>
      success(await mirror.getStatus(parseInput(Sync, request.query).userId)),
    )

    app.post(`${PATH}/cloud/sync`, async (request) => {
      requirePermission(env, request, 'cloud_sync')
      return success(await mirror.sync(parseInput(Sync, request.body), { actor: actorOf(request) }))
    })
  }
}

/**
 * One id in two roles: `actor` goes into the audit notes, `userId` is handed on to the
 * installation into the pool.
 */
const publisherOf = (request: Parameters<typeof actorOf>[0]) => {
  const userId = actorOf(request)
  return { actor: userId, userId }
}
