/*
 * Shows the signature settings and a single signature card in a browser, with a bridge whose
 * replies each test supplies. The tests act through roles and visible names, as a user or a screen
 * reader would. Replies are changed in two ways: a variable that the bridge reads at every call
 * stands for changes on the server, and a promise that the test resolves itself holds a reply
 * back, so that the state in between can be checked.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { Signature } from '#shared/types/signature.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import SignatureCard from './signature-card.vue'
import SignatureSettings from './signatures-tab.vue'

const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Neither address belongs to an account that the tests pass to the settings, so a save that drops
 * unknown addresses would be noticed.
 */
const APPLIED = { appliedAccounts: ['gone@mail.test', 'second@mail.test'] }
const signature: Signature = {
  ...{ id: 'old', name: 'Old', content: 'Mara', source: null, ...APPLIED },
  ...{ isDefault: true, isDefaultFor: [], createdAt: '', updatedAt: '' },
}
/**
 * The account has explicitly no default, which is different from having no entry; the form must
 * show it as “No signature”.
 */
const defaultSignaturePerAccount = { 'gmail@mail.test': 'none' }
/**
 * Serves as the reply both to listing and to changing. Tests that need another list copy it and
 * replace the signatures.
 */
const answer = {
  success: true,
  data: { signatures: [signature], defaultSignatureId: 'old', defaultSignaturePerAccount },
} as const

test('the default signature of an account is not replaced before it is known, or after the account is removed', async () => {
  const changes = recordCalls<[id: string, patch: object]>()
  // Holds the list back until the test resolves it, so the page can be seen while the defaults are
  // still unknown.
  const list = Promise.withResolvers<void>()
  openPageBridge({
    mail: {
      listSignatures: () => list.promise.then(() => answer),
      updateSignature(id, patch) {
        changes.answer(id, patch)
        return answer
      },
    },
  })
  showComponent(SignatureSettings, { accounts: [exampleAccount('gmail', [])] })
  // Opened now, the form could not know about the stored “none” and might offer something else to
  // save.
  await expect.element(button('Default of each mailbox')).toBeDisabled()
  list.resolve()
  await button('Default of each mailbox').click()
  await expect.element(page.getByRole('combobox')).toHaveDisplayValue('No signature')
  await button('Cancel').click()

  await button('More options: Old').click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  // The address is still offered and selected, although the only account in the settings is
  // another one.
  await expect.element(page.getByRole('combobox')).toHaveDisplayValue('gone@mail.test')
  await button('Save').click()
  // The save runs after the click, so the recorded calls are polled. Both stored addresses must be
  // in the patch.
  await expect.poll(() => changes.calls).toEqual([['old', expect.objectContaining(APPLIED)]])
})

test('a signature that another device deletes while it is edited here is saved as a new one', async () => {
  const created = recordCalls<[content: object]>()
  // The bridge reads this variable at each call, so a new value acts like a change made on another
  // device.
  let signatures = [signature]
  openPageBridge({
    mail: {
      listSignatures: () => ({ ...answer, data: { ...answer.data, signatures } }),
      updateSignature: () => ({ success: false, error: { message: 'Gone' } }),
      createSignature(content) {
        created.answer(content)
        return answer
      },
    },
  })
  showComponent(SignatureSettings, { accounts: [] })
  await button('More options: Old').click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  signatures = []
  // The first save tries to update the signature and is refused, which shows the alert and keeps
  // the form open. The second one creates it, because the signature is no longer in the list.
  await button('Save').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  await button('Save').click()
  await expect.element(button('Save')).not.toBeInTheDocument()
  // The new signature keeps the name and the addresses of the deleted one.
  expect(created.calls).toEqual([[expect.objectContaining({ name: 'Old', ...APPLIED })]])
})

test('the error that a signature could not become the default disappears once it is', async () => {
  let isDown = true
  const signatures = [signature, { ...signature, id: 'new', name: 'New', isDefault: false }]
  openPageBridge({
    mail: {
      listSignatures: () => ({ ...answer, data: { ...answer.data, signatures } }),
      updateSignature: () => (isDown ? { success: false, error: { message: 'down' } } : answer),
    },
  })
  showComponent(SignatureSettings, { accounts: [] })
  const { toasts } = useAppToast()
  // In the first round the change is refused and one toast appears. Then the server answers again,
  // so the second round succeeds and must leave no toast.
  for (const count of [1, 0]) {
    await button('More options: New').click()
    await page.getByRole('menuitem', { name: 'Make default' }).click()
    await expect.poll(() => toasts.value).toHaveLength(count)
    isDown = false
  }
})

