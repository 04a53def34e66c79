/*
 * Checks the codec without a page. `cross` takes a value through `pack`, the parsing of its JSON
 * and `unpack`, as a message would go, and the tests compare both ends or expect a refusal.
 */
import { expect, test } from 'vitest'
import { createValueCodec } from './value-codec.ts'

const { pack, unpack } = createValueCodec()
const cross = (value: unknown) => {
  const { json, parts } = pack(value)
  // Gives each part a buffer of its own, which `unpack` relies on.
  return unpack(
    JSON.parse(json),
    parts.map(part => new Uint8Array(part)),
  )
}

test('values arrive unchanged', () => {
  // `marks` has the codec's own key "$" as data. Of the long texts, the first goes as bytes and
  // must keep its byte order mark, while the second, with half a character, has to stay in the
  // JSON.
  const values = {
    three: [undefined, null, '', { missing: undefined }],
    numbers: [0, -0, 1.5, Number.NaN, -Infinity, 2n ** 70n],
    dates: [new Date(0), new Date(Number.NaN)],
    collections: [new Map<unknown, unknown>([[{ a: 1 }, new Set(['x', undefined])]]), new Map()],
    bytes: [new Uint8Array([1, 2, 255]), new Uint8Array(), new Float32Array([1.5, -2]), new ArrayBuffer(3)],
    marks: { $: 'undefined', of: { $: new Date(5) } },
    texts: ['\ud800 half a character', '"quotes"\0', 'ü漢字🙂'],
    longTexts: [
      `\ufeff${'ü漢字🙂'.repeat(40_000)}`,
      '\ud800'.padEnd(200_000, '.'),
      { $: 'a'.repeat(200_000) },
    ],
    error: new Error('too far'),
    same: (shared => [shared, shared])({ twice: true }),
  }
  expect(cross(values)).toStrictEqual(values)
})

test('only the used part of a longer buffer is sent, and a Node buffer arrives as plain bytes', () => {
  const part = new Uint8Array([0, 1, 2, 3, 4, 5, 6, 7]).subarray(3, 5)
  const arrived = cross(part) as Uint8Array
  // The arrived buffer has 2 bytes, not the 8 of the original.
  expect([...arrived, arrived.buffer.byteLength]).toEqual([3, 4, 2])
  expect(cross(Buffer.from('ab'))).toStrictEqual(new Uint8Array([97, 98]))
})

test('a key cannot change the prototype of a received record', () => {
  // Parsed, because in a literal `__proto__` would set the prototype instead of making a key.
  const arrived = cross(JSON.parse('{"__proto__":{"admin":true},"list":[{"__proto__":[1]}]}')) as object
  expect(Object.getPrototypeOf(arrived)).toBe(Object.prototype)
  expect(Object.keys(arrived)).toEqual(['__proto__', 'list'])
})

test('a value that cannot be copied is refused, and named in the error', () => {
  const ring: Record<string, unknown> = {}
  // The ring closes through a list, so lists must be tracked like records.
  ring.self = [ring]
  for (const [value, name] of [
    [() => 1, 'function'],
    [{ deep: [Symbol('x')] }, 'symbol'],
    [Promise.resolve(), 'Promise'],
    [new Blob(), 'Blob'],
    [ring, 'record that contains itself'],
  ] as const) {
    expect(() => pack(value)).toThrow(`A ${name} cannot cross`)
  }
})
