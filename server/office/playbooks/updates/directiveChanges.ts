/*
 * Compares present rules with wanted ones by id and returns the differences, without writing
 * anything.
 */
import { ownEntry } from '../../assistant/organisation/registry.ts'
import { toDirectives } from './projection.ts'

interface Change {
  op: 'add' | 'update' | 'remove'
  id: string
  content?: string
}

/** What has to be done to rules so that they say what is wanted. */
export function directiveChanges(
  entries: readonly { id: string; content: string }[],
  wanted: Readonly<Record<string, string>>,
): Change[] {
  const present = toDirectives(entries)
  // Present { a: 'x', b: 'y' } and wanted { b: 'z', c: 'w' } give: remove a, update b, add c.
  return Object.keys({ ...present, ...wanted }).flatMap((id): Change[] => {
    const [before, content] = [ownEntry(present, id), ownEntry(wanted as Record<string, string>, id)]
    if (before === content) return []
    if (content === undefined) return [{ op: 'remove', id }]
    return [{ op: before === undefined ? 'add' : 'update', id, content }]
  })
}
