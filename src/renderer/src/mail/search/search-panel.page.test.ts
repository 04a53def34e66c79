/*
 * Drives the search panel in a browser page with real key presses and mouse moves, while a stubbed
 * bridge answers the searches. Each test opens its own panel through openPanel and types a query
 * whose answer is fixed there. The checks then read the page, the stores, the router and the
 * recorded requests and intents. Many of them poll or wait, because searches, navigation and focus
 * changes finish after the key press that causes them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createMemoryHistory, createRouter } from 'vue-router'
import {
  createShellIntentBus,
  SHELL_INTENT_BUS_KEY,
  type ShellIntent,
} from '#renderer/core/ports/shell-intents.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailSearch } from '#shared/types/mail-search.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { EXAMPLE_ACCOUNT_ID, exampleEmail } from '#tests/support/page/example-emails.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import SearchOverlay from './search-overlay.vue'
import { useSearchStore } from './search-store.ts'

const EVE: FoundContact = { email: 'eve@x.test', displayName: 'Eve Larch', photoUrl: null }

const emailOf = (id: string): EmailRow =>
  exampleEmail(id, '2026-03-12T10:24:00Z', { folderId: '', folders: ['INBOX'] })

const blank = { template: '<i />' }

/**
 * Opens the panel over another screen than the inbox. It finds one contact, and two messages for "lar" or for the
 * contact.
 */
const openPanel = async () => {
  // Keeps each request in order, so that a test can check what the panel has asked for last.
  const searches: MailSearch[] = []
  openPageBridge({
    mail: {
      // The query picks the answer: "fail" reports an error, "pine" finds message 3, "none" finds
      // nothing, and other texts, even an empty one, find messages 1 and 2.
      search: search => {
        searches.push(search)
        if (search.query === 'fail') return { success: false, error: { message: 'disk full' } }
        if (search.query === 'pine') return { success: true, data: [emailOf('3')] }
        return { success: true, data: search.query === 'none' ? [] : [emailOf('1'), emailOf('2')] }
      },
      searchScope: () => ({ success: true, data: { indexedCount: 1200 } }),
      // Only the exact text "lar" finds the contact, so the other queries list mail alone.
      searchContacts: ({ prefix }) => ({ success: true, data: prefix === 'lar' ? [EVE] : [] }),
    },
  })
  // The start page is not the inbox, so a test can see that opening a message navigates there.
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: blank },
      { path: '/inbox', name: 'inbox', component: blank },
    ],
  })
  const intents: ShellIntent[] = []
  const bus = createShellIntentBus()
  bus.register('mail', intent => void intents.push(intent))
  showComponent(SearchOverlay, {}, router, { install: app => void app.provide(SHELL_INTENT_BUS_KEY, bus) })
  const store = useSearchStore()
  store.openOverlay()
  const field = page.getByRole('textbox', { name: 'Search mail and people' })
  // The tests type without clicking first, so the field must have the focus before openPanel
  // returns.
  await expect.element(field).toHaveFocus()
  return { searches, router, intents, store, emailStore: useEmailStore(), field }
}

const mailRow = (id: string) => page.getByRole('button', { name: `About ${id}, Ben` })
const contactRow = () => page.getByRole('group', { name: 'Eve Larch, eve@x.test' })

