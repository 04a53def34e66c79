/*
 * Mounts the card that asks for a mailbox and the button that offers the connection later, and
 * checks how both work with the store. A press sets the store's open target, the test plays the
 * form by calling `cards.resolve`, and the component whose call id matches turns the outcome into
 * events for its parent. Outcomes also reach sessionStorage, so a component that is mounted again
 * can pick up what happened meanwhile.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useImapAgentCardStore } from '../imap-agent-card.ts'
import { persistConnectAgainTold } from './card-records.ts'
import ImapConnectAgain from './imap-connect-again.vue'
import ImapConnectorCard from './imap-connector-card.vue'

// The tests share the call id "c1", so a record left by one would answer the card of the next.
beforeEach(() => sessionStorage.clear())

const toolCall = { id: 'c1', function: { name: 'question', arguments: '{}' } }
const setup = { requestId: 'r1', reason: 'For your offers', prefill: { email: 'ann@firm.test' } }

/** Renders a card, and returns the store that it uses. */
const show = (component: typeof ImapConnectorCard | typeof ImapConnectAgain, props: object) => {
  // The active pinia is also the one given to the component, so `useImapAgentCardStore` returns
  // the same store outside it.
  const pinia = createPinia()
  setActivePinia(pinia)
  // Switching this off and on unmounts and mounts the component while the store lives on.
  const state = shallowReactive({ isShown: true })
  showComponent(() => (state.isShown ? h(component as never, props) : null), {}, pinia)
  return { cards: useImapAgentCardStore(), state }
}
const showCard = () => {
  const events: unknown[] = []
  const props = {
    toolCall,
    setup,
    onSubmit: (...sent: readonly unknown[]) => events.push(sent),
    onOptimistic: (callId: string) => events.push(callId),
  }
  // A submission arrives as an array and the optimistic call as a bare id, so one answer adds two
  // entries to `events`.
  return { events, ...show(ImapConnectorCard, props) }
}
const card = page.getByRole('dialog', { name: 'Connect a mailbox' })
const button = (name: string) => card.getByRole('button', { name })

test('the card opens the form, and reports only the first outcome to the agent', async () => {
  const { cards, events, state } = showCard()
  await button('Connect').click()
  await expect.element(button('Connecting…')).toHaveAttribute('aria-disabled', 'true')
  await button('Connecting…').click({ force: true })
  // The nonce is still 1, so the forced press while connecting did not open the form again.
  expect([cards.openNonce, cards.openTarget]).toEqual([1, { callId: 'c1', prefill: setup.prefill }])

  // Closing the form is no answer: nothing is reported, and the Connect button returns.
  cards.resolve({ callId: 'c1', outcome: 'closed' })
  // Another card gets its result at the same moment.
  cards.resolve({ callId: 'other', outcome: 'connected' })
  await button('Connect').click()
  await button('Skip').click()
  // This result comes after the skip. The card keeps showing "Skipped", and the agent hears
  // nothing more.
  cards.resolve({ callId: 'c1', outcome: 'connected' })
  await expect.element(card.getByRole('status')).toHaveTextContent('Skipped')
  const skipped = [['r1', [['skipped:imap_email']]], 'c1']
  expect(events).toEqual(skipped)
  await button('Send again').click()
  expect(events).toEqual([...skipped, ...skipped])

  state.isShown = false
  await expect.element(card).not.toBeInTheDocument()
  state.isShown = true
  // Once mounted again, the card shows the late connection. There are still four entries, two for
  // each of the two submissions, so mounting reports nothing.
  await expect.element(card.getByRole('status')).toHaveTextContent('The mailbox is connected.')
  expect(events).toHaveLength(4)
})

test('a failed attempt is reported to the agent with its details', async () => {
  const { cards, events } = showCard()
  await button('Connect').click()
  cards.resolve({ callId: 'c1', outcome: 'failed', facts: 'error: unknown' })
  expect(events).toEqual([['r1', [['failed:imap_email', 'error: unknown']]], 'c1'])
})

test('an account can be connected later, and a sign-out clears the records of all cards', async () => {
  const main = openPageBridge({})
  const events: unknown[] = []
  const again = page.getByRole('button', { name: 'Connect this mailbox' })
  const { cards, state } = show(ImapConnectAgain, {
    callId: 'c1',
    setup,
    onConnected: (address: string) => events.push(address),
    onHandedBack: (...handed: readonly string[]) => events.push(handed),
  })
  await again.click()
  // The prefix keeps results for this button apart from those for the card of the same question.
  expect(cards.openTarget?.callId).toBe('again:c1')
  cards.resolve({ callId: 'again:c1', outcome: 'failed', facts: 'error: unknown' })
  await expect.element(again).toBeVisible()
  state.isShown = false
  await expect.element(again).not.toBeInTheDocument()
  // Resolved while the button is unmounted, so it can report this only when it returns.
  cards.resolve({ callId: 'again:c1', outcome: 'connected' })
  state.isShown = true
  // The failure hands back the address with its facts, the later success only the address.
  await expect.poll(() => events).toEqual([['ann@firm.test', 'error: unknown'], 'ann@firm.test'])
  await expect.element(again).not.toBeInTheDocument()

  persistConnectAgainTold('c1')
  // A key without one of the card prefixes must survive the sign-out.
  sessionStorage.setItem('other', 'stays')
  main.push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(Object.keys(sessionStorage)).toEqual(['other'])
  expect(cards.openTarget).toBeNull()
})

test('the agent is told about an account that is connected after its question has ended', async () => {
  const events: string[] = []
  const onConnected = (address: string) => events.push(address)
  const { cards } = show(ImapConnectAgain, { callId: 'c1', setup, onConnected })
  const again = page.getByRole('button', { name: 'Connect this mailbox' })
  await expect.element(again).toBeVisible()
  // The user has connected the account in the card of the question.
  cards.resolve({ callId: 'c1', outcome: 'connected' })
  expect(events).toEqual(['ann@firm.test'])
  await expect.element(again).not.toBeInTheDocument()

  // The card of the question was still on screen, but the agent no longer accepted its answer.
  show(ImapConnectAgain, { callId: 'c1', setup, onConnected })
  // This mount has a store of its own in which nothing was resolved, so its report comes from the
  // record that outlived the first store.
  await expect.poll(() => events).toHaveLength(2)
})
