/*
 * Checks the chips and cards of contacts in a real page, together with the copying of contacts and
 * the lookup behind a card. The helpers replace the edges of the app: the clipboard, the tracking
 * and the directories of the main process, the last two through the global bridge object. Whatever
 * they replace is restored or removed when the test finishes, so that the next one does not find
 * it. Tests of the lookup answer its searches by hand, which lets them choose the order in which
 * the answers arrive.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { formatRecipient, parseContact, splitAddressList } from '#shared/mail/recipients.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ContactCard from './contact-card.vue'
import ContactChip from './contact-chip.vue'
import { type CopyContact, collectEventContactsForCopy, collectMailContactsForCopy } from './copy-contacts.ts'

const MIRA = 'Mira Okafor <mira@example.com>'

const showChips = (recipients: readonly string[], options: Record<string, unknown> = {}) => {
  const composedTo: string[] = []
  // All chips share this list, as the recipients of one message do. "Copy all" on any chip
  // therefore copies everybody, not only the contact that was clicked.
  const copyAllContacts = collectMailContactsForCopy(recipients)
  showComponent({
    setup: () => () =>
      h(
        'p',
        { style: { inlineSize: '400px', blockSize: '400px', padding: '8px' } },
        recipients.map(raw =>
          h(ContactChip, {
            raw,
            field: 'to',
            copyAllContacts,
            ...options,
            onComposeTo: (address: string) => composedTo.push(address),
          }),
        ),
      ),
  })
  return { composedTo }
}

/**
 * Keeps texts from the real clipboard and returns a function that lists what has been written so
 * far. It is a function so that a test can poll it, since copying is asynchronous.
 */
const holdClipboard = () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => write.mockRestore())
  return () => write.mock.calls.map(([text]) => text)
}

/**
 * Opens a bridge that knows tracking only. Without a mail part the lookup of a card returns at
 * once, and the contact stays as it was parsed.
 */
const recordEvents = () => {
  const events = recordCalls<[name: string, properties: object]>()
  openPageBridge({ tracking: { event: events.answer } })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  return events.calls
}

const newestToast = () => useAppToast().toasts.value[0]?.text

test('contacts that are copied from a chip are pasted as the same people', async () => {
  const events = recordEvents()
  const copied = holdClipboard()
  // Commas, quotes, backslashes and angle brackets have a meaning in an address list. A comma
  // copied without quotes around the name could split one person in two when the text is read
  // back.
  const people: readonly [name: string, address: string][] = [
    ['Lovelace, Ada', 'ada@example.com'],
    ['The "crane" team', 'crane@example.com'],
    ['C:\\Studio; [north] (old)', 'studio@example.com'],
    ['ليلى حداد', 'layla@example.com'],
    ['<b>Bo</b>', 'bo@example.com'],
  ]
  // The sixth recipient is Ada again, in capitals and without a name. Addresses are compared
  // without regard to case, so the menu counts 5, and her first entry keeps its name.
  showChips([...people.map(([name, address]) => formatRecipient(name, address)), 'ADA@example.com'])
  await page.getByText('Lovelace, Ada').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy all 5 addresses' }).click()
  await expect.poll(copied).toHaveLength(1)
  // A slow machine may need longer for the next copy than a toast stays.
  expect(newestToast()).toBe('5 addresses copied')
  // Reads the text back with the parser for address lists, so the test holds for any way of
  // quoting that gives the same names and addresses.
  const readBack = splitAddressList(copied()[0]).map(parseContact)
  expect(readBack.map(({ name, address }) => [name, address])).toEqual(people)

  await page.getByText('ليلى حداد').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy address' }).click()
  await expect.poll(copied).toHaveLength(2)
  expect(copied()[1]).toBe('layla@example.com')
  expect(newestToast()).toBe('Address copied')
  const request = { via: 'context_menu', field: 'to' }
  // The count is that of the contacts copied: 5 for the whole list, 1 for the single address. The
  // format tells whether names went along.
  expect(events).toEqual([
    ['mail_recipient_email_copied', { ...request, format: 'list', count: 5 }],
    ['mail_recipient_email_copied', { ...request, format: 'address', count: 1 }],
  ])
})

