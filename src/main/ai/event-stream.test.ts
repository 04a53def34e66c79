/*
 * Feeds one stream to the reader in pieces of every size and expects the same frames each time,
 * with the unfinished end kept back until takeRest.
 */
import { expect, test } from 'vitest'
import { EventStreamReader } from './event-stream.ts'

const STREAM = [
  'data: {"text":"für 🍵"}\n\n',
  ': still here\r\n\r\n',
  'event: old\r\nevent:  note \r\ndata:one\r\ndata:  two\r\nid: 7\r\n\r\n',
  'event:\n\r\n\n\n',
  'data: last\r',
].join('')

const WHOLE = [
  { event: null, data: '{"text":"für 🍵"}' },
  { event: null, data: '' },
  { event: 'note', data: 'one\n two' },
  { event: '', data: '' },
  { event: null, data: '' },
]

test('the same frames are found wherever the network divides the stream', () => {
  const bytes = Buffer.from(STREAM)
  // Size 1 splits every multi-byte character and every CRLF; the largest size delivers everything
  // at once.
  for (let size = 1; size <= bytes.length; size += 1) {
    const reader = new EventStreamReader()
    const frames = []
    for (let start = 0; start < bytes.length; start += size)
      frames.push(...reader.feed(bytes.subarray(start, start + size)))
    expect(frames, `pieces of ${size} bytes`).toEqual(WHOLE)
    expect(reader.pendingLength).toBe('data: last\r'.length)
    expect(reader.takeRest()).toEqual({ event: null, data: 'last\r' })
  }
})
