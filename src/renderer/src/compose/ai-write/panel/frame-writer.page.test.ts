/*
 * Checks when `createFrameWriter` calls its callback, first with real frames and then with a clock
 * that the test moves itself.
 */
import { expect, test } from 'vitest'
import { createFrameWriter } from './frame-writer.ts'

/**
 * The timer lets the other callbacks of the same frame run first.
 */
const nextFrame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))

test('writes once a frame, or at once when somebody is about to read', async () => {
  let text = ''
  const written: string[] = []
  const writer = createFrameWriter(() => void written.push(text))
  const add = (piece: string) => {
    text += piece
    writer.request()
  }
  for (const piece of 'abc') add(piece)
  expect(written).toEqual([])
  await nextFrame()
  expect(written).toEqual(['abc'])

  add('d')
  writer.flush()
  writer.flush()
  expect(written).toEqual(['abc', 'abcd'])
  add('e')
  // Cancelling drops the request, not the text, so "e" appears with the next write.
  writer.cancel()
  await nextFrame()
  expect(written).toEqual(['abc', 'abcd'])
  add('f')
  await expect.poll(() => written.at(-1)).toBe('abcdef')
})

test('a text that takes long to draw leaves time for other work', async () => {
  let time = 0
  let writes = 0
  let drawingMs = 10
  const writer = createFrameWriter(
    () => {
      writes++
      // Runs after the write itself, as the browser's drawing does.
      queueMicrotask(() => {
        time += drawingMs
      })
    },
    () => time,
  )
  writer.request()
  await expect.poll(() => writes).toBe(1)
  // The rest after this write is three times as long, 300,000 ms. The third request cannot be
  // served within two frames, but `flush` does not wait for the rest.
  drawingMs = 100_000
  writer.request()
  await expect.poll(() => writes).toBe(2)
  writer.request()
  await nextFrame()
  await nextFrame()
  expect(writes).toBe(2)
  writer.flush()
  expect(writes).toBe(3)
})
