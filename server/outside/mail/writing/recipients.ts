import { domainToASCII } from 'node:url'
import { refusal } from '../errors.ts'

export interface Recipients {
  to: string[]
  cc: string[]
}

/**
 * One address for each recipient, whatever was written: an entry can hold several, or a group. Whoever judges the
 * addresses must see those that the mail goes to.
 */
export async function parseRecipients(given: {
  to?: readonly unknown[] | undefined
  cc?: readonly unknown[] | undefined
}): Promise<Recipients> {
  const { default: parse } = await import('nodemailer/lib/addressparser')
  const seen = new Set<string>()
  const addressesIn = (entries: readonly unknown[] = []) =>
    entries
      .flatMap((entry) => parse(String(entry), { flatten: true }))
      .map(({ address, name }) => normalise(address, name))
      .filter((address) => {
        const key = address.toLowerCase()
        return !seen.has(key) && seen.add(key)
      })
  const recipients = { to: addressesIn(given.to), cc: addressesIn(given.cc) }
  if (recipients.to.length === 0) throw refusal('no_recipients')
  return recipients
}

function normalise(address: string, name: string): string {
  const at = address.lastIndexOf('@')
  const domain = normaliseDomain(address.slice(at + 1))
  if (at < 1 || !domain.includes('.') || /[\s,;<>"]/.test(address)) {
    throw refusal('invalid_recipient', address || name)
  }
  return `${address.slice(0, at)}@${domain}`
}

/** In one form, also where it has characters of its own language. */
export const normaliseDomain = (domain: string) => domainToASCII(domain.trim().replace(/^@|\.$/g, ''))
