import { mcpToolName } from '../../agent/tools/registry/mcpToolName.ts'
import { AppError } from '../../base/errors.ts'
import { mcpServerOfToolName, SYSTEM_MCP_SERVER_NAMES } from '../../base/tools/toolNames.ts'

/**
 * The server to which the name of a tool leads back. The agent program replaces every sign that such a name can't
 * have, so that "财务" and "人事" would be the same, and "git__x" would pass for the system's own "git".
 */
export const calledAs = (name: string) =>
  mcpServerOfToolName(mcpToolName(name.replace(/[^\w-]/g, '_'), 'tool')) ?? name

/** Whether its tools would be called, and trusted, in the place of the system's own. */
export const isReservedName = (name: string) => SYSTEM_MCP_SERVER_NAMES.has(calledAs(name))

/** Leaves room for the names of most tools. */
const LONGEST_NAME = 80
const LONGEST_TOOL_NAME = 128

/** Whether the tool and its server together have a longer name than models take. Agents have to do without it then. */
export const isNameTooLong = (server: string, tool: string) =>
  mcpToolName(server, tool).length > LONGEST_TOOL_NAME

/** Refuses a name whose tools would be taken for those of another server. */
export function assertFreeName(name: string, taken: Iterable<string>): void {
  if (name.length > LONGEST_NAME) throw refusal(`名称最多 ${LONGEST_NAME} 个字符。`)
  if (isReservedName(name)) {
    throw refusal(`「${name}」是系统自带工具服务的名称，请换一个名称。`)
  }
  const other = [...taken].find((each) => each !== name && calledAs(each) === calledAs(name))
  if (other === undefined) return
  throw refusal(`「${name}」和已有的「${other}」会分不清，请换一个英文字母或数字不同的名称。`)
}

const refusal = (words: string) => new AppError('MCP_NAME_TAKEN', words, { statusCode: 409 })
