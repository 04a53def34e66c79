/*
 * Checks that only the exact value 1 selects a special window, and that `preview` wins where
 * `emailDetail` is set too.
 */
import { expect, test } from 'vitest'
import { windowKindOf } from './window-kind.ts'

test('the address of a window determines its kind', () => {
  const cases = [
    ['', 'main'],
    ['?preview=true', 'main'],
    ['?emailDetail=', 'main'],
    ['?emailDetail=1', 'emailDetail'],
    ['?emailDetail=1&preview=1', 'attachmentPreview'],
  ] as const
  for (const [search, kind] of cases) expect(windowKindOf(search), search).toBe(kind)
})
