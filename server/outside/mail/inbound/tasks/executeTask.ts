/*
 * Works a mail task through from its attachments to an audited result. Preparation lays the
 * attachments out, picks the files to show and builds the prompt; from what the agent answers, the
 * reply and the named files are taken, filtered and checked. The task object carries the state and
 * is changed in place, and the record is later written from it. After a success the caller has to
 * call finalizeAudit for that record; after a failure that isn't passing it is written at once.
 */
import { lstat } from 'node:fs/promises'
import { basename, join, relative, resolve } from 'node:path'
import { isOpenToOutsider, type OutsiderPlace } from '../../../../agent/permissions/actors/outsiderFiles.ts'
import { UNTRUSTED_CHANNEL_EMAIL } from '../../../../agent/permissions/actors/untrustedChannel.ts'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { appendLine } from '../../../../base/files/appendLine.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../../base/files/pathInside.ts'
import { controlPlaneIn } from '../../../../base/files/systemPaths.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { Contacts } from '../../contacts/contacts.ts'
import type { MailLocations } from '../locations/mailLocations.ts'
import { isMemberAway, isPassing } from '../outage.ts'
import { type MailThreads, threadFolderOf } from '../threads/threads.ts'
import { createWriteDocumentText, type DocumentTextsNeeds } from './documentTexts.ts'
import type { MailTask, TaskAudit, TaskResult } from './mailTask.ts'
import { filterSensitiveOutput, readTaskOutput } from './mailText.ts'
import { countWarnings, evaluateRiskScore, qualityOf } from './risk.ts'
import {
  createRunMailTask,
  getPermissionMode,
  MAIL_TOOLS,
  REFUSED_MAIL_TOOLS,
  type RunMailTaskNeeds,
} from './runMailTask.ts'
import { inWorkspace, moveAttachmentsToIsolatedDir, senderFolderOf } from './senderFolder.ts'
import { buildMailPrompt } from './taskPrompt.ts'

export interface ExecuteTaskNeeds extends DocumentTextsNeeds, RunMailTaskNeeds {
  catalogue: Pick<Catalogue, 'findNestedWorkspaces' | 'listWorkspaceFiles' | 'untilFollowed'>
}

interface Parts {
  contacts: Contacts
  locations: MailLocations
  /**
   * Takes the path on each call, because the workspace may have moved since the last one.
   */
  threadsOf(workspacePath: string): MailThreads
}

const LONGEST_RUN_S = 1800
const MOST_FILES = 300
/** Each may take a minute to read. */
const MOST_TEXTS = 10
const LONGEST_PATH = 500
/** Its sender doesn't wait for others who are at work in a renamed folder, and who still find it under its old name. */
const SETTLING_MS = 60_000
const UNKNOWN_FAILURE = '任务没有完成，请稍后重试。'

export type MailTasks = ReturnType<typeof createMailTasks>

