/*
 * Checks the wording of proposed commit messages against a table.
 */
import { expect, test } from 'vitest'
import { generateSimpleCommitMessage } from './commitMessage.ts'

// The `a.css` row with headers counts three additions, the bare plus included, against one
// deletion: 3 > 2 gives Enhance.
test.each([
  [['src/Button.jsx'], '+a', 'Add Button'],
  [['a.tsx.md'], '-a', 'Remove a.tsx.md'],
  [['src/a.md', 'src/b.md'], '+a\n-b\n-c\n-d', 'Refactor src component'],
  [['a.txt', 'docs/b.md'], '+a\n-b', 'Update multiple components'],
  [['a.css'], '+++ b\n--- a\n+a\n+\n+c\n-d', 'Enhance a'],
  [['a.css'], '', 'Update a'],
])('%j with %j is called %s', (files, diff, message) => {
  expect(generateSimpleCommitMessage(files, diff)).toBe(message)
})
