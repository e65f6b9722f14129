/*
 * Gives the assistant tools to write skills, publish them to the global pool and install them in
 * workspaces, with ways to restore a draft or a workspace copy. A skill moves through three
 * places: a draft held by the draft service, the global pool, and the copy in a workspace. Each
 * changing tool first answers with a preview and acts only when `takeApproval` says so. For
 * updating, restoring and publishing drafts, the approved call also hands over the revision or
 * hash kept with the plan, tying the change to the state that was previewed.
 */
import { z } from 'zod'
import type { AppPaths } from '../../../../base/appPaths.ts'
import { AppError } from '../../../../base/errors.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import { type AdministrationNeeds, createAdministration } from './administration.ts'

/**
 * `assistant` supplies the drafts and `skills` the global pool and the workspace copies. The whole
 * object also goes to createAdministration, hence the intersection with its needs.
 */
export interface SkillServerNeeds extends AdministrationNeeds {
  assistant: AdministrationNeeds['assistant'] & Pick<Assistant, 'mivoSkillService'>
  skills: Pick<
    Skills,
    'getGlobalSkillInfo' | 'installFromGlobalPool' | 'restoreInstallation' | 'scanDirectory'
  >
}

/**
 * Clips the instructions in previews only; the calls that write get the full text.
 */
const PREVIEW_CHARS = 400
const EXAMPLES_SHOWN = 3
/** In the order in which a preview names them. */
const CHANGES = ['description', 'triggers', 'tags', 'instructions', 'examples', 'version'] as const

const name = z.string().describe('Letters, digits and hyphens')
const workspaceId = z.string().describe('The key of a workspace')
const snapshotId = z.string().describe('As the rollbackRef of a change names it')
const FIRST_SHOWN = 'Shows first what would happen; the user approves.'
/**
 * Shared by create_skill and update_skill. All fields are optional, because for an update a field
 * left out means that it stays as it is.
 */
const content = {
  description: z.string().optional().describe('What it is for, and when to use it'),
  triggers: z.array(z.string()).optional().describe('Words of users that call for it'),
  instructions: z.string().optional().describe('What to do, step by step, and what not to do'),
  examples: z.array(z.string()).optional(),
  tags: z.array(z.string()).optional(),
  version: z.string().optional().describe('Such as 0.1.0'),
}

