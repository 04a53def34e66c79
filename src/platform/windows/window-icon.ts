// The browser gives a window its page's icon in 16 pixels, which task bars blow up. The page draws it larger.

import type { ProtocolSession } from '../browser/protocol.ts'
import type { IconPicture } from './native-window.ts'

/** The first is none that the browser would choose: it tells our icon from the browser's. */
const SIZES = [128, 48, 32, 24, 16]

type Picture = { src: string; decode(): Promise<void> }
type Drawing = Readonly<{
  drawImage(picture: Picture, ...area: number[]): void
  getImageData(...area: number[]): Readonly<{ data: Uint8ClampedArray }>
}>
type DrawingPage = Readonly<{
  document: Readonly<{ querySelector(selector: string): Readonly<{ href: string }> | null }>
  Image: new () => Picture
  OffscreenCanvas: new (width: number, height: number) => Readonly<{ getContext(kind: '2d'): Drawing }>
}>

// Runs in the page. It travels there as source text, so it uses nothing from outside but its arguments.
const draw = async (sizes: readonly number[]): Promise<string[]> => {
  const { document, Image, OffscreenCanvas } = globalThis as unknown as DrawingPage
  const link = document.querySelector('link[rel=icon]')
  if (!link) return []
  const picture = Object.assign(new Image(), { src: link.href })
  await picture.decode()
  return sizes.map(size => {
    const drawing = new OffscreenCanvas(size, size).getContext('2d')
    drawing.drawImage(picture, 0, 0, size, size)
    return btoa(
      Array.from(drawing.getImageData(0, 0, size, size).data, byte => String.fromCharCode(byte)).join(''),
    )
  })
}

/** None when the page has no icon. */
export const drawPageIcon = async (page: ProtocolSession): Promise<readonly IconPicture[]> => {
  const { result } = await page.send('Runtime.evaluate', {
    expression: `(${draw})([${SIZES}])`,
    awaitPromise: true,
    returnByValue: true,
  })
  const drawn: readonly string[] = Array.isArray(result.value) ? result.value : []
  return drawn
    .map(text => Buffer.from(text, 'base64'))
    .map(pixels => ({ size: Math.sqrt(pixels.length / 4), pixels }))
}
