import { join } from 'node:path'
import { createRetry } from '../../../base/async/createRetry.ts'
import { createComplaints } from '../../../base/complaints.ts'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Cloud } from '../../cloud/index.ts'
import type { OwnMailbox } from '../ownMailbox.ts'

export interface BindingReceiptsNeeds {
  cloud: Pick<Cloud, 'onSignedIn' | 'putMailBinding' | 'resolveInstanceCredentials'>
}

/** One change often brings the next: a password is tried, and then the mailbox is connected. */
const PAUSE_MS = 1000
/** Only a sign-in changes the cloud's mind, and is a reason to tell it by itself. */
const REFUSED_PAUSE_MS = 3_600_000

/**
 * Tells the cloud how far its member has come with the mailbox that it has delivered. What it has accepted is kept, so
 * that it hears of each state once, also when it was down or the server was killed.
 */
export function relayBindingReceipts(
  env: Environment,
  needs: BindingReceiptsNeeds,
  { mailBindingEvents, resolveMailBinding }: Pick<OwnMailbox, 'mailBindingEvents' | 'resolveMailBinding'>,
): void {
  const { closing, log, paths, stateFiles } = env
  const path = () => join(paths.getSorvaneDir(), 'mail-binding-receipts.json')
  const complaints = createComplaints()
  let timer: NodeJS.Timeout | null = null

  async function report(): Promise<void> {
    const binding = await resolveMailBinding()
    const credentials = needs.cloud.resolveInstanceCredentials()
    if (!binding?.templateKey || !credentials) return
    const { templateKey, status, errorCode, address, templateVersion } = binding
    const receipt = {
      status,
      error_code: errorCode,
      address: address || null,
      template_version: templateVersion,
    }
    const { instanceId } = credentials
    await stateFiles.update(
      path(),
      async (stored) => {
        const known = recordOf(stored)
        const sent = recordOf(known[instanceId])
        if (canonicalJson(sent[templateKey] ?? null) === canonicalJson(receipt)) return undefined
        await needs.cloud.putMailBinding(templateKey, receipt, credentials)
        // Only of this enrolment: the next one knows of nothing.
        return { [instanceId]: { ...sent, [templateKey]: receipt } }
      },
      { mode: 0o600, damaged: 'setAside' },
    )
  }

  async function reportOrRetry(): Promise<void> {
    try {
      await report()
      complaints.settle('mailbox')
    } catch (error) {
      if (complaints.isNew('mailbox', error)) {
        log.warn('[Mail] The organisation has not heard of the mailbox yet:', messageOf(error))
      }
      const tryAgain = codeOf(error) === 'KAVRO_CLOUD_REFUSED' ? retryRefused : retry
      tryAgain()
    }
  }
  const words = 'tell the organisation of the mailbox'
  const retry = createRetry(env, words, reportOrRetry)
  const retryRefused = createRetry(env, words, reportOrRetry, REFUSED_PAUSE_MS)

  function reportSoon(): void {
    if (timer) clearTimeout(timer)
    timer = setTimeout(() => void reportOrRetry(), PAUSE_MS).unref()
  }

  mailBindingEvents.on('changed', reportSoon)
  // One that was connected anew is new to the cloud, too.
  const stopListening = needs.cloud.onSignedIn(reportSoon)
  closing.add('what the organisation hears of the mailbox', () => {
    mailBindingEvents.off('changed', reportSoon)
    stopListening()
    if (timer) clearTimeout(timer)
  })
  // The last process may have ended before it could.
  reportSoon()
}
