import { defineIntent } from '../defineIntent.ts'

export const DEFAULT_TASK_INTENT = 'general_development'

/** The coarse kind of task: as the caller names it, else guessed. It brings no tools. */
export const taskIntent = defineIntent({
  key: 'task',
  priority: 0,
  sources: {
    explicit: '*',
    fast: [{ pattern: /pdf|excel|xls|csv|tsv|发票|报关|数据处理|导入|导出/, value: 'data_processing' }],
  },
  legacy: {
    fastText: 'raw_lowercase',
    view: 'value',
    defaultValue: DEFAULT_TASK_INTENT,
    projection: { fieldName: 'taskIntent', field: ({ view }) => view, reason: 'view' },
  },
})
