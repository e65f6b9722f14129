import type { SnapshotRepository } from './repository.ts'

/** One path that differs between two protection points, with git's file modes. */
export interface Change {
  path: string
  before: string
  after: string
  /** What it is afterwards. */
  afterId: string
}

/** The mode of a folder that is a repository of its own. */
export const NESTED_REPOSITORY = '160000'
/** The mode of a file that isn't there. */
export const ABSENT = '000000'

/** Every change from one protection point to another, below one path if given; a renamed file counts twice. */
export async function readChanges(
  repository: SnapshotRepository,
  from: string,
  to: string,
  path?: string,
): Promise<Change[]> {
  const args = ['diff', '--raw', '--no-abbrev', '-z', '--no-renames', from, to, '--']
  const fields = await repository.list(path === undefined ? args : [...args, path])
  const changes: Change[] = []
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [before = '', after = '', , afterId = ''] = fields[at]!.slice(1).split(' ')
    changes.push({ path: fields[at + 1]!, before, after, afterId })
  }
  return changes
}

export function isNestedRepository({ before, after }: Change): boolean {
  return before === NESTED_REPOSITORY || after === NESTED_REPOSITORY
}
