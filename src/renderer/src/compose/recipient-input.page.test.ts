/*
 * Drives the recipient field with keys, pointer, clipboard and drag events, and checks the chips,
 * the text that is left and the focus. `showRows` comes first in each test: it answers the contact
 * search from a fixed list, mounts a To and a Cc row over one shared record, and puts the focus
 * into To. What the fields emit changes that record, which draws them again, so the tests read
 * results from `rows`. What the host can ask of a field is read through `toField`. Within a test
 * the steps build on each other, as chips and text stay from one to the next.
 */
import { expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, reactive, shallowRef } from 'vue'
import {
  createShellIntentBus,
  SHELL_INTENT_BUS_KEY,
  type ShellIntent,
} from '#renderer/core/ports/shell-intents.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import RecipientChipInput from './recipient-input.vue'
import { DRAG_MIME } from './recipients/chip-drag.ts'
import {
  isStaleMove,
  moveAcrossRows,
  type RecipientField,
  type RecipientMove,
  reorderWithinRow,
} from './recipients/chip-moves.ts'

type Field = InstanceType<typeof RecipientChipInput>

const CONTACTS: readonly FoundContact[] = [
  { email: 'mira@x.test', displayName: 'Mira Okafor', photoUrl: null },
  { email: 'mi+lo@x.test', displayName: '<img src=x onerror=alert(1)>', photoUrl: null },
  { email: 'zoe@x.test.au', displayName: 'Zoe Adams', photoUrl: null },
  { email: 'zoe@x.test', displayName: 'Zoe Baker', photoUrl: null },
  { email: 'lee@lab.x.com.au', displayName: 'Lee Carter', photoUrl: null },
]
const [A, B, C] = ['a@x.test', 'b@x.test', 'c@x.test']
const NEVER_ANSWERED = 'slow.test'

const input = page.getByRole('combobox', { name: 'To', exact: true })
const chip = (entry: string) => page.getByText(entry, { exact: true })

/** A To row and a Cc row, connected as in the composer. */
const showRows = async (to: readonly string[] = [], props: object = {}) => {
  await page.viewport(800, 600)
  openPageBridge({
    mail: {
      // Finds any address that contains the text, and does not look at names. This is looser than
      // what the field may show, so the field has to sort out the wrong matches itself.
      searchContacts: async ({ prefix }) => {
        // This promise never settles, so a search for such a text stays open until the test is
        // over.
        if (prefix.endsWith(NEVER_ANSWERED)) await new Promise(() => {})
        return { success: true, data: CONTACTS.filter(({ email }) => email.includes(prefix)) }
      },
      // The remote search always fails, so the suggestions depend on the local answer alone.
      searchContactsRemote: () => ({ success: false, error: { message: 'offline' } }),
    },
  })
  const rows = reactive<Record<RecipientField, readonly string[]>>({ to, cc: [], bcc: [] })
  const toField = shallowRef<Field>()
  const onMoveRecipient = (move: RecipientMove) => {
    const { fromField, toField } = move
    // The row can change while a drag is under way. A move that no longer fits its source row is
    // dropped before either row is touched.
    if (isStaleMove(rows[fromField], move)) return
    if (fromField === toField) rows[toField] = reorderWithinRow(rows[toField], move).next
    else
      ({ source: rows[fromField], target: rows[toField] } = moveAcrossRows(
        rows[fromField],
        rows[toField],
        move,
      ))
  }
  // `more` comes last and can replace any prop, even `field`. The update handler keeps the name it
  // was drawn with, so a row whose `field` is set to undefined still writes to its own list.
  const draw = (field: RecipientField, more: object) =>
    h(RecipientChipInput, {
      field,
      modelValue: rows[field],
      keepDisplayNames: true,
      floating: true,
      onMoveRecipient,
      'onUpdate:modelValue': entries => Object.assign(rows, { [field]: entries }),
      ...more,
    })
  const intents: ShellIntent[] = []
  const bus = createShellIntentBus()
  bus.register('mail', intent => void intents.push(intent))
  showComponent(
    () => [draw('to', { ref: toField, ...props }), draw('cc', {})],
    {},
    {
      install: app => void app.provide(SHELL_INTENT_BUS_KEY, bus),
    },
  )
  // The tests type straight away, so the field needs the focus before this function returns.
  await input.click()
  return { rows, toField, intents }
}

