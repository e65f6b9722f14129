/** Whether the page made the id up because the agent has not named the conversation yet. */
export function isTemporarySessionId(id: unknown): boolean {
  return typeof id === 'string' && (id.startsWith('temp-') || id.startsWith('new-session-'))
}
