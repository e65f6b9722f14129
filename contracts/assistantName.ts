/** The assistant's display name, wherever it signs or is named. */
export const ASSISTANT_NAME = 'Oza'

const FORMER_WORKSPACE_NAMES: readonly string[] = ['Mivo', 'mivo', 'Mivo 元智能', 'Mivo 助手', '欧扎']

/** Whether the assistant's workspace still carries a former default name, and not one that its user chose. */
export function isLegacyMivoWorkspaceDisplayName(name: unknown): boolean {
  return typeof name === 'string' && FORMER_WORKSPACE_NAMES.includes(name)
}

/** Whoever works in the assistant's workspace administers everything, and it is known by these names, too. */
export function isAssistantsWorkspaceName(name: string | null | undefined): boolean {
  const given = name?.trim() ?? ''
  return given.toLowerCase() === 'mivo' || isLegacyMivoWorkspaceDisplayName(given)
}
