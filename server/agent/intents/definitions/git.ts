/*
 * Recognises work with a repository from a task name given by the caller or from keywords in the
 * message. A keyword match is published as message_keyword instead of fast_pattern, which shows in
 * the reason git_message_keyword.
 */
import { defineIntent, toolsOf } from '../defineIntent.ts'
import { keywordPattern } from '../messagePatterns.ts'

/**
 * Latin words must stand apart from other Latin letters but may touch Chinese ones: 看看git分支
 * matches, 这个digit函数 does not.
 */
export const DIRECT_GIT_INTENT_PATTERN = keywordPattern([
  'git',
  'diff',
  'commit',
  'commits',
  'branch',
  'branches',
  'staged',
  'unstaged',
  'untracked',
  'working tree',
  'working directory',
  'repository',
  'repo',
  'version control',
  'source control',
  '提交记录',
  '最近提交',
  '分支',
  '暂存',
  '未跟踪',
  '工作区状态',
  '变更摘要',
  '代码变更',
  '版本控制',
])

/** The state and the history of a repository. */
export const gitIntent = defineIntent({
  key: 'git',
  priority: 50,
  exposure: { mcpServer: 'git', toolPack: 'git', tools: toolsOf({ toolPack: 'git' }) },
  sources: {
    explicit: ['git', 'version_control', 'source_control'],
    fast: [DIRECT_GIT_INTENT_PATTERN],
  },
  ratchet: { enabled: true },
  legacy: {
    matchedByAlias: { fast_pattern: 'message_keyword' },
    reasons: {
      hint: 'git tool pack was recommended by a previous run',
      fast: 'git or version-control keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
