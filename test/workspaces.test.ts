/*
 * Tests workspaces over the HTTP interface of a running server and checks the outcome on disk.
 * They cover snapshots and rollback, requests that point outside a workspace, and what deletion
 * takes along or leaves behind. One server serves all tests, and each makes its own workspaces.
 * The neighbour `other` is shared: its file must keep its contents, and two tests read it at the
 * end to see that nothing reached it.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningServer, startServer } from './kit/startServer.ts'

let server: RunningServer
let other: { key: string; folder: string }

beforeAll(async () => {
  server = await startServer()
  await server.signIn()
  other = await server.addWorkspace('人事')
  writeFileSync(join(other.folder, '名册.txt'), '不能丢的名字')
})
afterAll(() => server.stop())

/**
 * Only the key is encoded here; whoever calls it encodes what belongs in `path`. A key that is
 * already encoded is encoded twice: `..%2F..` becomes `..%252F..`.
 */
const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

/** Everything below a folder, byte for byte; links as where they lead. */
function contentsOf(folder: string): Record<string, string> {
  // Names are separated by NUL, so spaces and line breaks in them do no harm, and
  // `filter(Boolean)` drops the empty piece after the last one. `-type f` lists regular files
  // only.
  const list = execFileSync('find', ['.', '-name', '.git', '-prune', '-o', '-type', 'f', '-print0'], {
    cwd: folder,
  })
  const files = list.toString().split('\0').filter(Boolean).sort()
  // Hex keeps each byte visible where decoding as text could hide a difference: the bytes 0, 255,
  // 13, 10, 0 become `00ff0d0a00`.
  return Object.fromEntries(files.map((file) => [file, readFileSync(join(folder, file)).toString('hex')]))
}

test('a full round of rollback and its undo gives every file back byte for byte', async () => {
  const { key, folder } = await server.addWorkspace('财务')
  const write = (path: string, contents: string | Buffer) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), contents)
  }
  // Each entry is something git might alter or pass over: CRLF beside attributes that ask for LF,
  // a name that can be read as a pattern, an ignored file, binary data, a nested repository and a
  // link that leads out.
  write('合同/二零二六.txt', '第一行\r\n第二行\r\n')
  write('报表[1].csv', 'a,b\r\n1,2\n')
  write('.gitattributes', '* text=auto eol=lf\n*.csv text\n')
  write('.gitignore', 'drafts/\n')
  write('drafts/idea.txt', 'ignored, but mine')
  write('图片.bin', Buffer.from([0, 255, 13, 10, 0]))
  mkdirSync(join(folder, 'code'))
  execFileSync('git', ['init', '-q'], { cwd: join(folder, 'code') })
  symlinkSync(join(other.folder, '名册.txt'), join(folder, '链接'))

  const before = contentsOf(folder)
  const { commitId: target } = await server.json('POST', at(key, '/snapshots'), { reason: '之前' })

  write('合同/二零二六.txt', '改过的\n')
  write('合同/新的.txt', '之后才有')
  execFileSync('rm', ['报表[1].csv'], { cwd: folder })
  // Covers an edit, a new file and a removal, so the undo has to restore all three kinds of
  // change.
  const after = contentsOf(folder)
  const changed = await server.json('GET', at(key, `/snapshots/${target}/diff`))
  expect(JSON.stringify(changed)).toContain('二零二六.txt')

  // The rollback answers with `backupRef`, the state it replaced. Rolling back to that is the
  // undo.
  const { backupRef } = await server.json('POST', at(key, `/snapshots/${target}/rollback`), {})
  expect(contentsOf(folder)).toEqual(before)
  await server.json('POST', at(key, `/snapshots/${backupRef}/rollback`), {})
  expect(contentsOf(folder)).toEqual(after)
  // A link is followed by nobody, and the neighbour with a similar key is untouched.
  expect(readFileSync(join(other.folder, '名册.txt'), 'utf8')).toBe('不能丢的名字')
})

