/*
 * Checks how written recipients become plain addresses, and how a policy then judges them. The
 * policy cases go through parseRecipients first, because hasBlockedRecipient compares domains in
 * the form that it produces.
 */
import { expect, it } from 'vitest'
import { hasBlockedRecipient, readMailPolicy } from './mailPolicy.ts'
import { parseRecipients } from './recipients.ts'

// A quoted name that looks like an address is no recipient. Only the domain is put in lower case;
// the part before the @ stays as written.
it.each([
  ['a@corp.com,b@evil.com', ['a@corp.com', 'b@evil.com']],
  ['Friends: a@corp.com, b@evil.com;', ['a@corp.com', 'b@evil.com']],
  ['"a@corp.com" <b@evil.com>', ['b@evil.com']],
  ['Zhang@CORP.com.', ['Zhang@corp.com']],
  ['a@bücher.de', ['a@xn--bcher-kva.de']],
])('finds every address that %s goes to', async (entry, addresses) => {
  expect(await parseRecipients({ to: [entry] })).toEqual({ to: addresses, cc: [] })
})

// One bad entry refuses the whole list. Capitals don't make another recipient, and one who stands
// in both lists stays in to.
it('refuses what is no address, and writes to nobody twice', async () => {
  for (const to of [['corp.com'], ['a@corp'], ['a@corp.com', 'Li']]) {
    await expect(parseRecipients({ to })).rejects.toMatchObject({ code: 'invalid_recipient' })
  }
  await expect(parseRecipients({ to: [] })).rejects.toMatchObject({ code: 'no_recipients' })
  expect(await parseRecipients({ to: ['a@corp.com'], cc: ['A@corp.com', 'b@corp.com'] })).toEqual({
    to: ['a@corp.com'],
    cc: ['b@corp.com'],
  })
})

// The lists of a policy are normalised too, a single string counts as a list, and one blocked
// recipient is enough.
it.each([
  [{}, 'a@evil.com', false],
  [{ allowedDomains: ['@Corp.com'] }, 'a@corp.com', false],
  [{ allowedDomains: ['corp.com'] }, 'a@notcorp.com', true],
  [{ allowedDomains: ['corp.com'] }, 'a@corp.com.evil.com', true],
  [{ blockedDomains: ['EVIL.com'] }, 'a@evil.com', true],
  [{ blockedDomains: 'evil.com' }, 'a@corp.com, b@evil.com', true],
])('under the policy %j, %s is blocked: %s', async (policy, to, isBlocked) => {
  const recipients = await parseRecipients({ to: [to] })
  expect(hasBlockedRecipient(readMailPolicy(policy), recipients)).toBe(isBlocked)
})
