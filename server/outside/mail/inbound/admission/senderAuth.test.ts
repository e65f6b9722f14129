/*
 * Pins down how the sender's authentication is judged from header lines, and how a domain is cut
 * down to its registered part. Verdict and reason are compared as one string, so a right verdict
 * for the wrong reason fails as well.
 */
import { expect, test } from 'vitest'
import { evaluateSenderAuthentication, getOrganizationalDomain } from './senderAuth.ts'

/**
 * flat() lets a case pass one line or several, and an empty list stands for a mail without the
 * header.
 */
const judge = (lines: string | string[], from: string | string[] = 'li@corp.com', servId = 'mx.test') => {
  const headers = { from: [from].flat(), authenticationResults: [lines].flat() }
  const { verdict, reason } = evaluateSenderAuthentication(headers, { EMAIL_AUTH_SERVID: servId })
  return `${verdict} ${reason}`
}

test('a sender is believed by the results of the own mail server alone', () => {
  expect(judge('mx.test; dmarc=pass header.from=corp.com')).toBe('pass dmarc_pass')
  expect(judge('mx.test; spf=pass smtp.mailfrom=a@mail.corp.com')).toBe('pass spf_aligned_pass')
  expect(judge('mx.test; dkim=fail header.d=corp.com; dkim=pass header.i=@corp.com')).toBe(
    'pass dkim_aligned_pass',
  )
  expect(judge('mx.test; dkim=pass header.d=news.com')).toBe('fail alignment_failed')
  expect(judge('mx.test; dmarc=pass header.from=evil.com')).toBe('fail dmarc_header_from_mismatch')
  // Within one line, a failed dmarc outweighs a passed one.
  expect(judge('mx.test; dmarc=pass header.from=corp.com; dmarc=fail header.from=corp.com')).toBe(
    'fail dmarc_fail',
  )
  expect(judge([])).toBe('unknown no_authentication_results_header')
  expect(judge('mx.test; none')).toBe('unknown no_recognized_method')
  expect(judge('other.test; dmarc=pass header.from=corp.com')).toBe('unknown authserv_id_mismatch')
  const forged = 'mx.test; dmarc=pass header.from=corp.com'
  // A pass in a later line doesn't lift the fail above it.
  expect(judge(['mx.test; dmarc=fail header.from=corp.com', forged])).toBe('fail dmarc_fail')
  expect(judge(['relay.test; dmarc=fail header.from=corp.com', forged], 'li@corp.com', '')).toBe(
    'fail dmarc_fail',
  )
  expect(judge(forged, ['li@corp.com', 'boss@corp.com'])).toBe('unknown several_from_addresses')
})

test('what a sender writes into quotes and comments is no result', () => {
  const forged = '; dmarc=pass header.from=corp.com '
  // The semicolon stands inside the quotes, so the dmarc result stays part of the address, and
  // evil.com doesn't align with corp.com.
  expect(judge(`mx.test; spf=pass smtp.mailfrom="a${forged}"@evil.com`)).toBe('fail alignment_failed')
  // Comments nest: the bracket after "said" closes only the inner one, and the text that follows
  // is still comment.
  expect(judge(`mx.test; spf=fail (he (said)${forged}) smtp.mailfrom=a@corp.com`)).toBe('fail spf_fail')
  // The escaped quote doesn't end the quoted part, so the result behind it remains inside.
  expect(judge(`mx.test; spf=pass smtp.mailfrom="a\\"${forged}"@evil.com`)).toBe('fail alignment_failed')
  // The quote never closes, which voids the whole line, and the well-formed line after it isn't
  // used in its place.
  const open = 'mx.test; spf=pass smtp.mailfrom=a"@evil.com; dmarc=fail'
  expect(judge([open, `mx.test${forged}`])).toBe('unknown no_recognized_method')
})

// Covers a trailing dot and capitals, a suffix of two labels, and names that have nothing left to
// cut. one.github.io stays whole because github.io counts as a suffix under which others register.
test.each([
  ['A.Corp.COM.', 'corp.com'],
  ['a.corp.com.cn', 'corp.com.cn'],
  ['localhost', 'localhost'],
  ['one.github.io', 'one.github.io'],
  ['com.cn', 'com.cn'],
])('%s is registered as %s', (domain, registered) => {
  expect(getOrganizationalDomain(domain)).toBe(registered)
})
