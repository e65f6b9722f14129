/*
 * Takes one inbound mail through a chain of checks, of which the first to object decides. The
 * sender's authentication comes first, then what the headers tell, then the workspace and thread,
 * the contacts, the thread's owner and finally the attachments. The order matters: later checks
 * rely on the workspace found earlier, and a refusal, unlike a filing, carries a problem to
 * report. Decisions about senders are also appended to files in the system directory, where a
 * failed write only causes a warning.
 */
import { extname, join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { appendLine } from '../../../../base/files/appendLine.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { Contact, Contacts } from '../../contacts/contacts.ts'
import type { MailProblem } from '../answers.ts'
import type { AuthCodes, CodeCheck, OpenedWorkspace } from '../codes/authCodes.ts'
import { findAuthCodes, withoutAuthCodes } from '../codes/findAuthCodes.ts'
import type { InboundMail } from '../fetching/inboundMail.ts'
import type { FoundThread, MailThreads } from '../threads/threads.ts'
import { evaluateSenderAuthGate, isSenderAuthTrusted, type SenderGate } from './senderAuth.ts'

export interface AdmissionNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

interface Parts {
  codes: AuthCodes
  contacts: Contacts
  threadsOf(workspacePath: string): MailThreads
}

/** A mail that may give the agent something to do, and where. */
export interface Admitted {
  workspace: OpenedWorkspace
  found: FoundThread
  /**
   * Null when the workspace's contact filter is off, since the sender is not looked up then. With
   * the filter on, a mail without a contact is not admitted.
   */
  contact: Contact | null
}

export type Admission =
  | ({ outcome: 'admitted' } & Admitted)
  /** Nobody hears anything. */
  | { outcome: 'filed'; reason: string; isAuthFailed: boolean }
  | {
      outcome: 'refused'
      problem: MailProblem
      details: string
    }

/** Of a mail with a fault only the headers are known. */
export type Admit = (
  mail: InboundMail,
  circumstances: { ownAddress: string; fault: string | null },
) => Promise<Admission>

/**
 * Compared with a lower-cased extname, so entries need the dot and lower case.
 */
const BLOCKED_EXTENSIONS = [
  ...['.exe', '.bat', '.cmd', '.com', '.scr', '.ps1', '.sh', '.bash', '.zsh', '.fish', '.js', '.mjs', '.cjs'],
  ...['.ts', '.py', '.rb', '.pl', '.php', '.jar', '.dll', '.dylib', '.so'],
]

/** Decides whether a mail may make the agent work. */
export function createAdmit(
  { log, paths, variables }: Pick<Environment, 'log' | 'paths' | 'variables'>,
  needs: AdmissionNeeds,
  { codes, contacts, threadsOf }: Parts,
): Admit {
  async function append(file: string, entry: object): Promise<void> {
    // JSON.stringify escapes line breaks, so a subject can't spread an entry over several lines.
    // An entry with a timestamp of its own would replace this one.
    const line = JSON.stringify({ timestamp: new Date().toISOString(), ...entry })
    await appendLine(join(paths.getSystemDir(), file), line).catch((error) =>
      log.warn(`[Mail] ${file} could not be written:`, messageOf(error)),
    )
  }

  async function logSenderAuthDecision(mail: InboundMail, gate: SenderGate): Promise<void> {
    const { senderAuth, from, messageId } = mail
    // A code opens a workspace, so it must not end up in a log.
    const subject = withoutAuthCodes(mail.subject)
    const { fromDomain, verdict, spf, dkim, dmarc, aligned, reason, authservId } = senderAuth
    const entry = {
      type: 'sender_authentication',
      severity: gate.allowed ? 'INFO' : 'HIGH',
      decision: gate.allowed ? 'allow' : 'block',
      blockReason: gate.blockReason,
      requireSenderAuth: gate.requireAuth,
      from,
      fromDomain,
      subject,
      messageId,
      verdict,
      spf,
      dkim,
      dmarc,
      aligned,
      reason,
      authservId,
    }
    await append('sender-auth-audit.log', entry)
    if (gate.allowed) return
    const details = `A mail from ${from} was blocked: ${gate.blockReason} (${reason})`
    // A blocked mail stands in both files. The type comes after the spread because it has to
    // replace the one in entry.
    await append('security-violations.log', { ...entry, type: 'sender_authentication_failed', details })
  }

  async function logSecurityViolation(attacker: string, threadId: string, method: string, victim: string) {
    log.error('[Mail] Somebody wrote into a thread that is not theirs:', attacker, threadId)
    await append('security-violations.log', {
      type: 'unauthorized_thread_access',
      severity: 'HIGH',
      attacker,
      threadId,
      method,
      victim,
      details: `${attacker} wrote into ${threadId}, which belongs to ${victim} (${method})`,
    })
  }

  /** In a thread whose code still holds its sender needs to write none; where it doesn't, they hear why. */
  async function findThreadWithoutCode(
    mail: InboundMail,
  ): Promise<[OpenedWorkspace, FoundThread] | CodeCheck | null> {
    // Without a code in the mail, the sender's address is the only evidence, so it has to be
    // authenticated.
    if (!isSenderAuthTrusted(mail.senderAuth, variables)) return null
    // Holds the best answer so far: a thread matched by its subject, or else the first check that
    // failed.
    let alike: [OpenedWorkspace, FoundThread] | CodeCheck | null = null
    for (const { fullPath, name } of await needs.catalogue.listProjectsMetadata()) {
      const found = await threadsOf(fullPath).identifyThread(mail)
      // 'new' means that this workspace has no thread for the mail.
      if (!found.thread || found.matchMethod === 'new') continue
      const check = await codes.validateAuthCode(found.thread.authCode)
      if (!check.valid && found.thread.authCode) alike ??= check
      // The thread's code must open the very workspace in which the thread was found, not just
      // some workspace.
      if (!check.valid || check.projectName !== name) continue
      // A match by anything but the subject settles it at once. A subject match only waits: if
      // workspace A has a thread with an invalid code, B a match by subject and C one by another
      // method, C wins; without C it is B, and without B the sender hears what is wrong with A's
      // code. Among several subject matches the first stays.
      if (found.matchMethod !== 'subject') return [check, found]
      // Another workspace may have the very thread.
      if (!Array.isArray(alike)) alike = [check, found]
    }
    return alike
  }

  /** The first code that opens something; when none does, what is wrong with the first. */
  async function checkCodes(found: readonly string[]): Promise<CodeCheck | null> {
    let first: CodeCheck | null = null
    for (const code of found) {
      const check = await codes.validateAuthCode(code)
      if (check.valid) return check
      first ??= check
    }
    return first
  }

  // Gives a workspace with its thread, a failed check, or null when nothing fits. Threads are
  // searched across workspaces only if the mail holds no code at all; one whose codes all fail
  // gets the first fault back, even if a thread would have matched.
  async function findPlace(mail: InboundMail): Promise<[OpenedWorkspace, FoundThread] | CodeCheck | null> {
    const check = await checkCodes(findAuthCodes(mail))
    if (!check) return findThreadWithoutCode(mail)
    if (!check.valid) return check
    return [check, await threadsOf(check.workspacePath).identifyThread(mail)]
  }

  /** Who isn't among the contacts, where only they may write; nobody, when that can't be found out. */
  function applyContactFiltering(
    { from, senderAuth, subject }: InboundMail,
    workspace: OpenedWorkspace,
  ): { contact: Contact | null; refusal: string | null } {
    const isTrusted = isSenderAuthTrusted(senderAuth, variables)
    const known = contacts.contactsOf(workspace)
    // A function of its own so that each way out ends in the same log entry below, for senders let
    // through as well as for those turned away.
    const decide = () => {
      // A forged address must not be taken for the contact's.
      if (!isTrusted) return { contact: null, refusal: 'sender_auth_not_trusted' }
      const config = known.getSecurityConfig()
      if (!config) return { contact: null, refusal: 'contacts_not_readable' }
      if (!config.enable_contact_filter) return { contact: null, refusal: null }
      // Null also when the contacts can't be read, so such a failure is logged as
      // 'not_in_global_whitelist' too.
      const contact = known.getGlobalContactByEmail(from)
      return { contact, refusal: contact ? null : 'not_in_global_whitelist' }
    }
    const decision = decide()
    known.logFilterResult({
      sender_email: from,
      contact_id: decision.contact?.id ?? null,
      subject: withoutAuthCodes(subject) || '无主题',
      was_filtered: decision.refusal !== null,
      filter_reason: decision.refusal,
    })
    return decision
  }

  /** Only the own sender's threads are looked through; this is asked once more because it must never be wrong. */
  function verifyThreadParticipant({ thread }: FoundThread, { from, senderAuth }: InboundMail): boolean {
    // A mail that starts a new thread has no owner to compare with.
    if (!thread) return true
    // Only the owners are trimmed and lower-cased here; mail.from must already come in that form,
    // or the rightful owner would be turned away.
    const owners = [thread.userEmail, thread.participants.user].map((owner) => owner.trim().toLowerCase())
    return isSenderAuthTrusted(senderAuth, variables) && owners.includes(from)
  }

  return async (mail, { ownAddress, fault }) => {
    // isAuthFailed is true only for mails stopped by the gate. The later 'sender_auth_not_trusted'
    // is filed with false.
    const filed = (reason: string, isAuthFailed = false) =>
      ({ outcome: 'filed', reason, isAuthFailed }) as const
    const gate = evaluateSenderAuthGate(mail.senderAuth, variables)
    // Logged before the gate's answer is acted on, so that blocked mails leave a trace too.
    await logSenderAuthDecision(mail, gate)
    if (gate.blockReason) return filed(gate.blockReason, true)
    // Two machines would answer each other for ever.
    if (mail.automatic) return filed('automatic_mail')
    if (mail.from === ownAddress) return filed('own_address')
    // The checks so far need headers alone. What follows also reads the attachments, which aren't
    // known for a mail with a fault.
    if (fault) return filed(fault)

    const place = await findPlace(mail)
    if (!place) return filed('no_auth_code')
    if (!Array.isArray(place)) {
      // Satisfies the type checker: findPlace hands on a bare check only when it is invalid, and
      // only then does it have a reason.
      if (place.valid) return filed('no_auth_code')
      return { outcome: 'refused', problem: place.reason, details: '' }
    }
    const [workspace, found] = place
    const { contact, refusal } = applyContactFiltering(mail, workspace)
    if (refusal) return filed(refusal)
    if (!verifyThreadParticipant(found, mail)) {
      // The thread can't be missing here, since verifyThreadParticipant lets a mail without one
      // pass.
      await logSecurityViolation(mail.from, found.threadId, found.matchMethod, found.thread!.userEmail)
      return filed('foreign_thread')
    }
    // extname sees the last extension only, so "Report.pdf.EXE" counts as .exe. A single hit
    // refuses the whole mail. Coming last, this answer reaches only senders who have passed the
    // other checks.
    const blocked = mail.attachments.filter(({ filename }) =>
      BLOCKED_EXTENSIONS.includes(extname(filename).toLowerCase()),
    )
    if (blocked.length > 0) {
      const details = `不能接收的附件：${blocked.map(({ filename }) => filename).join('、')}`
      return { outcome: 'refused', problem: 'BLOCKED_ATTACHMENTS', details }
    }
    return { outcome: 'admitted', workspace, found, contact }
  }
}
