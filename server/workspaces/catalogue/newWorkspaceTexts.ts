/** What is known about a workspace when it is created. */
export interface CreationFacts {
  displayName: string
  id: string
  folderName: string
  folderPath: string
  createdAt: string
  description?: string | undefined
  category?: string | undefined
  template?: string | undefined
  tags?: string[]
  capabilities?: string[]
}

/** The first page of a new workspace, for people and for the agent. */
export function buildWorkspaceReadme(facts: CreationFacts): string {
  // The defaults let the length checks below do without a case for undefined: a missing list and
  // an empty one both leave their line out.
  const { description, category, template, tags = [], capabilities = [] } = facts
  return markdown([
    `# ${facts.displayName}`,
    '> 这个工作空间创建在本机上，可以在这里继续对话、整理文件、规划任务、沉淀交付。',
    '## 这个空间现在适合做什么',
    bullets([
      '写下当前的目标',
      '放入第一批文件',
      '在对话里描述要做的任务',
      '以后再补充目录结构、模板和扩展能力',
    ]),
    '## 工作空间信息',
    bullets([
      `工作空间名称：${facts.displayName}`,
      `Project ID：${facts.id}`,
      `文件夹名称：${facts.folderName}`,
      `本地路径：${facts.folderPath}`,
      `创建时间：${facts.createdAt}`,
      description && `描述：${description}`,
      category && `工作类型：${category}`,
      template && `起始模板：${template}`,
      tags.length > 0 && `标签：${tags.join('、')}`,
      capabilities.length > 0 && `能力预设：${capabilities.join('、')}`,
    ]),
    '## 本地与联网边界',
    bullets([
      '这个文件夹在本机上',
      '文件和大部分设置都留在本地',
      '只有模型调用会访问已配置的服务地址',
      '表格、文档等能力按工作空间启用，不影响其他工作空间',
    ]),
    '## 推荐起步方式',
    [
      '1. 打开对话，说明这个空间的目标',
      '2. 把第一批文件放进文件夹',
      '3. 需要结构时，再增加 `docs/`、`src/`、`assets/` 等目录',
      '4. 把决定和交付沉淀回这个工作空间',
    ].join('\n'),
    '## 使用提醒',
    bullets([
      '尽量在这个文件夹内工作',
      '描述、标签、模板和能力以后都可以补充',
      '即使只是试验，也把 README 留作上下文的索引',
    ]),
  ])
}

/** The starter checklist that lies beside it. */
export function buildWorkspaceNextSteps({
  displayName,
  category,
  template,
}: Pick<CreationFacts, 'displayName' | 'category' | 'template'>): string {
  // Without a category and a template the first checklist has five entries, with both it has
  // seven.
  return markdown([
    `# ${displayName} · 起步清单`,
    '> 这是一份默认清单，可以保留、修改或删除。',
    '## 推荐先做这几件事',
    tasks([
      '用一句话写下这个工作空间要解决的问题',
      category && `围绕“${category}”这个工作类型，先明确本空间的第一份交付是什么`,
      '导入第一批文件、资料、表格或代码',
      '在对话里写下第一个任务说明',
      template && `确认是否真的需要从模板“${template}”起步，如果不需要就保持轻量结构`,
      '按需建立 docs、src、assets 等目录',
      '把结论记录回 README 或文档',
    ]),
    '## 第一次对话建议',
    '可以直接发送类似这样的一句话：',
    '> 请先了解这个文件夹里有什么，再给我一个最小可行的起步计划。',
    '## 交付沉淀建议',
    tasks([
      'README：目标和当前状态',
      '`docs/`：需求、方案、纪要、决定',
      '`assets/`：图片、素材、导出文件',
      '`data/`：表格、样本、中间结果',
    ]),
    '## 备注',
    bullets(['这是本机上的工作空间，不是云端文件夹', '表格和文档能力通过这个工作空间里启用的工具使用']),
  ])
}

/**
 * What `fact && text` can yield: the text, or the falsy value of a fact that is missing, empty or
 * failed its check.
 */
type Line = string | false | undefined

/**
 * The blank line between blocks keeps Markdown from running a heading, quote or list into the next
 * one. The text ends with a single line break.
 */
const markdown = (blocks: string[]) => `${blocks.join('\n\n')}\n`
/**
 * Drops falsy lines before it sets the mark, so '-' with 'a', undefined and 'b' gives "- a" and "-
 * b" with no gap. If nothing were left, the result would be '' and `markdown` would still put
 * blank lines around it; each list here has at least one fixed line.
 */
const listed = (mark: string, lines: Line[]) =>
  lines
    .filter(Boolean)
    .map((line) => `${mark} ${line}`)
    .join('\n')
const bullets = (lines: Line[]) => listed('-', lines)
/**
 * The mark of an open checkbox in a Markdown task list.
 */
const tasks = (lines: Line[]) => listed('- [ ]', lines)
