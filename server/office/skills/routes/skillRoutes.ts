/*
 * Builds the Fastify plugin that serves `/api/skills`, in five groups: invocation, installed
 * skills, marketplace, installation and updates. A handler usually parses its input with a zod
 * schema, turns a client's workspace path into an authorized one, calls a service in the user's
 * name and wraps the result with `success`; the invocation group answers with bare objects
 * instead. Marketplace reads first ensure the cache and only then look into it. Errors are thrown,
 * and the options made by `tellingCodes` or `tellingTexts` go with each route to deal with them.
 */
import multipart from '@fastify/multipart'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Datasets } from '../../../records/datasets/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Mapping } from '../frontmatter/yaml.ts'
import type { Skills } from '../index.ts'
import { toSkillMention } from '../invocation/invocableSkills.ts'
import type { PlaceOptions } from '../pool/skillPool.ts'
import { estimateTokens } from '../registry/skill.ts'
import { failingAs, success, tellingCodes, tellingTexts } from './answers.ts'
import { withReceivedPackage } from './receivePackage.ts'

/**
 * The workspace routes pick their `catalogue` from this type as well, so a change to that member
 * reaches both sets of routes.
 */
export interface SkillRoutesNeeds {
  catalogue: Pick<Catalogue, 'resolveAuthorizedProjectPath'>
  datasets: Pick<Datasets, 'readSkillDatasetDeclarations' | 'readSkillDatasetUsage'>
}

const PATH = '/api/skills'

const OfSkill = z.object({ name: z.string() })
const Query = z.object({ projectPath: z.string().optional() })
/**
 * The two flags stay strings because they come from the address; the route compares them with
 * `'1'`, so `includeContent=true` counts as off.
 */
const Installed = Query.extend({
  scope: z.enum(['all', 'global', 'project']).default('all'),
  includeContent: z.string().optional(),
  aggregateWorkspaces: z.string().optional(),
})
const Details = Query.extend({ scope: z.enum(['resolved', 'global', 'project']).default('resolved') })
const Place = z.object({
  skillName: z.string().nullish(),
  scope: z.string().default('global'),
  projectPath: z.unknown().optional(),
  force: z.unknown().optional(),
})
/**
 * An empty list fails here instead of being taken for a missing one, which would send the request
 * down the path for a single skill.
 */
const Several = z.object({ skillNames: z.array(z.string()).min(1).optional() })
const Batch = z.object({ concurrent: z.boolean().default(false), skipErrors: z.boolean().default(false) })
const Schedule = z.object({ schedule: z.string().nullish() })
/**
 * Numbers arrive as text and are coerced: `limit=20` becomes 20, a missing one becomes 50, and
 * `-1` or `1.5` is refused.
 */
const Logs = z.object({
  limit: z.coerce.number().int().min(0).default(50),
  offset: z.coerce.number().int().min(0).default(0),
  skillName: z.string().optional(),
  status: z.string().optional(),
  startDate: z.string().optional(),
  endDate: z.string().optional(),
})

