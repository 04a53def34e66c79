/*
 * Checks two pure functions that choose a text to show and fall back when the preferred one is
 * missing.
 */
import { expect, test } from 'vitest'
import { viriroroInitials } from './initials.ts'
import { resolveLoginEndpointName } from './login-endpoints.ts'

test('initials come from the name, else from the address', () => {
  // One word gives its first two letters, several words give one letter each from the first two.
  // Letters are whole code points, so the script A, two UTF-16 units long, is not cut in half.
  const cases = [
    ['ada lovelace byron', 'x@example.com', 'AL'],
    [' Ada ', 'x@example.com', 'AD'],
    ['  ', 'ada.lovelace@example.com', 'AL'],
    ['', '', '?'],
    ['李小龙', '', '李小'],
    ['𝒜da_b', '', '𝒜B'],
  ] as const
  for (const [userName, email, initials] of cases)
    expect(viriroroInitials({ userName, email }), userName).toBe(initials)
})

test('a backend has the translated name for the operating system, or else its own name', () => {
  const texts: Record<string, string> = { mac: 'On a Mac', win: 'On Windows', empty: '' }
  // A key without a message comes back unchanged, which the function takes as untranslated.
  const nameOf = (keys: object, platform?: string) =>
    resolveLoginEndpointName({ name: 'Own name', ...keys }, key => texts[key] ?? key, platform)
  expect(nameOf({ nameKey: 'mac', nameKeyWin: 'win' }, 'win32')).toBe('On Windows')
  expect(nameOf({ nameKey: 'mac', nameKeyWin: 'win' }, 'darwin')).toBe('On a Mac')
  expect(nameOf({ nameKey: 'mac' }, 'win32')).toBe('On a Mac')
  for (const keys of [{}, { nameKey: 'missing' }, { nameKey: 'empty' }]) expect(nameOf(keys)).toBe('Own name')
})
