import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type ActiveScope, findScopeConflicts, type Scope } from '../declaration/scopes.ts'

/**
 * The deliveries that would keep others from their place although somebody has deleted what they were made from: nobody
 * could ever deliver anything there again. Without its entry there is no delivery.
 */
export function findDeletedInTheWay(
  workspacePath: string,
  scope: Scope,
  activeScopes: readonly ActiveScope[],
): string[] {
  const isThere = ({ kind, path, entry }: ActiveScope) =>
    existsSync(join(workspacePath, path, kind === 'directory' ? (entry ?? '') : ''))
  return activeScopes
    .filter((other) => findScopeConflicts(scope, [other]).length > 0 && !isThere(other))
    .map(({ deliveryId }) => deliveryId)
}
