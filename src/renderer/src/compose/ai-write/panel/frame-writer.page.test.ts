import { expect, test } from 'vitest'
import { createFrameWriter } from './frame-writer.ts'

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
  writer.cancel()
  await nextFrame()
  expect(written).toEqual(['abc', 'abcd'])
  add('f')
  await nextFrame()
  expect(written.at(-1)).toBe('abcdef')
})

test('a text that takes long to draw leaves time for other work', async () => {
  let time = 0
  let writes = 0
  const writer = createFrameWriter(
    () => {
      writes++
      time += 30
    },
    () => time,
  )
  const request = async () => {
    writer.request()
    await nextFrame()
    return writes
  }
  expect([await request(), await request()]).toEqual([1, 1])
  time = 120
  await expect.poll(() => writes).toBe(2)
  writer.request()
  writer.flush()
  expect(writes).toBe(3)
})