test('copies everybody of an event except the user, each once and with the first name that was given for them', () => {
  // Ada comes twice: the first entry gives the spelling of the address, without its spaces, and
  // the second one adds the missing name. "room 4" has no @ and is dropped, and the last entry is
  // the user in other letter case.
  const attendees: readonly CopyContact[] = [
    { email: ' Ada@example.com ' },
    { email: 'room 4' },
    { email: 'ada@example.com', name: 'Ada' },
    { email: 'ME@example.com', name: 'Me' },
  ]
  const event = {
    organizerEmail: 'mira@example.com',
    organizerName: ' ',
    attendees,
    selfEmail: 'me@example.com',
  }
  // The organizer's name is only a space, which counts as no name. The property is then undefined,
  // and toEqual treats that like a missing one.
  expect(collectEventContactsForCopy(event)).toEqual([
    { email: 'mira@example.com' },
    { email: 'Ada@example.com', name: 'Ada' },
  ])
})

test('a very long name and a name with markup stay plain text on one line', async () => {
  const markup = '<img src=x onerror=alert(1)>'
  showChips([`"${'W'.repeat(10_000)}" <w@example.com>`, `"${markup}" <m@example.com>`], { showAvatar: true })
  await expect.element(page.getByText(markup)).toBeVisible()
  for (const chip of page.getByRole('button').elements()) {
    const { width, height } = chip.getBoundingClientRect()
    // A height of 24 pixels is one line. Both values are compared together, so a failure shows the
    // height also when the width is wrong.
    expect([width <= 384, height]).toEqual([true, 24])
  }
  await page.getByRole('button').first().click()
  const { width, height } = page.getByRole('dialog').element().getBoundingClientRect()
  // The first chip has the name of 10,000 letters. Its card must keep its width of 280 pixels and
  // not grow downwards with the name.
  expect([width, height < 160]).toEqual([280, true])
})

test('a card opens inside the window, from wherever it is opened', async () => {
  // The positions below follow from this size. The card keeps 8 pixels from the sides of the
  // window and 6 from its trigger.
  await page.viewport(800, 600)
  const trigger = ref(new DOMRect())
  showComponent({
    setup: () => () => h(ContactCard, { raw: MIRA, visible: true, triggerRect: trigger.value }),
  })
  const expectCardFor = (x: number, y: number) => {
    trigger.value = new DOMRect(x, y, 60, 20)
    return expect.poll(() => page.getByRole('dialog').element().getBoundingClientRect())
  }
  // The trigger begins 30 pixels left of the window, so the card is moved to 8. Its top is 0 + 20
  // + 6 = 26.
  await expectCardFor(-30, 0).toMatchObject({ left: 8, top: 26 })
  await expectCardFor(780, 300).toMatchObject({ right: 792, top: 326 })
  // Below the trigger the card would begin at 570 + 20 + 6 = 596, with 4 pixels left. It opens
  // above instead and ends at 570 - 6 = 564.
  await expectCardFor(200, 570).toMatchObject({ left: 200, bottom: 564 })
  await page.viewport(800, 200)
  // The window is now 200 high, with 60 pixels above the trigger and 120 below. The card stays
  // below, at 60 + 20 + 6 = 86.
  await expectCardFor(200, 60).toMatchObject({ top: 86 })
})

/** Opens a directory whose answers the test gives by hand. */
const openDirectory = () => {
  // Both searches put their resolvers into this one list, in the order of asking. A test answers
  // by index, so it has to know which search came when.
  const questions: ((rows: readonly object[]) => void)[] = []
  const search = () =>
    new Promise(resolve => {
      questions.push(rows => resolve({ success: true, data: rows }))
    })
  const mail = { searchContacts: search, searchContactsRemote: search }
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value: { mail }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const answer = async (index: number, displayName: string, photoUrl: string | null = null) => {
    await expect.poll(() => questions.length).toBeGreaterThan(index)
    // The first row has another address and must be passed over. The second one differs from the
    // contact only in case and must be found.
    questions[index]?.([
      { email: 'other@example.com', displayName: 'Somebody else' },
      { email: 'MIRA@example.com', displayName, photoUrl },
    ])
  }
  return { answer }
}

