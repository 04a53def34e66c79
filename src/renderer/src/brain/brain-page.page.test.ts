/*
 * Mounts the brain page with a faked bridge and checks what it shows for a persona, a refresh and
 * a rebuild. The page reads its persona with `getCached` and asks for a newer one with `refresh`;
 * news arrives as pushed events. `openBrainPage` serves the tests with a fixed persona, and its
 * `refreshed` promise tells when the page has asked for the first refresh. The two tests in which
 * the persona changes open a bridge of their own, whose `getCached` reads a variable.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick } from 'vue'
import type { Account } from '#shared/types/account.ts'
import type { BrainRebuildState, PersonaEnvelope } from '#shared/types/email-brain.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BrainPage from './brain-page.vue'

const ok = <Data>(data: Data) => ({ success: true, data }) as const
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The values are chosen for how they are displayed: the spaces around the name must go, 12345 gets
 * a separator, and one fact needs the singular.
 */
const READY: PersonaEnvelope = {
  status: 'ready',
  bodyMd: '',
  updatedAt: '2026-05-03T10:00:00Z',
  error: null,
  profile: {
    meta: { ownerName: ' Ada ', emailsAnalyzed: 12345, factsLearned: 1 },
    sections: [{ id: 'identity', title: 'Identity', kind: 'rows', rows: [{ id: 'a', value: 'Architect' }] }],
  },
  recentActivity: null,
  draftEditLearn: null,
}

type Options = Readonly<{
  rebuild?: BrainRebuildState | null
  startRebuild?: () => Promise<IpcResult<true>> | IpcResult<true>
}>

/**
 * `refreshed` resolves when the page calls `refresh`, and tests await it before they push events
 * or look for texts that must be missing.
 */
const openBrainPage = (persona: PersonaEnvelope | null, { rebuild = null, startRebuild }: Options = {}) => {
  const events: (readonly [name: string, properties?: unknown])[] = []
  const refreshed = Promise.withResolvers<void>()
  const { push } = openPageBridge({
    emailBrain: {
      getCached: () => ok({ persona, fetchedAt: 1, rebuild }),
      refresh: () => {
        refreshed.resolve()
        return ok(true)
      },
      rebuild: startRebuild ?? (() => ok(true)),
    },
    mail: { listAccounts: () => ok([{ email: 'ada@mail.test' }, { email: '' }] as Account[]) },
    tracking: {
      event: (name, properties) => {
        events.push([name, properties])
        return ok(true)
      },
    },
  })
  showComponent(() => h('div', { style: 'display: flex; block-size: 100vh' }, h(BrainPage)))
  return { push, refreshed: refreshed.promise, eventNames: () => events.map(([name]) => name), events }
}

test('data that could not be loaded without a network loads once there is one', async () => {
  let persona: PersonaEnvelope = { ...READY, status: 'http_error', profile: null }
  let isConnected = false
  const { push } = openPageBridge({
    emailBrain: {
      getCached: () => ok({ persona, fetchedAt: 1, rebuild: null }),
      refresh: () => {
        // While there is no connection the persona stays the failed one, so a refresh made too
        // early changes nothing.
        if (isConnected) persona = READY
        // The event carries no persona. The page has to read it again through `getCached`.
        push('emailBrain', 'onUpdated', undefined)
        return ok(true)
      },
    },
  })
  showComponent(BrainPage)
  await expect.element(page.getByText(/could not be loaded/)).toBeVisible()
  isConnected = true
  // Nothing else prompts the page here: the new network state must lead to the refresh by itself.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText('Architect')).toBeVisible()
})

test('the persona appears once the assistant has finished learning', async () => {
  // Just the intervals are faked. The waiting in `expect.element` needs the real timeouts to go
  // on.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  let persona: PersonaEnvelope = { ...READY, status: 'generating' }
  const { push } = openPageBridge({
    emailBrain: {
      getCached: () => ok({ persona, fetchedAt: 1, rebuild: null }),
      refresh: () => {
        push('emailBrain', 'onUpdated', undefined)
        return ok(true)
      },
    },
  })
  showComponent(BrainPage)
  await expect.element(page.getByText(/is learning from your mail/)).toBeVisible()
  // Changed without an event, so the page finds out only by asking again.
  persona = READY
  // Moves a minute on at once, within which the page has to have repeated its refresh.
  vi.advanceTimersByTime(60_000)
  await expect.element(page.getByText('Architect')).toBeVisible()
})

const EMPTY = 'Nothing yet. The assistant learns from the mail that you get and write.'

