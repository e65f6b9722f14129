import type { Environment } from '../../../base/environment.ts'
import type { Contacts } from '../contacts/contacts.ts'
import type { Mail } from '../index.ts'
import type { OutboxStore } from '../outbox/outboxStore.ts'
import { type AdmissionNeeds, createAdmit } from './admission/admit.ts'
import { createAnswers } from './answers.ts'
import { type AuthCodesNeeds, createAuthCodes } from './codes/authCodes.ts'
import { createCodeMails } from './codes/codeMails.ts'
import { createCoordinator } from './coordinator.ts'
import { type ArrivalsNeeds, createArrivals } from './fetching/arrivals.ts'
import type { FindWorkspace } from './findWorkspace.ts'
import { createHandleMail } from './handleMail.ts'
import { createTaskHistory } from './history/taskHistory.ts'
import { createMailLocations } from './locations/mailLocations.ts'
import type { MailboxSettings } from './mailboxSettings.ts'
import { createRestoreThread } from './restoreThread.ts'
import { createMailTasks, type ExecuteTaskNeeds } from './tasks/executeTask.ts'
import { createMailThreads } from './threads/threads.ts'
import { createTidy, type TidyNeeds } from './tidying.ts'

export type InboundRoadNeeds = AdmissionNeeds & ArrivalsNeeds & AuthCodesNeeds & ExecuteTaskNeeds & TidyNeeds

interface Parts {
  contacts: Contacts
  mail: Pick<Mail, 'finishReply' | 'sendMessage'>
  outbox: OutboxStore
  findWorkspace: FindWorkspace
  settings: Pick<MailboxSettings, 'resolveEffectiveEmailConfig'>
}

export type InboundRoad = Awaited<ReturnType<typeof createInboundRoad>>

/** Everything that a mail passes on its way in. It is made when mails are fetched, or when somebody asks for them. */
export async function createInboundRoad(env: Environment, needs: InboundRoadNeeds, parts: Parts) {
  const { contacts, findWorkspace, mail, outbox, settings } = parts
  const codes = createAuthCodes(env, needs)
  const locations = createMailLocations(env, findWorkspace)
  await locations.loadIndex()
  const threadsOf = (workspacePath: string) => createMailThreads(env, workspacePath)
  const arrivals = createArrivals(needs)
  const shared = { codes, contacts, locations, threadsOf }
  const answers = createAnswers(env, { sendMessage: mail.sendMessage, outbox })
  const handleMail = createHandleMail(env, {
    ...shared,
    arrivals,
    finishReply: mail.finishReply,
    admit: createAdmit(env, needs, shared),
    answers,
    tasks: createMailTasks(env, needs, shared),
  })
  return {
    codes,
    codeMails: createCodeMails(env, { answers, settings }),
    locations,
    arrivals,
    handleMail,
    coordinator: createCoordinator(env, {
      arrivals,
      handleMail,
      tidy: createTidy(env, needs, { ...shared, arrivals }),
    }),
    history: createTaskHistory(env, needs),
    restoreThread: createRestoreThread(env, { locations, settings, folderOf: handleMail.folderOf }),
  }
}
