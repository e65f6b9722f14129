/*
 * Puts everything that one supplement holds into a single sentence, part by part, for the user to
 * read.
 */
import { clipLine } from '../clip.ts'
import type { SupplementBody, SupplementItem } from '../store/records.ts'

/** What somebody has added to a work, in the user's words. */
export function describeSupplementForUser(body: SupplementBody): string {
  const { items, narrowing, text } = body
  const parts = [
    ...items.map((item) => describeItem(item, body)),
    narrowing && `你确认缩小范围，这次不含：${narrowing.excludedUnits.join('、')}`,
    body.continue && '你确认接着做',
    text && `你在专业会话里直接说：「${clipLine(text, 60)}」`,
  ]
  // Absent parts are filtered out; if none is left, the plain word stands in.
  return parts.filter(Boolean).join('；') || '补充'
}

function describeItem(item: SupplementItem, { via, source }: SupplementBody): string {
  // There is no default, so a new kind of item needs its own case.
  switch (item.kind) {
    case 'attachment':
      return `${via === 'handoff' ? '交出时带上的' : '你补充的文件'}「${item.name}」`
    case 'workspace_file':
      // Only the last part of the path is shown: "a/b.csv" becomes "b.csv".
      return `你放好的「${item.path.split('/').at(-1)}」`
    case 'dataset_revision':
      return `${source === 'material_event' ? '业务数据出现新的一版' : '你补进的业务数据'}（第 ${item.revision} 版）`
  }
}
