/*
 * Turns the raw file of a mail into plain fields and writes its attachments to a folder. Headers
 * are first brought to UTF-8, then simpleParser reads the whole, a second time with another
 * charset if letters were lost; headers, body and attachments are all taken from that one result.
 * With `onlyHeaders` the bytes are cut before parsing, so that no part can make it fail.
 */
import { isAscii, isUtf8 } from 'node:buffer'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type AddressObject, type ParsedMail as Parsed, simpleParser } from 'mailparser'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import type { InboundAttachment, ParsedMail } from './inboundMail.ts'

export interface MailOrder {
  /** The mail as it came. */
  file: string
  /** Gets the contents of its attachments. */
  folder: string
  /** For one whose parts can't be read. */
  onlyHeaders: boolean
}

const LONGEST_SUBJECT = 1000
const LONGEST_BODY = 1_000_000
/**
 * Counted from the end: of 120 references the first 20 are dropped.
 */
const MOST_REFERENCES = 100
const MOST_ADDRESSES = 1000

export async function parseMail({ file, folder, onlyHeaders }: MailOrder): Promise<ParsedMail> {
  const raw = await readFile(file)
  const mail = await parse(onlyHeaders ? raw.subarray(0, endOfHeaders(raw)) : raw)
  return {
    ...headersOf(mail),
    body: firstCharacters(await textOf(mail), LONGEST_BODY),
    attachments: await save(mail, folder),
  }
}

/**
 * Without HTML made from plain text, `html` holds only what the mail itself brought. Links to
 * embedded pictures stay links, so their contents don't swell it.
 */
const OPTIONS = {
  skipTextToHtml: true,
  keepCidLinks: true,
  checksumAlgo: false,
  maxHtmlLengthToParse: 5_000_000,
} as const

/**
 * U+FFFD is what a decoder puts in place of bytes it can't read. The charset of the second pass is
 * only a default: a part that names its own keeps it.
 */
async function parse(raw: Buffer): Promise<Parsed> {
  const source = withUtf8Headers(raw)
  const mail = await simpleParser(source, OPTIONS)
  // Older programs write in the letters of their country, and say nothing of it.
  return (mail.text || mail.html || '').includes('\uFFFD')
    ? simpleParser(source, { ...OPTIONS, defaultTextCharset: 'gb18030' })
    : mail
}

/** The parser makes a text of HTML only where the mail has no other parts. */
async function textOf({ text = '', html }: Parsed): Promise<string> {
  if (text.trim() || !html) return text
  // The HTML is already decoded, so it is labelled UTF-8 here, whatever charset it had in the
  // mail.
  const alone = await simpleParser(`Content-Type: text/html; charset=utf-8\r\n\r\n${html}`, OPTIONS)
  return alone.text ?? ''
}

async function save({ attachments }: Parsed, folder: string): Promise<InboundAttachment[]> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const saved: InboundAttachment[] = []
  for (const [position, { filename = '', contentType, content }] of attachments.entries()) {
    // Named by position and not by `filename`, which the sender chooses and which may be empty,
    // repeated or contain slashes: the second of two `a.pdf` lies at `1`.
    const path = join(folder, String(position))
    await writeFile(path, content, { mode: 0o600 })
    saved.push({ filename, contentType, size: content.length, path })
  }
  return saved
}

