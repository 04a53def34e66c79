/*
 * Checks that what a user scope starts is tied to the session and not to the component that
 * started it. Both tests create the scope outside any effect scope, act through it, push
 * `onLoggedOut` and look at what still happens afterwards.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { isolate } from './i18n/isolate.ts'
import { useAppToast } from './toasts.ts'
import { useUserScope } from './user-scope.ts'

test('timers and listeners outlive the component that started them, but end with the user’s session', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { push } = openPageBridge({})
  const user = useUserScope()
  const heard: string[] = []
  const component = effectScope()
  component.run(() => {
    user.listen(main => main.mail?.onAccountsChanged(() => heard.push('push')))
    for (const delayMs of [10, 20]) user.setTimeout(() => heard.push(`timer ${delayMs}`), delayMs)
  })
  component.stop()
  const passTime = () => {
    push('mail', 'onAccountsChanged', undefined)
    vi.advanceTimersByTime(10)
  }

  // Taken before the sign-out, so it fails afterwards, while a fence taken then belongs to the new
  // generation and passes.
  const isFirstUser = user.fence()
  passTime()
  push('auth', 'onLoggedOut', { reason: 'session_invalid' })
  // The 20 ms timer would be due now, but the sign-out has cleared it and ended the listener, so
  // nothing more is heard.
  passTime()
  expect(heard).toEqual(['push', 'timer 10'])
  expect([isFirstUser(), user.fence()()]).toEqual([false, true])
})

test('a failure is shown to the user whose action failed, and never to the next one', () => {
  const { push } = openPageBridge({})
  const user = useUserScope()
  const { toasts } = useAppToast()
  const shown = () => toasts.value.map(({ text, subtext }) => `${text} ${subtext ?? ''}`.trim())

  const tellLate = user.prepareFailure()
  user.prepareFailure('Plans')('common.error', 'Not saved')
  expect(shown()).toEqual([`Not saved ${isolate('Plans')}`])
  push('auth', 'onLoggedOut', { reason: 'session_invalid' })
  tellLate('common.error', 'Too late')
  expect(shown()).toEqual([])
})
