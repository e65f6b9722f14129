/*
 * Tells the assistant how to follow up a playbook of the organisation: when the user must hear of
 * it, when it is too early for that, what an inspection shows and how the notice reads. It works
 * on the facts that playbookFacts.ts records under the same duty id, and keeps no state between
 * calls. Whether the user must hear of it depends on the newest definition fact, so a removal ends
 * what a release began. A playbook, a welcome or a name that can't be read leads to a plain answer
 * instead of an error.
 */
import { join } from 'node:path'
import { type EnterpriseEvent, eventTypes } from '../../../../contracts/events/enterpriseEvents.ts'
import { parseJson, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { PlaybookRecord } from '../../playbooks/index.ts'
import type { Agreements } from './agreements.ts'
import type { DutyWork, WakingDuty, WorkState } from './duty.ts'
import type { Facts } from './facts.ts'
import { BLUEPRINT_DUTY } from './playbookFacts.ts'

export interface PlaybookMaintenanceNeeds {
  academy: {
    /** Whether the user's first voyage is about to build a team, and with this playbook if it knows already. */
    isVoyageBuilding(playbookId: string | null): Promise<boolean>
  }
  identity: Pick<Identity, 'assertCurrentEpoch' | 'boundUserFor'>
  onboarding: {
    isCeremonyOwed(userKey: string): Promise<boolean>
    loadOnboardingState(userKey: string): Promise<{ completed: boolean }>
  }
  playbooks: {
    loadPlaybook(id: string): Promise<PlaybookRecord>
    /** Null when nobody can tell, and then the user is left in peace. */
    readPlaybookAppliedSync(id: string): boolean | null
    inspectPlaybookApplication(playbook: PlaybookRecord): Promise<object>
  }
}

type PlaybookFact = Extract<EnterpriseEvent, { subject: { kind: 'playbook' } }>

/**
 * The same positions as in playbookFacts.ts: when eventTypes changes its order, both have to
 * follow.
 */
const [, DEFINITION_READY, SYNC_FAILED, APPLICATION_CHANGED, , , DEFINITION_REMOVED] = eventTypes
const INSPECTED_FACTS = 12
/** Nobody takes longer to come in. Some never do, and work here all the same. */
const LONGEST_WAY_IN_MS = 2 * 60 * 60_000

/** What is over, or waits for its user, who knows. */
const SETTLED: Readonly<Record<string, WorkState>> = {
  APPLYING: 'applying',
  AWAITING_CONFIRMATION: 'waiting_user',
  BASELINE_REQUIRED: 'waiting_user',
  APPLIED: 'done',
  APPLIED_WITH_OVERRIDES: 'done',
}

/** The organisation has provided a playbook, and nobody has built it yet: its user hears of it once, and decides. */
export function createPlaybookMaintenanceDuty(
  { paths }: Pick<Environment, 'paths'>,
  needs: PlaybookMaintenanceNeeds,
  parts: Pick<Facts, 'latestFactAt' | 'latestFactOf' | 'readFacts'> &
    Pick<Agreements, 'describeAgreements'> & { assertCurrentEpoch(epoch: string): unknown },
): WakingDuty {
  // Asks for both types at once, so that the newer one wins: after a removal this is the removal,
  // not the release before it.
  const definitionOf = ({ localEpoch, catalogId }: Pick<DutyWork, 'localEpoch' | 'catalogId'>) =>
    parts.latestFactOf<PlaybookFact>({ localEpoch, catalogId, dutyId: BLUEPRINT_DUTY }, [
      DEFINITION_READY,
      DEFINITION_REMOVED,
    ])

  // The key becomes a folder name in subjectName, so it has to begin with a letter or digit and
  // may have 128 characters at most. Neither .. nor a/b matches, and without any definition the
  // empty text doesn't either.
  const keyOf = (work: DutyWork): string | null => {
    const key = definitionOf(work)?.data.playbookKey ?? ''
    return /^[a-z0-9][a-z0-9._-]{0,127}$/i.test(key) ? key : null
  }

  /** Playbooks come with the first sign-in, before the user has seen anything else. */
  async function isBeingWelcomed(userKey: string, work: DutyWork): Promise<boolean> {
    if (await needs.onboarding.isCeremonyOwed(userKey)) return true
    const { completed } = await needs.onboarding.loadOnboardingState(userKey)
    // With onboarding unfinished, a fact from 90 minutes ago still holds the assistant back, and
    // one from three hours ago no longer does.
    return !completed && Date.now() - Date.parse(parts.latestFactAt(work)) < LONGEST_WAY_IN_MS
  }

  async function inspectPlaybook({ catalogId }: DutyWork, key: string | undefined): Promise<object> {
    const playbook = key ? await needs.playbooks.loadPlaybook(key).catch(() => null) : null
    // A key alone doesn't prove that it is the same playbook, so the catalog id has to match as
    // well. A playbook that failed to load ends here too.
    if (playbook?.cloud?.catalog_id !== catalogId) return { definitionAvailable: false }
    return { definitionAvailable: true, ...(await needs.playbooks.inspectPlaybookApplication(playbook)) }
  }

  return {
    id: BLUEPRINT_DUTY,
    version: 'blueprint-maintenance/1.2',
    displayName: '蓝图维护 · Oza',
    promptFile: 'mivo-duty-blueprint.md',
    eventTypes: [DEFINITION_READY, SYNC_FAILED, APPLICATION_CHANGED, DEFINITION_REMOVED],
    defaultPrompt: '本实例蓝图事实发生变化。请查询当前工作，调查本地影响并作出沟通决定。',
    mustPrompt:
      '【本工作属于必达】公司下发的这份蓝图在本实例还没有组建，用户需要知道并自己决定是否组建。调查后选择 contact（已有约定时可 defer），不能选择 silent。',
    mustRejection:
      '本工作属于必达：公司下发的蓝图在本实例还没有组建，用户需要知道。不能选择 silent，请选择 contact（已有约定时可选 defer）',

    // Null for other types and for statuses that SETTLED doesn't list: such a fact settles
    // nothing.
    settles(eventId) {
      const [fact] = parts.readFacts<PlaybookFact>([eventId])
      return fact?.type === APPLICATION_CHANGED ? (SETTLED[fact.data.status] ?? null) : null
    },

    mustReason(work) {
      if (!work.localEpoch || !work.catalogId || work.userClosedAt || work.state === 'applying') return null
      const fact = definitionOf(work)
      if (fact?.type !== DEFINITION_READY) return null
      // Compared with false on purpose: null means that nobody can tell, and must not count as not
      // yet applied.
      return needs.playbooks.readPlaybookAppliedSync(fact.data.playbookKey) === false ? 'needs_action' : null
    },

    async isTooEarly(work) {
      const user = needs.identity.boundUserFor(needs.identity.assertCurrentEpoch(work.localEpoch))
      // What can't be read keeps nothing from anybody.
      const isHeld = (asked: Promise<boolean>) => asked.catch(() => false)
      if (user && (await isHeld(isBeingWelcomed(String(user.id), work)))) return true
      // Asked even when no user is bound. The key may be null here, as the playbook needn't be
      // known yet.
      return isHeld(needs.academy.isVoyageBuilding(keyOf(work)))
    },

    async inspect(work) {
      parts.assertCurrentEpoch(work.localEpoch)
      const events = parts.readFacts<PlaybookFact>(work.inputEventIds)
      // Relies on readFacts answering the oldest first, as does the slice below.
      const latest = events.at(-1)
      return {
        work: { state: work.state, nextWakeAt: work.nextWakeAt },
        facts: await inspectPlaybook(work, latest?.data.playbookKey),
        totalEventCount: events.length,
        events: events.slice(-INSPECTED_FACTS).map(({ type, data }) => ({ type, data })),
        originInstanceId: latest?.scope.identity.instanceId ?? null,
        agreements: parts.describeAgreements(work.workKey),
      }
    },

    subjectName(work) {
      const key = keyOf(work)
      if (!key) return null
      // The file may be missing or broken at any time, and the notice can do without a name. Runs
      // of white space, line breaks included, become one space, and an empty name becomes null.
      try {
        const text = readSmallFileSync(join(paths.getCloudPlaybooksDir(), key, 'playbook.json'))
        const name = textOf(recordOf(recordOf(parseJson(text)).meta).name).replace(/\s+/g, ' ')
        return firstCharacters(name, 64) || null
      } catch {
        return null
      }
    },

    noticeView({ subjectName }) {
      // Without a name the brackets go as well, and both sentences still read well.
      const name = subjectName ? `「${subjectName}」` : ''
      return {
        text: `公司下发了团队配置${name}，还没有组建`,
        actionLabel: '去看看',
        action: { kind: 'mivo-prompt', prompt: `帮我看看公司下发的团队配置${name}，现在可以组建吗？` },
      }
    },
  }
}
