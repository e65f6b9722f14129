/*
 * Runs the reading routes against real files in a workspace that is made anew for each test. Most
 * requests go through it.ask or inject without a network; the tests about broken connections
 * listen on a real port, since they need a socket that can be cut. They check types, refusals,
 * links, archives, ranges and what happens when sending stops halfway. Files are often grown with
 * truncateSync, which fills them with zero bytes without writing them out.
 */
import { once } from 'node:events'
import { chmodSync, mkdirSync, readdirSync, readlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { get, type IncomingMessage } from 'node:http'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readEntryData } from '../../base/zip/readEntryData.ts'
import { readZipEntries } from '../../base/zip/readZipEntries.ts'
import { createTestFiles, type TestFiles } from './testFiles.ts'

/**
 * Shared by all tests, but replaced before each one and ended after it, so no file or setting is
 * carried over in it.
 */
let it: TestFiles
beforeEach(async () => {
  it = await createTestFiles()
})
afterEach(() => it.end())

test('a file is shown as what its bytes are, else as what its name says', async () => {
  // latin1 makes one byte of each character. As UTF-8, \x89 would become two bytes and the PNG
  // signature would be broken.
  const png = Buffer.from('\x89PNG\r\n\x1a\n rest', 'latin1')
  // The empty d.txt takes a path of its own in sendFile, which streams files of size 0 up to their
  // end. sub/x is only there so that the folder sub exists.
  it.write({ 'a.pdf': png, 'b.csv': '一,二', 'c.unknown': '\0\x01', 'd.txt': '', 'sub/x': '' })
  const content = async (path: string) => {
    const { status, response } = await it.ask('GET', `/files/content?path=${encodeURIComponent(path)}`)
    // Read as latin1, each byte is one character, so comparing strings compares the exact bytes.
    return [status, response.headers['content-type'], response.rawPayload.toString('latin1')]
  }
  expect(await content('a.pdf')).toEqual([200, 'image/png', png.toString('latin1')])
  // Plain text has no signature to sniff, so the name decides. Only the start of the type is
  // compared, since a charset may follow.
  expect((await content('b.csv')).slice(0, 2)).toEqual([200, expect.stringMatching(/^text\/csv/)])
  expect(await content('c.unknown')).toEqual([200, 'application/octet-stream', '\0\x01'])
  expect((await content('d.txt')).at(-1)).toBe('')
  expect(await it.ask('GET', '/files/content?path=no')).toMatchObject({
    status: 404,
    body: { error: 'File not found' },
  })
  // A folder passes findItem and stat, and is refused by the isFile check.
  expect(await it.ask('GET', '/files/content?path=sub')).toMatchObject({
    status: 500,
    body: { error: 'Error reading file' },
  })
})

test('the editor gets nothing that it could not save again as it was', async () => {
  // 0xD6 opens a two-byte sequence in UTF-8, but 0xD0 can't continue one, so the strict decoder
  // throws at the first letter.
  it.write({ 'gbk.csv': Buffer.from([0xd6, 0xd0, 0xce, 0xc4]), 'large.log': '', 'sub/x': '' })
  // One MiB over the limit. Zero bytes are valid UTF-8, so only the size can be the reason for the
  // refusal.
  truncateSync(join(it.folder, 'large.log'), 21 * 1024 * 1024)
  const error = async (path: string) => {
    const { status, body } = await it.ask('GET', `/file?filePath=${path}`)
    return [status, body.error]
  }
  expect(await error('gbk.csv')).toEqual([415, 'File is not UTF-8 text'])
  expect(await error('large.log')).toEqual([413, 'File is too large to be opened as text'])
  expect(await error('sub')).toEqual([400, 'Path is not a file'])
  expect(await error('no')).toEqual([404, 'File not found'])
})

