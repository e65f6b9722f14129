/*
 * Tries the import rules on small made-up maps and lists, so nothing is read from the disk. Three
 * of the four paths lie in `server/workspaces` and share one line of the order; the fourth lies in
 * `server/agent`, which comes later. Checks that know excuses get a list of their own here, so the
 * real lists don't matter.
 */
import { expect, it } from 'vitest'
import { findImportFaults, findSideDoors } from './imports.ts'
import { findUpwardTypes } from './upwardTypes.ts'

const files = 'server/workspaces/files/a.ts'
const git = 'server/workspaces/git/b.ts'
const catalogue = 'server/workspaces/catalogue/c.ts'
const tools = 'server/agent/tools/d.ts'

it('names circles between subsystems and imports from later rooms', () => {
  expect(findImportFaults([{ from: tools, to: files }], [])).toEqual([])
  expect(findImportFaults([{ from: files, to: tools }], [])).toEqual([
    expect.stringContaining(`${files} imports ${tools}`),
  ])
  // Each of the three pairs has a way back to its start, so each is reported. Without the first,
  // nothing leads from files back to git, and no circle is left.
  const circle = [
    { from: files, to: git },
    { from: git, to: catalogue },
    { from: catalogue, to: files },
  ]
  expect(findImportFaults(circle, [])).toHaveLength(3)
  expect(findImportFaults(circle.slice(1), [])).toEqual([])
})

it('excuses what is on the list, and only for as long as it is needed', () => {
  const excused = ['server/workspaces/files -> server/agent/tools']
  expect(findImportFaults([{ from: files, to: tools }], excused)).toEqual([])
  expect(findImportFaults([], excused)).toEqual([expect.stringContaining(excused[0]!)])
})

it('names types that are taken past the front door of a neighbour', () => {
  const doors = [
    ['server/workspaces/git/index.ts', ''],
    [
      'server/workspaces/files/a.ts',
      "import type { A } from '../git/index.ts'\nimport type { B } from './b.ts'\n",
    ],
  ] as const
  expect(findSideDoors(new Map(doors))).toEqual([])
  const past = "import type {\n  C,\n} from '../git/b.ts'\n"
  // The second entry for `files` replaces the text it has in `doors`. The import runs over three
  // lines, which the pattern must follow.
  expect(findSideDoors(new Map([...doors, [files, past]]))).toEqual([expect.stringContaining(git)])
})

it('names a lower room that knows a higher one, and what is on the list for no reason', () => {
  const upward = "import type { D } from '../../agent/runs/index.ts'\n"
  const pair = 'server/workspaces/files -> server/agent/runs'
  expect(findUpwardTypes(new Map([[files, upward]]), [])).toEqual([expect.stringContaining(files)])
  expect(findUpwardTypes(new Map([[files, upward]]), [pair])).toEqual([])
  // Files in the tools folder are skipped, so the pair isn't found and its excuse is reported as
  // no longer needed.
  expect(findUpwardTypes(new Map([[tools, upward]]), [pair])).toEqual([expect.stringContaining(pair)])
})
