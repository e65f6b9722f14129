import { ASSISTANT_NAME } from '../../../contracts/assistantName.ts'

/** The assistant goes by its present name, whatever a stored message says. */
export function displayAuthorName(author: { kind: string; name?: string | null }, fallback: string): string {
  return author.kind === 'mivo' ? ASSISTANT_NAME : author.name || fallback
}
