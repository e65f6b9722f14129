import { domainToASCII } from 'node:url'
import { getDomain } from 'tldts'
import type { Variables } from '../../../../base/processes/processes.ts'
import { commaSeparated } from '../../../../base/text/commaSeparated.ts'
import { type AuthenticationMethod, parseAuthenticationResults } from './authenticationResults.ts'

/** How far the From address of a mail can be believed. */
export interface SenderAuth {
  spf: string | null
  dkim: string | null
  dmarc: string | null
  spfAligned: boolean
  dkimAligned: boolean
  aligned: boolean
  verdict: 'pass' | 'fail' | 'unknown'
  reason: string
  fromDomain: string
  authservId: string | null
  headerCount: number
  headerSelection?: 'authserv_id_matched' | 'topmost_header'
  evaluatedAt: string
}

export interface SenderHeaders {
  /** The addresses of all From lines. */
  from: readonly string[]
  /** The contents of the Authentication-Results lines. The last server on the way has put its own on top. */
  authenticationResults: readonly string[]
}

const SEVERAL = 'several_from_addresses'
const FAILURES: readonly (string | null)[] = ['fail', 'hardfail', 'softfail', 'permerror', 'policy']

/** Judges by the one line that the own mail server has added. */
export function evaluateSenderAuthentication(
  { from, authenticationResults: lines }: SenderHeaders,
  { EMAIL_AUTH_SERVID }: Variables,
): SenderAuth {
  const fromDomain = from.length === 1 ? domainOf(from[0]!) : ''
  const unknown: SenderAuth = {
    spf: null,
    dkim: null,
    dmarc: null,
    spfAligned: false,
    dkimAligned: false,
    aligned: false,
    verdict: 'unknown',
    reason: 'no_authentication_results_header',
    fromDomain,
    authservId: null,
    headerCount: lines.length,
    evaluatedAt: new Date().toISOString(),
  }
  // Programs show different ones of them, and the checks speak of one.
  if (from.length !== 1) return { ...unknown, reason: SEVERAL }
  if (lines.length === 0) return unknown
  const trusted = commaSeparated(EMAIL_AUTH_SERVID).map((id) => id.toLowerCase())
  const parsed = lines.map(parseAuthenticationResults)
  const line = trusted.length > 0 ? parsed.find(({ authservId }) => trusted.includes(authservId)) : parsed[0]
  if (!line) return { ...unknown, reason: 'authserv_id_mismatch' }

  const entriesOf = (method: string) => line.methods.filter((entry) => entry.method === method)
  const [spfs, dkims, dmarcs] = [entriesOf('spf'), entriesOf('dkim'), entriesOf('dmarc')]
  const isAligned =
    (...names: string[]) =>
    ({ result, properties }: AuthenticationMethod) =>
      result === 'pass' &&
      areAligned(domainOf(names.map((name) => properties[name]).find(Boolean)), fromDomain)
  const spfAligned = spfs.some(isAligned('smtp.mailfrom', 'smtp.helo'))
  const dkimAligned = dkims.some(isAligned('header.d', 'header.i'))
  const found = {
    spf: bestOf(spfs),
    dkim: bestOf(dkims),
    dmarc: worstOf(dmarcs),
    spfAligned,
    dkimAligned,
    aligned: spfAligned || dkimAligned,
  }
  const isDmarcOfFrom = dmarcs.every(({ properties: { 'header.from': of } }) =>
    of === undefined ? true : areAligned(domainOf(of), fromDomain),
  )
  return {
    ...unknown,
    ...found,
    ...judge(found, isDmarcOfFrom),
    authservId: line.authservId,
    headerSelection: trusted.length > 0 ? 'authserv_id_matched' : 'topmost_header',
  }
}

type Found = Pick<SenderAuth, 'spf' | 'dkim' | 'dmarc' | 'spfAligned' | 'dkimAligned' | 'aligned'>

/** The first that applies. */
function judge(
  { spf, dkim, dmarc, dkimAligned, aligned }: Found,
  isDmarcOfFrom: boolean,
): Pick<SenderAuth, 'verdict' | 'reason'> {
  if (dmarc === 'pass') {
    return isDmarcOfFrom
      ? { verdict: 'pass', reason: 'dmarc_pass' }
      : { verdict: 'fail', reason: 'dmarc_header_from_mismatch' }
  }
  if (FAILURES.includes(dmarc)) return { verdict: 'fail', reason: `dmarc_${dmarc}` }
  if (aligned) return { verdict: 'pass', reason: dkimAligned ? 'dkim_aligned_pass' : 'spf_aligned_pass' }
  // Somebody else has signed it: that is how a forged one looks.
  if (spf === 'pass' || dkim === 'pass') return { verdict: 'fail', reason: 'alignment_failed' }
  if (FAILURES.includes(spf)) return { verdict: 'fail', reason: `spf_${spf}` }
  if (FAILURES.includes(dkim)) return { verdict: 'fail', reason: `dkim_${dkim}` }
  return { verdict: 'unknown', reason: (spf ?? dkim ?? dmarc) ? 'inconclusive' : 'no_recognized_method' }
}

/** One good signature of several is enough. */
const bestOf = (entries: readonly AuthenticationMethod[]) =>
  (entries.find(({ result }) => result === 'pass') ?? entries[0])?.result ?? null

function worstOf(entries: readonly AuthenticationMethod[]): string | null {
  const results = entries.map(({ result }) => result)
  return (
    results.find((result) => FAILURES.includes(result)) ??
    results.find((it) => it !== 'pass') ??
    results[0] ??
    null
  )
}

function areAligned(one: string, other: string): boolean {
  const [ours, theirs] = [getOrganizationalDomain(one), getOrganizationalDomain(other)]
  return ours !== '' && ours === theirs
}

/** The domain that somebody has registered; a public ending belongs to nobody and counts as it stands. */
export function getOrganizationalDomain(domain: string): string {
  const name = domain.trim().toLowerCase().replace(/\.+$/, '')
  return getDomain(name, { allowPrivateDomains: true }) ?? name
}

const domainOf = (address = '') =>
  domainToASCII(
    address
      .slice(address.lastIndexOf('@') + 1)
      .trim()
      .replace(/\.+$/, ''),
  ).toLowerCase()

/** Without it, mail servers that check nobody can be used on a closed network. */
export const isAuthRequired = ({ EMAIL_REQUIRE_SENDER_AUTH = '' }: Variables) =>
  !['false', '0'].includes(EMAIL_REQUIRE_SENDER_AUTH.trim().toLowerCase())

/** Whether the mail counts as its sender's: only then their threads and their place among the contacts are open to it. */
export const isSenderAuthTrusted = ({ verdict, reason }: SenderAuth, variables: Variables): boolean =>
  verdict === 'pass' || (verdict === 'unknown' && reason !== SEVERAL && !isAuthRequired(variables))

export interface SenderGate {
  allowed: boolean
  blockReason: 'sender_auth_failed' | 'sender_auth_unknown' | null
  requireAuth: boolean
}

/** A forged mail never passes; one of which nothing is known only where the operator wants it. */
export function evaluateSenderAuthGate({ verdict }: SenderAuth, variables: Variables): SenderGate {
  const requireAuth = isAuthRequired(variables)
  const blockReason =
    verdict === 'fail'
      ? 'sender_auth_failed'
      : verdict === 'unknown' && requireAuth
        ? 'sender_auth_unknown'
        : null
  return { allowed: blockReason === null, blockReason, requireAuth }
}
