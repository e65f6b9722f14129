/*
 * Describes the evidence workbench to the rest of the program: how a payload becomes its data and
 * preview, how decisions are read back, and which requests call for it. buildFromData first
 * normalizes, then lets the suspect checks raise items, and only then counts and renders, so
 * title, summary and preview agree with the raised items. A payload that can't be normalized is
 * refused by an error, while a failing check only marks the result as degraded. No state is kept
 * between calls.
 */
import { readFileSync } from 'node:fs'
import { listOf, recordOf } from '../../../../base/data/jsonValues.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { ArtifactTypeManifest, ArtifactTypeTrigger } from '../manifest.ts'
import { textField } from '../payloadFields.ts'
import { EVIDENCE_WORKSPACE, type EvidencePayload, normalizeEvidencePayload } from './payload.ts'
import { type Escalation, runSuspectChecks } from './suspectChecks.ts'

/**
 * correctedValue is there only when the decision is "corrected".
 */
interface Decision {
  itemId: string
  decision: string
  originalValue: string
  correctedValue?: string
}

const DECISIONS = ['accepted', 'corrected', 'skipped']
/**
 * Limits the preview only; the data holds every item.
 */
const LISTED_SUSPECTS = 20

/** The bench on which a person checks extracted values against their originals before they are used. */
export function createEvidenceWorkspace(
  log: Log,
  /** For tests. */
  check = runSuspectChecks,
): ArtifactTypeManifest {
  return {
    artifactType: EVIDENCE_WORKSPACE,
    primitive: 'ui',
    defaultPurpose: 'review',
    trigger,

    buildFromData(payload, { title }) {
      // Stands outside the try, so that a refused payload reaches the caller and isn't taken for a
      // failed check.
      const { mode, evidenceSources, items, regions } = normalizeEvidencePayload(payload)
      const checks: { applied: Escalation[]; degraded: boolean } = { applied: [], degraded: false }
      try {
        // Read from the raw payload, because the normalized one doesn't carry the threshold.
        const { confidenceThreshold } = recordOf(payload)
        // The check raises severity and reason on these same item objects; only its list of what
        // it did is taken from the result.
        checks.applied = check(items, { confidenceThreshold }).applied
      } catch (error) {
        // The person looks at every value in any case.
        log.warn('[evidence.workspace] suspect checks degraded', messageOf(error))
        // The list of applied rules stays empty here, and this flag tells that apart from checks
        // that ran and found nothing.
        checks.degraded = true
      }
      // Has to follow the checks, or the count of suspects would miss those the rules have raised.
      const summary = summarizeEvidence(items, evidenceSources)
      const { totalItems, suspectItems, evidenceCount } = summary
      return {
        title: title || `核验工作台 · ${evidenceCount} 份原件 ${totalItems} 项`,
        summary: `${totalItems} 个提取字段待核验，其中 ${suspectItems} 个疑点`,
        requiresUserAction: mode === 'gate',
        data: { mode, evidenceSources, items, regions, summary, checks },
        preview: { fallbackMarkdown: renderMarkdown({ mode, evidenceSources, items }, summary) },
      }
    },

    // Drops what can't be used instead of refusing the whole, so the result may be empty. A
    // "corrected" without a value gets an empty text and falls out in the last filter; an
    // "accepted" has no correctedValue at all, which is not the empty text, and stays.
    normalizeDecisions(payload): Decision[] {
      return listOf(recordOf(payload).decisions)
        .map(recordOf)
        .filter(({ decision }) => DECISIONS.includes(String(decision)))
        .map(({ itemId, decision, originalValue, correctedValue }) => ({
          itemId: textField(itemId, 200),
          decision: String(decision),
          originalValue: textField(originalValue),
          ...(decision === 'corrected' && { correctedValue: textField(correctedValue) }),
        }))
        .filter(({ itemId, correctedValue }) => itemId !== '' && correctedValue !== '')
    },
  }
}

type Payload = Pick<EvidencePayload, 'mode' | 'evidenceSources' | 'items'>

/**
 * Nothing is decided on a new bench, so all items are pending. Errors are counted among the
 * suspects too: one warning and two errors make 3 suspects and 2 errors.
 */
function summarizeEvidence(items: Payload['items'], sources: Payload['evidenceSources']) {
  return {
    totalItems: items.length,
    pendingItems: items.length,
    suspectItems: items.filter(({ severity }) => severity !== 'normal').length,
    errorItems: items.filter(({ severity }) => severity === 'error').length,
    evidenceCount: sources.length,
  }
}

