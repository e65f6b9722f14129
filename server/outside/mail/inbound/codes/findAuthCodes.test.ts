/*
 * Checks which codes findAuthCodes finds in a body and subject, and in what order, then bounds the
 * time its patterns take on long repetitive text.
 */
import { expect, test } from 'vitest'
import { findAuthCodes } from './findAuthCodes.ts'

/**
 * Repeated A or B is valid hexadecimal, so both codes match the long form.
 */
const [one, two] = ['A', 'B'].map((letter) => `AUTH-${letter.repeat(32)}`) as [string, string]

test.each([
  ['the text counts before the subject', `hello ${one}`, `Re: [${two}]`, [one, two]],
  ['the first of a text counts', `${one} ${two}`, '', [one]],
  ['a quoted one says nothing', `Thanks\nOn Monday Li wrote:\n> ${one}`, '', []],
  ['nor below a Chinese mail', `谢谢\n发件人: Li\n${one}`, `回复：[${two}]`, [two]],
  ['the long form counts where both fit', `${one}AAAAAAAA`, '', [one]],
  ['there is a short one', 'AUTH-2024ABCD', '', ['AUTH-2024ABCD']],
  ['small letters are none', `auth-${'a'.repeat(32)}`, '', []],
])('%s', (_name, body, subject, codes) => {
  expect(findAuthCodes({ body, subject })).toEqual(codes)
})

test('a text made to be searched for ever is searched at once', () => {
  const startedAt = performance.now()
  // Each part keeps offering a pattern a new place to start, in up to 1.5 million characters.
  for (const part of ['\n', ' \n', 'On ', '发件人', '-', 'AUTH-']) {
    findAuthCodes({ body: part.repeat(300_000), subject: '' })
  }
  expect(performance.now() - startedAt).toBeLessThan(5000)
})
