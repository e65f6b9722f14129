/*
 * Holds the texts and routines of the starter kits and picks them by kit id. `starterFilesOf`
 * fills the user's role, goal and workspace name into Markdown files, and `starterRoutinesOf`
 * turns the tables below into routine objects. Both fall back to the guide kit for an id they
 * don't know, so the two have to treat the same ids as known.
 */
import type { StarterRoutine } from '../routines/index.ts'

interface Beginning {
  kitId: string
  workspaceName: string
  role: string
  primaryGoal: string
  startMode: string
}

/**
 * The name is a path relative to the folder that gets the files.
 */
type Files = [name: string, content: string][]

/** The texts of a kit, in their order. */
export function starterFilesOf(beginning: Beginning): Files {
  const { kitId, workspaceName, role, primaryGoal, startMode } = beginning
  // Role and goal may be empty strings, so `||` is needed here where `??` would leave a blank
  // after the colon.
  const roleLine = `当前角色：${role || '尚未指定'}`
  const goalLine = `当前目标：${primaryGoal || '先建立一个可持续使用的起点'}`
  if (kitId === 'project-brief') {
    return [
      [
        'PROJECT_BRIEF.md',
        `# 项目简报

- ${roleLine}
- ${goalLine}
- 工作空间：${workspaceName}

## 背景

请补充项目的背景、约束和已知信息。

## 成功标准

- 这次启动最先要达到什么？
- 看到哪些结果，就可以进入下一阶段？

## 下一步

1. 补充背景
2. 拆出 3 个关键里程碑
3. 打开任务页，逐项推进
`,
      ],
      [
        'DISCOVERY_NOTES.md',
        `# Discovery Notes

把在「${workspaceName}」里看到的线索、问题和待定事项记在这里。

## 已知信息

- ${roleLine}
- ${goalLine}

## 待确认

- [ ] 关键的输入材料在哪里
- [ ] 最重要的交付是什么
- [ ] 接下来要和谁对齐
`,
      ],
    ]
  }
  if (kitId === 'automation-checklist') {
    return [
      [
        'AUTOMATION_CHECKLIST.md',
        `# 自动化清单

- ${roleLine}
- ${goalLine}

## 环境

- [ ] 已确认 AI 服务
- [ ] 已启用常用能力
- [ ] 已看过工作目录的结构

## 自动化机会

- [ ] 适合固定流程的任务
- [ ] 可以做成模板的输入和输出
- [ ] 需要审批或人工确认的步骤
`,
      ],
      [
        'SYSTEM_SETUP.md',
        `# System Setup

这是「${workspaceName}」的自动化启动说明。

## 当前偏好

- Start Mode: ${startMode}
- Starter Kit: ${kitId}

## 建议

1. 打开设置，确认模型和权限
2. 打开能力中心，确认常用能力
3. 把经常重复的操作变成任务
`,
      ],
    ]
  }
  // Reached by the default kit and by each id not handled above.
  return [
    [
      'START_HERE.md',
      `# Start Here

欢迎来到「${workspaceName}」。

- ${roleLine}
- ${goalLine}
- 默认起步方式：${startMode}

## 建议从这里开始

1. 浏览工作空间的文件夹
2. 写下当前的目标
3. 创建第一个工作空间或任务
`,
    ],
    [
      'WORKSPACE_GUIDE.md',
      `# Workspace Guide

这个工作空间已经完成基础设置。

## 你可以做什么

- 用对话梳理想法
- 用文件保留上下文
- 用任务持续推进

## 现在的优先目标

${primaryGoal || '先建立一个清晰的工作起点。'}
`,
    ],
  ]
}

/**
 * The prompts and most destinations name files that `starterFilesOf` writes for the same kit, so
 * renaming a file there means renaming it here. The lookup goes through `Object.hasOwn`, so an id
 * such as 'constructor' gets the guide and not an inherited property.
 */
const ROUTINES: Record<string, [id: string, name: string, prompt: string, destination: string][]> = {
  'project-brief': [
    [
      'starter-complete-brief',
      '补全项目简报',
      '请阅读 PROJECT_BRIEF.md，并协助我把背景、目标和下一步补全为一个可执行的项目简报。',
      'PROJECT_BRIEF.md',
    ],
    [
      'starter-plan-milestones',
      '拆分首批里程碑',
      '基于当前项目目标，拆出 3 个最值得先推进的里程碑，并写成可执行任务。',
      '.task/tasks.json',
    ],
  ],
  'automation-checklist': [
    [
      'starter-audit-automation',
      '盘点自动化机会',
      '基于 AUTOMATION_CHECKLIST.md，帮助我识别最值得自动化的 3 个步骤，并给出落地建议。',
      'AUTOMATION_CHECKLIST.md',
    ],
    [
      'starter-verify-system-setup',
      '确认系统初始化状态',
      '请根据 SYSTEM_SETUP.md 和当前配置，给我一个最小可运行的初始化检查清单。',
      'SYSTEM_SETUP.md',
    ],
  ],
}
const GUIDE: (typeof ROUTINES)[string] = [
  [
    'starter-review-workspace-guide',
    '阅读工作空间引导',
    '请基于 START_HERE.md 和 WORKSPACE_GUIDE.md，给我一个今天就能开始执行的最小行动清单。',
    'START_HERE.md',
  ],
  [
    'starter-define-first-goal',
    '定义第一阶段目标',
    '请结合当前工作空间初始化内容，帮我明确第一阶段目标和接下来三步行动。',
    'WORKSPACE_GUIDE.md',
  ],
]
/**
 * Matched by position: a kit's first routine gets 10, its second 8. Each list above has two
 * entries; a third would get `undefined`, which the `!` hides from the type checker.
 */
const PRIORITIES = [10, 8]

/** What the kit offers to do. */
export const starterRoutinesOf = (kitId: string): StarterRoutine[] =>
  (Object.hasOwn(ROUTINES, kitId) ? ROUTINES[kitId]! : GUIDE).map(([id, name, prompt, destination], at) => ({
    id,
    name,
    enabled: true,
    priority: PRIORITIES[at]!,
    action: { type: 'claude-prompt', prompt },
    output: { destination },
  }))