test('Escape closes the form, and the next one starts empty', async () => {
  openPageBridge({ mail: { listSignatures: () => answer } })
  showComponent(SignatureSettings, { accounts: [] })
  await button('New signature').click()
  // A locator looks the field up at each use, so it also finds the field of the second form.
  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('Work')
  await userEvent.keyboard('{Escape}')
  await expect.element(name).not.toBeInTheDocument()
  await button('New signature').click()
  // The typed “Work” must not survive the form that was closed.
  await expect.element(name).toHaveValue('')
})

test('the settings show changes from another device when the user returns to them', async () => {
  let signatures = [signature]
  openPageBridge({
    mail: { listSignatures: () => ({ ...answer, data: { ...answer.data, signatures } }) },
  })
  showComponent(SignatureSettings, { accounts: [] })
  // The preview is exposed as an image that is named by the text of the signature, so its content
  // is found by role and name.
  await expect.element(page.getByRole('img', { name: 'Mara' })).toBeVisible()
  signatures = [{ ...signature, content: 'Grace' }]
  // Simulates the return to the window, which makes the settings ask for the list again.
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByRole('img', { name: 'Grace' })).toBeVisible()
})

test('the import button keeps the focus during the import', async () => {
  // Keeps the import running until the test has checked the button.
  const asked = Promise.withResolvers<void>()
  openPageBridge({
    mail: {
      listSignatures: () => answer,
      syncGmailSignatures: () =>
        asked.promise.then(() => ({ success: true, data: { signatures: [], count: 0 } })),
    },
  })
  showComponent(SignatureSettings, { accounts: [exampleAccount('gmail', [])] })
  const opener = button('Import')
  await opener.click()
  await page.getByRole('menuitem', { name: 'gmail@mail.test' }).click()
  await expect.element(opener).toHaveAttribute('aria-busy', 'true')
  // A button that was disabled during the import would lose the focus, so the running import is
  // announced through aria-busy instead.
  await expect.element(opener).toHaveFocus()
  asked.resolve()
  await expect.element(page.getByText('This mailbox has no signature to import.')).toBeVisible()
})

test('the focus moves on when a button disappears after its work', async () => {
  // One switch for both requests, so the list and the promotional line fail together at first and
  // each shows its own retry button.
  let isDown = true
  const refusal = { success: false, error: { message: 'offline' } } as const
  openPageBridge({
    auth: { getSession: () => ({ gkVedovudSignatureInject: true }) as never },
    mail: {
      listSignatures: () => (isDown ? refusal : answer),
      getPromoSignatureSettings: () => (isDown ? refusal : { success: true, data: { enabled: true } }),
      deleteSignature: () => ({ success: true, data: { ...answer.data, signatures: [] } }),
    },
  })
  showComponent(SignatureSettings, { accounts: [exampleAccount('gmail', [])] })
  // Two alerts are on the page, so a retry button is found through the message of its alert.
  const retry = (message: string) => page.getByRole('alert').filter({ hasText: message }).getByRole('button')
  await expect.element(retry('The signatures')).toBeVisible()
  await expect.element(retry('this line')).toBeVisible()
  isDown = false
  await retry('The signatures').click()
  // The retry button vanishes with its alert. Without a new target the focus would fall back to
  // the page, and a keyboard user would lose the place.
  await expect.element(button('New signature')).toHaveFocus()
  await retry('this line').click()
  // The line has loaded now, so its switch takes the focus from the second retry button.
  await expect.element(page.getByRole('switch')).toHaveFocus()

  await button('More options: Old').click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  // The deleted card takes its menu button along, so the focus goes to a button that remains.
  await expect.element(button('New signature')).toHaveFocus()
})

test('a screen reader reads the name of a signature that has no text', async () => {
  // The content is a picture without alternative text, so nothing in it can name the preview and
  // the name of the signature has to.
  const logo = '<img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">'
  showComponent(SignatureCard, { signature: { ...signature, content: logo } })
  await expect.element(page.getByRole('img', { name: 'Old' })).toBeVisible()
})

// The long name has 20 characters repeated 20 times, 400 in all, enough to push the menu out of
// place if the name did not give way.
test.each(['Old', 'The one for clients '.repeat(20)])(
  'the menu stands at the end of the card of “%s”',
  name => {
    showComponent(SignatureCard, { signature: { ...signature, name } })
    const menu = page.getByRole('button').element()
    const endOf = (element: Element | null | undefined) => element?.getBoundingClientRect().right ?? 0
    // Compares the right edges of the card and the button, with fewer than 10 pixels allowed
    // between them.
    expect(endOf(menu.closest('li')) - endOf(menu)).toBeLessThan(10)
  },
)
