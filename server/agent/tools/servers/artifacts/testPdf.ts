/*
 * Builds small PDF files in memory. makePdf puts numbered objects behind a header, notes at which
 * byte each one starts and closes with the cross-reference table made from these offsets. The
 * strings from draw and SCANNED_PAGE are drawing instructions, to be joined and passed to it as
 * pages.
 */
import { deflateSync } from 'node:zlib'

/**
 * One byte for each character, so lengths in the file are lengths of the text.
 */
const latin = (text: string) => Buffer.from(text, 'latin1')

/**
 * A PDF file of these pages, each given by what is drawn on it: with "/F1", a plain font, "/F2", a Chinese one that isn't
 * embedded, and "/I1", a picture.
 */
export function makePdf(...pages: string[]): Buffer {
  const resources = '/Resources << /Font << /F1 3 0 R /F2 4 0 R >> /XObject << /I1 7 0 R >> >>'
  // Seven shared objects come first, so the first page is object 8 with its content in 9, the
  // second 10 with 11. Another shared object would shift these numbers.
  const kids = pages.map((_, index) => `${8 + 2 * index} 0 R`).join(' ')
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /GBK-EUC-H /DescendantFonts [5 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> /FontDescriptor 6 0 R /DW 1000 >>',
    '<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>',
    '<< /Type /XObject /Subtype /Image /Width 1 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8 /Length 1 >>\nstream\nx\nendstream',
    ...pages.flatMap((content, index) => {
      const packed = deflateSync(content)
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${9 + 2 * index} 0 R ${resources} >>`,
        Buffer.concat([
          latin(`<< /Length ${packed.length} /Filter /FlateDecode >>\nstream\n`),
          packed,
          latin('\nendstream'),
        ]),
      ]
    }),
  ]
  const parts = [latin('%PDF-1.7\n')]
  const offsets = objects.map((object, index) => {
    // The first object starts at 9, the length of the header line.
    const offset = parts.reduce((sum, part) => sum + part.length, 0)
    const body = typeof object === 'string' ? latin(object) : object
    parts.push(Buffer.concat([latin(`${index + 1} 0 obj\n`), body, latin('\nendobj\n')]))
    return offset
  })
  const start = parts.reduce((sum, part) => sum + part.length, 0)
  // The format wants entries of exactly 20 bytes, hence the padding and the space before the line
  // break.
  const table = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`).join('')
  // Entry 0, the free one, counts too: one page makes 9 objects and a size of 10.
  const size = objects.length + 1
  const end = `xref\n0 ${size}\n0000000000 65535 f \n${table}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`
  return Buffer.concat([...parts, latin(end)])
}

/** Draws a text, or bytes given in hexadecimal digits between angle brackets. */
export const draw = (text: string, { x = 72, y = 700, font = 'F1', size = 11 } = {}) =>
  `BT /${font} ${size} Tf ${x} ${y} Td ${text.startsWith('<') ? text : `(${text})`} Tj ET\n`

/** A page as a scanner makes it. */
export const SCANNED_PAGE = 'q 595 0 0 842 0 0 cm /I1 Do Q'