test('the keyboard alone walks through people and mail, and opens a message from any screen', async () => {
  const { router, store, emailStore, field } = await openPanel()
  await userEvent.keyboard('lar')
  await expect.element(mailRow('2')).toBeVisible()
  await expect.element(contactRow()).toBeVisible()

  const active = () => document.querySelector('.is-active')?.getAttribute('aria-label') ?? null
  const walk: (string | null)[] = []
  // The rows are Eve, message 1 and message 2. The first ArrowUp stays at -1, which is no row,
  // then the index goes 0, 1, 2, and the last ArrowDown is held at 2.
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown']) {
    await userEvent.keyboard(`{${key}}`)
    walk.push(active())
  }
  const [eve, last] = ['Eve Larch, eve@x.test', 'About 2, Ben']
  expect(walk).toEqual([null, eve, 'About 1, Ben', last, last])
  await expect.element(field).toHaveFocus()

  // Once a row has the focus, the focus moves, and from the first row back into the field.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Tab}{Tab}{Tab}')
  await expect.element(contactRow()).toHaveFocus()
  // Eve is the active row at index 0, so one step down reaches message 1. Two steps up then lead
  // over Eve to -1, where the field takes the focus.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(mailRow('1')).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  await expect.element(field).toHaveFocus()
  expect(active()).toBeNull()

  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  // An Enter that confirms a composition belongs to the input method and must not open the active
  // row. The plain Enter after it opens message 1, the second row.
  field
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }))
  expect(store.overlayOpen).toBe(true)
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  await expect.poll(() => router.currentRoute.value.name).toBe('inbox')
  expect([emailStore.listSearchTerm, emailStore.pendingOpenEmail]).toEqual([
    'lar',
    { emailId: '1', accountId: EXAMPLE_ACCOUNT_ID, folderIds: ['INBOX'], keepListSearch: true },
  ])
})

test('keys that are pressed before the new results arrive choose from these, not from the older ones', async () => {
  const { store, emailStore } = await openPanel()
  await userEvent.keyboard('lar')
  await expect.element(mailRow('2')).toBeVisible()
  await expect.element(contactRow()).toBeVisible()
  // ArrowDown and Enter come before the answer for "pine", so they are remembered as one step and
  // an open. Applied to the new rows they choose message 3; in the older rows the first step would
  // have reached Eve.
  await userEvent.keyboard('{Control>}a{/Control}pine{ArrowDown}{Enter}')
  await expect.poll(() => store.overlayOpen).toBe(false)
  expect([emailStore.listSearchTerm, emailStore.pendingOpenEmail?.emailId]).toEqual(['pine', '3'])
})

test('a folder that had the focus does not take the arrow keys, which move through the results', async () => {
  const { store, field } = await openPanel()
  await userEvent.keyboard('{Escape}')
  const folders = document.body.appendChild(document.createElement('nav'))
  onTestFinished(() => folders.remove())
  const folder = folders.appendChild(document.createElement('button'))
  // Escape gives the focus back to the folder. Enter filters the inbox instead, and leaving the
  // panel that way blurs an element inside a nav, so the body is left with the focus.
  for (const [keys, focused] of [
    ['{Escape}', folder],
    ['lar{Enter}', document.body],
  ] as const) {
    folder.focus()
    store.openOverlay()
    await expect.element(field).toHaveFocus()
    await userEvent.keyboard(keys)
    await expect.element(field).not.toBeInTheDocument()
    await expect.poll(() => document.activeElement).toBe(focused)
  }
})

test('after midnight the time of a found message gives way to its day', async () => {
  // Only Date is faked. Timers keep running, as the panel and the polling checks need them.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(new Date('2026-03-12T11:00:00Z'))
  await openPanel()
  await userEvent.keyboard('lar')
  // The hour is left open because it depends on the time zone of the machine.
  await expect.element(mailRow('1').getByText(/^\d\d:24$/)).toBeVisible()
  vi.setSystemTime(new Date('2026-03-13T11:00:00Z'))
  dispatchEvent(new Event('focus'))
  await expect.element(mailRow('1').getByText('Mar 12')).toBeVisible()
  await expect.element(mailRow('1')).toHaveAttribute('aria-description', expect.stringContaining('Mar 12'))
})

test('a message that the assistant has added is no longer counted as such once a further page contains it too', async () => {
  const { store, field } = await openPanel()
  // Filled at once: when typing letter by letter, a slow machine would search in between, and the last answer would
  // come after the rows.
  await field.fill('lar')
  await expect.element(mailRow('2')).toBeVisible()
  const email = emailOf('3')
  const judgement = { relevance: 'exact', keepProbability: 0.9, confidence: 0.9 } as const
  const blanks = { from: '', conversationId: null, senderPhotoUrl: null, hasAttachments: false }
  const hit = { ...email, ...judgement, ...blanks }
  const counts = { shards: 1, shardsFailed: 0, judged: 40, hits: 1, elapsedMs: 1, inputTokens: 0 }
  // Message 3 is not in the answer for "lar", so at first it is there only as a find of the
  // assistant.
  store.setSweepResults([hit], { ...counts, applied: true, model: null })
  await expect.element(page.getByText('Also found').first()).toBeVisible()

  // The same message now arrives as an ordinary result. Its row has to stay while the label goes.
  store.appendInstantResults([email], false)
  await expect.element(page.getByText('Also found')).not.toBeInTheDocument()
  await expect.element(mailRow('3')).toBeVisible()
})