test('a link shows what lies elsewhere, but nothing that is the system’s', async () => {
  writeFileSync(join(it.outside, 'notes'), 'notes')
  writeFileSync(join(it.env.paths.getSorvaneDir(), 'key'), 'key')
  const accounts = join(it.outside, 'accounts.db')
  // The database lies in the same folder as the readable notes. What closes it is this variable,
  // not the place.
  it.env.variables.SORVANE_DB_PATH = accounts
  writeFileSync(accounts, 'accounts')
  it.write({
    notes: { link: join(it.outside, 'notes') },
    system: { link: '../.sorvane' },
    key: { link: '../.sorvane/key' },
    accounts: { link: accounts },
    '.claude/skills/pdf': { link: '../../../.system/skills/pdf' },
    later: { link: '../.system/a-later-room' },
  })
  // Both lie in the system's folder and are reached by links. The skill can be read and the other
  // can't, so a new folder there is closed until it is opened on purpose.
  for (const place of ['skills/pdf/SKILL.md', 'a-later-room/state']) {
    const path = join(it.env.paths.getSystemDir(), place)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, 'text')
  }
  for (const path of ['notes', '.claude/skills/pdf/SKILL.md']) {
    expect(await it.ask('GET', `/file?filePath=${path}`), path).toMatchObject({ status: 200 })
  }
  for (const path of [
    '/file?filePath=later/state',
    '/file?filePath=key',
    '/files/content?path=system/key',
    '/download?path=key',
    '/download?path=accounts',
  ]) {
    // The path is given to expect as a message, to tell which round of the loop failed.
    expect(await it.ask('GET', path), path).toMatchObject({ status: 400 })
  }
})

test('a folder is downloaded whole, with nothing from outside it', async () => {
  // A zero, a byte that is never valid in UTF-8 and a line end: any handling as text would change
  // them.
  const bytes = Buffer.from([0, 255, 13, 10])
  writeFileSync(join(it.outside, 'secret'), 'secret')
  it.write({
    'reports/一月.bin': bytes,
    'reports/sub/.hidden': 'h',
    'reports/todo:list.txt': 't',
    'reports/run': '#!',
    'reports/link': { link: it.outside },
    'reports/sub/近': { link: '../一月.bin' },
    out: { link: it.outside },
  })
  chmodSync(join(it.folder, 'reports/run'), 0o755)
  mkdirSync(join(it.folder, 'reports/empty'))
  // Grows the file to 9,000,000 bytes behind its '#!', so the archive has to carry a large entry
  // whole.
  truncateSync(join(it.folder, 'reports/run'), 9_000_000)
  // A name in the letters of Chinese Windows; other systems refuse it altogether.
  const isLinux = process.platform === 'linux'
  // These bytes aren't valid UTF-8, so a string couldn't hold the name; the path is put together
  // as a Buffer.
  const foreign = Buffer.concat([
    Buffer.from(join(it.folder, 'reports/')),
    Buffer.from([0xd6, 0xd0, 0xce, 0xc4]),
  ])
  if (isLinux) writeFileSync(foreign, 'x')
  const { response } = await it.ask('GET', '/download?path=reports')
  expect(response.headers).toMatchObject({
    'content-type': 'application/zip',
    'content-disposition': 'attachment; filename="reports.zip"',
  })
  const entries = readZipEntries(response.rawPayload)
  const contents: Record<string, string> = {}
  // A link is packed as an entry whose data is the path it points to. The prefix tells it apart
  // from a file with the same contents.
  for (const entry of entries) {
    const data = entry.isDirectory
      ? ''
      : Buffer.from(await readEntryData(response.rawPayload, entry)).toString('latin1')
    contents[entry.name] = (entry.isSymlink ? 'link to ' : '') + data
  }
  // Extra entries would fail the comparison too: had the link been followed, the secret behind it
  // would turn up here.
  expect(contents).toEqual({
    '一月.bin': bytes.toString('latin1'),
    'todo:list.txt': 't',
    run: `#!${'\0'.repeat(9_000_000 - 2)}`,
    link: `link to ${it.outside}`,
    ...(isLinux && { 中文: 'x' }),
    'empty/': '',
    'sub/': '',
    'sub/.hidden': 'h',
    'sub/近': `link to ${Buffer.from('../一月.bin').toString('latin1')}`,
  })
  // The mask leaves only the permissions; the mode of an entry also holds the kind of file.
  expect(entries.find(({ name }) => name === 'run')!.unixMode & 0o777).toBe(0o755)

  // Inside a folder a link is packed as a link, but as the thing to download it would be followed,
  // so it is refused.
  expect((await it.ask('GET', '/download?path=out')).body).toEqual({
    error: 'Path must stay within project directory',
  })
  // An absolute path is accepted as well, here that of the workspace itself, and the archive is
  // named after it.
  const whole = await it.ask('GET', `/download?path=${encodeURIComponent(it.folder)}`)
  expect(whole.response.headers['content-disposition']).toBe(
    `attachment; filename="${encodeURIComponent(it.name)}.zip"`,
  )
})

