/*
 * These tests show the command palette in a real page and work it by keyboard, with a search that
 * answers only when the test says so. `openPalette` returns the reactive inputs, the searches
 * asked so far and the names of what was run. Changing `inputs` rerenders the palette, and closing
 * it sets `open` to false there. The other helpers read the rows from the page, so that the tests
 * compare what a user would see.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { setDefaultBindings, setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { MailSearch } from '#shared/types/mail-search.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CommandPalette from './command-palette.vue'
import type { PaletteInputs } from './palette-rows.ts'

type Found = IpcResult<readonly EmailRow[]>

/**
 * The ids come from the subject and the index. Two calls with the same subject therefore give the
 * same messages, which is how a search result can repeat mail of the list.
 */
const emailsOf = (subject: string, count: number): readonly EmailRow[] =>
  Array.from({ length: count }, (_, index) =>
    exampleEmail(`${subject}-${index}`, '2026-03-12T10:24:00Z', { subject: `${subject} ${index}` }),
  )

/** Opens the palette. The test decides when a search answers. */
const openPalette = async (changes: Partial<PaletteInputs> = {}) => {
  const searches: (MailSearch & Readonly<{ answer: (found: Found) => void; atMs: number }>)[] = []
  const search = (asked: MailSearch) => {
    // The promise stays open until the test calls `answer`, so answers can come late, out of order
    // or as failures.
    const { promise, resolve } = Promise.withResolvers<Found>()
    searches.push({ ...asked, answer: resolve, atMs: performance.now() })
    return promise
  }
  openPageBridge({ mail: { search } })
  const ran: string[] = []
  // Makes a callback that only records its name, so `ran` lists in order what the palette has
  // called. Mail and folders record their subject or key instead.
  const note = (name: string) => () => void ran.push(name)
  const inputs = shallowReactive<PaletteInputs>({
    open: true,
    emails: [],
    accounts: [],
    canMarkAllRead: false,
    hasSelection: false,
    callbacks: {
      compose: note('compose'),
      selectAllLoaded: note('selectAllLoaded'),
      markAllReadInCurrentFolder: note('markAllRead'),
      reply: note('reply'),
      archive: note('archive'),
      openMail: ({ subject }) => ran.push(subject),
      selectFolder: folderKey => ran.push(folderKey),
    },
    ...changes,
  })
  const onClose = () => Object.assign(inputs, { open: false })
  // The spread inside the render function reads every input and also tracks the set of keys.
  // Inputs that a test adds only later, such as `loadedCount`, therefore rerender the palette too.
  showComponent({ setup: () => () => h(CommandPalette, { ...inputs, onClose }) })
  // Key presses go to whatever has the focus, so typing may begin only once the field has it.
  await expect.element(field()).toHaveFocus()
  return { inputs, searches, ran }
}

const field = () => page.getByRole('combobox')
/** Types without pauses, which a busy machine would make between real key presses. */
const typeQuickly = async (letters: string) => {
  const input = field().element() as HTMLInputElement
  for (const letter of letters) {
    input.value += letter
    input.dispatchEvent(new InputEvent('input'))
    // Lets the palette handle each letter as a text of its own, as with real typing.
    await nextTick()
  }
}
const labels = () => [...document.querySelectorAll('[role=option] .label')].map(label => label.textContent)
const activeLabel = () => document.querySelector('.is-active .label')?.textContent

test('mail of the list is found at once, and only the last text is searched for, after a pause', async () => {
  const { searches, inputs, ran } = await openPalette({ emails: emailsOf('Timber', 12) })
  await userEvent.keyboard('t')
  await expect.poll(labels).toHaveLength(12)
  await typeQuickly('imb')
  const lastLetterAtMs = performance.now()
  await typeQuickly('e')
  // There is one search, for the whole text. The shorter texts 'timb' and before were overtaken
  // within the pause.
  await expect.poll(() => searches.map(({ query, limit }) => [query, limit])).toEqual([['timbe', 30]])
  expect(searches[0]?.atMs).toBeGreaterThan(lastLetterAtMs + 150)

  await userEvent.keyboard('r')
  // This answer belongs to 'timbe', but the field already says 'timber'. It must not bring its
  // rows into the list, not even before the newer search has answered.
  searches[0]?.answer({ success: true, data: emailsOf('Late', 5) })
  await expect.poll(() => searches.length).toBe(2)
  expect(labels()).not.toContain('Late 0')
  // Three of the found messages are in the list already and appear once. The 12 rows of the list
  // come first, then 8 of the 30 stored ones, 20 in all.
  searches[1]?.answer({ success: true, data: [...emailsOf('Timber', 3), ...emailsOf('Stored', 30)] })
  await expect
    .poll(labels)
    .toEqual([
      ...emailsOf('Timber', 12).map(({ subject }) => subject),
      ...emailsOf('Stored', 8).map(({ subject }) => subject),
    ])

  // New mail moves the rows, not the choice.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  Object.assign(inputs, { emails: [...emailsOf('More timber', 1), ...inputs.emails] })
  await expect.poll(() => labels()[0]).toBe('More timber 0')
  expect(activeLabel()).toBe('Timber 2')
  await userEvent.keyboard('{Enter}')
  expect(ran).toEqual(['Timber 2'])
  expect(inputs.open).toBe(false)
})

