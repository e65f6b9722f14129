/*
 * Turns questions about the versions of a file into an intent that offers one tool to describe a
 * file and one to finalise it. A pattern over the message is its declared source. The files gate
 * then decides whether it is available, with a fixed reason for when it is not, and whenPresent
 * governs the guidance.
 */
import { FILES_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent, whenPresent } from '../defineIntent.ts'

export const FILE_ASK_UNAVAILABLE_REASON = 'no_files'

/**
 * The numeral may be digits or Chinese characters with spaces around it, so 第 3 版 and 第二版 both
 * match.
 */
export const FILE_ASK_PATTERN =
  /定稿|终稿|哪一?版|改过几[次版]|最新版|上一版|第\s*[\d一二两三四五六七八九十]+\s*版|文件的?版本/

export const FILE_ASK_GUIDANCE = Object.freeze([
  '文件的说法:用户问"定稿了吗 / 发出去的是哪版 / 改过几次":用 describe_file 查,按 state 与 responsible 回答——定稿要说谁、什么时候、第几版;草稿要说第几版、谁产出;发出过要说发给谁、哪一版;回答里原样粘贴 cite。',
  '用户说"定稿 / 就这版":用 finalize_file(预览后由用户确认),你不能替用户定稿,也不能在回执说已定稿之前就口头说定稿了;定稿之后再改是新的草稿,要提醒用户。',
  '表格文件(xlsx)是文件,与组织的表是两回事;不说对象、指纹、保护点编号之类的内部词。',
])

/** Which version of a file is final, and which was sent. */
export const fileAskIntent = defineIntent({
  key: 'file-ask',
  exposure: {
    mcpServer: 'workspace-files',
    toolPack: 'workspace-files',
    tools: () => ['mcp__workspace-files__describe_file', 'mcp__workspace-files__finalize_file'],
    excludeActors: ['mivo'],
  },
  sources: { fast: [FILE_ASK_PATTERN] },
  ratchet: { enabled: true },
  // Declaring a version final is a person's signature, which no outsider may ask for.
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate(FILES_PRESENT_GATE),
  unavailableReason: FILE_ASK_UNAVAILABLE_REASON,
  guidance: whenPresent(FILE_ASK_GUIDANCE),
  legacy: {
    reasons: {
      hint: 'file tools were recommended by a previous run',
      fast: 'file keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