/**
 * Tells whether the field handled the paste itself: `dispatchEvent` returns false once a handler
 * has prevented the default. An event made by a script inserts no text, so after a paste that is
 * left to the browser the field stays as it was.
 */
const paste = (text: string): boolean => {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  return !input.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
}

test('typed text becomes chips at a separator, Enter, a flush and the loss of focus', async () => {
  const { rows, toField } = await showRows()
  // The first comma has nothing before it and adds nothing, and the one inside the quotes does not
  // cut the name. `nobody` makes no chip at Enter, and the address typed next takes its place. The
  // address that is entered twice ends up as one chip.
  await userEvent.keyboard(`,"Ode, Ben" <${B}>;nobody{Enter}${A}{Enter}${A}{Enter}{Backspace}${C}`)
  const entries = [`"Ode, Ben" <${B}>`, A, C]
  // The last address is still text. `peekEmails` already counts it, while the row has only two
  // chips until the flush.
  expect([toField.value?.peekEmails(), rows.to.length]).toEqual([entries, 2])
  toField.value?.flush()
  expect([toField.value?.peekEmails(), rows.to]).toEqual([entries, entries])

  // A blank also parts two addresses. Both become chips when the focus leaves, behind the three
  // that are there.
  await userEvent.keyboard('d@x.test e@x.test')
  input.element().blur()
  await expect.poll(() => rows.to.slice(3)).toEqual(['d@x.test', 'e@x.test'])
  await expect.element(input).toHaveValue('')

  await input.fill('mir')
  await expect.element(page.getByRole('option')).toBeVisible()
  // Leaving the field closes the list but neither picks a suggestion nor drops the name.
  input.element().blur()
  await expect.element(page.getByRole('option')).not.toBeInTheDocument()
  await expect.element(input).toHaveValue('mir')
  await input.fill('')

  // A key that is held to clear the text removes no recipient.
  await input.click()
  // Two of the four strokes clear `ab`. The other two come from the same held key and must not
  // reach the chips, so all five stay. Only a new press removes one.
  await userEvent.keyboard('ab{Backspace>4/}')
  expect(rows.to).toHaveLength(5)
  await userEvent.keyboard('{Backspace}')
  expect(rows.to).toHaveLength(4)
})

test('half an address stays text while the user looks up the rest of it in another window', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard('ann@')
  await expect.element(page.getByText('No contacts match “ann@”')).toBeVisible()
  // The field keeps the focus of its own window all the time.
  input.element().dispatchEvent(new FocusEvent('blur'))
  await expect.element(page.getByRole('status')).not.toBeInTheDocument()
  // The rest is added to the `ann@` that was left, which shows that the blur did not touch the
  // text.
  await userEvent.keyboard('x.test,')
  expect(rows.to).toEqual(['ann@x.test'])
})

test('a paste makes chips of several recipients, and of one whose name typing would cut', async () => {
  const { rows } = await showRows()
  // A single plain address is left to the browser, so that the user can go on editing it. The
  // second has a comma in its name, at which typing would cut it, so the field takes it over and
  // puts the name in quotes.
  expect([paste(A), paste(`Ode, Ben <${B}>`)]).toEqual([false, true])
  await userEvent.keyboard(A)
  // Now an address is already in the field. Plain insertion would run the two together, so both
  // become chips, the typed one first.
  expect(paste(C)).toBe(true)
  expect(rows.to).toEqual([`"Ode, Ben" <${B}>`, A, C])
})

test('an address pasted over a selected one takes its place', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard(`${A}{Control>}a{/Control}`)
  // The selection covers the whole text, so the browser can replace it and no chip is due. Without
  // a selection the same paste would have made two.
  expect(paste(C)).toBe(false)
  expect(rows.to).toEqual([])
})

