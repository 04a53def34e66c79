/*
 * Encodes a full-colour picture as a PNG. drawPng asks the painter for each pixel, left to right
 * and top to bottom, then wraps the compressed rows in the format's chunks.
 */
import { crc32, deflateSync } from 'node:zlib'

export type Color = readonly [red: number, green: number, blue: number]
export type Painter = (x: number, y: number) => Color

const toUint32 = (value: number): Buffer => Buffer.from(value.toString(16).padStart(8, '0'), 'hex')

const toChunk = (type: string, ...data: readonly Uint8Array[]): Buffer => {
  const content = Buffer.concat([Buffer.from(type), ...data])
  // The length covers only the data, but the checksum also covers the type: IEND has length 0 and
  // still needs a checksum.
  return Buffer.concat([toUint32(content.length - type.length), content, toUint32(crc32(content))])
}

export const drawPng = (width: number, height: number, paint: Painter): Buffer => {
  // Each row begins with the number of its filter. 0 means none.
  const rows = Array.from({ length: height }, (_, y) =>
    Buffer.from([0, ...Array.from({ length: width }, (_, x) => paint(x, y)).flat()]),
  )
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    toChunk('IHDR', toUint32(width), toUint32(height), Buffer.from([8, 2, 0, 0, 0])),
    toChunk('IDAT', deflateSync(Buffer.concat(rows))),
    toChunk('IEND'),
  ])
}
