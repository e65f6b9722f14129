/** Between these lies the part of a workspace's `CLAUDE.md` that isn't the user's own. */
export const WORKSPACE_BLOCK_START = '<!-- mivo:directives:start -->'
export const WORKSPACE_BLOCK_END = '<!-- mivo:directives:end -->'

export interface WorkspaceBlock {
  found: boolean
  before: string
  block: string
  after: string
}

/** A marker that has lost its other half belongs to the user's text, which would otherwise be taken for the block. */
export function extractWorkspaceBlock(claudeMd: string): WorkspaceBlock {
  const end = claudeMd.indexOf(WORKSPACE_BLOCK_END, claudeMd.indexOf(WORKSPACE_BLOCK_START))
  const start = claudeMd.lastIndexOf(WORKSPACE_BLOCK_START, end)
  if (start < 0 || end < start) return { found: false, before: claudeMd, block: '', after: '' }
  return {
    found: true,
    before: claudeMd.slice(0, start),
    block: claudeMd.slice(start + WORKSPACE_BLOCK_START.length, end).replace(/^\n|\n$/g, ''),
    after: claudeMd.slice(end + WORKSPACE_BLOCK_END.length),
  }
}

/** Puts the body into the block, or appends one; the text around it stays as it is. */
export function injectWorkspaceBlock(claudeMd: string, body: string): string {
  const { found, before, after } = extractWorkspaceBlock(claudeMd)
  const block = [WORKSPACE_BLOCK_START, trimEnd(body), WORKSPACE_BLOCK_END].join('\n')
  if (found) return before + block + after
  const text = trimEnd(claudeMd)
  return `${text}${text && '\n\n'}${block}\n`
}

/** Plain blanks alone: in a text read byte by byte, anything else may be part of a character. */
const trimEnd = (text: string) => text.replace(/[ \t\r\n\v\f]+$/, '')
