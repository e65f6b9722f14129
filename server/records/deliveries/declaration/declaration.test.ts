/*
 * Pins down the rules for paths, manifests, overlapping scopes and contract bindings by running
 * the functions on small literal values, without mocks or files on disk. The tests share no state,
 * so they can run in any order.
 */
import { expect, test } from 'vitest'
import { isSystemMemberPath, normalizeRelativePath } from '../paths.ts'
import { contractBindingFromValidation, normalizeContractBinding } from './contractBinding.ts'
import { type DeliveryDeclaration, normalizeDeliveryDeclaration } from './declaration.ts'
import { parseDeliveryManifest } from './manifest.ts'
import {
  type ActiveScope,
  findScopeConflicts,
  resolveDeclarationScope,
  type Scope,
  scopeOf,
} from './scopes.ts'

test('a path has one form, and whatever could mean another is refused', () => {
  expect(normalizeRelativePath('outputs/weekly//')).toBe('outputs/weekly')
  // Percent signs aren't decoded, so `%2F` stays part of a name and doesn't become a slash.
  expect(normalizeRelativePath('a%2Fb')).toBe('a%2Fb')
  for (const path of [
    '/etc/passwd',
    'c:x',
    '../x',
    'a/../b',
    'a\\b',
    'a\0',
    'a//b',
    './a',
    '',
    7,
    'x'.repeat(256),
  ]) {
    expect(() => normalizeRelativePath(path), String(path)).toThrow('path')
  }
  const verdicts = [
    '.claude.json',
    'a/.claude.json',
    '.git/x',
    'a/node_modules/b',
    '.sorvane',
    'a/.DS_Store',
    'mine/x',
  ]
  // Some names count below other folders too, like `.DS_Store` under `a`, but `.claude.json` does
  // so at the top and not under `a`. The bare `.sorvane` passes here, yet the next test refuses it
  // as a folder scope, where `.sorvane/_` is probed as well.
  expect(verdicts.filter((path) => isSystemMemberPath(path, { extraSystemPrefixes: ['mine'] }))).toEqual([
    ...['.claude.json', '.git/x', 'a/node_modules/b', 'a/.DS_Store', 'mine/x'],
  ])
})

test('a manifest and a request have to agree', () => {
  const parsed = parseDeliveryManifest('{"schema":1,"entry":"report.html","title":"周报"}')
  expect(parsed).toEqual({ schema: 1, entry: 'report.html', title: '周报', summary: '' })
  for (const raw of ['{"schema":2,"entry":"a"}', '{"schema":1,"entry":"../a"}', '{"schema":1}', 'no', '[]']) {
    expect(() => parseDeliveryManifest(raw), raw).toThrow()
  }
  // The JSON itself is valid. The 16,384 spaces alone fill 16 KiB, so the text around them takes
  // it over the limit.
  expect(() => parseDeliveryManifest(`{"schema":1,"entry":"a"${' '.repeat(16_384)}}`)).toThrow('16KiB')

  const declare = (source: object, manifest: typeof parsed | null = null, title = '') =>
    normalizeDeliveryDeclaration({ source, title }, { manifest })
  const folder = { kind: 'directory', root: 'out/r1' }
  expect(declare(folder)).toMatchObject({ source: { entry: 'index.html' }, title: 'r1' })
  expect(declare({ ...folder, entry: 'report.html' }, parsed)).toMatchObject({ title: '周报' })
  expect(() => declare({ ...folder, entry: 'other.html' }, parsed)).toThrow('entry 与清单不一致')
  // No entry is requested here, so the manifest's is taken and the title is what clashes.
  expect(() => declare(folder, parsed, '月报')).toThrow('title 与清单不一致')
  for (const root of ['.task/x', '.sorvane', 'a/.claude/b']) {
    expect(() => declare({ kind: 'directory', root }), root).toThrow('系统路径')
  }
})

test('outputs that overlap stand in each other’s way, in whatever order they come', () => {
  const folder = (path: string) => scopeOf('directory', path)
  const file = (path: string) => scopeOf('file', path)
  const active = [folder('out/b'), file('out/d.txt')]
  const candidates = [
    folder('out/a'),
    folder('out/a/sub'),
    folder('out/b'),
    file('out/c.txt'),
    file('out/b/x.txt'),
  ]
  // The candidates are held against the active scopes and the whole list of candidates, themselves
  // included, so a scope mustn't conflict with itself.
  const refused = (given: Scope[]) =>
    given
      .filter((scope) => findScopeConflicts(scope, [...active, ...given]).length > 0)
      .map(({ key }) => key)
      .sort()
  // `out/a` and `out/a/sub` refuse each other, as do `out/b` and `out/b/x.txt`. `out/c.txt`
  // overlaps with nothing and is left.
  const expected = ['directory:out/a', 'directory:out/a/sub', 'directory:out/b', 'file:out/b/x.txt']
  expect([refused(candidates), refused(candidates.toReversed())]).toEqual([expected, expected])
  // The active `out/b` has the same key and is no conflict, which leaves an equal scope free for a
  // further delivery. Nor does the common beginning put `out/b-2` inside `out/b`.
  expect(refused([folder('out/b'), folder('out/b-2')])).toEqual([])

  const bundle = normalizeDeliveryDeclaration({
    source: { kind: 'directory', root: 'out/r', entry: 'report.html' },
  })
  const scope: ActiveScope = {
    ...folder('out/r'),
    deliveryId: 'd',
    entry: 'report.html',
    declaration: bundle,
  }
  const resolve = (path: string) =>
    resolveDeclarationScope({ ...bundle, source: { kind: 'file', path } } as DeliveryDeclaration, [scope])
  // The entry stands for the whole bundle, so its path leads back to the folder's declaration.
  // Another file in the folder becomes a reference to a member.
  expect(resolve('out/r/report.html')).toMatchObject({ kind: 'declaration', declaration: bundle })
  expect(resolve('out/r/a.png')).toMatchObject({ kind: 'member_ref', deliveryId: 'd', memberPath: 'a.png' })
})

test('only a check of the contracts binds an output to them', () => {
  const check = {
    decision: 'allow',
    allowedArtifactTypes: ['report'],
    skillNames: [' b', 'a', 'b', ''],
  } as const
  // The given type is trimmed before it is compared with the allowed ones.
  expect(contractBindingFromValidation(check, ' report ')).toMatchObject({ skillNames: ['a', 'b'] })
  expect(contractBindingFromValidation(check, 'table')).toBe(null)
  const issues = Array.from({ length: 10 }, (_, index) => ({ code: `I${index}` }))
  expect(() => contractBindingFromValidation({ decision: 'reject', issues }, 'report')).toThrow('业务契约')
  const binding = { artifactType: 'report', decision: 'allow' }
  // In turn: a decision that a binding can't hold, an unknown field, and a list one longer than
  // the limit of 16.
  for (const wrong of [{ decision: 'deny' }, { more: 1 }, { skillNames: Array(17).fill('a') }]) {
    expect(() => normalizeContractBinding({ ...binding, ...wrong }), JSON.stringify(wrong)).toThrow(
      'contractBinding',
    )
  }
})
