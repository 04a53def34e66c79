// Data that PDF files expect of every viewer: symbol fonts, the characters behind the codes of East Asian fonts, and
// the decoders of scanned pages.

const addresses = Object.entries(
  import.meta.glob<string>(
    [
      '../../../../../node_modules/pdfjs-dist/cmaps/*.bcmap',
      '../../../../../node_modules/pdfjs-dist/standard_fonts/Foxit{Dingbats,Symbol}.pfb',
      '../../../../../node_modules/pdfjs-dist/wasm/{jbig2,openjpeg}.wasm',
    ],
    { query: '?url', import: 'default', eager: true },
  ),
)

export const readPdfData = async (filename: string): Promise<Uint8Array> => {
  const address = addresses.find(([path]) => path.endsWith(`/${filename}`))?.[1]
  if (!address) throw new Error(`No such data: ${filename}`)
  return (await fetch(address)).bytes()
}
