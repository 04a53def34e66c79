/*
 * Checks the bridge's promise that a call never throws or rejects, and that a listener lives no
 * longer than its owner. Calls go through `callMain` and `callMainPlain` side by side, with a fake
 * bridge where an operation must exist and bare functions where only the outcome matters.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { callMain, callMainPlain, listenToMain } from './bridge.ts'

const refused = { message: 'Too often', code: 'rate_limited', status: 429, retryAfterMs: 500 }
/**
 * Throws a string, not an Error, so the message has to come from `String(thrown)`.
 */
const throwAtOnce = () => {
  throw 'gone'
}

test('a failure keeps its code and its extra fields, whether it is returned or thrown', async () => {
  openPageBridge({ auth: { logout: () => ({ success: false, error: refused }) } })
  const failed = { success: false, error: refused }
  expect(await callMain(main => main.auth?.logout())).toEqual(failed)
  // `Object.assign` makes the extra fields own enumerable properties of the Error, so spreading it
  // keeps them and its `code` replaces the default `ipc_error`.
  expect(await callMain(() => Promise.reject(Object.assign(new Error(), refused)))).toEqual(failed)
})

test.each([
  ['is missing', () => undefined, { code: 'ipc_unavailable' }],
  ['rejects', () => Promise.reject(new Error('gone')), { code: 'ipc_error', message: 'gone' }],
  ['throws at once', throwAtOnce, { code: 'ipc_error', message: 'gone' }],
])('an operation that %s gives a failed result', async (_, call, error) => {
  expect(await callMain(call)).toMatchObject({ success: false, error })
  expect(await callMainPlain(call)).toMatchObject({ success: false, error })
})

// Only a missing promise means an unavailable operation. What the promise resolves to is not
// judged, so even `{ success: false }` ends up as `data`.
test.each([false, null, undefined, { success: false }])('the plain answer %o is a success', async data => {
  expect(await callMainPlain(async () => data)).toEqual({ success: true, data })
})

test('a listener ends with its scope, or when it is stopped if it has none', () => {
  const { push } = openPageBridge({})
  const heard: string[] = []
  const listen = (name: string) =>
    listenToMain(main => main.window?.onMaximizeChanged(() => heard.push(name)))
  const scope = effectScope()
  scope.run(() => listen('scoped'))
  const stop = listen('free')
  // Each round pushes before it ends one listener: the first push reaches both, the second only
  // "free", and the one after the loop nobody.
  for (const end of [() => scope.stop(), stop]) {
    push('window', 'onMaximizeChanged', true)
    end()
  }
  push('window', 'onMaximizeChanged', true)
  expect(heard).toEqual(['scoped', 'free', 'free'])
})