test('a contact leads to their mail or to a new message, and the panel remembers the search text', async () => {
  const { searches, intents, store, field } = await openPanel()
  await userEvent.keyboard('lar')
  await contactRow().click()
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveValue('')
  // Choosing the contact empties the text but still searches, now limited to mail with that
  // participant.
  await expect
    .poll(() => searches.at(-1))
    .toMatchObject({ query: '', filters: { participant: 'eve@x.test' } })
  await expect.element(page.getByText('With Eve Larch')).toBeVisible()

  await userEvent.keyboard('none')
  await expect.element(page.getByText('Nothing matches in the mail with Eve Larch')).toBeVisible()
  // Dropping the contact keeps the text and searches again, so "none" now reports an empty result
  // for all mail.
  await page.getByRole('button', { name: 'Search all mail again' }).click()
  await expect.element(page.getByText('Nothing found for “none”')).toBeVisible()
  await expect.element(page.getByText('1,200 messages on this device were searched.')).toBeVisible()

  await field.fill('lar')
  await page.getByRole('button', { name: 'Write to Eve Larch' }).click()
  expect(intents).toMatchObject([{ kind: 'mail.composeTo', payload: { address: 'Eve Larch <eve@x.test>' } }])
  expect(store.overlayOpen).toBe(false)
  // The panel reopens with "lar" and its rows without any typing.
  store.openOverlay()
  await expect.element(mailRow('1')).toBeVisible()
  await userEvent.keyboard('fail')
  await expect.element(page.getByRole('alert').getByText('The search did not work')).toBeVisible()
  // The request is "fail" and not "larfail", so typing has to replace the remembered text.
  expect(searches.at(-1)?.query).toBe('fail')
})

test('Enter filters the inbox, presses a button that has the focus, and Escape or a click beside it closes', async () => {
  const { store, emailStore, field } = await openPanel()
  // Without a text there is nothing to filter by, so Enter leaves the panel open.
  await userEvent.keyboard('{Enter}')
  expect(store.overlayOpen).toBe(true)
  // Another folder and the unread filter could hide what was found, so Enter has to reset both.
  emailStore.activeFolderId = 'Work'
  emailStore.activeFilter = 'unread'
  await userEvent.keyboard(' lar {Enter}')
  // The term is set only after the folder change has taken effect, as that change clears it. Hence
  // the poll, after which the other values are settled too.
  await expect.poll(() => emailStore.listSearchTerm).toBe('lar')
  const { activeFolderKey, activeFolderId, activeFilter } = emailStore
  expect([store.overlayOpen, activeFolderKey, activeFolderId, activeFilter]).toEqual([
    false,
    'inbox',
    null,
    'all',
  ])

  // Emptied so that the last check can tell whether a closing has filtered the list. The panel
  // still remembers its text, so an Enter taken as a submit would set the term again.
  emailStore.listSearchTerm = ''
  const pressBeside = async () => {
    await mouse('press', 2, 300)
    await mouse('release', 2, 300)
  }
  const closings = [
    () => userEvent.keyboard('{Tab}{Enter}'),
    () => userEvent.keyboard('{Escape}'),
    pressBeside,
  ]
  for (const close of closings) {
    store.openOverlay()
    await expect.element(field).toHaveFocus()
    // The typed text can be selected beyond the edge of the panel.
    const { left, top } = await boxAtRest(() => field.element())
    // A drag that starts in the field and ends beside the panel is a text selection and must not
    // close it, while a press and release that both happen beside it must.
    await mouse('press', left + 20, top + 10)
    await mouse('move', 2, 300)
    await mouse('release', 2, 300)
    expect(store.overlayOpen).toBe(true)
    await close()
    await expect.element(field).not.toBeInTheDocument()
  }
  expect(emailStore.listSearchTerm).toBe('')
})