test('the Enter that ends a composition makes no chip', async () => {
  const { rows } = await showRows()
  // Opens a real composition, which ordinary key events cannot do. The caret stands behind the
  // eight characters of the address.
  await cdp().send('Input.imeSetComposition', { text: A, selectionStart: 8, selectionEnd: 8 })
  // Key code 229 is what a browser reports for a key that the input method has taken.
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await cdp().send('Input.insertText', { text: A })
  await expect.element(input).toHaveValue(A)
  expect(rows.to).toEqual([])
})

test('a row that is clicked during a composition leaves nothing of its text, but the name before it', async () => {
  const { rows, toField } = await showRows()
  await userEvent.keyboard('nobody; ')
  await cdp().send('Input.imeSetComposition', { text: 'mira', selectionStart: 4, selectionEnd: 4 })
  await page.getByRole('option', { name: /Mira/ }).click()
  await expect.element(input).toHaveFocus()
  // If a rest of the composed `mira` were still in the field, it would end up in front of this
  // address and spoil the chip.
  await userEvent.keyboard(`${A},`)
  expect([rows.to, toField.value?.openName]).toEqual([['Mira Okafor <mira@x.test>', A], 'nobody'])
})

test('suggestions are text, are picked by keys, leave out the chips, and keep their Escape to themselves', async () => {
  const { rows } = await showRows()
  const options = page.getByRole('option')
  await userEvent.keyboard('mi')
  await expect.element(options.last().getByText('<img src=x onerror=alert(1)>')).toBeVisible()
  // The name with markup is visible as text, and no picture was made from it.
  expect(document.querySelector('img')).toBeNull()
  // The first row is selected from the start and there are only two, so the second stroke stays on
  // the last one and does not wrap round.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect.element(options.last()).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowUp}')
  // A Tab sent by a script does not move the focus by itself, so this checks only that the key
  // picks the selected row.
  input.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', cancelable: true }))
  expect(rows.to).toEqual(['Mira Okafor <mira@x.test>'])
  // The focus is there at once, because the next letter may come.
  expect(document.activeElement).toBe(input.element())

  await userEvent.keyboard('mi+')
  // The plus sign has to be taken literally when the match is marked.
  await expect.poll(() => document.querySelector('.ac-mark')?.textContent).toBe('mi+')
  // Only Mira's address contains `mir`, and she is a chip already, so nobody is left to suggest.
  await userEvent.keyboard('{Backspace}r')
  await expect.element(page.getByText('No contacts match “mir”')).toBeVisible()
  // Stands for whatever around the field listens for Escape. The key that closes the note must not
  // get that far.
  const hearKey = vi.fn()
  document.addEventListener('keydown', hearKey, { once: true })
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('status')).not.toBeInTheDocument()
  expect(hearKey).not.toHaveBeenCalled()
})

test('Enter before the address book has answered takes a typed address, no row of an earlier text, and leaves a name', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard('mi')
  await expect.element(page.getByRole('option').first()).toBeVisible()
  // The rows found for `mi` may still be there, as this search never ends. Enter must not pick one
  // of them for a text that they were not found for.
  await input.fill(`mike@${NEVER_ANSWERED}`)
  await userEvent.keyboard('{Enter}')
  expect(rows.to).toEqual([`mike@${NEVER_ANSWERED}`])

  // Without an `@` this is only a name, so neither Enter nor Tab may turn it into a recipient.
  await input.fill(NEVER_ANSWERED)
  await userEvent.keyboard('{Enter}{Tab}')
  await expect.element(input).not.toHaveFocus()
  await expect.element(input).toHaveValue(NEVER_ANSWERED)
})

test('the note that no contact matches lets a click through to the field that it covers', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard(A)
  await expect.element(page.getByText(`No contacts match “${A}”`)).toBeVisible()
  const cc = page.getByRole('combobox', { name: 'Cc' })
  // The note lies over this field. The click has to land in it, and the loss of focus then turns
  // the typed address into a chip.
  await cc.click()
  await expect.element(cc).toHaveFocus()
  await expect.poll(() => rows.to).toEqual([A])
})

