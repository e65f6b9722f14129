import type { FactTypes } from '../../ledger/index.ts'

/** Accounts of the ledger that only the files write. */
export const FILE_FINALIZED = 'ledger.file_finalized'
export const FILE_SENT = 'ledger.file_sent'

const FILE_FACT_TYPES = [
  {
    type: FILE_FINALIZED,
    description: '人在某一版文件上签的定稿',
    subjectKeyRule: '文件 id',
    fieldHints: {
      fileId: '文件 id',
      version: '版本',
      contentHash: '内容指纹',
      size: '大小（字节）',
      name: '文件名',
      path: '路径',
      kind: '文件类型',
      note: '定稿说明',
    },
  },
  {
    type: FILE_SENT,
    description: '某一版文件随邮件发出',
    subjectKeyRule: '文件 id@版本:发件箱 id',
    fieldHints: {
      fileId: '文件 id',
      version: '版本',
      contentHash: '内容指纹',
      size: '大小（字节）',
      name: '文件名',
      outboxId: '发件箱 id',
      messageId: '邮件 id',
      to: '收件人',
      cc: '抄送',
      subject: '主题',
      sentAt: '发出时间',
      source: '来源',
    },
  },
]

/** Asked before every write: the ledger's file may have been made anew. False while the ledger is off. */
export function ensureFileFactTypes(ledger: Pick<FactTypes, 'getFactType' | 'registerFactType'>): boolean {
  return FILE_FACT_TYPES.every(
    (factType) =>
      ledger.getFactType(factType.type) !== null ||
      ledger.registerFactType({ ...factType, origin: 'system', originRef: 'platform' }).ok,
  )
}
