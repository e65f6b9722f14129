/*
 * Checks how cards become files, using literal inputs, and then how the download behaves against a
 * real HTTP server on the loopback address. The first test needs no network, since its pictures
 * are either data URLs or refused before a download starts.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { fetchUntrustedUrl } from '../../base/http/fetchUntrustedUrl.ts'
import {
  artifactToCsv,
  artifactToFile,
  artifactToMarkdown,
  getImageExtensionFromSrc,
} from './artifactFiles.ts'

test('a card becomes the file that fits it', async () => {
  const rows = [{ a: 'x,y', b: { c: 1 } }, { a: null }]
  expect(artifactToCsv({ data: { rows } })).toBe('a,b\n"x,y","{""c"":1}"\n,')
  // Declared columns replace the keys of the first row: "a" disappears, and "z", which no row has,
  // still gets its header and empty cells.
  expect(artifactToCsv({ rows, spec: { columns: [{ key: 'b' }, { key: 'z' }] } })).toBe(
    'b,z\n"{""c"":1}",\n,',
  )
  expect(artifactToMarkdown(undefined)).toBe('# Artifact\n\n```json\n{}\n```\n')
  expect(artifactToMarkdown({ meta: { title: 'T' }, summary: 'S' })).toMatch(/^# T\n\nS\n\n```json\n/)
  expect(await artifactToFile({ rows }, undefined)).toMatchObject({ extension: 'csv' })
  expect(await artifactToFile({ title: 'T' }, undefined)).toMatchObject({ extension: 'md' })

  const picture = (src: string) => artifactToFile({ type: 'image', spec: { src } }, undefined)
  expect(await picture('data:image/webp;base64,aGk=')).toMatchObject({
    extension: 'webp',
    content: Buffer.from('hi'),
  })
  expect(await picture('data:image/svg+xml,%3Csvg width="100%"/>')).toMatchObject({
    extension: 'svg',
    content: Buffer.from('<svg width="100%"/>'),
  })
  // The extra charset parameter keeps the first one from being read as a data URL, so it meets the
  // same refusal as the two paths.
  for (const src of ['data:image/png;charset=x;base64,aGk=', 'file:///etc/passwd', '/etc/passwd']) {
    await expect(picture(src)).rejects.toThrow('must be a data URL or HTTP(S) URL')
  }
  await expect(artifactToFile({}, 'image')).rejects.toThrow('No image source found')
  expect(getImageExtensionFromSrc('https://a/b.JPEG?x=1.gif')).toBe('jpg')
  expect(getImageExtensionFromSrc('https://a/b')).toBe('png')
})

test('an address from outside reaches neither this machine nor too much memory', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/on') response.writeHead(302, { location: '/end' }).end()
    else response.end('a long answer')
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await new Promise((resolve) => server.once('listening', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/on`
  await expect(fetchUntrustedUrl(url)).rejects.toThrow(/private|not allowed/i)
  await expect(fetchUntrustedUrl(url.replace('127.0.0.1', 'localhost'))).rejects.toThrow()
  // The answer comes from /end, which shows that the redirect was followed.
  const answer = await fetchUntrustedUrl(url, { allowPrivateIPAddress: true })
  expect([answer.status, String(answer.body)]).toEqual([200, 'a long answer'])
  // The body has 13 bytes, well over the 4 allowed here.
  const small = fetchUntrustedUrl(url, { allowPrivateIPAddress: true, maxBytes: 4 })
  await expect(small).rejects.toThrow('too large')
  server.close()
  // Connections kept alive would otherwise hold the server open after close().
  server.closeAllConnections()
})
