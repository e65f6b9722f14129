/*
 * Starts a throwaway server on loopback that redirects once, and checks that the fetch refuses it
 * by default, follows the redirect once private addresses are allowed, and gives up beyond a byte
 * limit.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { fetchUntrustedUrl } from './fetchUntrustedUrl.ts'

test('an address from outside reaches neither this machine nor too much memory', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/on') response.writeHead(302, { location: '/end' }).end()
    else response.end('a long answer')
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/on`
  await expect(fetchUntrustedUrl(url)).rejects.toThrow(/private|not allowed/i)
  // A host name has to be refused as well, for what it resolves to.
  await expect(fetchUntrustedUrl(url.replace('127.0.0.1', 'localhost'))).rejects.toThrow()
  const answer = await fetchUntrustedUrl(url, { allowPrivateIPAddress: true })
  expect([answer.status, String(answer.body)]).toEqual([200, 'a long answer'])
  // The body has 13 bytes, more than the 4 allowed here.
  const small = fetchUntrustedUrl(url, { allowPrivateIPAddress: true, maxBytes: 4 })
  await expect(small).rejects.toThrow('too large')
  server.close()
  server.closeAllConnections()
})
