/*
 * Checks the signature menu in a real page, and the signing of a new message once its signatures
 * can be loaded. The menu tests mount it beside a button that toggles it, with the bridge
 * supplying the signatures and recording the tracking events. The account is a ref that a test can
 * change while the menu stays mounted. The last test mounts the whole composer instead and lets
 * the first load fail.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref, shallowRef } from 'vue'
import type { Signature } from '#shared/types/signature.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../inline-composer.vue'
import { useSignatures } from '../store/signature-store.ts'
import SignaturePickerMenu from './signature-menu.vue'

/**
 * The name and content equal the id, so one word identifies a signature in the menu, in the events
 * and in a message body.
 */
const exampleSignature = (id: string, source: Signature['source']): Signature => ({
  id,
  name: id,
  content: id,
  isDefault: false,
  source,
  appliedAccounts: [],
  isDefaultFor: [],
  createdAt: '',
  updatedAt: '',
})

/**
 * Locators look for their element when they are used, so they can be made before anything is
 * mounted.
 */
const menu = page.getByRole('listbox', { name: 'Signatures' })
const button = page.getByRole('button', { name: 'Signature' })

const showMenu = (signatures: readonly Signature[]) => {
  const events = recordCalls<[name: string, properties?: object]>()
  const data = { signatures, defaultSignatureId: 'Work', defaultSignaturePerAccount: { 'b@x.test': 'none' } }
  openPageBridge({
    tracking: { event: events.answer },
    mail: { listSignatures: () => ({ success: true, data }) },
  })
  const accountEmail = ref('a@x.test')
  const isOpen = ref(false)
  const anchorEl = shallowRef<Element | null>(null)
  const picked: string[] = []
  const toggle = () => {
    // Set at click time, because the button does not exist until the component is mounted.
    anchorEl.value = button.element()
    isOpen.value = !isOpen.value
  }
  // The open state belongs to this parent, so the menu can close only by reporting it through the
  // update event.
  showComponent(() => [
    h('button', { onClick: toggle }, 'Signature'),
    h(SignaturePickerMenu, {
      accountEmail: accountEmail.value,
      anchorEl: anchorEl.value,
      surface: 'compose',
      open: isOpen.value,
      'onUpdate:open': open => (isOpen.value = open),
      onSelect: id => picked.push(id),
    }),
  ])
  return { accountEmail, events, picked }
}

test('a picked signature is reported with where it comes from', async () => {
  const { accountEmail, events, picked } = showMenu([
    exampleSignature('Work', null),
    exampleSignature('Imported', 'gmail'),
  ])
  await button.click()
  // The mark of the default is part of the option's accessible name.
  await menu.getByRole('option', { name: 'Work Default' }).click()
  await expect.element(menu).not.toBeInTheDocument()

  accountEmail.value = 'b@x.test'
  await button.click()
  await expect.element(menu).toHaveTextContent('WorkImported')
  // The check above matches a part of the text, so a mark after the last name would slip through
  // without this one.
  await expect.element(menu).not.toHaveTextContent('Default')
  // End moves to the last option, Imported, and Enter picks it.
  await userEvent.keyboard('{End}{Enter}')
  await expect.element(button).toHaveFocus()
  expect(picked).toEqual(['Work', 'Imported'])
  const surface = 'compose'
  // A signature without a source is reported as custom. Whether it is the default is judged for
  // the current account.
  expect(events.calls).toEqual([
    ['compose_signature_opened', { count: 2, surface }],
    ['compose_signature_selected', { provider: 'custom', is_default: true, surface }],
    ['compose_signature_opened', { count: 2, surface }],
    ['compose_signature_selected', { provider: 'gmail', is_default: false, surface }],
  ])
})

test('without signatures nothing opens', async () => {
  const { events } = showMenu([])
  await button.click()
  // Waiting for the event comes first: the menu is also absent before the click has taken effect,
  // so its absence alone would prove nothing.
  await expect
    .poll(() => events.calls)
    .toEqual([['compose_signature_opened', { count: 0, surface: 'compose' }]])
  await expect.element(menu).not.toBeInTheDocument()
})

test('a message that was begun without a network is signed once the servers answer', async () => {
  // Read on each call, so the same bridge fails at first and succeeds later.
  let isOnline = false
  const data = {
    signatures: [exampleSignature('Work', null)],
    defaultSignatureId: 'Work',
    defaultSignaturePerAccount: {},
  }
  const { push } = openPageBridge({
    mail: {
      listSignatures: () =>
        isOnline ? { success: true, data } : { success: false, error: { message: 'offline' } },
    },
  })
  showComponent(InlineComposer, { mode: 'new', accounts: [exampleAccount('gmail', [])] })
  // The first load must have failed before the network returns. Otherwise it could succeed by
  // itself, and the test would not show that loading is tried again.
  await expect.poll(() => useSignatures().error).toBe('offline')
  isOnline = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByRole('textbox', { name: 'Message', exact: true })).toHaveTextContent('Work')
})
