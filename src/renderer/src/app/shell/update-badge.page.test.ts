/*
 * Mounts the navigation rail in a browser page with a faked bridge and checks what it offers for
 * an update, and what a click or key then does. `showRail` starts the rail with one status and
 * returns the lists in which the bridge calls are recorded, along with `push` for later statuses.
 * The tests move the rail from state to state with `push`, then read the popup, the dot and the
 * lists. The locators are shared by the tests and look up their element again at each use, so they
 * follow the rail that is mounted at the time.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { NO_UPDATE } from '#tests/support/no-update.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import NavRail from './nav-rail.vue'

/**
 * `downloaded` alone makes this the `ready` offer; the variant below turns it off and sets
 * `authRequired`, which makes it `auth`.
 */
const READY = { ...NO_UPDATE, available: true, version: '4.0', progress: 100, downloaded: true }
const NEEDS_ADMINISTRATOR = { ...READY, downloaded: false, authRequired: true }

const showRail = (status: UpdateStatus) => {
  const events = recordCalls<[name: string, properties: object]>()
  const [install, download] = [recordCalls<[]>(), recordCalls<[]>()]
  const openDownloadPage = recordCalls<[entry: string]>()
  const { push } = openPageBridge({
    tracking: { event: events.answer },
    update: {
      getStatus: () => status,
      install: install.answer,
      download: download.answer,
      openDownloadPage: openDownloadPage.answer,
    },
  })
  showComponent({
    setup: () => () =>
      h('div', { style: { blockSize: '100vh', background: 'var(--color-frame)' } }, [h(NavRail)]),
  })
  return {
    events: events.calls,
    installs: install.calls,
    downloads: download.calls,
    openedPages: openDownloadPage.calls,
    // A change is laid over the first status, not over the one pushed before. After `push({
    // installing: true })`, a `push({ error })` therefore also sets `installing` back, which is
    // how an installation ends here.
    push: (change: Partial<UpdateStatus>) => push('update', 'onStatus', { ...status, ...change }),
  }
}

const { toasts } = useAppToast()
/**
 * Matches the account's popup as well, so a test that has to tell them apart asks for the dialog
 * by name.
 */
const popup = page.getByRole('dialog')
const dot = page.getByRole('button', { name: /^Update/ })
const press = (name: string) => popup.getByRole('button', { name, exact: true }).click()

test('a postponed popup opens again by a click on the dot, or for a newer version', async () => {
  const { events, installs, push } = showRail(READY)
  await expect.element(page.getByRole('dialog', { name: 'Vedovud 4.0 is ready' })).toBeVisible()
  const account = page.getByRole('button', { name: 'Account', exact: true })
  await account.click()
  // The account's popup takes the place of the update's without counting as a dismissal: the
  // events below hold none for it.
  await expect.element(page.getByRole('dialog', { name: 'Account' })).toBeVisible()
  await expect.element(page.getByRole('dialog', { name: 'Vedovud' })).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')

  await press('Later')
  // A new status with the same version must not bring the popup back, as the version is still the
  // one it was closed for.
  push({ checking: true })
  await expect.element(popup).not.toBeInTheDocument()
  await expect.element(account).toHaveFocus()
  await account.hover()
  await expect.element(page.getByText('Update to Vedovud 4.0')).toBeVisible()
  await dot.click()
  await press('Later')
  // 4.1 differs from the closed 4.0, so the popup returns without a click.
  push({ version: '4.1' })
  await expect.element(page.getByRole('dialog', { name: 'Vedovud 4.1 is ready' })).toBeVisible()
  await press('Restart')
  await expect.poll(() => installs).toHaveLength(1)
  // The popup for 4.1 adds no second `update_prompt_shown`, because that event is reported once
  // and not per version.
  expect(events).toEqual([
    ['update_prompt_shown', { version: '4.0', mode: 'ready' }],
    ['update_prompt_dismissed', { version: '4.0', mode: 'ready' }],
    ['update_prompt_reopened', { version: '4.0' }],
    ['update_prompt_dismissed', { version: '4.0', mode: 'ready' }],
    ['update_prompt_restart_clicked', { version: '4.1' }],
  ])
})

