/*
 * Puts a table of request headers to isOriginAllowed, each row laid over the same host, box:3001,
 * and compares the answer.
 */
import { expect, test } from 'vitest'
import { isOriginAllowed } from './originPolicy.ts'

const ownForm = { origin: 'null', secFetchSite: 'same-origin', secFetchMode: 'navigate' }

// In the last row box:3001 parses as a URL with the scheme "box" and an empty host, so it differs
// from the host it looks like.
test.each([
  ['a request that names none', {}, true],
  ['a POST of the own page', { origin: 'http://box:3001' }, true],
  ['another port', { origin: 'http://box:3002' }, false],
  ['another port that is listed', { origin: 'http://box:3002', allowedOrigins: ['http://box:3002'] }, true],
  ['a listed host under another protocol', { origin: 'http://a', allowedOrigins: ['https://a'] }, false],
  ['a form of the own page', ownForm, true],
  ['a script of the own page in a sandbox', { ...ownForm, secFetchMode: 'cors' }, false],
  ['a form of another site', { ...ownForm, secFetchSite: 'cross-site' }, false],
  ['no origin at all', { origin: 'box:3001' }, false],
])('%s', (_words, request, isAllowed) => {
  expect(isOriginAllowed({ host: 'box:3001', ...request })).toBe(isAllowed)
})
