/*
 * Turns the result of an ended work into a card, and the card into plain text. The builder copies
 * the facts of the result body, links only those versions that can be opened, and compares a
 * revision with the result before it. Parsing gives a stored card back, or null. The renderer
 * works from the card alone, sorting deliveries into lines by their state and by whether they have
 * a link. Whether everything was withdrawn is decided by one shared rule, which replaces the label
 * of the phase.
 */
import { canReopenWorkPhase } from '../../../../contracts/work/workPhases.ts'
import { clip } from '../clip.ts'
import type { DeliveryEntry, DeliveryRef, Outcome, ResultBody, Work } from '../store/records.ts'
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

export const WORK_RESULT_MESSAGE_KIND = 'work_result'

/**
 * The entry for incomplete has to stay: it also serves phases that have no label here.
 */
const PHASE_LABELS: Readonly<Record<string, string>> = {
  succeeded: '已完成',
  incomplete: '没有全部完成',
  failed: '执行失败',
  canceled: '已停止',
  interrupted: '已中断',
}

/** Instead of the phase, once the user has undone all that the work had published. */
export const WITHDRAWN_LABEL = '成果已撤销'
/**
 * Needs at least one withdrawn entry and no published one. Withdrawn with reference gives true,
 * withdrawn with published gives false, and so does an empty or absent list.
 */
export const isAllWithdrawn = (deliveries: readonly Pick<DeliveryEntry, 'state'>[] = []): boolean =>
  deliveries.some(({ state }) => state === 'withdrawn') &&
  !deliveries.some(({ state }) => state === 'published')

/** For ends that nobody has put into words. */
const REASONS: Readonly<Record<string, string>> = {
  wait_expired: '一直没有等到补充，按已有的部分收尾',
}

/** What has stopped a work in the place of its user, who has to hear of it. */
export const WORKSPACE_REMOVED = 'workspace_removed'
/**
 * Asked last, after the body's own message and REASONS. The key is stoppedBy or, where that is
 * absent, source.
 */
const STOPPED_BY: Readonly<Record<string, string>> = {
  [WORKSPACE_REMOVED]: '处理它的工作空间已经移除',
}

const NEW_VERSION_TEXT = '这是按你的修改出的新版'
const SAME_VERSION_TEXT = '按你的修改看过了，成果没有变化，还是上一版'
const NO_VERSION_TEXT = '这次没有出新版'
const REVISE_HINT = '想改哪里，在这里 @Oza 说一声，会在这一版上改。'
/**
 * Bounds the missing units and the open issues on the card; their counts are taken before the cut.
 */
const MOST_UNITS = 20

/**
 * A delivery in another state keeps its title and state but gets no link. If it is required, the
 * text then lists it among the outputs that were not produced.
 */
const OPENABLE: readonly DeliveryEntry['state'][] = ['published', 'reference', 'withdrawn']

export type WorkResultCard = ReturnType<typeof buildWorkResultCard>

/** The same facts always give the same card, byte by byte. */
export function buildWorkResultCard({
  work,
  result,
  names = {},
}: {
  work: Work
  result: Pick<Outcome<'result'>, 'outcomeId' | 'body'>
  names?: WorkNames
}) {
  const body = result.body as ResultBody
  const { openIssues = [] } = body
  const coverage = statedUnits(body.coverage)
  // Shared by the earlier, superseded and previous deliveries, so all three drop entries that lack
  // an id or a revision.
  const described = (deliveries: readonly Pick<DeliveryEntry, 'title' | 'deliveryId' | 'revision'>[] = []) =>
    deliveries.flatMap(({ title, ...version }) => {
      const ref = linkOf(work, version)
      return ref ? [{ title, ref }] : []
    })
  // The sameness rests on two things: the fields stand in a fixed order, and nothing comes from a
  // clock or a store. A build time added here would break it.
  return {
    kind: WORK_RESULT_MESSAGE_KIND,
    version: 1,
    workId: work.workId,
    resultId: result.outcomeId,
    title: work.title,
    phase: body.phase,
    phaseLabel: isAllWithdrawn(body.deliveries)
      ? WITHDRAWN_LABEL
      : (PHASE_LABELS[body.phase] ?? PHASE_LABELS.incomplete!),
    ...placesOf(work, names),
    reasonText:
      body.message ?? REASONS[body.reason ?? ''] ?? STOPPED_BY[body.stoppedBy ?? body.source ?? ''] ?? null,
    summary: body.summary ?? null,
    summarySource: body.summary ? ('executor_submission' as const) : null,
    coverage: coverage
      ? {
          includedCount: coverage.includedUnits.length,
          missingCount: coverage.missingUnits.length,
          missingUnits: coverage.missingUnits.slice(0, MOST_UNITS),
        }
      : null,
    openIssues: { count: openIssues.length, items: openIssues.slice(0, MOST_UNITS) },
    deliveries: (body.deliveries ?? []).map(({ title, state, required, ...version }) => {
      // Nobody may be led to a version that isn't this work's.
      const ref = OPENABLE.includes(state) ? linkOf(work, version) : null
      // Without a link the key ref is absent, not null, as spreading null adds nothing.
      return { title, state, required, ...(ref && { ref }) }
    }),
    inputRevisionMismatch: body.inputRevisionMismatch ?? [],
    inputChanged: (body.inputChecks ?? []).some(({ check }) => check === 'changed'),
    supplements: body.supplements ?? 0,
    supplementsHandled: body.supplementsHandled ?? [],
    lateSupplements: body.lateSupplements ?? 0,
    scopeNarrowing: body.scopeNarrowing ?? null,
    gaps: (body.gaps ?? []).map(({ key, need, impact }) => ({ key, need, impact })),
    earlierDeliveries: described(body.earlierDeliveries),
    supersededDeliveries: described(body.supersededDeliveries),
    previousVersion: comparedWithPrevious(body, described),
    reviseHint: canReopenWorkPhase(body.phase) ? REVISE_HINT : null,
  }
}

