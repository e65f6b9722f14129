/*
 * Connects review boards with the artifact types: it builds the card from a payload, finds the
 * board a creation belongs to, stores it, and takes verdicts. For a creation,
 * resolveIdempotentCreate either offers an existing board for reuse or settles the id, and
 * recordCreatedArtifact then saves findings under it; a refresh is told by the previous board
 * handed along. Verdicts go to the board first and to the ledger after that, within one turn of
 * the workspace. The rest words the summary, the notices for the agent and the conditions under
 * which a request calls for a board.
 */
import { readFileSync } from 'node:fs'
import { listOf, recordOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import type { ArtifactTypeManifest, ArtifactTypeTrigger, BuiltArtifact } from '../manifest.ts'
import { textField } from '../payloadFields.ts'
import { collectSinkValues } from './ledgerSink.ts'
import {
  FINDING_REVIEW,
  type Finding,
  type FindingReviewPayload,
  normalizeDedupeDirective,
  normalizeFindingReviewPayload,
} from './payload.ts'
import {
  type BoardFinding,
  describeProgress,
  type ReviewProgress,
  summarizeReviewProgress,
} from './reviewBoard.ts'
import { createReviewBoards } from './reviewBoards.ts'
import { createVerdictFacts, type VerdictFactsNeeds } from './verdictFacts.ts'
import { normalizeVerdictRows } from './verdicts.ts'

/**
 * For the whole text, not for each subject.
 */
const LISTED_FINDINGS = 20

type Built = BuiltArtifact & { data: Omit<FindingReviewPayload, 'warnings'> & Record<string, unknown> }

/** The board on which people decide, finding by finding, whether the findings of an analysis hold. */
export function createFindingReview(env: Environment, needs: VerdictFactsNeeds): ArtifactTypeManifest {
  const boards = createReviewBoards(env)
  const facts = createVerdictFacts(env.log, needs)

  return {
    artifactType: FINDING_REVIEW,
    primitive: 'ui',
    defaultPurpose: 'review',
    trigger,

    // The warnings are taken out of the review and put under checks, so that they travel with the
    // card without being part of the payload proper. Only in gate mode does the card require the
    // user to act.
    buildFromData(payload, { title }): Built {
      const { warnings, ...review } = normalizeFindingReviewPayload(payload)
      const summary = summarizeFindings(review)
      const { total, subjectCount, bySeverity } = summary
      const { error, warning, info } = bySeverity
      const line = [
        `${total} 条疑点待核实（error ${error} · warning ${warning} · info ${info}）`,
        subjectCount > 0 ? `，涉及 ${subjectCount} 个对象` : '',
      ].join('')
      return {
        title: title || `疑点核实 · ${total} 条疑点`,
        summary: line,
        requiresUserAction: review.mode === 'gate',
        data: { ...review, summary, checks: { warnings } },
        preview: { fallbackMarkdown: renderMarkdown(review, line) },
      }
    },

    // Accepts an artifact with its payload in data as well as the bare payload.
    normalizeDecisions: (payload, context) => normalizeVerdictRows(payload, context?.data ?? context),

    // Without a workspace there is nowhere to look, and only a caller who gave a key is told that
    // it wasn't applied. Otherwise there are three outcomes: a fresh id, the board to be
    // refreshed, or the board to be reused as it is.
    async resolveIdempotentCreate({ data, workspacePath }) {
      const { dedupeKey: key, refresh } = normalizeDedupeDirective(data)
      if (!workspacePath) {
        return key ? { dedupe: { key, applied: false, reason: 'workspace_path_unavailable' } } : null
      }
      const board = key ? await boards.load(workspacePath, { dedupeKey: key }) : null
      if (!board) {
        // An id made of the title would give the next batch of that name the verdicts of this one.
        const { artifactId, generation } = await boards.newBoard(workspacePath, key)
        // The generation is mentioned only from the second board of a key on, that is, after an
        // earlier one was archived.
        const dedupe = { key, applied: true, matched: false, ...(generation > 1 && { generation }) }
        return { artifactId, ...(key && { dedupe }) }
      }
      const { artifactId, envelope } = board
      if (refresh) {
        return { artifactId, previous: board, dedupe: { key, applied: true, matched: true, refreshed: true } }
      }
      // Summarized from the stored board, so the answer has the verdicts given since the card was
      // made. The envelope can be null, as boardOf fills it in.
      const reviewState = summarizeReviewProgress(board)
      return {
        reuse: { artifactId, artifact: envelope, reviewState, notice: reuseNotice(reviewState) },
        dedupe: { key, applied: true, matched: true, reused: true },
      }
    },

    // Having a previous board is what makes this a refresh: then the findings are merged with
    // those on the board, and the answer tells what was kept, added and made stale.
    async recordCreatedArtifact({ artifact, data, built, workspacePath, previous }) {
      if (!workspacePath || !artifact.id) return null
      const payload = (built as Built).data
      const { board, merged } = await boards.save(workspacePath, {
        artifact,
        payload,
        findings: toBoardFindings(payload, data),
        isRefresh: previous !== undefined,
      })
      const reviewState = summarizeReviewProgress(board)
      if (!previous) return { reviewState }
      const [kept, added, stale] = [merged.kept.length, merged.added.length, merged.stale.length]
      return {
        reviewState,
        refreshed: { keptVerdicts: reviewState.decided, addedFindings: added, staleFindings: stale },
        notice: `已用新数据更新既有核验台（id=${board.artifactId}）：${kept} 条疑点沿用既有判定，新增 ${added} 条，${stale} 条已消失的疑点标记为失效并从进度分母剔除。${describeProgress(reviewState)}。`,
      }
    },

    // With neither id nor key it answers with a list of all that boards.list gives, and without
    // the ledger's part; with one of them, with a single board or null.
    async readReviewState({ workspacePath, artifactId, dedupeKey }) {
      if (!workspacePath) return null
      if (!artifactId && !dedupeKey) return (await boards.list(workspacePath)).map(summarizeReviewProgress)
      const board = await boards.load(workspacePath, { artifactId, dedupeKey })
      if (!board) return null
      return {
        ...summarizeReviewProgress(board),
        ledgerEnabled: needs.ledger.isLedgerEnabled(),
        ledger: facts.summarizeReviewLedger(board),
      }
    },

    recordVerdicts: ({ workspacePath, artifactId, payload, ...source }) =>
      // The ledger hears of the rounds in their order.
      boards.inTurn(workspacePath, async () => {
        // The rows are checked inside the commit against the board as it is then, not as the
        // sender saw it. Stale findings are left out, so a verdict on one is dropped.
        const committed = await boards.commit(workspacePath, artifactId, (board) =>
          normalizeVerdictRows(payload, { ...board, findings: board.findings.filter(({ stale }) => !stale) }),
        )
        // No board, no facts: the ledger must not hear of a verdict that no board has taken.
        if (!committed) return null
        const { round, rows, accepted, progress } = committed
        return { round, rows, accepted, progress, ledger: await facts.emitVerdictFacts(committed, source) }
      }),

    async archiveReview({ workspacePath, ...named }) {
      const board = workspacePath
        ? await boards.inTurn(workspacePath, () => boards.archive(workspacePath, named))
        : null
      return board && summarizeReviewProgress(board)
    },

    // Uses the same turns as verdicts and archiving. The two creation methods above don't call
    // inTurn themselves, so a creation has to run as the work given here, or two with the same key
    // could both find no board.
    creationTurn: (workspacePath, work) => boards.inTurn(workspacePath, work),
  }
}

/**
 * The board keeps only what verdicts need. Values for the ledger are collected now, from the
 * entries as they were given, because fields such as document, which a sink may refer to, are
 * looked up there and not in the normalized finding.
 */
function toBoardFindings({ findings, ledgerSink }: Built['data'], data: unknown): BoardFinding[] {
  const given = { findings: byId(recordOf(data).findings), subjects: byId(recordOf(data).subjects) }
  return findings.map(({ id, label, code, subjectId }) => ({
    id,
    label,
    code,
    stale: false,
    ...(ledgerSink && {
      sinkValues: collectSinkValues(ledgerSink, {
        finding: given.findings.get(id),
        subject: given.subjects.get(subjectId ?? ''),
      }),
    }),
  }))
}

/**
 * Ids are trimmed here, so that an entry given with spaces around its id is still found by the
 * trimmed one.
 */
function byId(list: unknown): ReadonlyMap<string, unknown> {
  return new Map(listOf(list).map((entry) => [textField(recordOf(entry).id).trim(), entry]))
}

/**
 * Nothing is decided at creation, so pending equals total. Subjects and evidence are counted once
 * each: findings on s, s and no subject give a subjectCount of 1 and one ungrouped.
 */
function summarizeFindings({ findings }: Pick<FindingReviewPayload, 'findings'>) {
  const count = (severity: Finding['severity']) =>
    findings.filter((each) => each.severity === severity).length
  const subjects = findings.map(({ subjectId }) => subjectId)
  return {
    total: findings.length,
    pending: findings.length,
    bySeverity: { error: count('error'), warning: count('warning'), info: count('info') },
    subjectCount: new Set(subjects.filter((id) => id !== null)).size,
    ungrouped: subjects.filter((id) => id === null).length,
    evidenceCount: new Set(findings.flatMap((each) => each.evidenceLinks.map(({ evidenceId }) => evidenceId)))
      .size,
  }
}

function renderMarkdown(
  { mode, disclaimer, subjects, findings, evidenceSources }: Omit<FindingReviewPayload, 'warnings'>,
  summary: string,
): string {
  const labels = new Map<string | null, string>(subjects.map(({ id, label }) => [id, label]))
  const titles = new Map(evidenceSources.map(({ id, title }) => [id, title]))
  // Groups keep the order in which their subjects first appear, and findings without a subject
  // form a group of their own under null.
  const groups = Map.groupBy(findings, ({ subjectId }) => subjectId)
  const lines: string[] = []
  let listed = 0
  for (const [subjectId, group] of groups) {
    // The limit is shared by the groups: with 15 and 10 findings the second shows 5, and 5 are
    // left for the closing line. Once it is used up, the loop ends before it writes a heading with
    // nothing below.
    const shown = group.slice(0, LISTED_FINDINGS - listed)
    if (shown.length === 0) break
    listed += shown.length
    lines.push(`### ${subjectId === null ? '未分组' : (labels.get(subjectId) ?? subjectId)}`, '')
    for (const { severity, label, evidenceLinks } of shown) {
      const evidence = evidenceLinks.map(({ evidenceId }) => titles.get(evidenceId) ?? evidenceId).join('、')
      lines.push(`- [${severity}] ${label}${evidence && `（证据：${evidence}）`}`)
    }
    lines.push('')
  }
  const rest = findings.length - listed
  return [
    mode === 'gate' ? '## 疑点核实（待判定后继续）' : '## 疑点核实（可稍后核实）',
    ...['', summary, '', `> ${disclaimer}`, ''],
    ...lines,
    ...(rest > 0 ? [`…另有 ${rest} 条疑点`] : []),
  ].join('\n')
}

/**
 * Written for the agent: it must learn that nothing new was made and what to do next, which
 * depends on whether all, some or none of the findings are decided.
 */
function reuseNotice(progress: ReviewProgress): string {
  const { artifactId, dedupeKey, allDecided, decided, pending } = progress
  const next = allDecided
    ? '这个批次的疑点已全部判定完毕——不要重跑分析、也不要再建一块板子；直接用返回的 verdicts（每条带 revision，取最大者为准）继续后续处置。'
    : decided > 0
      ? `还有 ${pending.length} 条没判：请提示用户在这块既有核验台上继续判定，判完会像第一轮那样回流给你。`
      : '还没有任何判定：请提示用户打开这块既有核验台开始判定（会话里的核验台卡片，或产出物画廊里这张卡的「打开核验台」按钮）。'
  return [
    `复用了既有核验台（dedupeKey="${dedupeKey}"）：本次**没有新建** artifact，既有实例 id=${artifactId}，${describeProgress(progress)}。`,
    next,
    '如果这次的批次数据确实变了（补件重提、重跑预审），带上同一个 dedupeKey 并加 refresh:true 重新调用，未变更疑点的既有判定会保留，消失的疑点标记为失效并从进度分母里剔除。',
  ].join('')
}

/** Without "问题", which everybody says about everything. */
const FINDING_OBJECTS = ['疑点', '异常', '风险', '误报', '发现', 'finding', 'findings']

/**
 * At most twelve characters, and never across the end of a sentence or line, so that words of
 * separate sentences don't combine into a match. The backslash is doubled because the string
 * becomes part of a RegExp.
 */
const WITHIN = '[^。！？!?\\n]{0,12}'
/** Programs have exceptions, too; only a number of them is a batch. */
const BATCH = `(?:疑点|(?:这些|那些|这批|那批|所有|全部|每[条个项])${WITHIN}(?:异常|风险|误报|发现))`
/**
 * Such words occur in many other requests, so each one names the finding words it requires.
 */
const weak = (token: string) => ({ token, requires: FINDING_OBJECTS })

/**
 * For example, 核实这批数据里的异常 matches the first pattern through 这批, while 核实异常 alone does not. The
 * suppressing pattern recognises a message that holds the verdicts of such a board, in whichever
 * order the two fields stand.
 */
const trigger: ArtifactTypeTrigger = {
  gated: true,
  intent: {
    performer: 'user',
    criterion:
      '用户是否要由自己逐条判定一批分析、审计或风控得出的疑点是否属实。核对提取出来的数值，或让助手自己去查，都不算。',
    names: ['核验台'],
    fastPatterns: [
      new RegExp(`(?:核实|复核|核查|判定)${WITHIN}${BATCH}`),
      new RegExp(
        `(?:疑点|异常|风险|误报|发现)${WITHIN}逐[条项一个]${WITHIN}(?:核实|复核|核查|判定|核验|确认)`,
      ),
      /\b(?:verify|review|confirm)\b[^.!?\n]{0,30}\b(?:findings|anomalies|risks)\b[^.!?\n]{0,20}\bone by one\b/i,
    ],
    recallHints: [
      ...['疑点', '误报', '属实'],
      ...['核实', '复核', '核验', '确认', '人工', '判定', 'verify', 'review'].map(weak),
    ],
    suppressPatterns: [/^(?=.*"verdicts"\s*:\s*\[).*"artifactType"\s*:\s*"evidence\.finding-review"/s],
  },
  note: [
    'Create this board when the user wants to verify one by one whether findings, anomalies or risks hold.',
    'Re-running the analysis, comparing machine results or listing the findings in your reply do not fulfil it: only the user can give the verdicts.',
  ].join(' '),
  // Read at each access instead of on loading, so a manual that can't be read makes the access
  // throw, not the import. Copying the trigger by spreading reads it as well.
  get reference() {
    return readFileSync(new URL('./manual.md', import.meta.url), 'utf8')
  },
}
