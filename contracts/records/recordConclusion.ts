/** Whether a record may carry a conclusion, and the sentence that says so. Undecided is null. */
export interface RecordConclusion {
  usable: boolean | null
  sentence: string
}

interface Revisions {
  confirmedRevision?: number | null | undefined
  revision?: number | null | undefined
}

/**
 * `coversCurrent` comes from the record layer. After a correction only it can tell: the correcting fact keeps
 * the signature of the confirmation that it corrects.
 */
export function describeRecordConclusion({
  state,
  coversCurrent,
  confirmedRevision = null,
  revision = null,
}: Revisions & { state: string; coversCurrent?: boolean | null | undefined }): RecordConclusion {
  switch (state) {
    case 'confirmed':
    case 'confirmed_drifted':
    case 'corrected': {
      const covered = coversCurrent ?? { confirmed: true, confirmed_drifted: false, corrected: null }[state]
      if (covered === null) {
        return {
          usable: null,
          sentence: '读不出当前有效的确认是否覆盖现在的内容，先不要下"算数"的结论，请用户打开这条核对。',
        }
      }
      if (!covered) return { usable: false, sentence: notCovered({ confirmedRevision, revision }) }
      return {
        usable: true,
        sentence:
          state === 'corrected'
            ? '以更正后当前有效的那一笔为准，它覆盖当前内容，可以作为结论依据。'
            : '当前内容已确认，可以作为结论依据。',
      }
    }
    case 'voided':
      return { usable: false, sentence: '已作废，不能作为结论依据。' }
    case 'deleted':
      return { usable: false, sentence: '已删除，不能作为结论依据。' }
    case 'candidate':
      return { usable: false, sentence: '还是待补，没有人确认，不能作为结论依据。' }
    default:
      return { usable: false, sentence: '还没有人确认，不能作为结论依据。' }
  }
}

/** What to know about a record that was changed after somebody confirmed it. */
export function describeConfirmationDrift({
  state,
  confirmedRevision,
  currentRevision,
}: {
  state: string
  confirmedRevision?: number | null | undefined
  currentRevision?: number | null | undefined
}): string | null {
  if (state !== 'confirmed_drifted') return null
  return Number.isInteger(confirmedRevision) && Number.isInteger(currentRevision)
    ? `确认的是第 ${confirmedRevision} 版，这条之后又改到第 ${currentRevision} 版，确认不覆盖之后的修改。`
    : '这条记录在确认之后又改过，确认不覆盖之后的修改。'
}

function notCovered({ confirmedRevision, revision }: Revisions): string {
  return Number.isInteger(revision) && Number.isInteger(confirmedRevision) && revision !== confirmedRevision
    ? `当前第 ${revision} 版还没有人确认，不能作为结论依据；已有的确认只覆盖第 ${confirmedRevision} 版。`
    : '当前内容还没有人确认，不能作为结论依据；已有的确认只覆盖改动之前的内容。'
}
