/*
 * Drives the dialogs for renaming and sharing through the shell store, as a page would. The first
 * test follows the keyboard through one renaming and one cancelled attempt, and counts the
 * requests that reach the bridge. The second switches between two modes and expects a dialog to
 * open in each, even if the one of the other mode was never closed.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h } from 'vue'
import { provideShellHost, type ShellHost } from '#renderer/core/shell-host.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from './agent-shell-store.ts'
import RenameConversationModal from './rename-conversation.vue'
import ShareProjectModal from './share-project.vue'

test('Enter renames the conversation to the text in the field', async () => {
  const renames = recordCalls<[Readonly<{ id: string; name: string }>]>()
  openPageBridge({ nativeAgent: { recentsRename: renames.answer } })
  showComponent(RenameConversationModal)
  const shell = useNativeAgentShellStore()
  const field = page.getByRole('textbox', { name: 'Name of the conversation' })
  shell.openRename('a', 'Bridge')
  await expect.element(field).toHaveFocus()

  // The whole old name is selected.
  await userEvent.keyboard('  ')
  // The blanks replaced the old name. A name of blanks alone cannot be saved, neither with the
  // button nor with Enter.
  await expect.element(page.getByRole('button', { name: 'Save' })).toBeDisabled()
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('橋')
  // While an input method composes a character, Enter and Escape belong to it. They must neither
  // save nor close the dialog.
  for (const key of ['Enter', 'Escape'])
    field.element().dispatchEvent(new KeyboardEvent('keydown', { key, isComposing: true, bubbles: true }))
  await expect.element(field).toBeVisible()
  expect(renames.calls).toEqual([])
  // The typed blank is trimmed: the field holds "橋 ", and the request carries "橋".
  await userEvent.keyboard(' {Enter}')
  await expect.element(field).not.toBeInTheDocument()
  expect(renames.calls).toEqual([[{ id: 'a', name: '橋' }]])

  shell.openRename('a', 'Bridge')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  // Still the one request from before, so Escape closed the dialog without renaming.
  expect(renames.calls).toHaveLength(1)
})

test('a conversation can be renamed and shared while the same dialog is left open on another screen', async () => {
  openPageBridge({})
  let frame: ShellHost | undefined
  const dialogs = defineComponent(() => {
    // Called during setup, so that both dialogs below receive this host and the test can change
    // its mode.
    frame = provideShellHost()
    return () => [h(RenameConversationModal), h(ShareProjectModal)]
  })
  showComponent(dialogs)
  const shell = useNativeAgentShellStore()
  const dialog = page.getByRole('dialog')
  for (const open of [shell.openRename, shell.openShare]) {
    for (const mode of ['mail', 'calendar'] as const) {
      if (frame) frame.activeMode.value = mode
      // A dialog left open in the previous mode must not show in this one.
      await expect.element(dialog).not.toBeInTheDocument()
      open('a', 'Bridge')
      await expect.element(dialog).toBeVisible()
    }
    // Closes the dialog of the second mode before the next kind is tried.
    await userEvent.keyboard('{Escape}')
  }
})