/** What a revision has changed about the result before. A version that still holds is no previous one. */
function comparedWithPrevious<Described>(
  { deliveries = [], previousVersion }: ResultBody,
  described: (deliveries: readonly DeliveryRef[]) => Described,
): { note: string; deliveries: Described } | null {
  // No earlier result means no note and no line about a previous version.
  if (!previousVersion) return null
  // Only what is published now can count as a new version or as one that still holds; a reference
  // or a withdrawn entry does neither.
  const published = deliveries.filter(({ state }) => state === 'published')
  const isIn = (
    list: readonly Pick<DeliveryEntry, 'deliveryId' | 'revision'>[],
    { deliveryId, revision }: Pick<DeliveryEntry, 'deliveryId' | 'revision'>,
  ) => list.some((one) => one.deliveryId === deliveryId && one.revision === revision)
  // Id and revision must both match. Before d-1 in version 1, now d-1 in version 2: the new one
  // isn't in the old list, so the note tells of a new version.
  const isNew = published.some((delivery) => !isIn(previousVersion.deliveries, delivery))
  // The reverse comparison. In the same example version 1 is no longer published and is listed as
  // the previous one; had it been published again, the list would be empty.
  const replaced = previousVersion.deliveries.filter((delivery) => !isIn(published, delivery))
  return {
    note: isNew ? NEW_VERSION_TEXT : published.length > 0 ? SAME_VERSION_TEXT : NO_VERSION_TEXT,
    deliveries: described(replaced),
  }
}

/**
 * The version number stands here and in the builder, and both have to change together, or freshly
 * built cards would parse to null.
 */
export function parseWorkResultCard(content: string): WorkResultCard | null {
  return parseCard<WorkResultCard>(content, { kind: WORK_RESULT_MESSAGE_KIND, version: 1 })
}

/** For whoever shows no cards, and for the agents that hear of them later. */
export function renderWorkResultText(card: WorkResultCard, { maxChars = 1200 } = {}): string {
  const { deliveries, coverage, openIssues, previousVersion, scopeNarrowing } = card
  // Entries without a link leave here, so the three lists by state below name only versions that
  // can be opened.
  const opened = deliveries.flatMap(({ ref, ...delivery }) => (ref ? [{ ...delivery, ref }] : []))
  const versions = (of: readonly Parameters<typeof versionText>[0][]) =>
    of.map((delivery) => versionText(delivery)).join('、')
  // Gives an empty string for an empty text, so a heading never stands alone: joinLines drops the
  // line.
  const line = (heading: string, text: string) => text && heading + text
  return joinLines(
    [
      `委托工作「${clip(card.title, 80)}」${card.phaseLabel}（${executorLabel(card)}）` +
        (previousVersion ? `，${previousVersion.note}` : ''),
      line('原因：', clip(card.reasonText, 160)),
      line('摘要（出自执行者的完成声明）：', clip(card.summary, 400)),
      coverage &&
        `覆盖：${coverage.includedCount} 项` +
          (coverage.missingCount > 0
            ? `，缺 ${coverage.missingCount} 项：${listed(coverage.missingUnits, 5, 30)}`
            : ''),
      openIssues.count > 0 && `待处理 ${openIssues.count} 项：${listed(openIssues.items, 3, 60, '；')}`,
      line('正式成果：', versions(opened.filter(({ state }) => state === 'published'))),
      line('已撤销：', versions(opened.filter(({ state }) => state === 'withdrawn'))),
      line('中断前已发布、仅供核对：', versions(opened.filter(({ state }) => state === 'reference'))),
      line('未形成的产出：', describeMissing(deliveries.filter(({ required, ref }) => required && !ref))),
      (card.inputChanged || card.inputRevisionMismatch.length > 0) &&
        '输入数据在受理后有变化，结果基于受理时固定的版本',
      card.supplements > 0 &&
        `执行中收到 ${card.supplements} 条补充${line('：', listed(card.supplementsHandled, 3, 60, '；'))}`,
      scopeNarrowing && line('按用户确认的范围完成，不含：', listed(scopeNarrowing.excludedUnits, 8, 30)),
      line(
        '缺口（出自执行者的完成声明）：',
        listed(
          card.gaps.map(({ need }) => need),
          3,
          60,
          '；',
        ),
      ),
      line('先前的部分版本：', versions(card.earlierDeliveries)),
      card.lateSupplements > 0 && `处理期间又收到 ${card.lateSupplements} 条补充，未纳入本次结果`,
      line('约定改动前已发布、仅供核对：', versions(card.supersededDeliveries)),
      line('上一版：', versions(previousVersion?.deliveries ?? [])),
      `工作编号：${card.workId}`,
    ],
    maxChars,
  )
}

/** By title or by number: the model would repeat the technical names of the outputs to the user. */
function describeMissing(outputs: readonly { title: string | null }[]): string {
  // Has to come before the next check, since every() is true for an empty list and the text would
  // speak of 0 outputs.
  if (outputs.length === 0) return ''
  // Two outputs without titles become "2 份必需产出". As soon as one has a title, each is named, and
  // those without one appear as 成果.
  if (outputs.every(({ title }) => !title)) return `${outputs.length} 份必需产出`
  return outputs.map(({ title }) => clip(title, 60) || '成果').join('、')
}