test('a file is downloaded under its own name', async () => {
  it.write({ '报告.docx': 'word' })
  const { response } = await it.ask('GET', `/download?path=${encodeURIComponent('报告.docx')}`)
  expect([response.body, response.headers]).toMatchObject([
    'word',
    {
      'content-type': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
      'content-disposition': 'attachment; filename="%E6%8A%A5%E5%91%8A.docx"',
      'content-length': '4',
    },
  ])
  expect(await it.ask('GET', '/download?path=no')).toMatchObject({
    status: 404,
    body: { error: 'File or folder not found' },
  })
  // Refused for its form, so the answer doesn't tell whether anything lies there.
  expect(await it.ask('GET', '/download?path=../x')).toMatchObject({
    status: 400,
    body: { error: 'Invalid path' },
  })
})

test('what the system keeps in a workspace is neither shown nor taken along nor changed', async () => {
  it.write({
    '.task/tasks.db-wal': 'secret',
    '.task/tasks.json': '{}',
    '.kavro/work-inbox/w1/a.txt': 'secret',
    '.claude.json': 'secret',
    'sub/.task/tasks.db': 'secret',
    runs: { link: '.task' },
  })
  const open = ['.task/tasks.json', 'runs/tasks.json']
  // The same kind of file in other letter case, through a link and in a subfolder: none of these
  // ways may get around the rule.
  const closed = ['.task/tasks.db-wal', '.TASK/tasks.db-wal', 'runs/tasks.db-wal', 'sub/.task/tasks.db']
  for (const path of [...closed, '.kavro/work-inbox', '.claude.json']) {
    for (const route of ['file?filePath', 'files/content?path', 'download?path']) {
      // Where letter case matters to the file system, '.TASK' simply doesn't exist, so 'not found'
      // is right as well.
      expect((await it.ask('GET', `/${route}=${path}`)).body.error).toMatch(/belongs to the system|not found/)
    }
    expect((await it.ask('PUT', '/file', { filePath: path, content: '' })).status).not.toBe(200)
  }
  for (const path of open) expect((await it.ask('GET', `/files/content?path=${path}`)).status).toBe(200)
  // Renaming or removing a folder would take the system's files in it along, so the folders
  // themselves are held too.
  for (const itemPath of ['.task', '.kavro', 'sub/.task']) {
    expect((await it.ask('PUT', '/item/rename', { itemPath, nextName: 'shown' })).status).toBe(403)
    expect((await it.ask('DELETE', '/directory', { dirPath: itemPath, recursive: true })).status).toBe(403)
  }
  const names = JSON.stringify((await it.ask('GET', '/files')).body)
  const archive = (await it.ask('GET', `/download?path=${encodeURIComponent(it.folder)}`)).response.rawPayload
  const packed = readZipEntries(archive).map(({ name }) => name)
  for (const listing of [names, packed.join()]) {
    // Shows that the listings aren't just empty, in which case the next check would pass for
    // nothing.
    expect(listing).toContain('tasks.json')
    expect(listing).not.toMatch(/tasks\.db|work-inbox|claude/)
  }
})