test('a name that nobody has stays through Enter, Tab and a save of the message', async () => {
  const { rows, toField } = await showRows()
  await input.fill('nobody')
  await expect.element(page.getByText('No contacts match “nobody”')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  // A flush takes only addresses, so saving must neither add the name nor delete it.
  toField.value?.flush()
  await userEvent.keyboard('{Tab}')
  await expect.element(input).not.toHaveFocus()
  await expect.element(input).toHaveValue('nobody')
  expect(rows.to).toEqual([])
})

test('a comma behind a name keeps it, searches it, and joins it to what follows only if that is its other half', async () => {
  const { rows, toField } = await showRows()
  await userEvent.keyboard('mira,')
  await expect.element(page.getByRole('option', { name: /Mira/ })).toBeVisible()
  // What follows the comma is a complete address, so `mira` is not half of a name. It waits in the
  // field while both addresses become chips.
  await userEvent.keyboard(` ${A}, ${B}{Enter}`)
  expect([rows.to, toField.value?.openName]).toEqual([[A, B], 'mira'])
  await expect.element(input).toHaveValue('mira')

  await input.fill('')
  // Here a name with an address follows the comma, so the two halves become one recipient, in
  // quotes because of the comma.
  await userEvent.keyboard(`Ode, Cy <${C}>,`)
  expect([rows.to.at(-1), toField.value?.openName]).toEqual([`"Ode, Cy" <${C}>`, ''])

  // Each case is the typed text, the pasted text and the name that must be left. Only in the last
  // does the paste complete the name, so nothing stays behind.
  for (const [typed, pasted, left] of [
    ['mira', `Ann, ${A}, ${B}`, 'mira'],
    ['mira, ', `${A} ${B}`, 'mira'],
    ['Ode,', `Cy <${C}>; ${A}`, ''],
  ] as const) {
    await input.fill(typed)
    expect(paste(pasted)).toBe(true)
    expect(toField.value?.openName).toBe(left)
  }
  await input.fill('mira')
  paste(`${A} ${B}`)
  await userEvent.keyboard(`${C},`)
  expect([rows.to.at(-1), toField.value?.openName]).toEqual([C, 'mira'])
})

test('behind a semicolon the next person is searched, and a name before it waits', async () => {
  const { rows, toField } = await showRows()
  await userEvent.keyboard('nobody; mir')
  await expect.element(page.getByRole('option', { name: /Mira/ })).toBeVisible()
  // Enter picks Mira for `mir` alone. The name before the semicolon is not part of the search and
  // stays open.
  await userEvent.keyboard(`{Enter}${A},`)
  expect([rows.to, toField.value?.openName]).toEqual([['Mira Okafor <mira@x.test>', A], 'nobody'])
  await userEvent.keyboard('zo')
  await expect.element(page.getByRole('option', { name: /Zoe Baker/ })).toBeVisible()
  expect(toField.value?.openName).toBe('nobody; zo')
  // With the list closed, Enter makes no chip of `zo`. The next letter replaces it, but leaves the
  // name before the semicolon.
  await userEvent.keyboard('{Escape}{Enter}b')
  await expect.element(input).toHaveValue('nobody; b')

  await input.fill('Lovelace, Ada; ')
  // The semicolon ends the name, so its own comma no longer invites an address. The name must stay
  // whole.
  await userEvent.keyboard(`${B}; `)
  expect(toField.value?.openName).toBe('Lovelace, Ada')
  await input.fill('Lovelace, Ada')
  paste(`Ann, ${A}, ${C}`)
  expect(toField.value?.openName).toBe('Lovelace, Ada')
})

test('a whole address does not match somebody whose address only ends like it, or begins with it', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard(A)
  // The search does return Mira, because her address ends with this one, but it is a different
  // address.
  await expect.element(page.getByText(`No contacts match “${A}”`)).toBeVisible()
  // Still unfinished, so here the beginning of an address is enough and Enter picks the person.
  await userEvent.keyboard('{Enter}mira@x.te')
  await expect.element(page.getByRole('option', { name: /Mira/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(rows.to).toEqual([A, 'Mira Okafor <mira@x.test>'])
  await userEvent.keyboard('zoe@x.test')
  // The search returns both Zoes. Once the address is complete, only the one who has exactly this
  // address may stay.
  await expect.poll(() => page.getByRole('option').elements()).toHaveLength(1)
  await userEvent.keyboard('{Enter}')
  expect(rows.to.at(-1)).toBe('Zoe Baker <zoe@x.test>')
  await userEvent.keyboard('zoe@x.test')
  // Zoe Baker is a chip now, and the other Zoe must not move up into her place.
  await expect.element(page.getByText('No contacts match “zoe@x.test”')).toBeVisible()
  await input.fill('lee@lab.x')
  await expect.element(page.getByRole('option', { name: /Lee/ })).toBeVisible()
  // What was a beginning of Lee's address becomes a whole one that is not his, so Enter must take
  // it as typed.
  await userEvent.keyboard('.com')
  await expect.element(page.getByText('No contacts match “lee@lab.x.com”')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(rows.to.at(-1)).toBe('lee@lab.x.com')
})

test('Tab after a comma and a blank leaves the row and adds nobody', async () => {
  const accounts = [{ id: 'own', email: 'me@x.test', name: 'Sam Rivera', avatar: null }]
  const { rows } = await showRows([], { accounts })
  // The comma has made the chip and only a blank is left. Tab must not add the user's own account
  // for it.
  await userEvent.keyboard(`${A}, {Tab}`)
  expect(rows.to).toEqual([A])
  await expect.element(page.getByRole('combobox', { name: 'Cc' })).toHaveFocus()
})

test('Shift+Tab goes back to the row before and adds nobody', async () => {
  const { rows } = await showRows()
  await page.getByRole('combobox', { name: 'Cc' }).click()
  await userEvent.keyboard('zoe')
  await expect.element(page.getByRole('option').first()).toBeVisible()
  // Without Shift, Tab would pick the selected suggestion.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(input).toHaveFocus()
  expect(rows.cc).toEqual([])
})

test('a prefilled name is searched, and the pointer selects and picks a row', async () => {
  const { rows, toField } = await showRows()
  // Takes the focus away first, to show that `prefill` brings it back.
  input.element().blur()
  toField.value?.prefill('mi')
  await expect.element(input).toHaveFocus()
  const last = page.getByRole('option').nth(1)
  await last.hover()
  await expect.element(last).toHaveAttribute('aria-selected', 'true')
  await last.click()
  // The name has characters that are special in an address header, so it is put in quotes.
  expect(rows.to).toEqual(['"<img src=x onerror=alert(1)>" <mi+lo@x.test>'])
  await expect.element(input).toHaveFocus()
  await expect.element(input).toHaveValue('')
})

// When a list opens under the pointer, the browser reports an entry although nobody moved the
// mouse. If that selected a row, Enter would pick the second person.
test('Enter picks the first row also when the list opens under a resting pointer', async () => {
  const { rows } = await showRows()
  await userEvent.keyboard('mi')
  const second = page.getByRole('option').nth(1)
  await expect.element(second).toBeVisible()
  // The browser reports no more than this about a resting pointer.
  second.element().dispatchEvent(new MouseEvent('mouseenter'))
  await userEvent.keyboard('{Enter}')
  expect(rows.to).toEqual(['Mira Okafor <mira@x.test>'])
})

test('Enter picks the first row of a search that continues after another was selected', async () => {
  const { rows } = await showRows()
  const second = page.getByRole('option').nth(1)
  await userEvent.keyboard('m')
  await expect.element(second).toBeVisible()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(second).toHaveAttribute('aria-selected', 'true')
  // The second person also matches `mi`, so the selection is not lost for want of a match: a
  // longer search text starts again at the first row.
  await userEvent.keyboard('i')
  await expect.element(second).toHaveAttribute('aria-selected', 'false')
  await userEvent.keyboard('{Enter}')
  expect(rows.to).toEqual(['Mira Okafor <mira@x.test>'])
})

test('the person who was chosen with the arrow keys stays chosen when the address book finds others', async () => {
  const { rows } = await showRows()
  // Holds back the answer for `mi`, so that the arrow key is pressed while the rows of `m` are
  // still shown.
  const answer = Promise.withResolvers<void>()
  const people = (...names: readonly string[]) =>
    names.map(name => ({ email: `${name.toLowerCase()}@x.test`, displayName: name, photoUrl: null }))
  // Takes the place of the bridge that `showRows` has opened, before anything is typed.
  openPageBridge({
    mail: {
      async searchContacts({ prefix }) {
        if (prefix === 'mi') await answer.promise
        return { success: true, data: prefix === 'm' ? people('Mia', 'Mimi') : people('Mike', 'Mia', 'Mimi') }
      },
      searchContactsRemote: () => ({ success: false, error: { message: 'offline' } }),
    },
  })
  const options = page.getByRole('option')
  await userEvent.keyboard('m')
  await expect.poll(() => options.elements()).toHaveLength(2)
  await userEvent.keyboard('i{ArrowDown}')
  await expect.element(options.nth(1)).toHaveAttribute('aria-selected', 'true')
  answer.resolve()
  // Mimi has moved from the second place to the third. A selection that remembered only the place
  // would now be on Mia.
  await expect.poll(() => options.elements()).toHaveLength(3)
  await userEvent.keyboard('{Enter}')
  expect(rows.to).toEqual(['Mimi <mimi@x.test>'])
})

test('the host can tell a typed name from an address, and from a locked one', async () => {
  const { toField } = await showRows([], { lockedValues: [A] })
  for (const [text, hasPendingInput, hasPendingEmail, hasPendingUnlockedEmail] of [
    [' ', false, false, false],
    ['Ann', true, false, false],
    ['Ann <A@x.test>', true, true, false],
    [B, true, true, true],
  ] as const) {
    await input.fill(text)
    expect(toField.value).toMatchObject({ hasPendingInput, hasPendingEmail, hasPendingUnlockedEmail })
  }
})

test('a chip is dragged within its row and to another; a stale or foreign drag changes nothing', async () => {
  const { rows } = await showRows([A, B, C])
  // The drop lands at the left edge of the first chip, so the dragged one goes before it.
  await userEvent.dragAndDrop(chip(C), chip(A), { targetPosition: { x: 1, y: 5 } })
  expect(rows.to).toEqual([C, A, B])
  const ccInput = page.getByRole('combobox', { name: 'Cc' })
  await userEvent.dragAndDrop(chip(A), ccInput)
  expect(rows).toMatchObject({ to: [C, B], cc: [A] })
  await expect.poll(() => document.querySelector('.is-dragged, .is-drag-over')).toBeNull()

  // The first names a recipient who is no longer at that place, as index 0 now holds another
  // address. The second names a row that does not exist, and the third is not JSON.
  for (const data of [
    JSON.stringify({ field: 'to', index: 0, email: B }),
    '{"field":"x","index":0,"email":""}',
    '{',
  ]) {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData(DRAG_MIME, data)
    ccInput.element().dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
  }
  expect(rows).toMatchObject({ to: [C, B], cc: [A] })
})

test('a chip whose name arrives keeps the focus, and can still be dropped in another row', async () => {
  const { rows } = await showRows([A, B])
  chip(A).element().focus()
  // The events are sent by hand, because the row has to change between the start of the drag and
  // the drop. They share one data object, as in a real drag.
  const dataTransfer = new DataTransfer()
  const drag = (type: string, target: Element) =>
    target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  drag('dragstart', chip(A).element())
  const named = `Ada <${A}>`
  // Only the name is new. The move has to know the chip by its address, and the other row must
  // receive the entry with the name.
  rows.to = [named, B]
  await expect.element(chip(named)).toHaveFocus()
  const ccInput = page.getByRole('combobox', { name: 'Cc' })
  drag('dragover', ccInput.element())
  drag('drop', ccInput.element())
  expect(rows).toMatchObject({ to: [B], cc: [named] })
})

test.each([
  ['en-US', 'ArrowRight'],
  ['he-IL', 'ArrowLeft'],
] as const)('in %s Alt and %s move a chip on, with the focus, until the row ends', async (locale, arrow) => {
  const { rows } = await showRows([A, B, C])
  await speak(locale)
  chip(A).element().focus()
  // The third stroke meets the end of the row, so the order stays and the chip does not wrap round
  // to the start.
  for (const expected of [
    [B, A, C],
    [B, C, A],
    [B, C, A],
  ]) {
    await userEvent.keyboard(`{Alt>}{${arrow}}{/Alt}`)
    expect(rows.to).toEqual(expected)
    await expect.element(chip(A)).toHaveFocus()
  }
})

test('the keyboard removes any recipient but a locked one, and then selects the next', async () => {
  const { rows } = await showRows([A, B, C], { lockedValues: [A] })
  // This text shows later whether a held key runs on into the field.
  await userEvent.keyboard('ode')
  chip(B).element().focus()
  // This also holds while the key is held.
  await userEvent.keyboard('{Backspace>3/}')
  await expect.element(chip(C)).toHaveFocus()
  // The last removable chip goes and the focus moves to the text. The repeats of the same key must
  // not eat `ode`; only the new press after them does.
  await userEvent.keyboard('{Backspace>3/}')
  await expect.element(input).toHaveFocus()
  await expect.element(input).toHaveValue('ode')
  await userEvent.keyboard('{Backspace>2/}')
  await expect.element(input).toHaveValue('o')
  chip(A).element().focus()
  await userEvent.keyboard('{Delete}')
  expect(rows.to).toEqual([A])
})

test('a double click removes one recipient, and not also the next', async () => {
  const { rows } = await showRows([A, B, C])
  await page.getByRole('button', { name: 'Remove recipient' }).first().dblClick()
  // After the first click the next chip moves under the pointer, so the second click lands on its
  // button.
  expect(rows.to).toEqual([B, C])
})

test('a locked attendee stays and has no role; the others have a role, a card and a menu', async () => {
  const onSetRole = vi.fn()
  const roleLabels = { role: 'Role', required: 'Required', optional: 'Optional' }
  const attendees = { field: undefined, keepDisplayNames: false, copyAllInMenu: true, roleLabels, onSetRole }
  const { rows, intents } = await showRows([A, B], {
    ...attendees,
    accountId: 'office',
    lockedValues: [' B@x.test'],
    roleMap: { [A]: true },
    statuses: { [B]: 'declined' },
  })
  // Only the attendee with a known status gets a dot.
  const dots = [...document.querySelectorAll<HTMLElement>('.recipient-chip .dot')]
  expect(dots.map(dot => [dot.parentElement?.title, dot.dataset.status])).toEqual([[B, 'declined']])
  // The Backspace meets the locked chip at the end of the row and removes nothing. The locked
  // value is recognised in spite of its blank and its capital letter.
  await userEvent.keyboard(`{Backspace}Cy <${C}>,`)
  expect(rows.to).toEqual([A, B, C])
  // Three chips but two roles, as the locked one has none.
  expect(page.getByRole('combobox', { name: /^Role/ }).elements()).toHaveLength(2)
  await page.getByRole('combobox', { name: `Role: ${A}` }).selectOptions('required')
  // The flag means optional, so `required` is reported as false.
  expect(onSetRole).toHaveBeenCalledWith(A, false)

  // Replaced, so that the test needs no access to the real clipboard.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await chip(B).click({ button: 'right' })
  await page.getByRole('menuitem').last().click()
  expect(copied).toHaveBeenCalledWith(`${A}, ${B}, ${C}`)

  await chip(C).click()
  // The card belongs to a person and not to a place. It stays open when its chip moves up from
  // third to second, and closes when that person leaves the row.
  rows.to = [B, C]
  await expect.element(page.getByRole('dialog', { name: C })).toBeVisible()
  rows.to = [B]
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

  await chip(B).click()
  // The card sends nothing itself. It asks the mail part of the app through the bus, and passes on
  // the account that the row was given.
  await page.getByRole('button', { name: 'Write' }).click()
  expect(intents).toEqual([
    { kind: 'mail.composeTo', target: 'mail', payload: { address: B, accountId: 'office' } },
  ])
})
