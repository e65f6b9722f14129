/*
 * Builds the Fastify plugin that serves `/api/workspace-skills`: configuration, mounting,
 * templates, session context and skill commands of a workspace. Most handlers go through `read`,
 * which checks that the needed fields are there and trades the `workspace` field for an authorized
 * path; only then do they call the skills service. Answers are plain objects without a common
 * wrapper, and failures go through the options of `tellingTexts`. The lists of templates and of
 * available skills need no workspace.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { isJsonObject, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Skills } from '../index.ts'
import { SKILL_TEMPLATES } from '../workspace/templates.ts'
import { tellingTexts } from './answers.ts'
import type { SkillRoutesNeeds } from './skillRoutes.ts'

const PATH = '/api/workspace-skills'
/**
 * Checks nothing but that the input is an object. The fields stay unknown, so handlers convert
 * them with `stringOf` or test them where the type matters.
 */
const Fields = z.looseObject({})

/** The skills of one workspace, which every request names by its folder. */
export function createWorkspaceSkillRoutes(
  { log }: Environment,
  needs: Pick<SkillRoutesNeeds, 'catalogue'>,
  skills: Omit<Skills, 'routes'>,
): FastifyPluginAsync {
  const telling = (words: string) => tellingTexts(log, words)
  const userOf = ({ user }: FastifyRequest) => String(user.id)

  /** Fails with these words when one of the fields is missing. */
  async function read(request: FastifyRequest, message: string, ...required: string[]) {
    // A GET has its fields in the address, the other methods in the body, so handlers can use one
    // reader for both.
    const fields = parseInput(Fields, request.method === 'GET' ? request.query : request.body)
    // Missing means falsy: `skillName: ''` is refused just like no `skillName` at all. This runs
    // before the catalogue is asked, so an incomplete request causes no lookup.
    if (!['workspace', ...required].every((name) => fields[name])) {
      throw new AppError('BAD_REQUEST', message, { statusCode: 400 })
    }
    const place = { projectPath: fields.workspace, userId: userOf(request) }
    return { fields, workspacePath: await needs.catalogue.resolveAuthorizedProjectPath(place) }
  }
  // For handlers that need nothing but the path; the other fields are dropped.
  const workspaceOf = async (request: FastifyRequest) =>
    (await read(request, 'Workspace path is required')).workspacePath

  return async (app) => {
    app.get(`${PATH}/config`, telling('Error getting workspace config'), async (request) =>
      skills.getWorkspaceConfig(await workspaceOf(request)),
    )

    app.put(`${PATH}/config`, telling('Error updating workspace config'), async (request) => {
      const message = 'Workspace path and config are required'
      const { fields, workspacePath } = await read(request, message, 'config')
      const { config } = fields
      // `read` only tests for presence, so a text such as `'x'` would get past it; the shape has
      // to be tested before anything is saved. An empty object is truthy and passes `read`.
      if (!isJsonObject(config)) throw new AppError('BAD_REQUEST', message, { statusCode: 400 })
      await skills.saveConfig(workspacePath, config)
      return config
    })

    app.get(`${PATH}/effective`, telling('Error getting effective skills'), async (request) => ({
      skills: await skills.getEffectiveSkills(await workspaceOf(request)),
    }))

    app.get(`${PATH}/recommended`, telling('Error detecting recommended skills'), async (request) => ({
      recommended: await skills.detectRecommendedSkills(await workspaceOf(request)),
    }))

    app.post(`${PATH}/mount`, telling('Error mounting skill'), async (request) => {
      const message = 'Workspace path and skill name are required'
      const { fields, workspacePath } = await read(request, message, 'skillName')
      const skill = await skills.mountSkill(workspacePath, fields.skillName, userOf(request))
      // Only the name and title of the skill go out, with its connector dependencies beside them
      // and not inside `skill`.
      const { name, title, connectorDependencies } = skill
      return { success: true, skill: { name, title }, connectorDependencies }
    })

    app.post(`${PATH}/unmount`, telling('Error unmounting skill'), async (request) => {
      const message = 'Workspace path and skill name are required'
      const { fields, workspacePath } = await read(request, message, 'skillName')
      const skillName = stringOf(fields.skillName)
      await skills.unmountSkill(workspacePath, skillName)
      return { success: true, skillName }
    })

    app.post(`${PATH}/apply-template`, telling('Error applying template'), async (request) => {
      const message = 'Workspace path and template name are required'
      const { fields, workspacePath } = await read(request, message, 'templateName')
      const template = await skills.applyTemplate(
        workspacePath,
        stringOf(fields.templateName),
        userOf(request),
      )
      return { success: true, template }
    })

    // Answered from a constant, without a workspace. The key of each entry becomes its `id`.
    app.get(`${PATH}/templates`, telling('Error getting templates'), async () => ({
      templates: Object.entries(SKILL_TEMPLATES).map(([id, template]) => ({ id, ...template })),
    }))

    app.get(`${PATH}/session-context`, telling('Error generating session context'), async (request) => {
      const { fields, workspacePath } = await read(request, 'Workspace path is required')
      // An id that is missing or empty is passed as null, so the service has one form of "not
      // given" to deal with; `query` stays a string, even an empty one.
      const context = await skills.generateSessionContext(workspacePath, {
        userId: userOf(request),
        workspaceId: stringOf(fields.workspaceId) || null,
        projectName: stringOf(fields.projectName) || null,
        conversationId: stringOf(fields.conversationId) || null,
        query: stringOf(fields.query),
      })
      return { context }
    })

    app.post(`${PATH}/load`, telling('Error loading skill'), async (request) => {
      const message = 'Workspace path and command are required'
      const { fields, workspacePath } = await read(request, message, 'command')
      const userId = userOf(request)
      // The session id is passed on as it came. It is not among the required fields here, so a
      // command also works without one.
      const place = { workspacePath, userId, sessionId: fields.sessionId }
      // One that has no words yet has nothing to remember them by.
      const sessionId = await skills.resolveSkillInvocationSession(place).catch(() => '')
      return skills.handleSkillCommand(stringOf(fields.command), workspacePath, { userId, sessionId })
    })

    app.get(`${PATH}/loaded`, telling('Error getting loaded skills'), async (request) => {
      const { fields, workspacePath } = await read(
        request,
        'Workspace path and session are required',
        'sessionId',
      )
      const place = { workspacePath, userId: userOf(request), sessionId: fields.sessionId }
      // Unlike in `load`, a failed lookup is not caught: without a session there is no list to
      // answer with, so the request fails.
      const sessionId = await skills.resolveSkillInvocationSession(place)
      // Spread into an array because JSON would turn a Set into `{}`.
      return { skills: [...skills.getSessionLoadedSkills(sessionId)] }
    })

    app.get(`${PATH}/token-budget`, telling('Error calculating token budget'), async (request) =>
      skills.calculateTokenBudget(await workspaceOf(request), userOf(request)),
    )

    // Null stands for no project, so the list is that of the user without any workspace's own
    // skills being asked for.
    app.get(`${PATH}/available`, telling('Error getting available skills'), async (request) => ({
      skills: await skills.listInstalledSkills(null, { userId: userOf(request) }),
    }))
  }
}
