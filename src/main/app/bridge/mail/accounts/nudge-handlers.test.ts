/*
 * Records a nudge for one user and then opens the mailbox for another, to show that the entries
 * are kept per user and that handlers built once follow the change.
 */
import { expect, test } from 'vitest'
import type { PlatformWindow } from '#platform/window-types.ts'
import { QUIET_MAILBOX } from '#tests/support/mailbox/open-accounts.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { nudgeHandlers } from './nudge-handlers.ts'

const WINDOW = {} as PlatformWindow

test('the nudge for IMAP accounts is counted only for the signed-in user', async () => {
  const { api, service, clock, open } = await openMailbox(QUIET_MAILBOX)
  const handlers = nudgeHandlers({ emailApi: api, mailService: service })
  const shown = { verdict: 'pending', shownCount: 1, lastShownAt: clock.now() }
  expect(await handlers.recordImapAwarenessShown(WINDOW, 'naver')).toMatchObject({ data: shown })
  // Changes the verdict alone; the count and the time of the last showing stay.
  await handlers.recordImapAwarenessVerdict(WINDOW, 'naver', 'connected')
  expect(await handlers.getImapAwarenessEntry(WINDOW, 'naver')).toMatchObject({
    data: { ...shown, verdict: 'connected' },
  })

  // The same handlers are used on, so they must read the user id at each call. A user without an
  // entry gets null, not an error.
  await open('next')
  expect(await handlers.getImapAwarenessEntry(WINDOW, 'naver')).toEqual({ success: true, data: null })
})
