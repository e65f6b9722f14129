/*
 * Turns a work that has stopped to wait, with its blocker, into a card, and that card into plain
 * text. The builder picks a headline from the blocker, adds names and place, keeps bounded lists
 * of gaps and units, and reduces the ways out to a few directions. The parser takes the card back
 * from its JSON and answers null for another kind or version. The renderer reads nothing but the
 * card, so a fact that the text needs has to be put there first.
 */
import { clip } from '../clip.ts'
import { isAway } from '../execution/blockers.ts'
import { type Blocker, EMPLOYEE_AWAY, type Work } from '../store/records.ts'
import {
  executorLabel,
  joinLines,
  linkOf,
  listed,
  parseCard,
  placesOf,
  statedUnits,
  versionText,
  type WorkNames,
} from './cardParts.ts'

export const WORK_BLOCKER_MESSAGE_KIND = 'work_blocker'
/**
 * Parsing accepts this exact number only: once it is raised, cards stored with the old one read as
 * null.
 */
export const WORK_BLOCKER_CARD_VERSION = 1

const MISSING_INPUT = '缺材料，已经停下来等你补充'
const HEADLINES: Readonly<Record<string, string>> = {
  missing_input: MISSING_INPUT,
  execution_interrupted: '处理中途被中断，已经安全停下，没有重新执行',
  resource_unavailable: '收到了你的补充，但现在还不能接着做',
  paused: '已暂停，说“继续”就接着做',
}

const WITHOUT_WORKSPACE = '处理它的工作空间不在列表里，先停在这里'
const WITHOUT_EMPLOYEE = '做它的员工不在工作空间里，先停在这里'
/** For an attempt that was not to begin with something that the user has brought. */
const NOT_NOW = '现在还不能接着做'

/**
 * The check for an absent place or employee has to come first. A blocker of kind
 * resource_unavailable with the code employee_away would otherwise fall through to a headline
 * about a supplement.
 */
function headlineOf(blocker: Blocker): string {
  if (isAway(blocker)) return blocker.reason.code === EMPLOYEE_AWAY ? WITHOUT_EMPLOYEE : WITHOUT_WORKSPACE
  // Only an explicit false counts. With broughtMaterial unset the baseline decides: 0 means that
  // nothing was brought, 3 leads to the headline that acknowledges a supplement.
  const broughtNothing = blocker.reason.broughtMaterial === false || blocker.supplementBaseline === 0
  if (blocker.kind === 'resource_unavailable' && broughtNothing) return NOT_NOW
  return HEADLINES[blocker.kind] ?? MISSING_INPUT
}

type Direction = 'supply' | 'narrow' | 'continue'

const DIRECTIONS: Readonly<Record<string, Direction>> = {
  file: 'supply',
  dataset: 'supply',
  scope_narrowing: 'narrow',
  continue: 'continue',
}

/** Everything is said to the assistant: a work is moved on in one way only, so the card has no button. */
export const BLOCKER_DIRECTION_TEXT: Readonly<Record<Direction, string>> = {
  supply: '把缺的材料补上：可以直接在下面发文件，或者告诉 Oza 已经放到了哪里',
  narrow: '不等了：告诉 Oza 这次只按已有的部分出结果',
  continue: '情况恢复后，告诉 Oza“继续”',
}

/**
 * Bounds the lists but not the counts: of 25 missing units the card holds 20, while missingCount
 * still says 25.
 */
const MOST = 20

export type WorkBlockerCard = ReturnType<typeof buildWorkBlockerCard>