test('a user who has started an installation is told when it fails', async () => {
  const { push } = showRail(READY)
  await press('Restart')
  push({ installing: true })
  // A downloaded update stays on offer while it installs, so the popup cannot tell the user of a
  // failure. The toast has to.
  await expect.element(popup).toBeVisible()
  push({ error: 'The update cannot be installed' })
  await expect
    .poll(() => toasts.value.map(({ tone, text }) => [tone, text]))
    .toEqual([['error', 'Update failed']])
  // The same error without an installation before it, as after a mere check, must not raise a
  // second toast.
  push({ checking: true, error: 'The update cannot be installed' })
  await expect.element(popup).toBeVisible()
  expect(toasts.value).toHaveLength(1)
})

test('the popup can be closed, opened again and accepted by keyboard alone', async () => {
  const { installs } = showRail(READY)
  await expect.element(popup).toBeVisible()
  page.getByRole('button', { name: 'Account', exact: true }).element().focus()
  await userEvent.tab()
  await expect.element(dot).toHaveFocus()
  // One step from the dot leads to the button that closes the popup, and two steps, further down,
  // to the one that installs.
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(popup).not.toBeInTheDocument()
  await expect.element(dot).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(popup).toBeVisible()
  await userEvent.tab()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => installs).toHaveLength(1)
})

test('the administrator’s password is requested only after a click, and after a refusal again by a click on the dot', async () => {
  // Without a version the events say `unknown`, and closing the popup is remembered under that
  // word too.
  const { events, downloads, push } = showRail({ ...NEEDS_ADMINISTRATOR, version: undefined })
  await press('Install')
  await expect.poll(() => downloads).toHaveLength(1)
  push({ downloading: true })
  await expect.element(dot).not.toBeInTheDocument()
  // `downloading` is back at its first value here, so there is an offer again. A declined one
  // keeps the dot but not the popup.
  push({ authDeclined: true })
  await expect.element(dot).toBeVisible()
  await expect.element(popup).not.toBeInTheDocument()
  // After a refusal the dot starts the download itself instead of opening the popup, hence the
  // entry `badge`.
  await dot.click()
  await expect.poll(() => downloads).toHaveLength(2)
  expect(events).toEqual([
    ['update_prompt_shown', { version: 'unknown', mode: 'auth' }],
    ['update_auth_prompt_accepted', { version: 'unknown', entry: 'popup' }],
    ['update_auth_prompt_accepted', { version: 'unknown', entry: 'badge' }],
  ])
})

test('the account button has the focus when a download closes the popup', async () => {
  const { downloads, push } = showRail(NEEDS_ADMINISTRATOR)
  const install = popup.getByRole('button', { name: 'Install', exact: true })
  await expect.element(install).toBeVisible()
  install.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => downloads).toHaveLength(1)
  // The focused button goes away with the popup, and the dot is gone as well while the download
  // runs, so the focus needs another place in the rail.
  push({ downloading: true })
  await expect.element(page.getByRole('button', { name: 'Account', exact: true })).toHaveFocus()
})

test('the download page opens for a user who has to install by hand', async () => {
  const { openedPages, push } = showRail({ ...NEEDS_ADMINISTRATOR, reinstallRequired: true })
  await press('Open download page')
  // The status has not changed; the popup is gone because opening the page also closes it for this
  // version.
  await expect.element(popup).not.toBeInTheDocument()
  push({ authDeclined: true })
  await dot.click()
  await expect.poll(() => openedPages).toEqual([['popup'], ['badge']])
})

test.each([
  ['a place where nothing can be replaced', { ...READY, readOnlyVolume: true }],
  ['a download that has yet to begin', { ...READY, downloaded: false }],
  ['an installation', { ...NEEDS_ADMINISTRATOR, installing: true }],
])('nothing is offered during %s', async (_name, status) => {
  // Starts with an offer and waits for its dot. Otherwise the dot could be missing merely because
  // the rail has not been drawn yet.
  const { push } = showRail(READY)
  await expect.element(dot).toBeVisible()
  push(status)
  await expect.element(dot).not.toBeInTheDocument()
  await expect.element(popup).not.toBeInTheDocument()
})
