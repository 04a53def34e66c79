/*
 * Mounts the mailbox picker with one connected account and a choice that also lists a disconnected
 * one, then unticks the latter. The render function reads the ref, so each update of the choice is
 * passed back to the picker.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { MailboxChoice } from './mailbox-choice.ts'
import MailboxesPicker from './mailboxes-picker.vue'

test('the focus stays in the list when a disconnected mailbox is removed', async () => {
  const choice = ref<MailboxChoice>(['gmail-ada@x.example', 'imap-old@x.example'])
  showComponent(() =>
    h(MailboxesPicker, {
      accounts: [{ id: 'gmail-ada@x.example', displayEmail: 'ada@x.example' }],
      modelValue: choice.value,
      'onUpdate:modelValue': chosen => (choice.value = chosen),
    }),
  )
  const disconnected = page.getByRole('checkbox', { name: /old@x.example/ })
  await disconnected.click()
  // Only the choice kept this row alive, so its focused checkbox disappears with it.
  await expect.element(disconnected).not.toBeInTheDocument()
  await expect.element(page.getByRole('checkbox', { name: 'All mailboxes' })).toHaveFocus()
  expect(choice.value).toEqual(['gmail-ada@x.example'])
})
