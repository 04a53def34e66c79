/*
 * Mounts the tab in a browser page against a fake bridge, and checks its switches by what the user
 * sees and by what reaches the bridge. Each test holds a flag that decides whether the fake
 * accepts a write, so the same action is tried first as a failure and then as a success. A failed
 * write must leave the switch where it was and show a toast.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InternalTab from './internal-tab.vue'

const toggle = (name: string) => page.getByRole('switch', { name })
const toastTexts = () => useAppToast().toasts.value.map(({ text }) => text)

test('a user who leaves the beta channel gets the public versions, and an update check runs at once', async () => {
  const events = recordCalls<[name: string, properties?: object]>()
  const channels: unknown[] = []
  let isWritable = false
  // Counted inside the answer of `update.check`, where `++checks < 0` is false each time, so no
  // update is ever offered.
  let checks = 0
  openPageBridge({
    config: {
      getUpdateChannel: () => 'beta',
      // While `isWritable` is false this answers false and records nothing. Later `push` returns
      // the new length, 1, so the answer is true.
      setUpdateChannel: channel => isWritable && channels.push(channel) > 0,
    },
    update: { check: () => ({ success: true, data: { available: ++checks < 0 } }) },
    tracking: { event: events.answer },
  })
  showComponent(InternalTab)
  const beta = toggle('Beta versions')
  await expect.element(beta).toBeChecked()
  await beta.click()
  await expect.poll(toastTexts).toHaveLength(1)
  await expect.element(beta).toBeChecked()
  isWritable = true
  await beta.click()
  await expect.element(beta).not.toBeChecked()
  // Polled, because the switch does not wait for the check.
  await expect.poll(() => checks).toBe(1)
  // One entry in each list: the refused click was neither stored nor tracked. Leaving is stored as
  // null, but tracked as `default`.
  expect([channels, events.calls]).toEqual([
    [null],
    [['settings_update_channel_changed', { channel: 'default' }]],
  ])
  await expect.element(toggle('Behave as without a network')).not.toBeInTheDocument()
})

test('the inbox tabs are unified only after a confirmation, and follow what the server has stored', async () => {
  const changes: unknown[] = []
  let isUp = false
  openPageBridge({
    mail: {
      updateUnifiedCategorySettings: ({ enabled = false }) => {
        // Recorded before the answer is chosen, so a refused request is listed too.
        changes.push(enabled)
        return isUp
          ? { success: true, data: { enabled, categories: [] } }
          : { success: false, error: { message: 'offline' } }
      },
    },
  })
  showComponent(InternalTab)
  const tabs = toggle('Same inbox tabs for all mailboxes')
  const question = page.getByRole('dialog')
  await tabs.click()
  await expect.element(question.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  expect(
    question
      .getByRole('listitem')
      .elements()
      .map(item => item.textContent?.trim()),
  ).toEqual(['Primary', 'Promotions', 'Social', 'Updates'])
  await userEvent.keyboard('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  expect(changes).toEqual([])

  const accept = async () => {
    await tabs.click()
    await question.getByRole('button', { name: 'Use these tabs' }).click()
  }
  await accept()
  await expect.poll(toastTexts).toEqual(['The inbox tabs were not changed. Try again.'])
  await expect.element(tabs).not.toBeChecked()
  isUp = true
  await accept()
  await expect.element(tabs).toBeChecked()
  expect(toastTexts()).toEqual([])
  await tabs.click()
  await expect.element(tabs).not.toBeChecked()
  // The first true is the refused request, the second the accepted one. Switching off asks no
  // question.
  expect(changes).toEqual([true, true, false])
})
