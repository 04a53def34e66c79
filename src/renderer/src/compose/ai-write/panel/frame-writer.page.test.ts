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
