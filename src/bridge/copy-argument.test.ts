/*
 * Checks how `copyArgument` falls back from a structured copy to a JSON-like one, and from that to
 * the argument itself.
 */
import { expect, test } from 'vitest'
import { copyArgument } from './copy-argument.ts'

/** Like the UI's reactive records, it refuses a structured copy. */
const reactive = <T extends object>(value: T): T => new Proxy(value, {})

test('an argument leaves the page as a copy', () => {
  const sent = { subject: 'Hello', at: new Date(0), missing: undefined, none: null, empty: '' }
  const copy = copyArgument(sent)
  expect(copy).not.toBe(sent)
  expect(copy).toStrictEqual(sent)
})

test('a value that refuses a structured copy is copied as JSON, and its bytes are kept', () => {
  const bytes = Uint8Array.of(1, 2, 3)
  expect(
    copyArgument(reactive({ name: 'photo.png', bytes, parts: reactive([{ bytes }, undefined]) })),
  ).toStrictEqual({
    name: 'photo.png',
    bytes,
    parts: [{ bytes }, null],
  })
  // The function makes the structured copy fail. The JSON-like copy then leaves it out and turns
  // the date into text.
  expect(copyArgument({ at: new Date(0), run() {} })).toStrictEqual({ at: '1970-01-01T00:00:00.000Z' })
})

test('a value that cannot be copied is passed on unchanged', () => {
  const circle: Record<string, unknown> = { run() {} }
  circle.self = circle
  const run = () => {}
  // The circle recurses until the stack overflows, the lone function has no JSON text, and the
  // bigint makes `JSON.stringify` throw.
  for (const argument of [circle, run, { size: 10n, run }, 'text', undefined, null]) {
    expect(copyArgument(argument)).toBe(argument)
  }
})
