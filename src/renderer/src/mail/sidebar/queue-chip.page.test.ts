/*
 * Checks the queue chip and its panel in a browser, from the entries that the bridge lists to the
 * words and buttons on the page. openChip keeps a small outbox, answers the component's calls from
 * it and opens the panel. The tests then click, or swap the outbox through change, which also
 * pushes the news to the page. Logged calls, toasts, the draft store and the draft listeners show
 * what a click has led to.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { listenToCancelledSends, listenToSentDrafts } from '../draft-coordination.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import OpsQueueChip from './queue-chip.vue'

type Given = Partial<OutboxEntry>

const chip = page.getByRole('button', { name: /not reached the server/ })
const panel = page.getByRole('dialog')
/**
 * Words are gathered per text node and later joined with spaces. textContent would run
 * neighbouring elements together, as in “ArchiveWaiting”.
 */
const wordsOf = (node: Node): readonly string[] =>
  node instanceof Text ? (node.data.match(/\S+/g) ?? []) : [...node.childNodes].flatMap(wordsOf)
const rows = () => [...document.querySelectorAll('.row')].map(row => wordsOf(row).join(' '))

/**
 * The subject doubles as id and coalesce key. A logged call such as “retry D” thus names its
 * message, and sends with different subjects are not folded into a group.
 */
const send = (subject: string, given: Given): Given => ({
  id: subject,
  opType: 'send',
  coalesceKey: subject,
  subject,
  ...given,
})
/**
 * The huge retry time puts such a row last in its section. It shows no countdown, since a wait for
 * a provider is described before the time is looked at.
 */
const PROVIDER_DOWN = { lastError: 'provider_wait:outlook', nextRetryAt: Number.MAX_SAFE_INTEGER }

/** Creates an entry. Those with a higher index are newer. */
const toEntry = (given: Given, index: number): OutboxEntry => ({
  id: `op-${index}`,
  accountId: 'ada',
  accountEmail: '',
  emailId: `mail-${index}`,
  opType: 'archive',
  coalesceKey: given.opType ?? 'archive',
  status: 'queued',
  attemptCount: 0,
  createdAt: index,
  nextRetryAt: null,
  lastError: null,
  lastErrorCode: null,
  errorClass: null,
  ...given,
})

const openChip = async (first: readonly Given[], { isHeld = false } = {}) => {
  let outbox = first
  const calls: string[] = []
  // The entry leaves the outbox even if data is false. The filter compares the given id, not the
  // one that toEntry makes up, so an entry that a test acts on needs its own.
  const answer = (name: string, data: boolean) => (opId: string) => {
    calls.push(`${name} ${opId}`)
    outbox = outbox.filter(({ id }) => id !== opId)
    return { success: true, data } as const
  }
  const { push } = openPageBridge({
    mail: {
      // Entries are rebuilt at each listing. Removing one shifts the createdAt of those behind it
      // but keeps their order.
      opsListOutbox: () => ({ success: true, data: outbox.map(toEntry) }),
      opsRetryDead: answer('retry', true),
      opsDiscardOp: answer('discard', true),
      opsDiscardHeldSend: answer('take back', isHeld),
    },
  })
  showComponent(OpsQueueChip, { accountId: 'ada' })
  await chip.click()
  const change = (next: readonly Given[]): void => {
    outbox = next
    push('mail', 'onOpsQueueChanged', { pending: next.length, dead: 0 })
  }
  return { calls, change }
}

afterEach(() => {
  vi.useRealTimers()
})

test("the chip lists the account's unfinished changes in groups, and disappears with the last one", async () => {
  const { change } = await openChip([
    { opType: 'star', ...PROVIDER_DOWN },
    {},
    {},
    { opType: 'move' },
    {},
    { status: 'running' },
    { status: 'confirmed' },
    { accountId: 'grace' },
  ])
  await expect.element(chip).toHaveAccessibleName('6 changes have not reached the server')
  // Star is the oldest change but is tried last, so it stands at the end. Move splits the
  // archives: the two before it form a group, the one after it stays single.
  expect(rows()).toEqual([
    'Archive On its way…',
    'Archive × 2 Waiting',
    'Move Waiting',
    'Archive Waiting',
    'Star One change will sync when Outlook is back.',
  ])
  await panel.getByRole('button', { name: 'Expand' }).click()
  expect(rows()[1]).toBe('Archive × 2 Waiting mail-1 mail-2')

  // The push reports 1 pending change, yet the chip has to go, because the one entry in the list
  // is confirmed.
  change([{ status: 'confirmed' }])
  await expect.element(chip).not.toBeInTheDocument()
  change([{}])
  // The name contains the visible number, because users of voice control say what they see.
  await expect.element(chip).toHaveAccessibleName('1 change has not reached the server')
  expect(panel.query()).toBeNull()
})

