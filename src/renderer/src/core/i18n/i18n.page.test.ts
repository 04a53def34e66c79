/*
 * Runs the UI language through its whole life against a simulated main process: start,
 * translation, switching, and the formatters that go with it. The current language, the loaded
 * messages and the formatter caches are module state shared by all tests here, so each test first
 * starts again in English. A switch passes through loading, storing and applying, and the tests
 * control the answers of the bridge to stop it at one of these steps.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { computed, effectScope } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { useAppToast } from '../toasts.ts'
import {
  followComputerZone,
  getDateTimeFormat,
  getNumberFormat,
  i18n,
  initI18n,
  inlineDirFactor,
  setLocale,
  uiLocale,
} from './i18n.ts'

const root = document.documentElement
const title = () => i18n.global.t('main.foreignSignIn.signIn')
const { toasts } = useAppToast()

/**
 * Opens the bridge before `initI18n`, which reads the stored language from it at once. The
 * returned calls are those to `locale.change`.
 */
const startWith = async (stored: string | null) => {
  const { calls, answer } = recordCalls()
  openPageBridge({ locale: { get: () => stored, change: answer } })
  await initI18n()
  return calls
}

beforeEach(async () => {
  await startWith('en-US')
})

test('the window starts in the stored language, or else reports the closest one to the main process', async () => {
  // An exact match is not reported back, so no call is expected.
  expect(await startWith('ar-EG')).toEqual([])
  expect([root.lang, root.dir, inlineDirFactor(), title()]).toEqual(['ar-EG', 'rtl', -1, 'تسجيل الدخول'])
  // "fr-CA" is only close to "fr-FR", so the main process is told to use that one without storing
  // it as the user's choice.
  expect(await startWith('fr-CA')).toEqual([['fr-FR', { persist: false }]])
  expect([root.lang, root.dir, uiLocale()]).toEqual(['fr-FR', 'ltr', 'fr-FR'])
  expect(await startWith(null)).toEqual([['en-US', { persist: false }]])
  expect(title()).toBe('Sign in')
})

test('a text that is missing in a language shows in English', async () => {
  // For a key that the language lacks, the shortcut for plain texts gives undefined, and the
  // library then falls back to English.
  await startWith('de-DE')
  expect(i18n.global.t('common.appName')).toBe('Vedovud')
})

test('numbers in a message are formatted for its language, and select its plural form', async () => {
  const { t } = i18n.global
  const KEY = 'mail.print.pages'
  // A bare number is also passed on as {n}. The plural form is chosen by the raw 1200, while the
  // text receives the formatted "1,200".
  expect([t(KEY, 1), t(KEY, { n: 1 }), t(KEY, { n: 1200 })]).toEqual(['1 page', '1 page', '1,200 pages'])
  await startWith('ar-EG')
  expect(t('mail.preview.pageOf', { page: 3, total: 12 })).toMatch(/٣.*١٢/)
  expect(t(KEY, 12)).toContain('١٢')
})

test('a language changes when it is stored; otherwise it stays and the user is told', async () => {
  // The first write succeeds and the second is refused.
  const answers = [true, false]
  openPageBridge({ config: { setLocale: () => answers.shift() ?? false } })
  expect([await setLocale('he-IL'), root.dir]).toEqual([true, 'rtl'])
  // `setLocale` applies a language only after it is stored, so the refused write leaves the
  // document in Hebrew.
  expect([await setLocale('de-DE'), root.lang]).toEqual([false, 'he-IL'])
  expect(toasts.value.map(toast => toast.tone)).toEqual(['error'])
})

test('a language that is chosen in another window applies here too', async () => {
  const { push } = openPageBridge({ locale: { get: () => 'de-DE' } })
  // `initI18n` registers the listener for other windows, so it must run with this bridge before
  // the push.
  await initI18n()
  push('locale', 'onChosen', 'he-IL')
  await expect.poll(() => [root.lang, root.dir]).toEqual(['he-IL', 'rtl'])
})

test('the last of several language changes wins, also when the first one is stored late', async () => {
  const storeFirst = Promise.withResolvers<boolean>()
  const writes = [storeFirst.promise, Promise.resolve(true)]
  openPageBridge({ config: { setLocale: () => writes.shift() ?? Promise.resolve(false) } })
  const first = setLocale('ja-JP')
  // Waits until the Japanese switch has begun its write. If the Korean one started earlier, the
  // first would already give up after loading its messages, and the late write would not be
  // tested.
  await expect.poll(() => writes.length).toBe(1)
  expect(await setLocale('ko-KR')).toBe(true)
  storeFirst.resolve(true)
  // The first switch finds a newer number in `lastSwitch` after its write, so it returns false and
  // applies nothing.
  expect([await first, root.lang, root.dataset.cjk]).toEqual([false, 'ko-KR', 'ko'])
})

test('a formatter is made once for equal arguments', () => {
  const options = { hour: 'numeric', timeZone: 'Asia/Tokyo' } as const
  // The copied options are another object but serialize to the same cache key.
  expect(getDateTimeFormat('de-DE', options)).toBe(getDateTimeFormat('de-DE', { ...options }))
  expect(getNumberFormat('de-DE')).toBe(getNumberFormat('de-DE'))
  expect(getNumberFormat('de-DE').format(1234.5)).toBe('1.234,5')
  expect(getNumberFormat('de-DE', { useGrouping: false }).format(1234.5)).toBe('1234,5')
})

test('times follow a change of the computer’s time zone, also on an idle screen', async () => {
  const travelTo = async (timezoneId: string): Promise<void> => {
    await cdp().send('Emulation.setTimezoneOverride', { timezoneId })
  }
  // An empty zone ends the override.
  onTestFinished(() => travelTo(''))
  const read = () => getDateTimeFormat('en-GB', { timeStyle: 'short' }).format(0)
  // The scope stands in for the lifetime of the window: stopping it ends the interval and the
  // focus listener.
  const [window, shown] = [effectScope(), computed(read)]
  onTestFinished(() => window.stop())
  window.run(followComputerZone)
  for (const [zone, time] of [
    ['Asia/Tokyo', '09:00'],
    ['Asia/Kathmandu', '05:30'],
  ] as const) {
    await travelTo(zone)
    // A direct call asks for the current zone each time, so it is right even before the change is
    // noticed.
    expect(read()).toBe(time)
    // Focus runs the check at once instead of after up to ten seconds. The second zone is the real
    // proof, since `shown` then holds a cached "09:00" that must be dropped.
    dispatchEvent(new Event('focus'))
    expect(shown.value).toBe(time)
  }
})
