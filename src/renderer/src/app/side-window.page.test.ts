/*
 * Mounts the side window with a screen that is first a dialog and then plain text, and records
 * when the window asks the bridge to close it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import AppDialog from '#renderer/components/app-dialog.vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import SideWindow from './side-window.vue'

test('Ctrl+W closes the window, but not over a dialog in which the user may be writing', async () => {
  const dialog = page.getByRole('dialog')
  const closings: string[] = []
  openPageBridge({
    window: {
      close: () => {
        // Noted at the moment of the call, as the dialog may be gone by the time the list is read.
        closings.push(dialog.query() ? 'over the dialog' : 'alone')
        return { success: true, data: true }
      },
    },
  })
  const isOpen = ref(true)
  const closeDialog = () => {
    isOpen.value = false
  }
  const screen = () => (isOpen.value ? h(AppDialog, { title: 'Note', onClose: closeDialog }) : h('p', 'Mail'))
  showComponent(SideWindow, { screen })
  const press = () =>
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'w', code: 'KeyW', ctrlKey: true }))

  await expect.element(dialog).toBeVisible()
  press()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  press()
  // Had the first press closed the window, the list would begin with `over the dialog`.
  await expect.poll(() => closings).toEqual(['alone'])
})