/** The skill centre: what is installed, what the catalogue offers, and the skills that a message picks. */
export function createSkillRoutes(
  env: Environment,
  needs: SkillRoutesNeeds,
  skills: Omit<Skills, 'routes'>,
): FastifyPluginAsync {
  const { log } = env
  const { skillMarketplace: marketplace, skillUpdater: updater } = skills
  // Ids become strings here, so the services get the same type whatever the type on the request.
  const userOf = ({ user }: FastifyRequest) => String(user.id)
  // Workspace paths from a client pass through here, and the handlers go on with what the
  // catalogue returns, not with what was sent. The path may be of any type, as the bodies leave it
  // unchecked.
  const authorized = (request: FastifyRequest, projectPath: unknown) =>
    needs.catalogue.resolveAuthorizedProjectPath({ projectPath, userId: userOf(request) })

  /** The workspace that the address names, if any. */
  async function projectOf(request: FastifyRequest): Promise<string | null> {
    // Reads just its own field, so handlers can parse the same query again with their own schema.
    // An empty `projectPath` counts as none and gives null.
    const { projectPath } = parseInput(Query, request.query)
    return projectPath ? authorized(request, projectPath) : null
  }

  // Serves JSON bodies as well as multipart forms, which is why the fields are unknown and `force`
  // may be `true` or the text `'true'`; anything else, such as `1`, means no force. A path is
  // looked up for the scope `project` alone; with another scope it is ignored and `projectPath` is
  // null.
  async function placeOf(
    request: FastifyRequest,
    { scope, projectPath, force }: { scope?: unknown; projectPath?: unknown; force?: unknown },
  ): Promise<PlaceOptions> {
    const isOfProject = scope === 'project'
    return {
      projectPath: isOfProject ? await authorized(request, projectPath) : null,
      userId: userOf(request),
      force: force === true || force === 'true',
    }
  }

  // Front matter that cannot be read costs the caller just the dataset lists: the failure is
  // logged and both lists come back empty, so the details of the skill can still be shown.
  function datasetsOf(frontmatter: Mapping) {
    try {
      const declared = needs.datasets.readSkillDatasetDeclarations(frontmatter).map(({ id }) => id)
      return { declared, uses: needs.datasets.readSkillDatasetUsage(frontmatter) }
    } catch (error) {
      log.warn('[Skills API] dataset declarations unreadable:', messageOf(error))
      return { declared: [], uses: [] }
    }
  }

  const invocationRoutes: FastifyPluginAsync = async (app) => {
    const mentions = tellingTexts(log, '[Skills API] Error listing mentions')
    app.get(`${PATH}/mentions`, mentions, async (request) => {
      const workspacePath = await authorized(request, parseInput(Query, request.query).projectPath)
      const offered = await skills.listInvocableSkills({ workspacePath, userId: userOf(request) })
      return { items: offered.map(toSkillMention) }
    })

    const preparing = tellingTexts(log, '[Skills API] Error preparing invocation')
    app.post(`${PATH}/prepare-invocation`, preparing, async (request) => {
      // The loose schema lets every field through unchecked. Three are taken out by name, while
      // `sessionId` and `commit` are read from the rest.
      const { projectPath, skillRefs, approvedConnectorKeys, ...body } = parseInput(
        z.looseObject({}),
        request.body,
      )
      const place = { workspacePath: await authorized(request, projectPath), userId: userOf(request) }
      // The id from the body is only a claim; what is prepared next uses the id that this call
      // returns for the workspace and the user.
      const sessionId = await skills.resolveSkillInvocationSession({ ...place, sessionId: body.sessionId })
      // Only a real `true` commits. The text `'true'` or a missing field leaves it a preparation
      // without commit.
      const commit = body.commit === true
      return skills.prepareSkillInvocation({ ...place, sessionId, skillRefs, approvedConnectorKeys, commit })
    })
  }

  const installedRoutes: FastifyPluginAsync = async (app) => {
    const listing = tellingCodes(log, 'Error listing installed skills')
    app.get(`${PATH}/installed`, listing, async (request) => {
      const { scope, includeContent, aggregateWorkspaces } = parseInput(Installed, request.query)
      const projectPath = await projectOf(request)
      const options = { scope, includeContent: includeContent === '1', userId: userOf(request) }
      // A named project wins over the flag: with `aggregateWorkspaces=1` and a `projectPath`, the
      // listing is still that of the one project.
      const isEverywhere = aggregateWorkspaces === '1' && !projectPath
      const found = isEverywhere
        ? await skills.listInstalledSkillInventory(options)
        : await skills.listInstalledSkills(projectPath, options)
      // Null says that the content was not loaded, which differs from an estimate for content that
      // is empty.
      const items = found.map((item) => ({
        ...item,
        estimatedTokens: item.content === undefined ? null : estimateTokens(item.content),
      }))
      return success({ items, total: items.length })
    })

    app.get(`${PATH}/stats`, tellingCodes(log, 'Error getting stats'), async (request) =>
      success(await skills.getStats(await projectOf(request), { userId: userOf(request) })),
    )

    app.get(`${PATH}/search`, tellingCodes(log, 'Error searching skills'), async (request) => {
      const { q: query } = parseInput(z.object({ q: z.string().optional() }), request.query)
      if (!query) throw uncoded('Search query is required', 400)
      const installed = await skills.listInstalledSkills(await projectOf(request), {
        userId: userOf(request),
      })
      // Ignores case and looks for the query as one piece in name, description or a tag: `PDF`
      // finds the tag `pdf-tools`, but two words match only where they stand together.
      const items = installed.filter(({ name, description, tags }) =>
        [name, description, ...tags].some((text) => text.toLowerCase().includes(query.toLowerCase())),
      )
      return success({ items, total: items.length, query })
    })

    // Fastify prefers a fixed segment to a parameter, so `/installed`, `/stats` or `/search` never
    // land here, in whatever order the routes are registered.
    app.get(`${PATH}/:name`, tellingCodes(log, 'Error getting skill details'), async (request) => {
      const { name } = parseInput(OfSkill, request.params)
      const { scope } = parseInput(Details, request.query)
      const options = { scope, userId: userOf(request) }
      const skill = await skills.getSkillDetails(name, await projectOf(request), options)
      if (!skill) throw uncoded(`Skill "${name}" not found`, 404)
      const estimatedTokens = estimateTokens(skill.content)
      return success({ ...skill, estimatedTokens, datasets: datasetsOf(skill.frontmatter) })
    })

    app.get(`${PATH}/:name/file`, tellingCodes(log, 'Error reading skill file'), async (request) => {
      const { name } = parseInput(OfSkill, request.params)
      const { path } = parseInput(z.object({ path: z.string().optional() }), request.query)
      if (!path) throw uncoded('File path is required', 400)
      const options = { userId: userOf(request) }
      const content = await skills.readSkillFile(name, path, await projectOf(request), options)
      // Compared with null, since an empty file gives `''` and is a valid answer.
      if (content === null) throw uncoded(`File "${path}" not found in skill "${name}"`, 404)
      return success({ path, content })
    })
  }

  const marketplaceRoutes: FastifyPluginAsync = async (app) => {
    // Only the exact text `true` asks for a refresh; `1` or an empty value leaves it off.
    const wantsFresh = ({ query }: FastifyRequest) =>
      parseInput(z.object({ forceRefresh: z.string().optional() }), query).forceRefresh === 'true'

    app.get(`${PATH}/marketplace`, tellingCodes(log, 'Error fetching marketplace'), async (request) => {
      const place = { projectPath: await projectOf(request), userId: userOf(request) }
      // Has to finish before the listing and the status are read, so that both describe the cache
      // after a possible sync.
      await fromMarketplace(marketplace.ensureCache({ forceRefresh: wantsFresh(request) }))
      const items = await skills.getMarketplaceWithInstallStatus(place)
      const { lastSync } = await marketplace.getCacheStatus()
      return success({ items, total: items.length, lastSync })
    })

    const telling = tellingCodes(log, 'Error getting marketplace status')
    app.get(`${PATH}/marketplace/status`, telling, async () => success(await marketplace.getCacheStatus()))

    const details = tellingCodes(log, 'Error getting marketplace skill detail')
    app.get(`${PATH}/marketplace/:name`, details, async (request) => {
      const { name } = parseInput(OfSkill, request.params)
      // Checked first, so that a malformed name costs neither a project lookup nor a sync of the
      // catalogue.
      if (!isSkillName(name)) {
        throw new AppError('INVALID_SKILL_NAME', '技能名称格式无效', { statusCode: 400 })
      }
      const place = { projectPath: await projectOf(request), userId: userOf(request) }
      await fromMarketplace(marketplace.ensureCache({ forceRefresh: wantsFresh(request) }))
      const skill = await marketplace.getSkillDetail(name)
      if (!skill) {
        const message = `Skill "${name}" not found in marketplace`
        throw new AppError('SKILL_NOT_FOUND', message, { statusCode: 404 })
      }
      // Names the fields that go out, so a new field on the marketplace skill does not reach the
      // page until it is added here. The install state is spread last and would win over a field
      // of the same name.
      const { description, version, tags, source, content, resources } = skill
      const estimatedTokens = estimateTokens(content)
      const state = await skills.installStateOf(skill, place)
      return success({
        name,
        description,
        version,
        tags,
        source,
        content,
        estimatedTokens,
        resources,
        ...state,
      })
    })

    app.post(`${PATH}/refresh`, tellingCodes(log, 'Error refreshing marketplace'), async () => {
      // Forces the sync whatever the query says. The status is read afterwards, so `lastSync`
      // belongs to the cache that this request has refreshed.
      await failingAs('MARKETPLACE_SYNC_FAILED', 503, marketplace.ensureCache({ forceRefresh: true }))
      const { lastSync, repoUrl } = await marketplace.getCacheStatus()
      return success({ refreshed: true, lastSync, repoUrl })
    })
  }

  const installationRoutes: FastifyPluginAsync = async (app) => {
    /** Whose place is only looked up once the request names a skill. */
    async function requestOf(request: FastifyRequest): Promise<[string, PlaceOptions]> {
      // Null, missing and empty names are all refused. The rest of the body decides the place, and
      // the pair comes back in the argument order of `install` and `uninstall`, which both spread
      // it.
      const { skillName, ...place } = parseInput(Place, request.body)
      if (!skillName) throw new AppError('MISSING_SKILL_NAME', '技能名称不能为空', { statusCode: 400 })
      return [skillName, await placeOf(request, place)]
    }

    app.post(`${PATH}/install`, tellingCodes(log, 'Error installing skill'), async (request) => {
      // The body is parsed once for the list and again for the other fields. When `skillNames` is
      // there it takes precedence, and a `skillName` beside it is ignored.
      const { skillNames } = parseInput(Several, request.body)
      if (!skillNames) return success(await skills.install(...(await requestOf(request))))
      const place = await placeOf(request, parseInput(Place, request.body))
      return success(await skills.installBatch(skillNames, place))
    })

    // The same code gets 403 in the update route below, so both must change together.
    const uninstalling = tellingCodes(log, 'Error uninstalling skill', {
      statuses: { CLOUD_MANAGED_SKILL_LOCKED: 403 },
    })
    app.post(`${PATH}/uninstall`, uninstalling, async (request) =>
      success(await skills.uninstall(...(await requestOf(request)))),
    )

    const importing = tellingCodes(log, 'Error importing skill package', {
      otherwise: 400,
      fallbackCode: 'IMPORT_ERROR',
    })
    // The archive exists only until this callback settles, so the import has to be awaited inside
    // it.
    app.post(`${PATH}/import`, importing, async (request) =>
      withReceivedPackage(env, request, async ({ path, fileName, fields }) => {
        // The default covers a missing field alone: an empty `scope` is refused, as is any word
        // but these two. That is stricter than the `scope` of the JSON bodies, which may be any
        // string.
        const { scope = 'global', skillName } = fields
        if (scope !== 'global' && scope !== 'project') {
          throw new AppError('INVALID_SCOPE', 'scope must be global or project')
        }
        const place = await placeOf(request, fields)
        // Leaves the key out altogether when the form gives no text for it, instead of passing
        // `skillName: undefined`.
        const named = typeof skillName === 'string' ? { skillName } : {}
        return success(await skills.importFromFile(path, { ...place, ...named, fileName }))
      }),
    )
  }

  const updateRoutes: FastifyPluginAsync = async (app) => {
    app.get(`${PATH}/updates/check`, tellingCodes(log, 'Error checking updates'), async (request) => {
      const check = updater.checkUpdates({ userId: userOf(request) })
      return success(await failingAs('UPDATE_CHECK_FAILED', 503, check))
    })

    app.post(`${PATH}/update/:name`, tellingCodes(log, 'Error updating skill'), async (request) => {
      const { name } = parseInput(OfSkill, request.params)
      const result = await updater.updateSkill(name, { userId: userOf(request) })
      // The updater reports a failure as a result and does not have to throw, so it is turned into
      // an error here for the page to get a failing status.
      if (result.success) return success(result)
      const { error, code = 'UPDATE_FAILED' } = result
      // Depends on the wording of the updater's messages: if these phrases change there, a missing
      // skill is answered with 500 instead of 404. The locked code is tested first, so it stays
      // 403 whatever the message says.
      const isMissing = /未安装|不存在/.test(error)
      const statusCode = code === 'CLOUD_MANAGED_SKILL_LOCKED' ? 403 : isMissing ? 404 : 500
      throw new AppError(code, error, { statusCode })
    })

    app.post(`${PATH}/update-all`, tellingCodes(log, 'Error updating all skills'), async (request) => {
      const options = { ...parseInput(Batch, request.body), userId: userOf(request) }
      return success(await updater.updateAll(options))
    })

    app.get(`${PATH}/update-logs`, tellingCodes(log, 'Error getting update logs'), async (request) =>
      success(await updater.getUpdateLogs(parseInput(Logs, request.query))),
    )

    const telling = tellingCodes(log, 'Error getting schedule status')
    app.get(`${PATH}/update-schedule/status`, telling, async () => success(updater.getScheduleStatus()))

    app.post(`${PATH}/update-schedule`, tellingCodes(log, 'Error starting schedule'), async (request) => {
      const { schedule } = parseInput(Schedule, request.body)
      // Null and an empty text both become undefined, which leaves the choice to the updater. The
      // answer carries the schedule that it returns, not the one that was asked for.
      const inForce = await updater.scheduleAutoUpdate(schedule || undefined)
      return success({ message: '定时更新任务已启动', schedule: inForce })
    })

    app.delete(`${PATH}/update-schedule`, tellingCodes(log, 'Error stopping schedule'), async () => {
      updater.stopAutoUpdate()
      return success({ message: '定时更新任务已停止' })
    })
  }

  return async (app) => {
    // Comes before the groups because the import route relies on `isMultipart` and `parts`, which
    // this plugin adds to requests; the groups are registered on the same `app` and inherit them.
    await app.register(multipart)
    const groups = [invocationRoutes, installedRoutes, marketplaceRoutes, installationRoutes, updateRoutes]
    for (const routes of groups) await app.register(routes)
  }
}

/** For what a request itself lacks or names, the page knows no codes. */
const uncoded = (message: string, statusCode: number) => new AppError('', message, { statusCode })

/** In the words of the page, which shows how to get a catalogue. */
async function fromMarketplace<T>(work: Promise<T>): Promise<T> {
  return work.catch((cause) => {
    // Only a missing configuration keeps its own code and gets a hint. Whatever else goes wrong
    // becomes `MARKETPLACE_UNAVAILABLE` with the original error as its cause; the status is 503
    // either way.
    if (codeOf(cause) !== 'MARKETPLACE_NOT_CONFIGURED') {
      throw new AppError('MARKETPLACE_UNAVAILABLE', messageOf(cause), { statusCode: 503, cause })
    }
    const details = { hint: '请配置 SKILLS_MARKETPLACE_REPO_URL 环境变量' }
    throw new AppError('MARKETPLACE_NOT_CONFIGURED', 'Marketplace 未配置', { statusCode: 503, details })
  })
}
