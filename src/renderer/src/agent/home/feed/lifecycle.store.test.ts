/*
 * Drives the whole home store through opening, hiding, showing and closing, with fake answers for
 * the main process. The tests count requests and pending timers, because a hidden or closed home
 * must leave neither behind. Each `takeCalls` returns the calls since the previous one, so the
 * order of these calls matters.
 */
import { expect, test, vi } from 'vitest'
import { openHeldHome } from '#tests/support/store/held-home.ts'

const NOW = '2026-03-11T12:00:00Z'
const IDENTITY = { dorovId: 'ada', primaryEmail: 'ada@example.com', hasAccess: true, hasPersona: true }

test('a home that is hidden while it opens starts again once it is visible, and a closed one never does', async () => {
  let answer = Promise.withResolvers<object>()
  const { home, push, takeCalls, wait } = openHeldHome({
    now: NOW,
    answers: { homeIdentity: () => answer.promise, listAccounts: [] },
  })
  const identityCalls = () => takeCalls().filter(name => name === 'homeIdentity').length
  void home.init()
  // The second call returns at once because the first is still initializing, hence one identity
  // request.
  void home.init()
  home.pause()
  answer.resolve(IDENTITY)
  await wait(0)
  // The answer arrived while the home was hidden, so it was dropped: `initializing` is reset, but
  // no identity is stored.
  expect([identityCalls(), home.initializing, home.hasAccess]).toEqual([1, false, false])

  answer = Promise.withResolvers()
  home.resume()
  home.pause()
  // This resume starts no second request. It only clears the paused flag, so the pending answer is
  // accepted.
  home.resume()
  answer.resolve(IDENTITY)
  await wait(0)
  expect([identityCalls(), home.active, home.me?.primaryEmail]).toEqual([1, true, 'ada@example.com'])

  home.pause()
  takeCalls()
  push('mailAccountsUpdated', {
    accounts: [{ email: 'ada@example.com', displayEmail: null, platform: 'imap' }],
  })
  push('calendarEventsChanged', { action: 'create', accountEmail: null })
  await wait(60)
  // A hidden home still takes over the pushed accounts, but a calendar change loads nothing.
  expect([home.accountChips, takeCalls(), vi.getTimerCount()]).toEqual([
    [{ email: 'ada@example.com', platform: 'imap' }],
    [],
    0,
  ])
  home.resume()
  push('calendarEventsChanged', { action: 'create', accountEmail: null })
  await wait(0)
  // One load comes from resuming and one from the pushed change.
  expect(takeCalls().filter(name => name === 'listEventsCached')).toHaveLength(2)

  home.dispose()
  takeCalls()
  push('calendarEventsChanged', { action: 'create', accountEmail: null })
  await home.init()
  home.resume()
  await wait(60)
  expect([takeCalls(), vi.getTimerCount()]).toEqual([[], 0])
})

// A refusal leaves no timer, while a failed connection keeps the clock running for the stored
// to-dos.
test.each([
  ['the user has no access', { ...IDENTITY, hasAccess: false }, 'server', 0],
  ['nobody answers', undefined, 'network', 1],
])('when %s, there are no more requests until the user tries again', async (_, first, kind, timers) => {
  let identity: object | undefined = first
  const { home, takeCalls, wait } = openHeldHome({ now: NOW, answers: { homeIdentity: () => identity } })
  await home.init()
  takeCalls()
  await wait(120)
  expect([home.loadFailed, home.loadErrorKind, takeCalls(), vi.getTimerCount()]).toEqual([
    true,
    kind,
    [],
    timers,
  ])
  identity = IDENTITY
  home.retry()
  await wait(0)
  expect([home.loadFailed, home.active]).toEqual([false, true])
})