/** What a mail gives to do: one turn of the agent, and a record of it in the workspace. */
export function createMailTasks(
  env: Pick<Environment, 'log' | 'paths' | 'processes' | 'stateFiles' | 'variables'>,
  needs: ExecuteTaskNeeds,
  { contacts, locations, threadsOf }: Parts,
) {
  const { log, paths, stateFiles, variables } = env
  const runMailTask = createRunMailTask(env, needs)
  const writeDocumentText = createWriteDocumentText(env, needs)

  // The texts are made one after the other, and only for the first ten files. `named` is what the
  // agent is told, with the place of the text where there is one; `paths` holds the bare files for
  // the audit and the risk score.
  async function layOut(email: MailTask['email'], workspacePath: string, ownFolder: string) {
    const files = await moveAttachmentsToIsolatedDir(env, workspacePath, ownFolder, email.attachments)
    const named: string[] = []
    for (const [index, file] of files.entries()) {
      const text = index < MOST_TEXTS ? await writeDocumentText(workspacePath, file) : null
      const path = inWorkspace(workspacePath, file)
      named.push(text ? `${path}（文字内容：${inWorkspace(workspacePath, text)}）` : path)
    }
    return { named, paths: files.map((file) => inWorkspace(workspacePath, file)) }
  }

  /** People may rename the folder at any time; then the task has its present place afterwards. */
  const untilSettled = ({ workspace }: MailTask): Promise<void> =>
    withTimeout(needs.catalogue.untilFollowed(workspace.workspacePath), SETTLING_MS).catch((error) =>
      log.warn('[Mail] A workspace has not got its new name yet:', messageOf(error)),
    )

  // Worked out again for each use: a renamed workspace changes its own path, the sender's folder
  // and the closed places alike.
  async function findPlace({ email, threadId, workspace }: MailTask) {
    const { workspacePath } = workspace
    const nested = await needs.catalogue.findNestedWorkspaces(workspacePath)
    const closed = [...nested, ...controlPlaneIn(paths.getMivoDir())]
    return {
      workspace: workspacePath,
      ownFolder: senderFolderOf(workspacePath, email.from, threadId),
      closed,
    } satisfies OutsiderPlace
  }

  // The order matters: the place names the folder into which the attachments go, and the listing
  // comes after them, so that it can show the new files too.
  async function prepare(task: MailTask) {
    const { email, workspace, contact } = task
    const { workspacePath } = workspace
    const place = await findPlace(task)
    // Once, however often the agent is interrupted.
    task.laidOut ??= await layOut(email, workspacePath, place.ownFolder)
    const { named: attachments, paths: attached } = task.laidOut
    const listing = await needs.catalogue.listWorkspaceFiles({ workspacePath, limit: MOST_FILES })
    // The limit counts before this filter. Files closed to the sender drop out of the 300 listed
    // and aren't made up for by others.
    const visible = listing.files.flatMap(({ path }) =>
      isOpenToOutsider(place, join(workspacePath, path), false) ? [path] : [],
    )
    const known = contact && contacts.contactsOf(workspace).getContactPermissions(email.from)
    const permissions = known?.permissions ?? null
    // No limit, or one of 0, means the longest run, and a larger one is cut to it: 600 stays 600
    // seconds, 7200 becomes 1800.
    const limit = Math.min(permissions?.max_execution_time || LONGEST_RUN_S, LONGEST_RUN_S)
    return {
      place,
      prompt: buildMailPrompt({ mail: email, attachments, contact, permissions, files: visible }),
      timeoutMs: limit * 1000,
      attached,
    }
  }

  // Without a result, the status and the error are saved in its place. The update doesn't look at
  // what was there, so a later record replaces an earlier one.
  const saveResult = (task: MailTask) => {
    const { workspacePath } = task.workspace
    const { result, status, error, audit } = task
    // The folder may move.
    const attachments = result?.attachments.map((path) => inWorkspace(workspacePath, path))
    return stateFiles.update(
      join(workspacePath, '.email-inbox', task.emailId, 'result.json'),
      () => (result ? { ...result, attachments, audit } : { status, error, audit }),
      { within: workspacePath },
    )
  }

  // The attachments here are the names that came with the mail, not the files that go back with
  // the answer.
  const recordOf = ({ emailId, threadId, email, audit, status, result, error }: MailTask) => ({
    emailId,
    messageId: email.messageId,
    threadId,
    userEmail: email.from,
    from: email.from,
    subject: email.subject,
    body: email.body,
    attachments: email.attachments.map(({ filename }) => filename),
    receivedAt: email.date,
    autoSend: true,
    sentBy: 'ai',
    audit,
    task: { status, result: result?.content ?? null, error, audit },
  })

  /** Everything that tells of the task afterwards. */
  async function record(task: MailTask): Promise<void> {
    // Has to come first, since the paths below are built from the workspace as it stands after the
    // wait.
    await untilSettled(task)
    const { workspace, threadId, email, status, audit, completedAt } = task
    const { workspacePath, workspaceId, projectName } = workspace
    // A workspace that was deleted meanwhile must not come back with it.
    if (needs.runs.isBarred(projectName, '') || !(await pathExists(workspacePath))) return
    const threads = threadsOf(workspacePath)
    // Neither must a thread that people have deleted.
    if (await pathExists(threadFolderOf(workspacePath, email.from, threadId))) {
      await saveResult(task)
      await threads.saveEmailRecord(email.from, threadId, task.emailId, recordOf(task))
      // The time of the last message stays as it is while the task has no completion time, as when
      // a failure is recorded from executeTask.
      await threads.updateThreadMetadata(email.from, threadId, {
        status,
        autoSend: true,
        sentBy: 'ai',
        lastAudit: audit,
        ...(completedAt && { lastMessageAt: completedAt }),
      })
    }
    // The trail gets its line even where the thread is gone. Each record adds one and replaces
    // none.
    const line = {
      timestamp: new Date().toISOString(),
      taskId: task.id,
      threadId,
      workspaceId,
      userEmail: email.from,
      status,
      autoSend: true,
      sentBy: 'ai',
      audit,
    }
    const file = join(workspacePath, '.email-inbox', 'audit.log')
    // Appending waits for the check of the real path. If either fails, that is logged and the task
    // goes on without its line.
    await assertRealPathInside(workspacePath, file)
      .then(() => appendLine(file, JSON.stringify(line)))
      .catch((error) => log.warn('[Mail] What a mail has done is not in the trail:', messageOf(error)))
  }

  /** What the agent names may lie anywhere; only files that its sender could read as well go back to them. */
  async function findResults(task: MailTask, files: readonly string[], namedIn: string) {
    const place = await findPlace(task)
    // Sets, so that a file named twice, or in two spellings of one path, goes along once.
    const found = new Set<string>()
    const missing = new Set<string>()
    for (const file of files) {
      // The agent named its files while the folder had its earlier place. With namedIn /w/old and
      // the workspace now at /w/new, both a.txt and /w/old/a.txt become /w/new/a.txt.
      const path = resolve(place.workspace, relative(namedIn, resolve(namedIn, file)))
      // lstat doesn't follow links, so a link is no file here, and neither is a folder or a path
      // that doesn't exist.
      const isFile = await lstat(path).then(
        (status) => status.isFile(),
        () => false,
      )
      // A file that is closed to the sender is reported just like one that doesn't exist, by its
      // base name alone. Names of more than 500 characters that aren't found appear in neither
      // list.
      if (isFile && isOpenToOutsider(place, path, false)) found.add(path)
      else if (file.length <= LONGEST_PATH) missing.add(basename(file))
    }
    return { attachments: [...found], missing: [...missing] }
  }

  return {
    untilSettled,

    /** Null when the server takes the work away: the next start goes on with it. */
    async executeTask(task: MailTask, signal: AbortSignal): Promise<TaskResult | null> {
      const { workspace, email, threadId } = task
      // Kept from before the run, because the agent's words speak of this folder even if it has
      // been renamed by the time they are read.
      const { workspacePath: begunIn } = workspace
      task.status = 'processing'
      // Stays empty when preparation fails; the audit of that failure then lists no attachments.
      let attached: string[] = []
      // Reads `attached` and the task's result at the moment of the call, so a success has to set
      // the result first, or its warnings would count as 0.
      const describe = (hasFailed: boolean): TaskAudit => ({
        policy: {
          autoSend: true,
          sentBy: 'ai',
          permissionMode: getPermissionMode(variables),
          allowedTools: MAIL_TOOLS,
          disallowedTools: REFUSED_MAIL_TOOLS,
          untrustedChannel: true,
          externalChannel: UNTRUSTED_CHANNEL_EMAIL,
          emailAutoApproval: true,
          emailRequireApproval: false,
          emailAllowTakeover: false,
        },
        risk: evaluateRiskScore(email, {
          attachments: attached,
          warnings: task.result ? countWarnings(task.result) : 0,
          hasFailed,
        }),
        attachments: attached.map((path) => ({ filename: path.split('/').at(-1)!, relativePath: path })),
      })
      try {
        const { place, prompt, timeoutMs, ...prepared } = await prepare(task)
        attached = prepared.attached
        const { ownFolder, closed } = place
        const answer = await runMailTask({
          task,
          prompt,
          outsiderFiles: { ownFolder, closed },
          timeoutMs,
          signal,
        })
        // Nothing is recorded here, and the task keeps the status 'processing'.
        if (!answer) return null
        const { lastWords, ...run } = answer
        // The thread and the results below need the present path, so it is read only after this
        // wait.
        await untilSettled(task)
        const { workspacePath } = workspace
        // Stored before the answer is worked out, so that a failure further down doesn't lose the
        // session. If storing fails, only the thread's memory suffers, not this answer.
        if (run.conversationId && run.conversationId !== task.conversationId) {
          task.conversationId = run.conversationId
          await threadsOf(workspacePath)
            .updateConversationId(email.from, threadId, run.conversationId)
            .catch((error) => log.warn('[Mail] A thread begins anew with its next mail:', messageOf(error)))
        }
        const { reply, files } = readTaskOutput(run.content, lastWords)
        // After a renaming the text may name either folder: the present path is replaced here, the
        // earlier one inside the filter.
        const filter = (text: string) =>
          filterSensitiveOutput(text.replaceAll(workspacePath, '.'), begunIn, email.from)
        // The filtered content has to stand below the spread, which still brings the unfiltered
        // one along.
        task.result = {
          ...run,
          content: filter(run.content),
          replyContent: filter(reply),
          ...(await findResults(task, files, begunIn)),
        }
        task.audit = describe(false)
        task.status = 'completed'
      } catch (error) {
        // Other errors tell of paths and programs, or of the member's sign-in.
        const isForPeople = error instanceof AppError || 'clientMessage' in Object(error)
        // Without words for people, or with an empty text, the sender gets the general sentence
        // instead.
        const words = isForPeople && !isMemberAway(error) && needs.routines.toRunUserFacingError(error)
        task.error = words ? filterSensitiveOutput(words, begunIn, email.from) : UNKNOWN_FAILURE
        task.audit = describe(true)
        task.status = 'failed'
        // Where the AI service is down, the mail may wait for it instead.
        if (!isPassing(error)) await record(task)
        // The caller learns of the failure either way. A passing one leaves no record, though the
        // task is already marked as failed.
        throw error
      }
      task.completedAt = new Date().toISOString()
      const { result } = task
      // Reached only after a success. The quality is 100 for a first try with nothing missing, and
      // 80 if one named file is missing.
      locations.recordEmailLocation(
        {
          threadId,
          userEmail: email.from,
          subject: email.subject,
          receivedAt: email.date,
          size: email.size,
          hasAttachments: attached.length > 0,
        },
        {
          location: 'workspace',
          workspaceId: workspace.workspaceId,
          status: 'assigned',
          aiDecisionProcess: {
            outcome: { qualityScore: qualityOf(result), completedAt: task.completedAt },
            processing: { aiOperationChain: result.operations },
          },
        },
      )
      return result
    },

    /** Closes the record of a task once its sender was answered, or could not be. */
    async finalizeAudit(task: MailTask, details: TaskAudit): Promise<void> {
      // Later details replace earlier ones field by field; `extra` is merged by itself, or its
      // earlier entries would be lost.
      task.audit = { ...task.audit, ...details, extra: { ...task.audit.extra, ...details.extra } }
      // A success keeps the time it got when the agent was done; a task that failed gets its time
      // here.
      task.completedAt ??= new Date().toISOString()
      await record(task)
    },
  }
}