// Each row gives a persona, a text that must show and one that must not. The first four keep the
// full profile, so the missing `Identity` proves that the status decides before the profile does.
// Without a profile the page falls back on `bodyMd`, and shows the empty text if that is blank
// too.
test.each([
  [
    { ...READY, status: 'generating' },
    'The assistant is learning from your mail. What it finds out shows here afterwards.',
    'Identity',
  ],
  [{ ...READY, status: 'forbidden' }, 'Your account has no access to this.', 'Identity'],
  [{ ...READY, status: 'not_logged_in' }, 'Sign in again to see what the assistant has learned.', 'Identity'],
  [
    { ...READY, status: 'http_error' },
    'What the assistant has learned could not be loaded. Check your connection and open this page again.',
    'Identity',
  ],
  [{ ...READY, profile: null }, EMPTY, 'How you write'],
  [{ ...READY, profile: null, bodyMd: '## Work\n- Builds' }, 'Builds', 'How you write'],
  [READY, 'How you write', EMPTY],
  [null, 'Loading what the assistant has learned…', EMPTY],
] as const)('for the persona %j the page shows %j', async (persona, shown, hidden) => {
  const { refreshed } = openBrainPage(persona)
  await refreshed
  await expect.element(page.getByText(shown)).toBeVisible()
  // Read at once and without waiting, which is sound because the expected text is already there.
  expect(page.getByText(hidden).elements()).toEqual([])
})

test('the header shows the persona’s owner, how much mail it is based on, and that a refresh has failed', async () => {
  const { push, refreshed, events, eventNames } = openBrainPage(READY)
  await refreshed
  await expect.element(page.getByText('What the assistant has learned about Ada')).toBeVisible()
  for (const statistic of ['12,345 messages read', '1 fact', 'Updated 5/3/2026'])
    await expect.element(page.getByText(statistic)).toBeVisible()
  await expect.poll(eventNames).toContain('emailbrain_results_shown')
  // The number of categories is reported as a range, and the single row of the profile as `1`.
  expect(events.find(([name]) => name === 'emailbrain_results_shown')?.[1]).toMatchObject({
    category_count: '2-5',
    item_count: '1',
  })

  push('emailBrain', 'onRefreshState', { refreshing: false, source: 'open', error: 'HTTP 500' })
  const notice = page.getByText('Could not be updated just now.')
  await expect.element(notice).toBeVisible()
  // A new attempt starts with no error, and that takes the notice away before the result is known.
  push('emailBrain', 'onRefreshState', { refreshing: true, source: 'open', error: null })
  await expect.element(notice).not.toBeInTheDocument()
})

test('a page that says why nothing shows does not also say that it could not be updated', async () => {
  const { push, refreshed } = openBrainPage({ ...READY, status: 'forbidden' })
  await refreshed
  await expect.element(page.getByText('Your account has no access to this.')).toBeVisible()
  push('emailBrain', 'onRefreshState', { refreshing: false, source: 'open', error: 'HTTP 403' })
  // Lets Vue draw the pushed state. Without the wait the count would be right even if a second
  // notice were about to appear.
  await nextTick()
  expect(page.getByRole('status').elements()).toHaveLength(1)
})

test('a rebuild can be started, followed and ended by keyboard', async () => {
  const { push, refreshed, eventNames } = openBrainPage(READY)
  await refreshed
  const learnAnew = button('Learn anew')
  const dialog = page.getByRole('dialog')
  await learnAnew.click()
  await expect.element(dialog.getByText('ada@mail.test')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  // The focus returns to the button that opened the dialog, which is why the Enter below opens it
  // again.
  await expect.element(learnAnew).toHaveFocus()

  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  // The dialog starts on Cancel, so an Enter pressed too soon starts nothing. One step back is the
  // button that confirms.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}')
  // No state has been pushed yet; the accepted call is enough for the progress to show.
  await expect.element(page.getByRole('progressbar')).toBeVisible()
  await expect.element(learnAnew).toBeDisabled()

  // The rebuild ends without an error, and `phase` alone gives the reason that the page has to put
  // into words.
  push('emailBrain', 'onRebuildState', {
    rebuilding: false,
    phase: 'no_bound_mailbox',
    percent: null,
    error: null,
  })
  await expect.element(page.getByText('There is no mailbox to learn from. Connect one first.')).toBeVisible()
  await expect.element(page.getByRole('progressbar')).not.toBeInTheDocument()
  // The button was disabled during the rebuild and could not hold the focus, so it has to get it
  // back.
  await expect.element(learnAnew).toHaveFocus()
  // Closing the dialog with Escape counts as a cancellation, which gives the second entry.
  expect(eventNames().filter(name => name.startsWith('emailbrain_rebuild'))).toEqual([
    'emailbrain_rebuild_clicked',
    'emailbrain_rebuild_cancelled',
    'emailbrain_rebuild_clicked',
    'emailbrain_rebuild_confirmed',
  ])
})

test('a rebuild that cannot begin says so', async () => {
  // The refusal comes as the answer to the call itself, with no rebuild state pushed, so the page
  // has to read the result too.
  openBrainPage(READY, { startRebuild: () => ({ success: false, error: { message: 'no' } }) })
  await button('Learn anew').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Learn anew' }).click()
  await expect.element(page.getByText('The assistant could not learn anew. Try again later.')).toBeVisible()
  // The user can try again, as no rebuild is running.
  await expect.element(button('Learn anew')).toBeEnabled()
})