test('a failed search keeps what the list has, and says so only when nothing matches', async () => {
  const markup = '<img src=x onerror=alert(1)>'
  const email = exampleEmail('1', '2026-03-12T10:24:00Z', { subject: markup })
  const { searches } = await openPalette({ emails: [email] })
  await field().fill('onerror')
  await expect.poll(() => searches.length).toBe(1)
  searches[0]?.answer({ success: false, error: { message: 'disk full' } })
  // The label gives back the whole subject only if it was inserted as text. Parsed as markup it
  // would be an image without text.
  await expect.poll(labels).toEqual([markup])

  // Nothing in the list contains 'elm', so the state of the search becomes visible: first that it
  // is running, then that nothing was found.
  await field().fill('elm')
  await expect.element(page.getByText('Searching…')).toBeVisible()
  await expect.poll(() => searches.length).toBe(2)
  searches[1]?.answer({ success: false, error: { message: 'disk full' } })
  await expect.element(page.getByText('Nothing matches')).toBeVisible()
  // A single letter is searched only in the list.
  await field().fill('')
  await typeQuickly('q')
  // Read without polling: no search is pending for one letter, so the result stands at once.
  expect(document.querySelector('[role=status]')?.textContent?.trim()).toBe('Nothing matches')
})

test('the arrows wrap around, and lead from the first row back into the field', async () => {
  const { inputs, ran } = await openPalette({ loadedCount: 3 })
  const [first, last] = ['New mail', 'Trash']
  expect(activeLabel()).toBe(first)
  await userEvent.keyboard('{ArrowUp}')
  expect(activeLabel()).toBe(last)
  await userEvent.keyboard('{ArrowDown}')
  expect(activeLabel()).toBe(first)

  // Tab moves the focus from the field to the list. There the arrows move the choice as well, but
  // a step up from the first row returns to the field instead of wrapping to 'Trash'.
  await userEvent.keyboard('{Tab}{ArrowDown}{ArrowUp}')
  await expect.element(page.getByRole('listbox')).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(field()).toHaveFocus()
  expect(activeLabel()).toBe(first)
  // In the field the step up wraps to 'Trash'. The space has to be pressed in the list, since in
  // the field it would be typed as text.
  await userEvent.keyboard('{ArrowUp}{Tab} ')
  expect(ran).toEqual(['trash'])

  Object.assign(inputs, { open: true })
  await expect.element(field()).toHaveFocus()
  // Opened again, the palette starts from the first row, not from the 'Trash' that was chosen
  // last.
  expect(activeLabel()).toBe(first)
  await userEvent.keyboard('{Escape}')
  await expect.element(field()).not.toBeInTheDocument()
})

test('">" lists actions only, each under its condition and with the keys of the user', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // The subject 'Archive 0' resembles an action, so a message that slipped in among the actions
  // would show up below.
  const { inputs } = await openPalette({ emails: emailsOf('Archive', 1) })
  // Joins the label and the keys of each row, as in 'New mail Ctrl N'. A row without keys gives
  // its label alone.
  const actions = () =>
    [...document.querySelectorAll('[role=option]')].map(row =>
      [row.querySelector('.label'), ...row.querySelectorAll('.key')].map(part => part?.textContent).join(' '),
    )
  await field().fill('>')
  // Nothing is loaded, unread or selected yet, so the other actions do not meet their conditions.
  await expect.poll(actions).toEqual(['New mail Ctrl N'])

  Object.assign(inputs, { loadedCount: 1200, canMarkAllRead: true, hasSelection: true })
  // The first override replaces Ctrl N by two keys pressed in turn, shown as 'G N'. The second
  // leaves 'Reply' without a key, while 'Archive' keeps its default.
  setUserOverrides([
    { commandId: 'mail.composeNew', combo: ['g', 'n'] },
    { commandId: 'mail.reply', combo: '' },
  ])
  await expect
    .poll(actions)
    .toEqual([
      'New mail G N',
      'Select all 1,200 messages listed Ctrl A',
      'Mark all as read',
      'Reply',
      'Archive E',
    ])
  Object.assign(inputs, { markAllReadScope: 'aggregate' })
  // Capitals and the spaces around the word make no difference to the match. The scope changes
  // only the label of the action.
  await field().fill('> MARK ')
  await expect.poll(actions).toEqual(['Mark all as read in all mailboxes'])
  setUserOverrides([])
})
