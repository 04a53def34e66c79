// Generates the content of sample attachments on request: small valid files, filled up to the size that the
// message states.

import { strToU8, zipSync } from 'fflate'
import { pngNamed } from './inline-pictures.ts'
import { readPicture } from './picture-files.ts'
import type { SampleAttachment } from './records.ts'
import { readSampleFile } from './sample-files.ts'

/**
 * Maps the path of a file inside an archive to its text.
 */
type Parts = Readonly<Record<string, string>>

const OFFICE = 'http://schemas.openxmlformats.org'
const RELATIONSHIPS = `${OFFICE}/officeDocument/2006/relationships`
const OFFICE_TYPE = 'application/vnd.openxmlformats-officedocument'
/**
 * Goes unescaped into a PDF string and into XML, so it must do without brackets, backslashes, `<`
 * and `&`. It must also stay ASCII, because the PDF counts characters as bytes.
 */
const TEXT = 'This sample file belongs to a sample message.'

/**
 * The first match wins. A picture, a file or a text is returned as it is, whatever size is stated;
 * only generated content is filled up to `size`.
 */
export const sampleBytesOf = ({
  filename,
  mimeType,
  size,
  text,
  picture,
  file,
}: SampleAttachment): Uint8Array => {
  if (picture) return readPicture(picture)
  if (file) return readSampleFile(file)
  // Compares with undefined, so that an empty text gives an empty file and not generated content.
  if (text !== undefined) return Buffer.from(text)
  if (mimeType === 'application/pdf') return pdfOf(size)
  // Buffer.concat fills the rest up to `size` with zeros, and would cut off content that is
  // longer.
  if (mimeType === 'image/png') return Buffer.concat([pngNamed(filename)], size)
  if (mimeType === 'application/zip') return zipOf({ 'Read me.txt': TEXT }, size)
  if (mimeType.endsWith('.document')) return zipOf(DOCUMENT_PARTS, size)
  if (mimeType.endsWith('.sheet')) return zipOf(SHEET_PARTS, size)
  return Buffer.concat([mimeType === 'image/jpeg' ? greyGradientJpeg() : Buffer.from(TEXT)], size)
}

/**
 * Fills the gap between the last object and the index with line breaks. `size` has to leave room
 * for both, since padEnd never shortens.
 */
const pdfOf = (size: number): Uint8Array => {
  const drawing = `BT /F1 16 Tf 72 760 Td (${TEXT}) Tj ET`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]
  // The index needs offsets of exactly ten digits. The fixed width also keeps the tail equally
  // long for every offset.
  const tenDigits = (offset: number) => String(offset).padStart(10, '0')
  let head = '%PDF-1.4\n'
  let index = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [position, object] of objects.entries()) {
    // The offset is noted before the object is added. The first object follows the nine bytes of
    // the header, so its entry begins with 0000000009.
    index += `${tenDigits(head.length)} 00000 n \n`
    head += `${position + 1} 0 obj\n${object}\nendobj\n`
  }
  const tailAt = (offset: number) =>
    `${index}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${tenDigits(offset)}\n%%EOF\n`
  // Measured with offset 0, which works because the real offset takes up just as many digits.
  const indexOffset = size - tailAt(0).length
  return Buffer.from(head.padEnd(indexOffset, '\n') + tailAt(indexOffset))
}

const zipOf = (parts: Parts, size: number): Uint8Array => {
  const files = Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)]))
  // Level 0 stores without compressing, so each byte of filler adds exactly one byte. The fixed
  // time gives the same bytes on every call.
  const pack = (fillerBytes: number) =>
    zipSync({ ...files, 'filler.bin': new Uint8Array(fillerBytes) }, { level: 0, mtime: '2026-01-15' })
  // The archive with empty filler shows the overhead. If that is 900 bytes and `size` is 5000, the
  // filler gets 4100. A `size` below the overhead throws a RangeError.
  return pack(size - pack(0).length)
}

const relationshipTo = (kind: string, target: string): string =>
  `<Relationships xmlns="${OFFICE}/package/2006/relationships"><Relationship Id="r1" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/></Relationships>`

/**
 * Adds the parts that every Office file needs. `types` gives the type of each own part, the main one first.
 */
const packageParts = (types: Parts): Parts => {
  const overrides = Object.entries(types).map(
    ([path, type]) => `<Override PartName="/${path}" ContentType="${OFFICE_TYPE}.${type}+xml"/>`,
  )
  // The default type for `bin` covers the filler that zipOf adds. The first key of `types` becomes
  // the target that an Office program opens first, so their order matters.
  return {
    '[Content_Types].xml': `<Types xmlns="${OFFICE}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="bin" ContentType="application/octet-stream"/>${overrides.join('')}</Types>`,
    '_rels/.rels': relationshipTo('officeDocument', `${Object.keys(types)[0]}`),
  }
}

const DOCUMENT_PARTS: Parts = {
  ...packageParts({ 'word/document.xml': 'wordprocessingml.document.main' }),
  'word/document.xml': `<w:document xmlns:w="${OFFICE}/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>${TEXT}</w:t></w:r></w:p></w:body></w:document>`,
}

/**
 * A reader goes from the package to the workbook, and from there through the id r1 to the sheet.
 * The target of that step is relative to the folder `xl`.
 */
const SHEET_PARTS: Parts = {
  ...packageParts({
    'xl/workbook.xml': 'spreadsheetml.sheet.main',
    'xl/worksheets/sheet1.xml': 'spreadsheetml.worksheet',
  }),
  'xl/workbook.xml': `<workbook xmlns="${OFFICE}/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="Budget" sheetId="1" r:id="r1"/></sheets></workbook>`,
  'xl/_rels/workbook.xml.rels': relationshipTo('worksheet', 'worksheets/sheet1.xml'),
  'xl/worksheets/sheet1.xml': `<worksheet xmlns="${OFFICE}/spreadsheetml/2006/main"><sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>${TEXT}</t></is></c><c r="B1"><v>1200</v></c></row></sheetData></worksheet>`,
}

/**
 * Generates a small JPEG of 640 × 480 pixels that gets lighter downwards. Decoders ignore what follows its
 * end.
 */
const greyGradientJpeg = (): Buffer => {
  const [sameShade, lighterShade] = ['000', '0110']
  // 640 × 480 pixels are 80 × 60 blocks of 8 × 8. In each row the first block gets one step
  // lighter and the other 79 keep its shade: 4 + 79 × 3 = 241 bits, or 14,460 for all rows.
  const bits = `${lighterShade}${sameShade.repeat(79)}`.repeat(60)
  // Gives 1808 bytes, the last one half filled and completed with ones, as JPEG requires. A byte
  // of eight ones would need an escape, but the codes never have more than two ones in a row.
  const blocks = (bits.match(/.{1,8}/g) ?? []).map(byte => Number.parseInt(byte.padEnd(8, '1'), 2))
  const segments = [
    'ffd8',
    `ffdb004300${'08'.repeat(64)}`, // quantisation
    'ffc0000b0801e0028001011100', // size, one channel
    `ffc40015000002${'00'.repeat(14)}0001`, // codes for the step from block to block
    `ffc400141001${'00'.repeat(15)}00`, // code for the end of a block
    'ffda0008010100003f00',
  ]
  return Buffer.concat([
    Buffer.from(segments.join(''), 'hex'),
    Buffer.from(blocks),
    Buffer.from('ffd9', 'hex'),
  ])
}
