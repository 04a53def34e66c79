import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { type MainProcess, readFromMain } from '#renderer/core/bridge.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import UpdateMenuRow from './update-menu-row.vue'
import UpdateReadyPopup from './update-ready-popup.vue'

afterEach(() => vi.useRealTimers())

const NOTHING_NEW: UpdateStatus = {
  checking: false,
  available: false,
  downloading: false,
  progress: 0,
  downloaded: false,
  installing: false,
  authRequired: false,
  authDeclined: false,
  reinstallRequired: false,
  readOnlyVolume: false,
}

const showRow = () => {
  openPageBridge({ app: { getVersion: () => '3.14.1' } })
  const done = async () => ({ success: true, data: true }) as const
  let push: (status: UpdateStatus) => void = () => {}
  const update = {
    getStatus: async () => NOTHING_NEW,
    onStatus: (listener: typeof push) => {
      push = listener
      return () => {}
    },
    check: vi.fn(async () => ({ success: true, data: { available: false } }) as const),
    download: vi.fn(done),
    install: vi.fn(done),
    openDownloadPage: vi.fn(done),
    moveToApplications: async () => ({ success: true, data: { moved: true } }) as const,
  } satisfies MainProcess['update']
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, {
    value: { ...readFromMain(main => main), update },
    configurable: true,
  })
  showComponent(UpdateMenuRow)
  return { update, push: (change: Partial<UpdateStatus>) => push({ ...NOTHING_NEW, ...change }) }
}

test('a check by hand can be seen even when it ends at once', async () => {
  const { update, push } = showRow()
  await expect.element(page.getByText('v3.14.1')).toBeVisible()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const check = page.getByRole('button', { name: 'Check for updates' }).element() as HTMLElement
  check.click()
  check.click()
  await vi.advanceTimersByTimeAsync(699)
  expect(page.getByText('Checking…').elements()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(page.getByText('Up to date').elements()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1800)
  expect(page.getByText('Up to date').elements()).toEqual([])
  expect(update.check).toHaveBeenCalledTimes(1)

  vi.useRealTimers()
  push({ error: 'no space left' })
  await expect.element(page.getByText('Update failed')).toHaveAttribute('title', 'no space left')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => update.check.mock.calls).toHaveLength(2)
})

test('the row follows an update from its download to its installation', async () => {
  const { update, push } = showRow()
  for (const [progress, shown] of [
    [49.5, '50'],
    [104, '100'],
  ] as const) {
    push({ downloading: true, progress })
    await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', shown)
  }
  push({ downloaded: true })
  await page.getByRole('button', { name: 'Install now' }).click()
  push({ downloaded: true, installing: true })
  await expect.element(page.getByRole('button', { name: 'Installing…' })).toBeDisabled()
  expect(update.install).toHaveBeenCalledTimes(1)

  push({ available: true, reinstallRequired: true })
  await page.getByRole('button', { name: 'Download' }).click()
  expect(update.openDownloadPage).toHaveBeenCalledWith('menu_row')
})

test('the popup asks for what the update needs', async () => {
  const chosen: string[] = []
  const listeners = { onInstall: () => chosen.push('install'), onClose: () => chosen.push('close') }
  showComponent(UpdateReadyPopup, { version: '4.0', ...listeners })
  await expect.element(page.getByRole('dialog', { name: 'Vedovud 4.0 is ready' })).toBeVisible()
  await page.getByRole('button', { name: 'Restart' }).click()
  await page.getByRole('button', { name: 'Later' }).click()
  expect(chosen).toEqual(['install', 'close'])
  showComponent(UpdateReadyPopup, { version: '4.0', mode: 'reinstall' })
  await expect.element(page.getByRole('button', { name: 'Open download page' })).toBeVisible()
})