test('a card shows data from the directories, and ignores answers to an earlier opening', async () => {
  const { answer } = openDirectory()
  showChips(['mira@example.com'])
  const chip = page.getByRole('button', { name: 'mira@example.com' })
  const card = page.getByRole('dialog')
  await chip.click()
  await expect.element(card).toHaveAttribute('aria-busy', 'true')
  await userEvent.keyboard('{Escape}')
  await expect.element(card).not.toBeInTheDocument()
  await chip.click()
  // Question 0 is the local search of the first opening, question 1 that of the second. The old
  // answer comes after the new one and must not replace its name.
  await answer(1, 'Mira Okafor', 'data:image/png;base64,broken')
  await answer(0, 'An old answer')
  await expect.element(card.getByText('Mira Okafor')).toBeVisible()
  // The server's directory makes up a name from the address where it knows none.
  await answer(2, 'mira')
  await expect.element(card).toHaveAttribute('aria-busy', 'false')
  await expect.element(card.getByText('Mira Okafor')).toBeVisible()
  // This answer brought no picture, so the broken one from the address book is kept. It fails to
  // load, and the initial has to show in its place.
  await expect.poll(() => card.element().querySelector('img')).toBeNull()
  const initial = card.element().querySelector('[data-initial="M"]')
  expect(initial?.checkVisibility({ visibilityProperty: true })).toBe(true)
})

test('shows a name that somebody entered also when the address begins with it', async () => {
  const { answer } = openDirectory()
  showChips(['mira@example.com'])
  await page.getByRole('button', { name: 'mira@example.com' }).click()
  // The row's address begins with "MIRA". A made-up name would be exactly that or "mira", so
  // "Mira" counts as entered by a person.
  await answer(0, 'Mira')
  await expect.element(page.getByRole('dialog', { name: 'Mira', exact: true })).toBeVisible()
})

test('without an address the compose button of the card does nothing', async () => {
  const { composedTo } = showChips(['Mira Okafor'])
  await page.getByRole('button', { name: 'Mira Okafor' }).click()
  await page.getByRole('button', { name: 'Write' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  expect(composedTo).toEqual([])
})

test('the card copies the address and starts a message', async () => {
  const events = recordEvents()
  const copied = holdClipboard()
  const { composedTo } = showChips([MIRA])
  await page.getByRole('button', { name: 'Mira Okafor <mira@example.com>' }).click()
  // It says so only for a moment.
  const confirmation = expect.element(page.getByRole('status')).toHaveTextContent('Address copied')
  // The wait for the message starts before the click. Started afterwards, it could miss a text
  // that is gone again.
  await Promise.all([confirmation, page.getByRole('button', { name: 'Copy address' }).click()])
  await page.getByRole('button', { name: 'Write' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect([copied(), composedTo]).toEqual([['mira@example.com'], ['mira@example.com']])
  expect(events).toEqual([
    ['mail_recipient_clicked', { field: 'to' }],
    ['mail_recipient_email_copied', { source: 'parsed' }],
    ['mail_recipient_compose', { field: 'to' }],
  ])
})

test('over selected text a right click belongs to the system', async () => {
  showChips([MIRA])
  const chip = page.getByRole('button').element()
  // Returns whether the chip has taken the right click for its own menu. Where the default is not
  // prevented, the system's menu opens.
  const rightClick = () => {
    const event = new MouseEvent('contextmenu', { bubbles: true, cancelable: true })
    chip.dispatchEvent(event)
    return event.defaultPrevented
  }
  getSelection()?.selectAllChildren(chip)
  expect(rightClick()).toBe(false)
  getSelection()?.removeAllRanges()
  expect(rightClick()).toBe(true)
})
