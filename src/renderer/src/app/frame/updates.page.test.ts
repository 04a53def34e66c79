/*
 * Checks the update row of the menu and the popup for a finished update. showRow mounts the row on
 * a scripted bridge and returns the recorded calls together with push, which plays the main
 * process reporting a new status. The tests alternate between pushing a status, or clicking, and
 * reading what is shown.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { NO_UPDATE } from '#tests/support/no-update.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import UpdateMenuRow from './update-menu-row.vue'
import UpdateReadyPopup from './update-ready-popup.vue'

// Also runs after a test that failed while its timers were still replaced.
afterEach(() => vi.useRealTimers())

const showRow = () => {
  const check = vi.fn(() => ({ success: true, data: { available: false } }) as const)
  const [install, openDownloadPage] = [recordCalls<[]>(), recordCalls<[entry: string]>()]
  const { push } = openPageBridge({
    app: { getVersion: () => '3.14.1' },
    update: {
      getStatus: () => NO_UPDATE,
      check,
      install: install.answer,
      openDownloadPage: openDownloadPage.answer,
    },
  })
  showComponent(UpdateMenuRow)
  return {
    check,
    installs: install.calls,
    openedPages: openDownloadPage.calls,
    // Each push is a whole status built on NO_UPDATE, so flags from an earlier push do not carry
    // over.
    push: (change: Partial<UpdateStatus>) => push('update', 'onStatus', { ...NO_UPDATE, ...change }),
  }
}

test('a manual check for updates stays visible for a moment even if it ends at once', async () => {
  const { check: askForCheck, push } = showRow()
  await expect.element(page.getByText('v3.14.1')).toBeVisible()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const check = page.getByRole('button', { name: 'Check for updates' }).element() as HTMLElement
  check.click()
  // The second click comes while the first check is running and must not ask again, as the count
  // of calls below confirms.
  check.click()
  // The check itself ends at once, yet 'Checking…' has to stay for 700 ms: it is still there at
  // 699 and gone one step later.
  await vi.advanceTimersByTimeAsync(699)
  expect(page.getByText('Checking…').elements()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(page.getByText('Up to date').elements()).toHaveLength(1)
  // The result disappears by itself 1800 ms after it was shown.
  await vi.advanceTimersByTimeAsync(1800)
  expect(page.getByText('Up to date').elements()).toEqual([])
  expect(askForCheck).toHaveBeenCalledTimes(1)

  vi.useRealTimers()
  push({ error: 'no space left' })
  await expect.element(page.getByText('Update failed')).toHaveAttribute('title', 'no space left')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => askForCheck.mock.calls).toHaveLength(2)
  // The pressed button has gone.
  await expect.poll(() => document.activeElement?.className).toBe('update-row')
})

test('the row follows an update from its download to its installation', async () => {
  const { installs, openedPages, push } = showRow()
  // Progress is rounded, 49.5 to 50, and held at 100 when the reported value goes beyond it.
  for (const [progress, shown] of [
    [49.5, '50'],
    [104, '100'],
  ] as const) {
    push({ downloading: true, progress })
    const bar = page.getByRole('progressbar', { name: 'Downloading' })
    await expect.element(bar).toHaveAttribute('aria-valuenow', shown)
  }
  push({ downloaded: true })
  await page.getByRole('button', { name: 'Install now' }).click()
  push({ downloaded: true, installing: true })
  await expect.element(page.getByRole('button', { name: 'Installing…' })).toBeDisabled()
  expect(installs).toHaveLength(1)

  // An update that needs a new installation leads to the download page, and the row names itself
  // as the place of the click.
  push({ available: true, reinstallRequired: true })
  await page.getByRole('button', { name: 'Download' }).click()
  await expect.poll(() => openedPages).toEqual([['menu_row']])
})

test('the popup offers the step that the update needs', async () => {
  const chosen: string[] = []
  const listeners = { onInstall: () => chosen.push('install'), onClose: () => chosen.push('close') }
  showComponent(UpdateReadyPopup, { version: '4.0', ...listeners })
  await expect.element(page.getByRole('dialog', { name: 'Vedovud 4.0 is ready' })).toBeVisible()
  await page.getByRole('button', { name: 'Restart' }).click()
  await page.getByRole('button', { name: 'Later' }).click()
  expect(chosen).toEqual(['install', 'close'])
  // The same popup offers the download page instead of a restart in this mode.
  showComponent(UpdateReadyPopup, { version: '4.0', mode: 'reinstall' })
  await expect.element(page.getByRole('button', { name: 'Open download page' })).toBeVisible()
})
