// Draws a window's icon. The browser gives a window its page's icon in 16 pixels, which task bars enlarge, so the page
// draws it in larger sizes.

import type { ProtocolSession } from '../browser/protocol.ts'
import type { IconPicture } from './native-window.ts'

/** The sizes. The browser would never choose the first one, which distinguishes our icon from the browser's. */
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

// Runs in the page. It is sent there as source text, so it uses nothing from outside but its arguments.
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

/** Returns the page's icon in all sizes. Empty when it has none. */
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
