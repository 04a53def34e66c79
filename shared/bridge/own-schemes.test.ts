/*
 * Checks that own addresses and their `https` form turn into each other, and that both functions
 * return unchanged whatever their patterns do not match.
 */
import { expect, test } from 'vitest'
import { fromWebAddress, toWebAddress } from './own-schemes.ts'

test('converts an address to its web form and back', () => {
  for (const [own, web] of [
    ['vedovud-attachment://preview/a/b?x=1#2', 'https://preview.vedovud-attachment.localhost/a/b?x=1#2'],
    ['vedovud-agent-file://qev-slide_serve/p/', 'https://qev-slide_serve.vedovud-agent-file.localhost/p/'],
    ['vedovud-agent-file://widget', 'https://widget.vedovud-agent-file.localhost'],
  ] as const) {
    expect(toWebAddress(own)).toBe(web)
    expect(fromWebAddress(web)).toBe(own)
  }
})

test('serves the same content from further sites, and from no other address', () => {
  const own = 'vedovud-agent-file://widget/a'
  const web = toWebAddress(own, 2)
  // The way back drops the site number, so every site of a host leads to the same own address.
  expect([web, fromWebAddress(web)]).toEqual(['https://widget.vedovud-agent-file-2.localhost/a', own])
  // Only sites 1 to 3 match, so 9 is foreign.
  const other = 'https://widget.vedovud-agent-file-9.localhost/a'
  expect(fromWebAddress(other)).toBe(other)
})

test('leaves any other address as it is, also a similar one', () => {
  // After the host or `localhost` must come `/`, `?`, `#` or the end; a dot or `@` there prevents
  // a match.
  for (const address of [
    'https://preview.vedovud-attachment.localhost.example/a',
    'https://example/vedovud-attachment://preview/a',
    'vedovud-attachment://evil.example/a',
    'vedovud-attachment://user@preview/a',
    'data:image/png;base64,AA==',
    '',
  ]) {
    expect(toWebAddress(address)).toBe(address)
    expect(fromWebAddress(address)).toBe(address)
  }
})