test('a player gets the part of a film that it asks for', async () => {
  // The space, '#' and '%' would each be misread in a URL if sendFile passed the name on
  // unencoded.
  it.write({ '片 #1 100%.mp4': '0123456789' })
  const url = `${it.base}/files/content?path=${encodeURIComponent('片 #1 100%.mp4')}`
  const ask = async (headers: Record<string, string>) => {
    const { statusCode, body, headers: answered } = await it.app.inject({ url, headers })
    return { statusCode, body, range: answered['content-range'], etag: String(answered.etag) }
  }
  const whole = await ask({})
  expect(whole).toMatchObject({ statusCode: 200, body: '0123456789', range: undefined })
  // Both ends are included, so 2-4 are three bytes; the 10 after the slash is the whole size.
  expect(await ask({ range: 'bytes=2-4' })).toMatchObject({
    statusCode: 206,
    body: '234',
    range: 'bytes 2-4/10',
  })
  expect(await ask({ range: 'bytes=-3' })).toMatchObject({ statusCode: 206, body: '789' })
  // The last byte of ten is number 9, so a range from 10 on has nothing to give.
  expect(await ask({ range: 'bytes=10-' })).toMatchObject({ statusCode: 416, range: 'bytes */10' })
  // The client sends back the tag it got and has the file already, so only the headers come.
  expect(await ask({ 'if-none-match': whole.etag })).toMatchObject({ statusCode: 304, body: '' })
})

test.runIf(process.platform === 'linux')('a download that is broken off holds no file open', async () => {
  it.write({ 'sub/large': '' })
  // Far more than the buffers of a connection take, so the server is still reading when the client
  // leaves.
  truncateSync(join(it.folder, 'sub/large'), 200 * 1024 * 1024)
  const url = await it.app.listen({ port: 0, host: '127.0.0.1' })
  const opened = () =>
    readdirSync('/proc/self/fd').filter((fd) => {
      // A descriptor may be closed between listing and looking it up; it then counts as not open.
      try {
        return readlinkSync(`/proc/self/fd/${fd}`).startsWith(it.folder)
      } catch {
        return false
      }
    })
  for (const path of ['sub', 'sub/large']) {
    const request = get(`${url}${it.base}/download?path=${path}`)
    const [answer] = (await once(request, 'response')) as [IncomingMessage]
    await once(answer, 'data')
    // One even for the folder: the archive has just its one file open at this moment.
    expect(opened()).toHaveLength(1)
    request.destroy()
    // The server learns of the break a little later, so the check is repeated until nothing is
    // open.
    await expect.poll(() => opened()).toEqual([])
  }
})

test('a file that shrinks while it is sent is not taken for a whole one', async () => {
  it.write({ large: '' })
  const size = 100 * 1024 * 1024
  truncateSync(join(it.folder, 'large'), size)
  const url = await it.app.listen({ port: 0, host: '127.0.0.1' })
  const [answer] = (await once(get(`${url}${it.base}/download?path=large`), 'response')) as [IncomingMessage]
  expect(answer.headers['content-length']).toBe(String(size))
  // The full length has been promised by now. The server reads fewer bytes than that and cuts the
  // connection, or the client would wait for the rest.
  truncateSync(join(it.folder, 'large'), 1024)
  await expect(Array.fromAsync(answer)).rejects.toThrow('aborted')
})

test('an archive that a stop of the server cuts off is not taken for a whole one', async () => {
  it.write({ 'sub/large': '' })
  truncateSync(join(it.folder, 'sub/large'), 200 * 1024 * 1024)
  const url = await it.app.listen({ port: 0, host: '127.0.0.1' })
  const [answer] = (await once(get(`${url}${it.base}/download?path=sub`), 'response')) as [IncomingMessage]
  // Set up before the stop, so that the rejection finds a handler as soon as it comes.
  const isCutOff = expect(Array.fromAsync(answer)).rejects.toThrow('aborted')
  await it.env.closing.closeAll()
  await isCutOff
})

test('the listing gets its filters as they were asked for', async () => {
  const { response, body } = await it.ask(
    'GET',
    '/workspace-files?fileTypes=md,%20.txt,&limit=5&showHidden=1&includeDirectories=true',
  )
  expect(response.headers['cache-control']).toBe('no-cache, no-store, must-revalidate')
  // The body holds the arguments the route passed on. '1' doesn't count as 'true', the blank and
  // the empty last type are gone, and filters not given are missing, since JSON leaves out
  // undefined.
  expect(body).toEqual({
    workspacePath: it.folder,
    limit: '5',
    fileTypes: ['md', '.txt'],
    includeDirectories: true,
    showHidden: false,
  })
})