export function buildWorkBlockerCard({
  work,
  blocker,
  names = {},
}: {
  work: Work
  blocker: Blocker
  names?: WorkNames
}) {
  const { kind, reason, completedScope, gaps } = blocker
  const { deliveries = [] } = completedScope
  const coverage = statedUnits(completedScope.coverage)
  // For other kinds reasonText stays null, even if the blocker has a message.
  const hasReason = kind === 'resource_unavailable' || kind === 'execution_interrupted'
  // A way without a direction is dropped, and the Set below removes repeats in order: file,
  // dataset, continue become supply, supply, continue, and then supply, continue.
  const directions = blocker.resolvableBy.flatMap((way) => DIRECTIONS[way.kind] ?? [])
  return {
    kind: WORK_BLOCKER_MESSAGE_KIND,
    version: WORK_BLOCKER_CARD_VERSION,
    workId: work.workId,
    blockerId: blocker.blockerId,
    title: work.title,
    blockerKind: kind,
    headline: headlineOf(blocker),
    /** What was supplied has been looked at, and something is missing still. */
    afterSupplement: Number(reason.checkedSupplements) > 0,
    reasonText: hasReason ? (reason.message ?? null) : null,
    ...placesOf(work, names),
    gaps: gaps.slice(0, MOST).map(({ key, need, impact }) => ({ key, need, impact })),
    gapsSource: gaps.length > 0 ? ('executor_submission' as const) : null,
    summary: completedScope.summary ?? null,
    coverage: coverage
      ? {
          includedUnits: coverage.includedUnits.slice(0, MOST),
          missingUnits: coverage.missingUnits.slice(0, MOST),
          includedCount: coverage.includedUnits.length,
          missingCount: coverage.missingUnits.length,
        }
      : null,
    deliveries: deliveries.flatMap(({ key, state, title, ...version }) => {
      // Without a delivery id, or with a revision that is missing or 0, there is nothing to open,
      // so the entry is left out.
      const ref = linkOf(work, version)
      // Whatever isn't a reference is shown as partial, a published version too: the work hasn't
      // ended yet.
      const shown = state === 'reference' ? ('reference' as const) : ('partial' as const)
      return ref ? [{ key, state: shown, title, ref }] : []
    }),
    directions: [...new Set(directions)],
    expiresAt: blocker.expiresAt,
    createdAt: blocker.createdAt,
  }
}

/** The same problem has the same id, whoever writes it and however often. */
export function blockerCardMessageId({
  blockerId,
  fingerprint,
}: Pick<Blocker, 'blockerId' | 'fingerprint'>): string {
  // The prefix goes before the cut. Otherwise 7 of the 16 characters would be the same for all
  // fingerprints that have it.
  return `${blockerId}:${fingerprint.replace(/^sha256:/, '').slice(0, 16)}`
}

export function parseWorkBlockerCard(content: string): WorkBlockerCard | null {
  return parseCard<WorkBlockerCard>(content, {
    kind: WORK_BLOCKER_MESSAGE_KIND,
    version: WORK_BLOCKER_CARD_VERSION,
  })
}

/**
 * Lines that come out empty or false are dropped by joinLines, and maxChars bounds the joined text
 * as a whole. The text names at most 5 of the gaps that the card holds.
 */
export function renderWorkBlockerText(card: WorkBlockerCard, { maxChars = 1200 } = {}): string {
  const { coverage, deliveries, gaps, directions } = card
  // Once a supplement has been checked, this replaces the card's own headline, whatever the kind.
  const headline = card.afterSupplement ? '补充的材料已核对，仍没能完成' : card.headline
  const described = gaps
    .slice(0, 5)
    .map(({ need, impact }) => `${clip(need, 80)}——影响：${clip(impact, 80)}`)
    .join('；')
  const published = deliveries
    .map((delivery) => versionText(delivery, delivery.state === 'reference' ? '，仅供核对' : ''))
    .join('、')
  return joinLines(
    [
      `委托工作「${clip(card.title, 80)}」${headline}（${executorLabel(card)}）`,
      card.reasonText && `原因：${clip(card.reasonText, 160)}`,
      described && `缺口（出自执行者的完成声明）：${described}`,
      card.summary && `已完成（出自执行者的完成声明）：${clip(card.summary, 300)}`,
      coverage &&
        `已覆盖 ${coverage.includedCount} 项` +
          (coverage.missingCount > 0
            ? `，缺 ${coverage.missingCount} 项：${listed(coverage.missingUnits, 5, 30)}`
            : ''),
      published && `已发布的部分成果：${published}`,
      directions.length > 0 && `可以：${directions.map((way) => BLOCKER_DIRECTION_TEXT[way]).join('；或')}`,
      `工作编号：${card.workId}`,
    ],
    maxChars,
  )
}