test('no key, path or link reaches beyond the workspace', async () => {
  const { key, folder } = await server.addWorkspace('open')
  symlinkSync(other.folder, join(folder, 'way-out'))
  // The first path arrives doubly encoded through `at`, the second encoded once. The others use a
  // real key and leave by `..` or through the link.
  const attempts: [string, string, object?][] = [
    ['GET', at('..%2F..', '/files')],
    ['GET', `/api/projects/..%2F..%2F/sessions`],
    ['GET', at(key, `/file?filePath=${encodeURIComponent('../人事/名册.txt')}`)],
    ['PUT', at(key, '/file'), { filePath: 'way-out/名册.txt', content: 'gone' }],
    ['PUT', at(key, '/file'), { filePath: '../人事/名册.txt', content: 'gone' }],
    ['DELETE', at(key, '/directory'), { dirPath: 'way-out', path: 'way-out', recursive: true }],
  ]
  // The answers are ignored in this round; what counts is that the neighbour's file is unchanged.
  for (const [method, path, body] of attempts) await server.request(method, path, body)
  expect(readFileSync(join(other.folder, '名册.txt'), 'utf8')).toBe('不能丢的名字')
  // Entries 2 to 4, the read and the two writes of files, must also be refused with an error
  // status. They are sent a second time for that.
  for (const [method, path, body] of attempts.slice(2, 5)) {
    expect((await server.request(method, path, body)).status, `${method} ${path}`).toBeGreaterThanOrEqual(400)
  }
})

test('deleting one workspace leaves its neighbours and their sessions alone', async () => {
  const doomed = await server.addWorkspace('a-b')
  const neighbour = await server.addWorkspace('a_b')
  writeFileSync(join(neighbour.folder, 'kept.txt'), 'kept')
  // The agent program files both under the same folder name.
  const shared = join(server.workspaceRoot, '.system/users/1/claude-home/.claude/projects')
  // Every character that is not a letter or digit becomes a dash, so paths ending in `a-b` and
  // `a_b` give the same folder. Only `cwd` inside each transcript tells whose session it is.
  const folder = join(shared, doomed.folder.replace(/[^A-Za-z0-9]/g, '-'))
  mkdirSync(folder, { recursive: true })
  const line = (id: string, cwd: string) => {
    const message = { role: 'user', content: `hello ${id}` }
    const facts = { uuid: id, sessionId: id, cwd, timestamp: '2026-01-01T00:00:00Z' }
    writeFileSync(join(folder, `${id}.jsonl`), `${JSON.stringify({ type: 'user', message, ...facts })}\n`)
  }
  line('5f0c0a0e-0000-4000-8000-000000000001', doomed.folder)
  line('5f0c0a0e-0000-4000-8000-000000000002', neighbour.folder)

  // Without `force` the deletion must be refused; the same call with it succeeds.
  const refused = await server.request('DELETE', at(doomed.key, ''), { deleteWorkspace: true })
  expect(refused.status).toBeGreaterThanOrEqual(400)
  await server.json('DELETE', at(doomed.key, ''), { deleteWorkspace: true, force: true })
  expect(existsSync(doomed.folder)).toBe(false)
  const { sessions } = await server.json('GET', at(neighbour.key, '/sessions'))
  // The two ids differ in their last character, so `['2']` means that just the neighbour's session
  // is left.
  expect(sessions.map((session: { id: string }) => session.id.at(-1))).toEqual(['2'])
  expect(readFileSync(join(neighbour.folder, 'kept.txt'), 'utf8')).toBe('kept')
})

test('a new workspace inherits nothing from a deleted one of its name', async () => {
  const { key, folder } = await server.addWorkspace('继承')
  writeFileSync(join(folder, 'a.txt'), '密')
  const { commitId } = await server.json('POST', at(key, '/snapshots'))
  await server.json('POST', '/api/git/init', { project: key })
  await server.json('POST', '/api/git/add-remote', {
    project: key,
    name: 'origin',
    url: 'https://localhost/a.git',
    authType: 'token',
    username: 'ada',
    credential: 'a token',
  })
  const saved = () => server.json('GET', `/api/git/credentials?project=${encodeURIComponent(key)}`)
  // Shows that the credentials were really stored; otherwise their absence after the deletion
  // would prove nothing.
  expect(JSON.stringify(await saved())).toContain('ada')

  await server.json('DELETE', at(key, ''), { deleteWorkspace: true, force: true })
  // The same key is what makes the test count: anything still filed under it would now turn up in
  // the new workspace.
  expect((await server.addWorkspace('继承')).key).toBe(key)
  expect((await server.json('GET', at(key, '/snapshots'))).snapshots).toEqual([])
  const restore = await server.request('POST', at(key, `/snapshots/${commitId}/restore-file`), {
    filePath: 'a.txt',
  })
  expect(restore.ok).toBe(false)
  expect(JSON.stringify(await saved())).not.toContain('ada')
  writeFileSync(join(folder, 'a.txt'), '新')
  // Having no history from before must not keep the new workspace from taking snapshots of its
  // own.
  expect(await server.json('POST', at(key, '/snapshots'))).toMatchObject({ committed: true })
})