test('a retry counts down, and the clock stops with the panel', async () => {
  const { change } = await openChip([{}])
  // The panel is closed first, so that its clock starts on the fake timers when it opens again.
  await userEvent.keyboard('{Escape}')
  // From here on no locator may wait: waiting moves a fake clock, and more on a slow machine.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  change([{ nextRetryAt: Date.now() + 1200 }])
  chip.element().dispatchEvent(new MouseEvent('click'))
  await vi.advanceTimersByTimeAsync(0)
  // The 1200 ms are rounded up to 2 s, and the 200 ms left a second later to 1 s. After two
  // seconds the time has passed, which reads as Waiting.
  for (const status of ['Next try in 2 s', 'Next try in 1 s', 'Waiting']) {
    expect(rows()).toEqual([`Archive ${status}`])
    await vi.advanceTimersByTimeAsync(1000)
  }
  await userEvent.keyboard('{Escape}')
  expect(vi.getTimerCount()).toBe(0)
})

test('a send that may have left is never offered again, and a cancel that comes too late says so', async () => {
  const dead = (lastErrorCode: string, given?: Given) =>
    ({ status: 'dead', lastErrorCode, ...given }) as const
  const { calls } = await openChip([
    send('A', dead('send_outcome_unknown')),
    send('B', dead('group_reply_outcome_unknown')),
    send('C', dead('unresolved_recipient')),
    send('D', dead('unauthorized_from_identity', { fromIdentitySource: 'shared' })),
    send('E', PROVIDER_DOWN),
    send('F', {}),
    send('G', { mayHaveLeft: true }),
  ])
  expect(rows()).toEqual([
    'Send · F Waiting Cancel sending',
    'Send · G Waiting',
    'Send · E Will be sent when Outlook is back. Cancel sending',
    'Send · D You may not send from this shared mailbox. Send the text as a new message from your own account. Try again Move to Drafts',
    'Send · C Failed Edit recipients Move to Drafts',
    expect.stringMatching(/^Send · B .* posted.* again\. Move to Drafts$/),
    expect.stringMatching(/^Send · A .* sent.* again\. Move to Drafts$/),
  ])

  // Each name picks the first row with that button: D for the retry, C for the drafts once D is
  // gone, and F for the cancel. Taking back F answers false here, which brings up the toast.
  for (const name of ['Try again', 'Move to Drafts', 'Cancel sending'])
    await panel.getByRole('button', { name }).first().click()
  await expect.poll(() => rows().length).toBe(4)
  expect(calls).toEqual(['retry D', 'discard C', 'take back F'])
  expect(useAppToast().toasts.value).toMatchObject([{ text: expect.stringMatching(/^Too late/) }])
  expect(panel.element().contains(document.activeElement)).toBe(true)
})

test('a cancelled message no longer has an undo anywhere else', async () => {
  const cancelled: string[] = []
  const stopListening = listenToCancelledSends(opId => void cancelled.push(opId))
  await openChip([send('A', {}), send('B', {})], { isHeld: true })
  await panel.getByRole('button', { name: 'Cancel sending' }).first().click()
  await expect.poll(() => rows().length).toBe(1)
  stopListening()
  expect([cancelled, useAppToast().toasts.value]).toEqual([['A'], []])
})

test('a double click acts on one message, and only once', async () => {
  const { calls } = await openChip([send('A', {}), send('B', {})])
  // When A is gone, the button of B may move under the pointer, where the second click would
  // cancel B.
  await panel.getByRole('button', { name: 'Cancel sending' }).first().dblClick()
  await expect.poll(() => rows().length).toBe(1)
  expect(calls).toHaveLength(1)
})

test('a message that was stopped by an unknown recipient opens as a draft again', async () => {
  const { calls } = await openChip([
    send('A', { status: 'dead', lastErrorCode: 'unresolved_recipient', emailId: 'mail-a' }),
    send('B', {}),
  ])
  await panel.getByRole('button', { name: 'Edit recipients' }).click()
  // B is still queued, so the panel closes because of the edit and not because the list is empty.
  await expect.element(panel).not.toBeInTheDocument()
  expect(calls).toEqual(['discard A'])
  expect(useEmailStore().pendingEditDraft).toEqual({ emailId: 'mail-a', accountId: 'ada' })
})

test('the open draft of a message closes when the send is retried, and other mail stays open', async () => {
  const left: string[] = []
  const stopListening = listenToSentDrafts(emailId => void left.push(emailId))
  const { calls } = await openChip([
    send('A', { status: 'dead', emailId: 'mail-a' }),
    { id: 'B', status: 'dead', emailId: 'mail-b' },
  ])
  // B is newer, so its row comes first. It is an archive change, and retrying it must not close
  // mail-b.
  for (const count of [1, 0]) {
    await panel.getByRole('button', { name: 'Try again' }).first().click()
    await expect.poll(() => rows().length).toBe(count)
  }
  stopListening()
  expect([calls, left]).toEqual([['retry B', 'retry A'], ['mail-a']])
})
