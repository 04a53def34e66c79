/*
 * Pins down which CJK preference a UI locale and the system languages lead to, and that the font
 * stacks in TypeScript equal the `--font-script` values of the imported style sheets.
 */
import '#renderer/styles/all.css'
import { expect, onTestFinished, test } from 'vitest'
import { CJK_FONT_STACKS, resolveCjkPref } from './cjk-fonts.ts'

test('shared characters are drawn as the UI language writes them, else as the system does', () => {
  // Each case holds the UI locale, the system languages and the result. A script subtag outranks
  // the region, so "zh-Hant-CN" gives "zh-Hant".
  const cases: readonly [string, readonly string[], string | null][] = [
    ['ja-JP', ['ko-KR'], 'ja'],
    ['en-US', ['de-DE', 'ko-KR', 'ja-JP'], 'ko'],
    ['en-US', ['de-DE'], null],
    ['zh', [], 'zh-Hans'],
    ['zh-HK', [], 'zh-Hant'],
    ['zh-Hant-CN', [], 'zh-Hant'],
    ['zh-Hans-TW', [], 'zh-Hans'],
  ]
  for (const [locale, system, expected] of cases)
    expect(resolveCjkPref(locale, system), `${locale} on ${system}`).toBe(expected)
})

test('the style sheets and the documents that are written here name the same families', () => {
  const root = document.documentElement
  onTestFinished(() => {
    delete root.dataset.cjk
  })
  for (const [preference, stack] of Object.entries(CJK_FONT_STACKS)) {
    root.dataset.cjk = preference
    // The comparison is exact, so order and quotes must match too.
    expect(getComputedStyle(root).getPropertyValue('--font-script').trim()).toBe(stack)
  }
})
