/*
 * Drives the sender name field in a real page, with an account that can change under it as if the
 * server had sent a new one. Saves are collected in a list, so a test can tell one save from none
 * or from two. Enter, Tab and unmounting must store a changed name, while Escape and an unchanged
 * field must store nothing. The last test covers the texts shown for mailboxes without a name of
 * their own.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref, shallowRef } from 'vue'
import type { Account } from '#shared/types/account.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import SenderNameField from './sender-name-field.vue'

const field = page.getByRole('textbox', { name: 'Sender name' })

const showField = (provider: 'gmail' | 'outlook' | 'imap', names: Partial<Account>) => {
  const account = shallowRef<Account>({ ...exampleAccount(provider, []), ...names })
  const saves: string[] = []
  const isShown = ref(true)
  const onSave = (name: string) => void saves.push(name)
  // Both refs are read while rendering, so `hide` unmounts the field and `store` hands it a new
  // account.
  showComponent(() => isShown.value && h(SenderNameField, { account: account.value, busy: false, onSave }))
  return {
    saves,
    hide: () => (isShown.value = false),
    /** Changes the name as the server reports it. */
    store: (senderName: string | null) => (account.value = { ...account.value, senderName }),
  }
}

test('a name is saved with single spaces, and the provider’s name replaces an empty one', async () => {
  const { saves, store } = showField('gmail', { senderName: 'Ada', defaultSenderName: 'Ada Lindholm' })
  await field.fill('  Ada   L. ')
  await expect.element(page.getByText('Recipients see Ada L. <gmail@mail.test>')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toHaveValue('Ada L.')
  await expect.element(field).not.toHaveFocus()
  store('Ada L.')
  // A lone space counts as empty: the preview falls back to the provider's name, and the saved
  // value is an empty string.
  await field.fill(' ')
  await expect.element(page.getByText('Recipients see Ada Lindholm <gmail@mail.test>')).toBeVisible()
  await userEvent.tab()
  // Enter also takes the focus away, yet it leaves one entry: "  Ada   L. " became "Ada L." and
  // was not saved again on blur.
  expect(saves).toEqual(['Ada L.', ''])
})

test('Escape restores the saved name, and does not reach the window', async () => {
  const { saves } = showField('imap', { senderName: 'Ada' })
  const heard: string[] = []
  const listen = ({ key }: KeyboardEvent) => void heard.push(key)
  // Listens on the body, which a key press in the field passes on its way to the window.
  document.body.addEventListener('keydown', listen)
  await field.fill('Bea')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('Ada')
  await expect.element(field).not.toHaveFocus()
  expect([saves, heard]).toEqual([[], []])
  document.body.removeEventListener('keydown', listen)
})

test('a name from another device does not replace typed text, and an untouched field does not undo it', async () => {
  const { saves, store, hide } = showField('gmail', { senderName: 'Ada' })
  await field.click()
  // The field has focus but holds no typed text, so it takes the new name. Leaving it must not
  // send the old "Ada" back.
  store('Ada L.')
  await expect.element(field).toHaveValue('Ada L.')
  await userEvent.tab()
  expect(saves).toEqual([])
  await field.fill('Bea')
  // Now there is typed text, which outranks the name from the server.
  store('Ada Lindholm')
  await expect.element(page.getByText(/Recipients see Bea/)).toBeVisible()
  // Unmounting without Enter or Tab still has to save what was typed.
  hide()
  await expect.element(field).not.toBeInTheDocument()
  expect(saves).toEqual(['Bea'])
})

// In the third case the mailbox has "Own" stored, but for Outlook the provider's name is shown
// instead.
test.for([
  ['gmail', {}, 'Recipients see your Google name <gmail@mail.test>'],
  ['imap', {}, 'Recipients see imap@mail.test'],
  ['outlook', { senderName: 'Own', defaultSenderName: 'Ada Lindholm' }, 'Ada Lindholm'],
  ['outlook', {}, 'outlook@mail.test'],
] as const)('without a name of its own a mailbox at %s, %o, shows "%s"', async ([provider, names, text]) => {
  showField(provider, names)
  await expect.element(page.getByText(text, { exact: true })).toBeVisible()
  // Outlook gets only the text and no input, while the other two keep their one text box.
  expect(field.elements()).toHaveLength(provider === 'outlook' ? 0 : 1)
})
