/*
 * Signs out with each combination of lost words and waiting mail, first refusing and then
 * accepting the questions. It compares the titles of the questions and the events of the auth
 * service, which show whether the sign-out took place.
 */
import { expect, test } from 'vitest'
import { envProvider } from '#main/foundation/env-provider.ts'
import type { FlushResult } from '#main/foundation/quit-draft-flush.ts'
import type { QuitLoss } from '#shared/bridge/page-messages.ts'
import { openAuthWorld } from '#tests/support/auth-world.ts'
import { authHandlers } from './auth-handlers.ts'

const ASKED = {
  draft: 'Your draft could not be saved.',
  send: 'The message has not been sent yet.',
  unsent: 'Sign out before all mail is sent?',
}

// Accepting the loss of an unsent message also covers waiting mail, so "send" with unsent mail
// asks once. A lost draft does not cover it, so that row expects two questions.
test.each<[loss: QuitLoss | null, hasUnsentMail: boolean, asked: readonly string[]]>([
  [null, false, []],
  [null, true, [ASKED.unsent]],
  ['send', false, [ASKED.send]],
  ['send', true, [ASKED.send]],
  ['draft', true, [ASKED.draft, ASKED.unsent]],
])('a sign-out that leaves %j, and unsent mail %j, asks first', async (loss, hasUnsentMail, asked) => {
  const { auth, events } = (await openAuthWorld()).start()
  const questions: string[] = []
  // Button 1 refuses and button 0 accepts.
  let answer = 1
  const { logout } = authHandlers({
    auth,
    environment: envProvider,
    sessionRestored: async () => {},
    mailService: { finishForSignOut: async mayLeave => !hasUnsentMail || mayLeave() },
    appWindows: {
      flushDrafts: async () => ({ loss }) as FlushResult,
      async showMessageBox({ title }) {
        questions.push(title)
        return { button: answer, checked: false }
      },
    },
  })
  // Where nothing is asked, nothing can be refused, and the first attempt would already sign the
  // user out.
  if (asked.length > 0) {
    expect(await logout()).toMatchObject({ success: false })
    // The first refusal ends the attempt, so a second question is not reached. Emptying the list
    // leaves only the accepted round for the last check.
    expect([events, questions.splice(0)]).toEqual([[], asked.slice(0, 1)])
  }
  answer = 0
  expect(await logout()).toEqual({ success: true, data: true })
  expect(events).toMatchObject([['Logout', { reason: 'user_initiated' }]])
  expect(questions).toEqual(asked)
})
