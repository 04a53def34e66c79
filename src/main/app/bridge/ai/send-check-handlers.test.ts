/*
 * Checks which users may review a message or manage the rules, and which code a refusal carries.
 * `openHandlers` joins the real service and a local backend with stubs that read one `user`
 * object, so a test changes a field of it to change the situation for the next call. Counting the
 * backend's requests shows which refusals happen before the network is used.
 */
import { expect, test } from 'vitest'
import { SendCheckService } from '#main/ai/send-check/service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { DogfoodPrefs } from '#shared/config/preference-keys.ts'
import { DEFAULT_SEND_CHECK_MODEL as MODEL } from '#shared/send-check/constants.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { message } from '#tests/support/send-check/example-records.ts'
import { sendCheckHandlers } from './send-check-handlers.ts'

const openHandlers = async () => {
  const { auth, environment, backend } = await openMailApi()
  const user = {
    sessionId: auth.getSessionId() as string | null,
    gate: 'enabled' as 'enabled' | 'disabled' | 'unknown',
    prefs: {} as DogfoodPrefs,
    isDogfood: true,
    isOnline: true,
    /** Called when the backend is asked about the user. */
    onLookUp: () => {},
  }
  // The service and the handlers share this access, so both see a session change at once.
  const access = { getSessionId: () => user.sessionId }
  const handlers = sendCheckHandlers({
    sendCheck: new SendCheckService({ auth: access, environment }),
    auth: access,
    userInfo: {
      getSendCheckGate: () => user.gate,
      getUserCenterInfo: async () => {
        // Runs in the middle of the lookup, which lets a test swap the user after the handler has
        // read the first session.
        user.onLookUp()
        return { isDogfood: user.isDogfood } as UserCenterInfo
      },
    },
    config: { getDogfoodPrefs: () => user.prefs },
    mailService: { isOnline: () => user.isOnline },
  })
  const window = {} as PlatformWindow
  return {
    user,
    backend,
    review: (model = MODEL) => handlers.review(window, 'review', message, model),
    getRules: () => handlers.getRules(),
  }
}

test('a refused review gives the composer a code that it knows', async () => {
  const { user, backend, review } = await openHandlers()
  // The message of these failures is the code itself, so one value gives both.
  const failureOf = (code: string, more = {}) => ({ success: false, error: { message: code, code, ...more } })
  expect(await review()).toMatchObject({ success: true, data: { model: 'Scripted sample, no model' } })

  // A gate that is not yet known gets another code than one that is closed.
  user.gate = 'unknown'
  expect(await review()).toEqual(failureOf('send_check_unavailable'))
  user.gate = 'disabled'
  expect(await review()).toEqual(failureOf('send_check_not_enabled'))
  // The preference can switch the check off although the gate is open. With no preference set, as
  // in the first review, it counts as on.
  Object.assign(user, { gate: 'enabled', prefs: { 'vedovud-send-check-enabled': false } })
  expect(await review()).toEqual(failureOf('send_check_not_enabled'))
  Object.assign(user, { prefs: {}, isOnline: false })
  expect(await review()).toEqual(failureOf('send_check_network'))
  user.isOnline = true

  const reviews = 'POST /api/vu-zodar/send-check'
  backend.faults.plan(reviews, { answer: { status: 507 } })
  const requestId = expect.stringMatching(/./)
  expect(await review()).toEqual(failureOf('send_check_capacity', { status: 507, requestId }))
  // A model that the service does not accept is refused without a request. This shows in the count
  // at the end: only the first review and the one with the 507 were sent.
  expect(await review('another')).toEqual(failureOf('send_check_unknown'))
  user.sessionId = null
  expect(await review()).toEqual(failureOf('send_check_authentication'))
  expect(backend.requests.to(reviews)).toHaveLength(2)
})

test('only internal users can manage rules, and only the user who has asked gets the result', async () => {
  const { user, backend, getRules } = await openHandlers()
  const refusal = { success: false, error: { message: 'send_check_not_enabled' } }
  expect(await getRules()).toMatchObject({ success: true, data: { overrides: {} } })
  user.isDogfood = false
  expect(await getRules()).toEqual(refusal)
  user.isDogfood = true
  // The lookup still says that the user is internal, so this refusal comes from the changed
  // session alone.
  user.onLookUp = () => {
    user.sessionId = 'next user'
  }
  expect(await getRules()).toEqual(refusal)
  // Only the first call got as far as the server.
  expect(backend.requests.to('GET /api/vu-zodar/send-check/rules')).toHaveLength(1)
})
