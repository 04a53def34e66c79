/*
 * Switches the interface through four languages and checks the labels that clockLabel gives for
 * the same four hours in each.
 */
import { expect, onTestFinished, test } from 'vitest'
import { setLocale } from '#renderer/core/i18n/i18n.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { clockLabel } from './clock-label.ts'

test('times use the digits of the language, and only a full hour ends with the word for "hour"', async () => {
  openPageBridge({ config: { setLocale: () => true } })
  onTestFinished(() => void setLocale('en-US'))
  const read = async (locale: string) => {
    await setLocale(locale)
    // 0 becomes 12 through `hour % 12 || 12`; 23.75 is 1425 minutes, so 23:45, shown as 11:45.
    return [0, 9.5, 13, 23.75].map(clockLabel)
  }
  expect(await read('en-US')).toEqual(['12 AM', '9:30 AM', '1 PM', '11:45 PM'])
  expect(await read('ja-JP')).toEqual(['午前12時', '午前9:30', '午後1時', '午後11:45'])
  expect(await read('ar-EG')).toEqual(['١٢ ص', '٩:٣٠ ص', '١ م', '١١:٤٥ م'])
  expect(await read('ko-KR')).toEqual(['오전 12시', '오전 9:30', '오후 1시', '오후 11:45'])
})
