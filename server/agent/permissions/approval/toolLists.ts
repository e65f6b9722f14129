/** The question tool of the interaction server, which takes the place of the engine's own. */
const INTERACTION_QUESTION_TOOL = 'mcp__interaction__ask_user_question'

/** The engine's question tool in the spellings that models use. */
const NATIVE_QUESTION_TOOLS = ['AskUserQuestion', 'askUserQuestion', 'ask_user_question'] as const

export const PERMISSION_APPROVAL_TOOL = 'PermissionApproval'

export const SAFE_READ_TOOLS: readonly string[] = Object.freeze([
  'Read',
  'Glob',
  'Grep',
  'LS',
  'TodoRead',
  'TaskGet',
  'TaskList',
  ...NATIVE_QUESTION_TOOLS,
  PERMISSION_APPROVAL_TOOL,
])

export const PLAN_MODE_ALLOWED_TOOLS: readonly string[] = Object.freeze([
  ...SAFE_READ_TOOLS,
  'Task',
  'exit_plan_mode',
  'TodoWrite',
  'TaskCreate',
  'TaskUpdate',
  INTERACTION_QUESTION_TOOL,
  // What the engine calls `Task` and `exit_plan_mode` today.
  'Agent',
  'ExitPlanMode',
])

export const WORKSPACE_WRITE_TOOLS: readonly string[] = Object.freeze([
  'Write',
  'Edit',
  'MultiEdit',
  'TodoWrite',
])

/** The engine's tools that hand a text to the shell. */
export const SHELL_TOOLS: readonly string[] = Object.freeze(['Bash', 'Monitor'])

export const NETWORK_TOOLS: readonly string[] = Object.freeze(['WebFetch', 'WebSearch'])

/** Whether the tool only puts a question to the user. */
export function isQuestionTool(toolName: string): boolean {
  return toolName === INTERACTION_QUESTION_TOOL || NATIVE_QUESTION_TOOLS.some((name) => name === toolName)
}

export const isMcpTool = (toolName: string) => toolName.startsWith('mcp__')
