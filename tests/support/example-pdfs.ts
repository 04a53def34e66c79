const pdfOf = (objects: readonly string[]): string =>
  `%PDF-1.4
${objects.map((object, index) => `${index + 1} 0 obj ${object} endobj`).join('\n')}
trailer <</Root 1 0 R>>`

const CATALOG = '<</Type/Catalog/Pages 2 0 R>>'

/** Creates a PDF whose second page is square, and whose other pages are twice as high as wide. */
export const pdfOfPages = (pageCount: number): string => {
  const numbers = Array.from({ length: pageCount }, (_, index) => index + 3)
  const kids = numbers.map(number => `${number} 0 R`).join(' ')
  return pdfOf([
    CATALOG,
    `<</Type/Pages/Kids[${kids}]/Count ${pageCount}>>`,
    ...numbers.map(number => `<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 ${number === 4 ? 100 : 200}]>>`),
  ])
}

/** Creates a PDF with one black page, as a scanner stores it. */
export const scannedPdf = (): string => {
  const rows = `001${'00110101'}${'000101'}${'11'.repeat(7)}${'000000000001'.repeat(2)}`
  const data = `${rows
    .match(/.{1,8}/g)
    ?.map(bits => Number.parseInt(bits.padEnd(8, '0'), 2).toString(16).padStart(2, '0'))
    .join('')}>`
  const content = '100 0 0 100 0 0 cm /Scan Do'
  return pdfOf([
    CATALOG,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<</XObject<</Scan 5 0 R>>>>>>',
    `<</Length ${content.length}>> stream\n${content}\nendstream`,
    `<</Type/XObject/Subtype/Image/Width 8/Height 8/BitsPerComponent 1/ColorSpace/DeviceGray
/Filter[/ASCIIHexDecode/CCITTFaxDecode]/DecodeParms[null<</K -1/Columns 8/Rows 8>>]/Length ${data.length}>>
stream\n${data}\nendstream`,
  ])
}
