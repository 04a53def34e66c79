/*
 * Checks in a real browser how keys, clicks and double clicks open, select and close
 * conversations, and what lines and empty lists say. Most tests start from `showConversations`,
 * which puts two conversations of three messages between single ones and caches their members, so
 * that opening one needs no answer from a server. They then compare the keys of the drawn lines
 * with `events`, which records in order what the list has asked the rest of the program to do. The
 * tests at the end set the store directly to reach unusual mail and the different reasons for an
 * empty list.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { SCHEDULED_FOLDER_ID, SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { frames, showExampleList } from '#tests/support/page/example-list.ts'
import { speak } from '#tests/support/page/speak.ts'
import { useSearchStore } from '../search/search-store.ts'

/**
 * Returns the newest message first, with the hour at the end of the id: `a3`, `a2`, `a1`. The
 * first one therefore represents the conversation.
 */
const conversation = (threadId: string, day: number) =>
  [3, 2, 1].map(hour => exampleEmail(`${threadId}${hour}`, Date.UTC(2020, 0, day, hour), { threadId }))

/** The conversations "a" and "b" with their members cached, between single messages. */
const showConversations = async (singlesAbove = 0) => {
  // The later day puts "a" above "b" in the list.
  const [a, b] = [conversation('a', 20), conversation('b', 10)]
  // Each message is one millisecond older than the one before it, so the order by date is the
  // order of the numbers.
  const singles = (name: string, count: number, year: number) =>
    Array.from({ length: count }, (_, index) => exampleEmail(`${name}${index}`, Date.UTC(year, 0, 1) - index))
  const list = await showExampleList([
    ...singles('new', singlesAbove, 2021),
    ...a,
    ...b,
    ...singles('old', 20, 2019),
  ])
  list.store.threadMessagesCache = new Map(Object.entries({ a, b }))
  // Reads the lines anew at each call, so the result follows what is drawn at that moment.
  const keysOf = (selector: string) =>
    list
      .lines()
      .filter(line => line.matches(selector))
      .map(line => line.dataset.lineKey)
  return { ...list, members: () => keysOf('.is-member'), active: () => keysOf('[aria-selected="true"]') }
}

test('the keyboard alone opens a conversation, walks its messages and closes it', async () => {
  const { api, events, members, active } = await showConversations()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  // Opening also selects the newest message, and the selection is shown on its member line instead
  // of on the row. While the conversation is open there is no selected conversation as a whole.
  expect([members(), active()]).toEqual([['member:a3', 'member:a2', 'member:a1'], ['member:a3']])
  expect(api.selectedThreadContext()).toBeNull()

  // The focus has stayed on the row, so the arrows go to `a3` and then `a2`. The space bar selects
  // like Enter.
  await userEvent.keyboard('{ArrowDown}{ArrowDown} ')
  expect(active()).toEqual(['member:a2'])
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Enter}')
  expect([members(), active()]).toEqual([[], ['row:a']])
  // Closing reports the newest message, `a3`, although `a2` was the one last selected. From then
  // on the row stands for all three messages.
  expect(events).toEqual(['select a3', 'select a2', 'thread-collapsed a3'])
  expect(api.selectedThreadContext()).toMatchObject({
    threadId: 'a',
    representativeId: 'a3',
    members: { length: 3 },
  })
})

test('Enter on the row of an open conversation leads from a reply that is being written back to the mail', async () => {
  const { events, store, members, settle } = await showConversations()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  store.composerActiveEmailId = 'draft'
  // The draft belongs to conversation "a" but is none of its lines. Enter on the row therefore
  // selects the newest message again instead of closing the conversation, which it would do if one
  // of its messages were open.
  store.markSelectedById('draft', 'a')
  await settle()
  await userEvent.keyboard('{Enter}')
  expect([members().length, events]).toEqual([3, ['select a3', 'select a3']])
})