function headersOf({ headerLines, ...mail }: Parsed): Omit<ParsedMail, 'body' | 'attachments'> {
  // The values of all header lines of this name, given in lower case. Folded lines are joined:
  // `List-Id: a\r\n\tb` gives `a b`.
  const linesOf = (name: string) =>
    headerLines
      .filter(({ key }) => key === name)
      .map(({ line }) =>
        line
          .slice(line.indexOf(':') + 1)
          .replace(/\r?\n\s+/g, ' ')
          .trim(),
      )
  // oneLine makes an empty string of a missing id, which is why `inReplyTo` is turned back into
  // null below.
  const [messageId = '', inReplyTo] = [mail.messageId, mail.inReplyTo].map(oneLine)
  return {
    messageId,
    // One line alone is parsed, and programs don't agree on which.
    from: linesOf('from').length > 1 ? linesOf('from') : addressesOf(mail.from),
    to: addressesOf(mail.to),
    cc: addressesOf(mail.cc),
    bcc: addressesOf(mail.bcc),
    subject: firstCharacters(oneLine(mail.subject), LONGEST_SUBJECT),
    date: mail.date && !Number.isNaN(mail.date.getTime()) ? mail.date.toISOString() : null,
    inReplyTo: inReplyTo || null,
    references: [mail.references ?? []].flat().map(oneLine).slice(-MOST_REFERENCES),
    authenticationResults: linesOf('authentication-results').filter(Boolean),
    automatic: whyAutomatic(linesOf),
  }
}

const oneLine = (text = '') => text.replace(/\s+/g, ' ').trim()

/** Also those of groups. */
const addressesOf = (header: AddressObject | AddressObject[] | undefined): string[] =>
  [header ?? []]
    .flat()
    .flatMap(({ value }) => value.flatMap((entry) => [entry, ...(entry.group ?? [])]))
    .flatMap(({ address }) => address?.trim().toLowerCase() || [])
    .slice(0, MOST_ADDRESSES)

/** Whoever answers a machine gets an answer from it. */
function whyAutomatic(linesOf: (name: string) => string[]): string | null {
  // A missing header gives an empty list and so the default: no Auto-Submitted reads as `no`, and
  // a missing Return-Path stays undefined, which differs from the empty `<>`.
  const [[submitted = 'no'], [precedence = ''], [returnPath]] = [
    'auto-submitted',
    'precedence',
    'return-path',
  ].map(linesOf) as [string[], string[], string[]]
  if (!/^no\b/i.test(submitted)) return `Auto-Submitted: ${submitted}`
  if (/^(bulk|junk|list|auto_reply)\b/i.test(precedence)) return `Precedence: ${precedence}`
  if (linesOf('list-id').length > 0) return 'List-Id'
  return returnPath === '<>' ? 'Return-Path: <>' : null
}

const endOfHeaders = (raw: Buffer) => {
  // The blank line that comes first counts, whichever line ends it has. In `From: a\r\n\r\nhi` it
  // is found at 7 and the headers end at 9, after their own line end; without one, all is headers.
  const ends = ['\r\n\r\n', '\n\n'].map((end) => raw.indexOf(end)).filter((at) => at >= 0)
  return ends.length > 0 ? Math.min(...ends) + 2 : raw.length
}

/** Names of files and subjects may stand there in bytes of which nothing says how to read them. */
function withUtf8Headers(raw: Buffer): Buffer {
  if (isAscii(raw)) return raw
  const start = endOfHeaders(raw)
  // latin1 makes one character of each byte and the same byte of it again, so expressions can
  // search the mail and whatever they leave alone, such as a body in GBK, comes out unchanged.
  const body = raw.toString('latin1', start)
  // A header is taken together with its folded lines, as a file name often stands on the second.
  const ofParts = body.replace(/^Content-[^\r\n]*(?:\r?\n[ \t][^\r\n]*)*/gim, (header) =>
    toUtf8(Buffer.from(header, 'latin1')).toString('latin1'),
  )
  // Each line is judged alone, so a GBK subject doesn't spoil a UTF-8 sender.
  const lines = raw
    .toString('latin1', 0, start)
    .replace(/[^\r\n]+/g, (line) => toUtf8(Buffer.from(line, 'latin1')).toString('latin1'))
  return Buffer.from(lines + ofParts, 'latin1')
}

/**
 * UTF-8 has to be tried first, because its bytes often decode as gb18030 too, but into wrong
 * letters. The bytes b1 a8 aren't valid UTF-8 and become 报.
 */
const toUtf8 = (bytes: Buffer) =>
  isUtf8(bytes) ? bytes : Buffer.from(new TextDecoder('gb18030').decode(bytes))