function renderMarkdown(
  { mode, evidenceSources, items }: Payload,
  { evidenceCount, totalItems, suspectItems }: ReturnType<typeof summarizeEvidence>,
): string {
  // The same condition as for suspectItems in the summary; if one changes alone, the number in the
  // text no longer fits the list.
  const suspects = items.filter(({ severity }) => severity !== 'normal')
  const titles = new Map(evidenceSources.map(({ id, title }) => [id, title]))
  const listed = suspects.slice(0, LISTED_SUSPECTS).map(({ severity, evidenceId, label, value, reason }) => {
    const title = titles.get(evidenceId) ?? evidenceId
    return `- [${severity}] ${title} · ${label}：\`${value}\`${reason ? ` —— ${reason}` : ''}`
  })
  // 25 suspects give 20 lines and a rest of 5; up to 20 the rest is 0 and its line is left out.
  const rest = suspects.length - listed.length
  return [
    mode === 'gate' ? '## 核验工作台（待决策后写入）' : '## 核验工作台（可稍后核验）',
    '',
    `${evidenceCount} 份原件 · ${totalItems} 个提取字段 · ${suspectItems} 个疑点`,
    '',
    ...(suspects.length > 0
      ? ['疑点清单：', '', ...listed, ...(rest > 0 ? [`- …另有 ${rest} 个疑点`] : [])]
      : ['自动校验未发现疑点，仍需人工确认后方可写入。']),
  ].join('\n')
}

/** What is checked. One list, so that clear requests and possible ones can't drift apart. */
const VERIFICATION_OBJECTS = [
  ...['提取', '识别', '录入', '数据', '数值', '金额', '字段', '结果', '原件'],
  ...['凭证', '发票', '单据', '票据', 'excel', 'ocr', 'extracted'],
]

/**
 * At most 16 characters between verb and object, and no end of a sentence or line among them:
 * "核对一下这张发票" fits with 4 between.
 */
const WITHIN = '[^。！？!?\\n]{0,16}'
/**
 * The words go into the expression unescaped, so one with a special character would change its
 * meaning.
 */
const OBJECT = `(?:${VERIFICATION_OBJECTS.join('|')})`
/**
 * Words such as "确认" or "check" are common in other requests, so they name the objects they
 * require; "核对" is listed without any.
 */
const weak = (token: string) => ({ token, requires: VERIFICATION_OBJECTS })

/**
 * The patterns cover both orders, verb before object and object before verb. The suppressing one
 * looks ahead for the decisions, so they may stand before or after the artifactType, and its s
 * flag lets the JSON run over several lines.
 */
const trigger: ArtifactTypeTrigger = {
  gated: true,
  intent: {
    performer: 'user',
    criterion:
      '用户是否要求由用户本人，把从图片/PDF 等原件里提取出来的值，对照原件逐项核对。只核对表格、CSV 等数据文件，或让助手自己检查，都不算。',
    names: ['核验工作台'],
    fastPatterns: [
      new RegExp(`(?:核对|核验|校对)${WITHIN}${OBJECT}`, 'i'),
      new RegExp(`${OBJECT}${WITHIN}(?:核对|核验|校对|人工确认|逐[项条一个]+确认)`, 'i'),
      /\b(?:verify|check|confirm)\b[^.!?\n]{0,30}\bextracted\b/i,
    ],
    recallHints: [
      '核对',
      weak('核验'),
      weak('校对'),
      weak('确认'),
      weak('人工'),
      weak('check'),
      weak('verify'),
    ],
    suppressPatterns: [/^(?=.*"decisions"\s*:\s*\[).*"artifactType"\s*:\s*"evidence\.workspace"/s],
    material: {
      extensions: ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.bmp', '.tif', '.tiff', '.heic', '.pdf'],
      mimeTypes: [
        ...['image/png', 'image/jpeg', 'image/jpg', 'image/webp', 'image/gif', 'image/bmp', 'image/tiff'],
        ...['image/heic', 'application/pdf'],
      ],
      // Without the look-behind, a long text without blanks would be searched again from each of its characters.
      textPattern: /(?<![^\s"'<>|])[^\s"'<>|]+\.(?:png|jpe?g|webp|gif|bmp|tiff?|heic|pdf)\b/i,
    },
  },
  note: [
    'Create this workbench when the user wants to check values that were extracted from images or PDFs against the originals before they are used.',
    'Only the user can do that check. Do NOT substitute a second OCR pass, a machine-vs-machine diff or a comparison table in your reply: the workbench puts originals and values in front of the user.',
  ].join(' '),
  // Reads the manual anew at each access, so loading this module doesn't need the file, but an
  // access throws when it is missing. Copying the trigger by spreading would read it at once.
  get reference() {
    return readFileSync(new URL('./manual.md', import.meta.url), 'utf8')
  },
}
