/*
 * Checks the sample addresses, the path rule and the reader of page addresses, which relies on
 * that rule.
 */
import { expect, test } from 'vitest'
import { readAgentFileAddresses } from '#tests/support/agent-file-addresses.ts'
import { agentQevServeFromProxyUrl, isSafeRepoPath } from './file-url.ts'

test('the main process reads exactly the addresses that a window writes', () => {
  for (const { asked, found, wanted } of readAgentFileAddresses())
    expect([asked, found]).toEqual([asked, wanted])
})

// The length limit is inclusive. An encoded slash passes, but '%2E%2E' fails once decoded, and
// '100%' cannot be decoded.
test.for([
  ['a/b.html', true],
  ['a%2Fb', true],
  ['x'.repeat(1024), true],
  ['x'.repeat(1025), false],
  ...['', '/a', 'a/', 'a//b', './a', 'a/../b', 'a\\b', 'c:x', 'a\tb', 'a\u007f'].map(path => [path, false]),
  ...['a/%2E%2E/b', 'a/%2e', 'a%2F..%2Fb', 'a%5Cb', 'c%3Ax', 'a%09b', '100%'].map(path => [path, false]),
] as [string, boolean][])('%j stays inside its project: %s', ([path, isSafe]) => {
  expect(isSafeRepoPath(path)).toBe(isSafe)
})

test('a malformed address gives no page', () => {
  // The cases are an empty project id, '%252E%252E', which becomes '..' only at the second
  // decoding, no file path, and an unknown host.
  for (const place of [
    'qev-slide_serve//a.slides/1.html',
    'qev-slide_serve/p1/a.slides/%252E%252E/1.html',
    'qev-slide_serve/p1',
    'constructor/p1/a.slides/1.html',
  ])
    expect(agentQevServeFromProxyUrl(`vedovud-agent-file://${place}`)).toBeNull()
})
