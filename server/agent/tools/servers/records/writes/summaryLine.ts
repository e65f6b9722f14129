export type GatedAction = 'save_record' | 'import_records' | 'adopt_record' | 'discard_record'

interface Counts {
  insert: number
  update: number
  delete: number
}

/** What a yes will do, for the person who is asked. An unchanged target always gives the same sentence. */
export function summaryLine(action: GatedAction, label: string, counts: Counts): string {
  const name = label || '这张表'
  switch (action) {
    case 'save_record':
      if (counts.insert > 0) return `确认后这条记录会存进「${name}」，员工以后可以直接引用它。`
      return counts.update > 0
        ? `确认后「${name}」里这条记录会更新为新内容，旧版本保留在修改历史里。`
        : `这条记录与「${name}」里现有的内容完全一致，确认后不会有任何改动。`
    case 'import_records': {
      const removed = counts.delete > 0 ? `、退掉 ${counts.delete} 条` : ''
      return `确认后会向「${name}」写入 ${counts.insert} 条、更新 ${counts.update} 条${removed}，每条都保留修改历史。`
    }
    case 'adopt_record':
      return `确认后这条待补记录会正式进入「${name}」，员工以后可以直接引用它。`
    case 'discard_record':
      return `确认后这条待补记录会被丢弃并留下痕迹，不会进入「${name}」。`
  }
}