/** Lets the assistant write skills, publish them and install them in workspaces. */
export function createSkillServer(paths: AppPaths, needs: SkillServerNeeds): MakeTools {
  return (run) => {
    const { skills } = needs
    const { mivoSkillService: drafts } = needs.assistant
    const { actor } = run
    const { declare, takeApproval, planOf, preview, by, findWorkspace, done } = createAdministration(
      needs,
      { server: 'skill-admin', kind: 'skill management' },
      run,
    )

    // Turns a missing draft into a 404 error, so callers can use the record without checking it
    // for null.
    async function requireDraft(name: string) {
      const record = await drafts.getSkill(name)
      if (record) return record
      throw notFound(`Skill not found: ${name}`)
    }

    // The counterpart for the global pool. Checking `exists` also lets callers read the version
    // and the other details directly, and the error tells the assistant which step comes first.
    function requirePooled(name: string) {
      const skill = skills.getGlobalSkillInfo(name)
      if (skill.exists) return skill
      const advice = 'Publish it first with publish_skill.'
      throw notFound(`Skill not found in the global pool: ${name}. ${advice}`)
    }

    return [
      declare(
        'list_skills',
        'List the skills that you have written, and those that are there for all workspaces.',
        {},
        async () => {
          const records = await drafts.listSkills()
          // Names of the drafts, used to mark which pooled skills were written here. A skill that
          // is both a draft and installed appears in both lists: three drafts and two pooled
          // skills, one of them shared, give counts of 3 and 2.
          const own = new Set(records.map(({ name }) => name))
          // The scan yields names only, so each is looked up for its details. A name for which the
          // pool reports no skill is dropped, and a skill without `managedBy` is shown as local.
          const installed = skills.scanDirectory(paths.getSystemSkillsDir()).flatMap((name) => {
            const skill = skills.getGlobalSkillInfo(name)
            if (!skill.exists) return []
            const { description, version, managedBy } = skill
            const authoredInMivo = own.has(name)
            return { name, description, version, managedBy: managedBy ?? 'local', authoredInMivo }
          })
          const summary = { count: records.length, installedCount: installed.length }
          const data = { skills: records.map(summarize), installed, summary }
          return done('list_skills', 'Mivo listed skill assets', summary, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'get_skill',
        'Show a skill that you have written, and what is still wrong with it.',
        { name },
        async ({ name }) => {
          // This has to come before `requireDraft`, which would only say that the skill isn't
          // found. A skill that is in the pool but has no draft gets an explanation of where to
          // change it; one that is in neither place falls through to the plain error.
          if (!(await drafts.getSkill(name)) && skills.getGlobalSkillInfo(name).exists) {
            throw notFound(
              `Skill "${name}" is installed in the global skill pool but was not authored in Oza, so there is no registry record to edit. It came from a UI import or a cloud push; read or change it at its source instead of proposing a Oza update.`,
            )
          }
          const skill = summarize(await requireDraft(name))
          // Validation errors are returned and not thrown, so a faulty draft can still be read and
          // mended.
          const { frontmatter, body, valid, errors } = await drafts.validateSkill({ name })
          const data = { skill, frontmatter, body, validation: { valid, errors } }
          return done('get_skill', `Mivo inspected skill ${name}`, { name }, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'create_skill',
        `Write a new skill. It stays a draft until it is published. ${FIRST_SHOWN}`,
        { name, title: z.string().optional(), ...content },
        async (input) => {
          // These defaults fill the preview. createSkill is handed the input as it came, so
          // changing a default here changes only what the user is shown.
          const { name, title, description = '', triggers = [], tags = [], version = '0.1.0' } = input
          // Checked on both calls, before the approval is looked at: a name that was free at the
          // preview but has been taken since still ends in the 409.
          if (await drafts.getSkill(name)) {
            const message = `Skill already exists: ${name}. Use update_skill to revise it.`
            throw new AppError('SKILL_ALREADY_EXISTS', message, { statusCode: 409 })
          }
          if (!takeApproval('create_skill', input)) {
            return preview({
              action: 'create_skill',
              created: false,
              name,
              title: title || name,
              description,
              triggers,
              tags,
              version,
              instructionsPreview: firstCharacters(input.instructions ?? '', PREVIEW_CHARS),
              examplesPreview: (input.examples ?? []).slice(0, EXAMPLES_SHOWN),
              userFacingNotes: [
                '技能创建后先是草稿，只存在于组织的技能库里；要让各工作空间用上，还需要经过质检并发布。你随时可以让我继续打磨它。',
              ],
            })
          }
          const { record } = await drafts.createSkill(input, by)
          // The version is read from the stored record, because the input may have none.
          const metadata = { name, version: record.version }
          return done('create_skill', `Mivo created skill ${name}`, metadata, { skill: summarize(record) })
        },
      ),

      declare(
        'update_skill',
        `Revise a skill that you have written. ${FIRST_SHOWN}`,
        { name, ...content },
        async (input) => {
          const { name } = input
          // Also needed on the approved call, which must fail early if the draft has gone since
          // the preview.
          const { version: currentVersion } = await requireDraft(name)
          // Keeps only fields that were given. An empty string or list counts as a change, so
          // `tags: []` passes empty tags on, while undefined is skipped. Given version and tags,
          // the result has tags first, following CHANGES, and `changedFields` shows that order.
          const changes = Object.fromEntries(
            CHANGES.flatMap((field) => (input[field] === undefined ? [] : [[field, input[field]]])),
          )
          if (!takeApproval('update_skill', input)) {
            // The clipped text replaces the full instructions in the preview's `changes` only;
            // updateSkill below receives `changes` itself, unclipped.
            const instructions = firstCharacters(input.instructions ?? '', PREVIEW_CHARS)
            return preview({
              action: 'update_skill',
              updated: false,
              name,
              currentVersion,
              nextVersion: input.version ?? currentVersion,
              changedFields: Object.keys(changes),
              changes: { ...changes, ...(input.instructions && { instructions }) },
            })
          }
          // Takes the revision that the agreed plan holds for this skill, not the current one.
          // Reading the current revision here would defeat the comparison with what the user saw.
          const expectedRevision = planOf('update_skill', input).resourceVersions[name]
          const changed = await drafts.updateSkill(name, changes, { ...by, expectedRevision })
          const { version, revisionId, rollbackRef } = changed
          const summary = `Mivo updated skill ${name} to v${version}`
          const data = { name, version, revisionId, rollbackRef }
          return done('update_skill', summary, { name, version }, data)
        },
        {
          // Takes the draft's state along with the plan, beside what the handler itself previews.
          planFacts: async ({ name }) => ({ draftState: await drafts.draftState(String(name)) }),
        },
      ),

      declare(
        'restore_skill_draft',
        `Take back a change of a skill that you have written. ${FIRST_SHOWN}`,
        { name, snapshotId },
        async (input) => {
          const { name, snapshotId } = input
          if (!takeApproval('restore_skill_draft', input)) {
            // The revision travels inside the preview. The approved call reads it back from the
            // plan's summary as `currentRevision`, so both places must use the same name.
            const { revisionId: currentRevision } = await drafts.draftState(name)
            return preview({ name, snapshotId, currentRevision })
          }
          const expectedRevision = String(planOf('restore_skill_draft', input).summary.currentRevision)
          const restored = await drafts.restoreDraft(name, snapshotId, { ...by, expectedRevision })
          return done('restore_skill_draft', `Mivo restored skill ${name}`, { name, snapshotId }, restored)
        },
      ),

      declare(
        'publish_skill',
        `Publish a skill that you have written, for all workspaces. ${FIRST_SHOWN}`,
        { name, reason: z.string().optional() },
        async (input) => {
          const { name, reason } = input
          // An absent evaluation becomes null, so the preview states plainly that there is none.
          const { title, version, publishState, evaluation = null } = await requireDraft(name)
          if (!takeApproval('publish_skill', input)) {
            // An invalid draft is turned down before the user is asked to approve anything, with
            // its errors joined into one message. This check belongs to the preview; the approved
            // call passes on the hash of the planned content instead.
            const { valid, errors } = await drafts.validateSkill({ name })
            if (!valid) {
              const message = `Skill validation failed, fix before publishing: ${errors.join('; ')}`
              throw new AppError('SKILL_INVALID', message, { statusCode: 400 })
            }
            return preview({
              action: 'publish_skill',
              published: false,
              name,
              version,
              publishState,
              evaluation,
              userFacingNotes: [
                `发布会把「${title || name}」v${version} 写入全局技能池，所有工作空间都可以安装使用；已发布的旧版本会先自动快照，可回滚。`,
              ],
            })
          }
          // Stored by `planFacts` below under this name. It is the hash of the draft's files at
          // planning time, and it goes to publishSkill as the content that is expected.
          const expectedTreeHash = String(planOf('publish_skill', input).summary.sourceTreeHash)
          const options = { ...by, userId: actor.userId, expectedTreeHash }
          const published = await drafts.publishSkill({ name, reason, confirm: true }, options)
          return done('publish_skill', `Mivo published skill ${name}`, { name, version }, published)
        },
        {
          // Computed separately because the preview itself shows no hash; here it is added to the
          // plan's summary.
          planFacts: async ({ name }) => ({
            summary: { sourceTreeHash: await drafts.draftTreeRevision(String(name)) },
          }),
        },
      ),

      declare(
        'install_skill',
        `Install a published skill in one workspace. ${FIRST_SHOWN}`,
        { name, workspaceId, force: z.boolean().optional().describe('Replaces a copy that is there') },
        async (input) => {
          const { name, force = false } = input
          // Workspace and pooled skill are both resolved before the approval is looked at, so a
          // wrong key or an unpublished skill fails without a preview, and the approved call
          // checks them again.
          const workspace = await findWorkspace(input.workspaceId)
          const { version, description, managedBy, cloudLocked } = requirePooled(name)
          // Only for texts that people read. The metadata, `workspaceId` and the rollback
          // reference use `workspace.name`, which serves as the key.
          const place = workspace.displayName || workspace.name
          if (!takeApproval('install_skill', input)) {
            return preview({
              action: 'install_skill',
              installed: false,
              name,
              version,
              description,
              force,
              managedBy,
              cloudLocked,
              workspaceId: workspace.name,
              workspaceDisplayName: place,
              userFacingNotes: [
                `安装后「${name}」v${version} 会进入「${place}」的技能目录，该空间的所有会话与数字员工都能使用它；其他空间不受影响。`,
              ],
            })
          }
          const options = { projectPath: workspace.fullPath, force }
          const installed = await skills.installFromGlobalPool(name, options)
          const metadata = { name, version, workspaceId: workspace.name }
          const summary = `Mivo installed skill ${name} into workspace ${workspace.name}`
          // Bringing back a copy needs the workspace as well as the snapshot, so the key is added
          // to the reference; restore_skill_install can then be called from it alone.
          const rollbackRef = inWorkspace(installed.rollbackRef, workspace.name)
          return done('install_skill', summary, metadata, { ...installed, rollbackRef })
        },
      ),

      declare(
        'restore_skill_install',
        `Bring back the copy of a skill that was replaced in a workspace. ${FIRST_SHOWN}`,
        { name, workspaceId, snapshotId },
        async (input) => {
          const { name, snapshotId } = input
          // Renamed to `key`, since `name` is already the skill's name in this handler.
          const { name: key, fullPath: projectPath } = await findWorkspace(input.workspaceId)
          if (!takeApproval('restore_skill_install', input)) {
            return preview({ name, workspaceId: key, snapshotId })
          }
          const restored = await skills.restoreInstallation(name, snapshotId, { projectPath })
          const summary = `Mivo restored skill ${name} in workspace ${key}`
          // A restore can return a rollback reference of its own, which gets the workspace key in
          // the same way as after an installation.
          const data = { ...restored, rollbackRef: inWorkspace(restored.rollbackRef, key) }
          return done('restore_skill_install', summary, { name, workspaceId: key, snapshotId }, data)
        },
      ),
    ]
  }
}

/**
 * Defined below its users, which works because the handlers call it only after the module has been
 * evaluated.
 */
const notFound = (message: string) => new AppError('SKILL_NOT_FOUND', message, { statusCode: 404 })

/**
 * Null stays null when there is nothing to roll back to. Otherwise a copy is made: { snapshotId:
 * 's1' } with workspace shop becomes { snapshotId: 's1', workspaceId: 'shop' }. The key comes last
 * and so wins over a field of the same name.
 */
const inWorkspace = (rollbackRef: object | null, workspaceId: string) =>
  rollbackRef && { ...rollbackRef, workspaceId }

/**
 * Derived from what getSkill resolves to, without its empty case, so it follows changes of the
 * service by itself.
 */
type Draft = NonNullable<Awaited<ReturnType<Assistant['mivoSkillService']['getSkill']>>>

/**
 * Picks the fields that the assistant gets to see; a new field of the record stays hidden until it
 * is added here. An empty title falls back to the name.
 */
function summarize({ evaluation, ...record }: Draft) {
  const { name, title, description, version, tags, triggers, publishState, createdAt, updatedAt } = record
  // The empty object lets the destructuring work without an evaluation; the result then says null
  // instead of an object with undefined fields.
  const { score, evaluatedAt } = evaluation ?? {}
  return {
    name,
    title: title || name,
    description,
    version,
    tags,
    triggers,
    publishState,
    evaluation: evaluation ? { score, evaluatedAt } : null,
    createdAt,
    updatedAt,
  }
}
