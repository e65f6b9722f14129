import { resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { runWorker } from '../../../base/processes/runWorker.ts'
import { numberSetting } from '../../../base/text/numberSetting.ts'

export interface WorkbookPreview {
  /** Of all sheets, in the order of the workbook. */
  sheetNames: string[]
  previewedSheetNames: string[]
  previewSheets: Record<string, SheetPreview>
}

export interface SheetPreview {
  columns: { key: string; label: string }[]
  rowsPreview: Record<string, string | number | boolean>[]
  /** Without the one with the headings. */
  rowCount: number
  truncated: boolean
}

export interface WorkbookOrder {
  filePath: string
  maxRows: number
  maxSheets: number
}

type Options = Partial<Omit<WorkbookOrder, 'filePath'>> & { timeoutMs?: number; maxHeapMb?: number }

export type BuildWorkbookPreview = (filePath: string, options?: Options) => Promise<WorkbookPreview>

const TIMEOUT_MS = 20_000
const MAX_HEAP_MB = 512

/**
 * The first rows of a spreadsheet file's first sheets. It is read in a thread that is ended when it takes too long:
 * nobody knows what is in it.
 */
export function createBuildWorkbookPreview(
  env: Pick<Environment, 'variables' | 'closing'>,
): BuildWorkbookPreview {
  const { variables } = env
  return async (filePath, { maxRows = 100, maxSheets = 5, ...limits } = {}) => {
    const timeoutMs =
      limits.timeoutMs ?? numberSetting(variables.KAVRO_WORKBOOK_PREVIEW_TIMEOUT_MS, TIMEOUT_MS)
    const maxHeapMb =
      limits.maxHeapMb ?? numberSetting(variables.KAVRO_WORKBOOK_PREVIEW_MAX_HEAP_MB, MAX_HEAP_MB)
    try {
      return await runWorker<WorkbookPreview>(env, {
        entry: new URL('./workbookWorker.ts', import.meta.url),
        workerData: { filePath: resolve(filePath), maxRows, maxSheets } satisfies WorkbookOrder,
        timeoutMs,
        maxHeapMb,
      })
    } catch (cause) {
      if (codeOf(cause) !== 'WORKER_TIMEOUT') {
        const message = messageOf(cause) || '工作簿预览解析失败'
        throw new AppError('WORKBOOK_PREVIEW_FAILED', message, { statusCode: 422, cause })
      }
      const message = `工作簿预览解析超过 ${Math.round(timeoutMs / 1000)} 秒，已中止`
      throw new AppError('WORKBOOK_PREVIEW_TIMEOUT', message, { statusCode: 422, cause })
    }
  }
}