test('a key acts on the line to which the arrows have led, and then on the next one', async () => {
  const { api, events, store, line, settle, scrollTo } = await showConversations()
  const folders = { primary: [exampleFolder('INBOX')], more: [] }
  store.accounts = store.accounts.map(account => ({ ...account, folders }))
  await userEvent.tab()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
  // Enter has opened `old0`, so the focused line is the open message and no longer a separate
  // choice. The list leaves the key to others by returning false.
  expect([api.actOnChosenLine('archive'), events]).toEqual([false, ['select old0']])

  // A click that opens or closes a conversation leaves the focus on its line, but the user has not chosen that line.
  await userEvent.keyboard('{ArrowUp}')
  // The first click opens the conversation and the second closes it. Neither may count as a
  // choice.
  for (const _ of ['open', 'closed']) {
    await userEvent.click(line('row:a').querySelector('button') as HTMLElement)
    expect(line('row:a').contains(document.activeElement)).toBe(true)
    expect(api.findChosenEmail()).toBeNull()
  }
  line('row:a').focus()
  // Only the arrow makes "b" a chosen line. Giving the focus to a line from code, as above, does
  // not show that the user wants to act on it.
  await userEvent.keyboard('{ArrowDown}')
  expect(api.actOnChosenLine('archive')).toBe(true)
  await expect.poll(() => events.at(-1)).toBe('thread-archive b')
  // A key press before the list is read again also applies to the next line.
  await expect.element(line('row:thread-old0')).toHaveFocus()
  // The focus had already moved on before the conversation left the list, so its removal must not
  // move it a second time.
  store.emails = store.emails.filter(({ threadId }) => threadId !== 'b')
  await settle()
  await expect.element(line('row:thread-old0')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  // Here the focused line vanishes without any key having acted on it. The focus goes to the line
  // that followed, `old3`.
  store.emails = store.emails.filter(({ id }) => id !== 'old2')
  await settle()
  await expect.element(line('row:thread-old3')).toHaveFocus()
  // A draft cannot be archived, so the focus stays on it.
  store.emails = store.emails.map(email => (email.id === 'old3' ? { ...email, isDraft: true } : email))
  await settle()
  api.actOnChosenLine('archive')
  await settle()
  // That the deletion names `old3` shows that the refused archiving has not moved the focus to the
  // next line.
  api.actOnChosenLine('delete')
  await expect.poll(() => events.at(-1)).toBe('bulk-delete old3')
  ;(document.activeElement as HTMLElement).blur()
  // Without a focused line there is nothing to act on, even though the arrows had led to one
  // before.
  expect(api.actOnChosenLine('delete')).toBe(false)

  line('row:a').focus()
  // Enter opens the conversation and its message `a3`, and the arrow leads to the line of `a3`.
  // That message is already open, so it is not a choice, whereas `a2` one line further is.
  await userEvent.keyboard('{Enter}{ArrowDown}')
  expect(api.findChosenEmail()).toBeNull()
  await userEvent.keyboard('{ArrowDown}')
  expect(api.findChosenEmail()?.id).toBe('a2')
  // Leads over `a3` to the row of the open conversation, which is no choice either.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  expect(api.findChosenEmail()).toBeNull()

  // Scrolling moves the focus to a line that the user has not chosen.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(api.findChosenEmail()?.id).toBe('a2')
  await scrollTo(400)
  expect(document.activeElement).not.toBe(line('member:a2'))
  expect(api.findChosenEmail()).toBeNull()
})

test('the arrow in reading direction opens a conversation, and the other one closes it', async () => {
  const { members } = await showConversations()
  await userEvent.tab()
  // Hebrew is written from right to left, so the two keys change roles. The language changes while
  // the list is on screen, which must take effect without drawing it anew from the start.
  for (const [locale, onwards, back] of [
    ['en-US', 'ArrowRight', 'ArrowLeft'],
    ['he-IL', 'ArrowLeft', 'ArrowRight'],
  ] as const) {
    await speak(locale)
    await userEvent.keyboard(`{${onwards}}`)
    // The locale is passed as the message, so that a failure tells in which of the two rounds it
    // happened.
    expect(members(), locale).toHaveLength(3)
    await userEvent.keyboard(`{${back}}`)
    expect(members(), locale).toEqual([])
  }
})

test('a conversation stays under the pointer while the one above it closes, and a double click opens none', async () => {
  const { events, line, members, places, scrollTo } = await showConversations(10)
  await scrollTo(400)
  // The button only opens the conversation. It selects no message, which is why `events` has no
  // `select a3` at this point.
  await userEvent.click(line('row:a').querySelector('button') as HTMLElement)
  // Measured while "a" is open. The click on "b" closes "a" and takes away three lines above, so
  // the list has to change its scroll offset for "b" to stay where it was.
  const placeOfB = places().find(({ key }) => key === 'row:b')
  await userEvent.click(line('row:b'))
  expect(members()).toEqual(['member:b3', 'member:b2', 'member:b1'])
  await expect.poll(places).toContainEqual(placeOfB)

  // The first of the two clicks selects `a3`, but the conversation must not open between them. The
  // members of "b" remain, and the second click opens the window.
  await userEvent.dblClick(line('row:a'))
  expect(members()).toEqual(['member:b3', 'member:b2', 'member:b1'])
  expect(events).toEqual(['expand-thread a', 'select b3', 'select a3', 'open-window a3'])
})

test('a double click opens the message that was clicked, also when its first click has moved the list', async () => {
  const { events, line } = await showConversations()
  await userEvent.click(line('row:a').querySelector('button') as HTMLElement)
  // The first click closes "a", which can move the lines above "b" away before the second click.
  // That one must still count for `b3` and not for the line that may have come under the pointer.
  await userEvent.dblClick(line('row:b'))
  expect(events).toEqual(['expand-thread a', 'select b3', 'open-window b3'])
})

test('an open conversation among sent mail names the people who have replied', async () => {
  const ada = 'Ada <ada@mail.test>'
  const sent = ['question', 'reminder'].map((id, day) =>
    exampleEmail(id, day, { threadId: 't', from: ada, to: ['Ben <ben@mail.test>'] }),
  )
  const answer = exampleEmail('answer', 2, { threadId: 't', from: 'Cleo <cleo@mail.test>', to: [ada] })
  // The folder holds only the two sent messages. The answer is known only through the conversation
  // cache, which lists its messages from the oldest to the newest.
  const { api, lines, store } = await showExampleList(sent.toReversed())
  store.activeFolderKey = 'sent'
  store.threadMessagesCache = new Map([['t', [...sent, answer]]])
  await frames()
  api.openThread('t')
  await frames()
  const names = lines().map(line => line.querySelector('.mail-who')?.textContent)
  // The row and the sent messages show the recipient, and the answer shows its sender. The members
  // are drawn with the newest first, so the answer comes directly below the row.
  expect(names).toEqual(['Ben', 'Cleo', 'Ben', 'Ben'])
})

test('closing a conversation does not go back to the message of an earlier click', async () => {
  const { api, events, line, members, store } = await showConversations()
  await userEvent.click(line('row:thread-old0'))
  api.openThread('thread-old0')
  // The selection moves to "b" without a click, so the click on `old0` is still the last one that
  // the list has seen.
  store.markSelectedById('b3', 'b')
  api.openThread('b')
  // Asking for a conversation that is already open must leave it open. It is no toggle.
  api.openThread('b')
  await frames()
  expect(members()).toHaveLength(3)
  await userEvent.click(line('row:b'))
  // The click closes "b" and selects nothing: neither `old0` from the earlier click nor a message
  // of "b".
  expect([members(), events]).toEqual([[], ['select old0']])
})

test('with no open message, as after a closed reply, a click on an open conversation opens its newest message', async () => {
  const { api, events, line, members } = await showConversations()
  api.openThread('b')
  await frames()
  // An open conversation closes on a click only when a message is being read. Here none is, so the
  // click selects `b3` and the members stay.
  await userEvent.click(line('row:b'))
  expect([members().length, events]).toEqual([3, ['select b3']])
})

test('after a night’s sleep the mail of today is yesterday’s', async () => {
  // Replaces only the clock, as fake timers are not switched on, so drawing and polling continue
  // normally. Dates are built in local time, which makes the result independent of the time zone.
  vi.setSystemTime(new Date(2026, 2, 11, 23, 50))
  onTestFinished(() => void vi.useRealTimers())
  const { region } = await showExampleList([exampleEmail('late', new Date(2026, 2, 11, 23, 5).getTime())])
  expect(region.textContent).toMatch(/Today.*23:05/)
  vi.setSystemTime(new Date(2026, 2, 12, 7))
  // Nothing in the mail has changed overnight. The return to the window is what makes the list
  // look at the clock again.
  window.dispatchEvent(new Event('focus'))
  await expect.poll(() => region.textContent).toMatch(/^\s*Yesterday.*Mar 11/)
})

test('odd mail stays inside its line, and markup stays text', async () => {
  const to = Array.from({ length: 300 }, (_, index) => `Person ${index} <p${index}@mail.test>`)
  const { lines, store } = await showExampleList([
    exampleEmail('crowded', '', {
      to,
      subject: '<img src=x> '.repeat(99),
      hasAttachments: true,
      isStarred: true,
    }),
    exampleEmail('bare', 'never', { from: null, subject: ' ', threadId: null }),
    exampleEmail('long', '', { from: `${'W'.repeat(500)} <w@mail.test>`, snippet: 'a\nb\n'.repeat(99) }),
  ])
  // The second message has no sender, a blank subject and a date that cannot be read. It still
  // gets a line, in its place in the folder.
  expect(lines()[1]?.textContent).toMatch(/\(No sender\).*\(No subject\)/)
  // A width difference of 0 means that nothing sticks out sideways, and a height of 48 that
  // neither 300 recipients nor line breaks in the snippet make a line taller.
  expect(lines().map(line => [line.scrollWidth - line.clientWidth, line.scrollHeight])).toEqual(
    Array(3).fill([0, 48]),
  )
  store.activeFolderKey = 'sent'
  // Among sent mail the line names the first of the 300 recipients and counts the other 299. The
  // markup is found in the text content, so it was not turned into an element.
  await expect.poll(() => lines()[0]?.textContent).toMatch(/Person 0 \+299.*<img src=x>/)
  expect(lines()[1]?.textContent).toContain('(No recipient)')
})

test('an empty list says why it is empty, and a failed one offers to try again', async () => {
  const { events, store } = await showExampleList([])
  // Returns undefined while there is no status, so that polling can wait for it.
  const status = () => page.getByRole('status').query()?.textContent
  await expect.poll(status).toContain('No mail here')
  store.listSearchTerm = 'bridge'
  await expect.poll(status).toContain('Nothing matches')
  // The count belongs to the last search of all mail that has found nothing, and this list is one folder.
  const search = useSearchStore()
  search.setScope(120)
  search.setQuery('bridge')
  // The search of all mail has a result now, so the text must not claim that 120 messages were
  // searched in vain. Once the results are empty, it does.
  search.setInstantResults([exampleEmail('elsewhere', '')])
  await frames()
  expect(status()).toContain('Mail that matches this view')
  search.setInstantResults([])
  await expect.poll(status).toContain('120 messages on this device were searched.')
  store.listError = 'HTTP_500'
  await page.getByRole('button', { name: 'Try again' }).click()
  expect(events).toEqual(['retry'])
  // The error is still set, but waiting for the first sync takes precedence over it. The button
  // that had the focus disappears with the error, so the focus must go to the list instead of
  // being lost.
  store.listAwaitingFirstSync = true
  await expect.poll(status).toContain('Loading mail')
  await expect.element(page.getByRole('treegrid')).toHaveFocus()
})

test('an empty list of snoozed or scheduled mail does not mention a filter that only applies to folders', async () => {
  const { store } = await showExampleList([])
  const status = () => page.getByRole('status').query()?.textContent
  // The filter for flagged mail is on but does not apply to snoozed mail, so the text must not
  // blame it.
  store.$patch({ filterFlagged: true, activeFolderId: SNOOZED_FOLDER_ID })
  await expect.poll(status).toContain('Nothing is snoozed')
  // This filter does apply to snoozed mail and is named as the reason. For scheduled mail it has
  // no effect either, so the same setting gives the plain text there.
  store.$patch({ filterFlagged: false, activeFilter: 'with-attachments' })
  await expect.poll(status).toContain('Nothing matches')
  store.activeFolderId = SCHEDULED_FOLDER_ID
  await expect.poll(status).toContain('Nothing is scheduled')
})
