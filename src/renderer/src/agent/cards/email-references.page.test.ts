/*
 * Mounts the card of e-mail references over a mail bridge made of mocks, and checks what the card
 * asks of the bridge, what it tells its parent and what its rows show. `show` answers each request
 * with success and returns the mocks with the reactive props. The tests then press rows, replace
 * props or move the clock, and compare the calls or the visible text. Empty strings in a reference
 * stand for the gaps that the card has to fill or explain.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { AgentEmailReference } from '../session/types.ts'
import EmailReferences from './email-references.vue'

const referenceOf = (id: string, more: Partial<AgentEmailReference> = {}): AgentEmailReference => ({
  message_id: id,
  thread_id: '',
  conversation_id: '',
  group_id: '',
  account_id: 'account',
  account_email: '',
  platform: 'gmail',
  subject: '',
  from: '',
  date: '',
  snippet: '',
  ...more,
})

/** Accounts of two providers can have the same address. */
const ACCOUNTS = [
  { id: 'other', email: 'ann@x.test', platform: 'imap' },
  { id: 'found', email: 'Ann@x.test', platform: 'gmail' },
] as Account[]

const show = (references: readonly AgentEmailReference[], more: object = {}) => {
  const read = vi.fn(
    async ({ emailId }: { emailId: string }) =>
      ({
        success: true,
        data: { subject: `About ${emailId}`, from: 'Ben <ben@x.test>' } as EmailRow,
      }) as const,
  )
  const mark = vi.fn(async () => ({ success: true, data: true }) as const)
  openPageBridge({
    mail: {
      listAccounts: async () => ({ success: true, data: ACCOUNTS }),
      readEmail: read,
      markRead: mark,
    },
  })
  const [open, filter] = [vi.fn(), vi.fn()]
  const props = shallowReactive({ references, isBlocked: false, ...more })
  showComponent(() => h(EmailReferences, { ...props, onOpenFile: open, onFilterRelevant: filter }))
  return { props, read, mark, open, filter }
}

const rows = () => page.getByRole('listitem')
const unreadMarks = () => page.getByRole('img', { name: 'Unread' })

test('rows fill their gaps from the cache, once, and only when they are visible', async () => {
  // With "told" there are 11 rows, of which 3 show at first: "told", "m0" and "m1". "told" has its
  // subject already, so only the other two are read, and the button offers 8 more.
  const empty = Array.from({ length: 10 }, (_, index) => referenceOf(`m${index}`))
  const { props, read, filter } = show([referenceOf('told', { subject: 'Told' }), ...empty])
  await expect.element(rows().nth(2).getByText('About m1')).toBeVisible()
  expect(read.mock.calls.map(([query]) => query)).toEqual(
    ['m0', 'm1'].map(emailId => ({ emailId, accountId: 'account', cacheOnly: true, followsMoves: true })),
  )
  const keepFewer = page.getByRole('button', { name: 'Keep only what matters' })
  await keepFewer.click()
  props.isBlocked = true
  await expect.element(keepFewer).toHaveAttribute('aria-disabled', 'true')
  // `aria-disabled` alone does not stop a click, so the card itself must ignore this one.
  await keepFewer.click({ force: true })
  expect(filter).toHaveBeenCalledOnce()

  const toggle = page.getByRole('button', { name: 'Show 8 more' })
  await expect.element(toggle).toHaveAttribute('aria-expanded', 'false')
  await toggle.click()
  await expect.element(rows().nth(10).getByText('About m9')).toBeVisible()
  // Four references are still more than the three of a collapsed card, so the Collapse button
  // remains.
  props.references = [...props.references].slice(0, 4)
  await page.getByRole('button', { name: 'Collapse' }).click()
  expect(rows().elements()).toHaveLength(3)
  // Ten reads are one for each of "m0" to "m9". Neither collapsing nor the shorter list reads a
  // row again.
  expect(read).toHaveBeenCalledTimes(10)
})

test('an opened e-mail is marked as read, and becomes unread again if that fails', async () => {
  // Without an account id, the account must be found by its address and platform.
  const unread = { unread: true, subject: 'Hello', account_id: '' }
  const { mark, open } = show([
    referenceOf('mine', { ...unread, account_email: 'ann@X.test', thread_id: 't' }),
    referenceOf('strange', { ...unread, account_email: 'eve@x.test' }),
    referenceOf('post', { ...unread, account_email: 'ann@x.test', group_id: 'group' }),
  ])
  // All three references are unread, but the one with a group shows no mark.
  expect(unreadMarks().elements()).toHaveLength(2)
  for (const row of [0, 1, 2]) await rows().nth(row).getByRole('button').click()
  // The mark that remains is that of "strange": without an account, no request can be sent for it.
  await expect.poll(() => unreadMarks().elements().length).toBe(1)
  const change = { emailId: 'mine', accountId: 'found', isRead: true, source: 'auto_read' }
  expect(mark.mock.calls).toEqual([[change]])
  expect(open).toHaveBeenCalledTimes(3)
  // The envelope carries the empty account id as the reference gave it, not the "found" that the
  // bridge received.
  expect(open).toHaveBeenNthCalledWith(1, {
    name: 'Hello',
    kind: 'email',
    _emailEnvelope: {
      platform: 'gmail',
      account_id: '',
      account_email: 'ann@X.test',
      message_id: 'mine',
      thread_id: 't',
      subject: 'Hello',
    },
  })
})

test('the card says why it is empty, and which e-mails are no longer available', async () => {
  const { props } = show([], { unavailableReason: 'The mailbox is closed.' })
  await expect.element(page.getByRole('status').getByText('The mailbox is closed.')).toBeVisible()
  // The only reference has an uncertain verdict, so the card still says that nothing matches, and
  // counts the 40 scanned e-mails.
  Object.assign(props, {
    references: [referenceOf('a', { relevance: { verdict: 'uncertain' } })],
    scanTotal: 40,
  })
  await expect.element(page.getByText('None of the 40 e-mails matches.')).toBeInTheDocument()
  // A reference without a message id has nothing to open, so its row stays visible but disabled.
  props.references = [referenceOf('', { subject: 'Gone' })]
  await expect.element(rows().getByRole('button')).toBeDisabled()
  await expect.element(rows().getByText('This e-mail is no longer available.')).toBeVisible()
})

test('after midnight, an e-mail shows its date instead of its time', async () => {
  // Only Date is faked. The real timers keep running, because the retries of `expect.element` need
  // them.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Built from local time, so the row shows 10:24 in any time zone. Months count from 0, so 2 is
  // March.
  const received = new Date(2026, 2, 11, 10, 24)
  vi.setSystemTime(new Date(2026, 2, 11, 23, 50))
  show([referenceOf('m', { subject: 'Lunch', date: received.toISOString() })])
  await expect.element(rows().getByText('10:24')).toBeVisible()
  vi.setSystemTime(new Date(2026, 2, 12, 7))
  // Moving the clock sends no event, so the focus event gives the card its occasion to compare the
  // dates again.
  dispatchEvent(new Event('focus'))
  await expect.element(rows().getByText('Mar 11')).toBeVisible()
})
