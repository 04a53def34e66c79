// The files and the place of an event, in its card.

import { hash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright'
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startFilePortal } from './support/desktop/file-portal.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
type FileInput = { files: unknown; dispatchEvent(event: Event): void }
/**
 * A FileList has no constructor, so a script in the page gets one by adding files to a
 * DataTransfer and taking its files.
 */
declare const DataTransfer: new () => Readonly<{ items: { add(file: File): void }; files: unknown }>

/**
 * The route as the backend's request log names it. The test looks here for uploads that must not
 * have been sent.
 */
const UPLOAD = 'POST /api/ai-calendar/events/{id}/attachments'

/** Chooses a new file, as the file dialog would. Returns the digest of its content. */
const chooseFile = (chooser: Locator, name: string, size: number): Promise<string> =>
  chooser.evaluate(
    async (input: FileInput, file) => {
      // The content is made in the page, so that only a name and a size cross from the test,
      // however large the file is.
      const bytes = new Uint8Array(file.size)
      // getRandomValues throws when asked for more than 65,536 bytes, so the array is filled in
      // slices. Each subarray is a view of the same memory and ends at the array's end: with 90
      // bytes, the single pass covers 0 to 90.
      for (let start = 0; start < bytes.length; start += 65_536)
        crypto.getRandomValues(bytes.subarray(start, start + 65_536))
      const chosen = new DataTransfer()
      chosen.items.add(new File([bytes], file.name))
      input.files = chosen.files
      // Setting the files from a script fires no event, so the page would not notice the choice
      // without this one.
      input.dispatchEvent(new Event('change'))
      // The digest is in lower-case hexadecimal, the same form that hash() of node:crypto returns
      // by default, so the two can be compared as texts.
      return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()
    },
    { name, size },
  )

/**
 * Starts the application without signing in, so that a test can first put its events into the
 * backend's calendar. showCalendar then signs in and opens the calendar.
 */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const page = app.page()
  const calendar = await openCalendar(app.backend.store)
  // Shows some days from today on, so that tomorrow is always visible.
  await page.evaluate(() => localStorage.setItem('vedovud.calendar.daysShown', '3'))
  const tomorrow = Temporal.Now.plainDateISO('UTC').add({ days: 1 })
  // The hour goes into the time without padding, so it must have two digits, and so must the next
  // one: 10 gives T10:00:00 to T11:00:00, while 9 would give the malformed T9:00:00. Entries in
  // fields replace the defaults, because they are spread last.
  const create = (platform: string, title: string, hour: number, fields = {}): string =>
    calendar.createEvent({
      platform,
      title,
      start_time: `${tomorrow}T${hour}:00:00`,
      end_time: `${tomorrow}T${hour + 1}:00:00`,
      timezone: 'UTC',
      ...fields,
    }).event_id
  const card = page.getByTestId('calendar-action-card')
  return {
    ...screen,
    page,
    calendar,
    create,
    card,
    async showCalendar(): Promise<void> {
      await screen.signIn()
      await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    },
    openCard: (title: string) =>
      page.locator('.day-column [data-event-id]', { hasText: title }).first().dblclick(),
    // Returns once the card is gone, so that a following openCard cannot be confused with the card
    // that is still closing.
    async save(): Promise<void> {
      await card.getByRole('button', { name: 'Save', exact: true }).click()
      await card.waitFor({ state: 'detached' })
    },
  }
}

test('the largest allowed file can be attached to an event and downloaded unchanged, and the event can be saved afterwards', async () => {
  const { app, page, calendar, create, card, showCalendar, openCard, save } = await openScreen()
  // Answers file dialogs on the application's own session bus. Each request for a dialog lands in
  // this list, and the test confirms it with a path instead of clicking in a window.
  const dialogs = await startFilePortal(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  const eventId = create('outlook', 'Handover', 10)
  // Reads the event afresh at each call, so it shows what the backend holds at that moment, in the
  // order of the attachments.
  const filesOf = () => calendar.calendars.get(eventId).attachments.map(({ filename }) => filename)
  await showCalendar()
  await openCard('Handover')
  const chooser = card.getByLabel('Attach a file')
  const title = card.getByRole('textbox', { name: 'Title' })

  // One byte over the limit. The message is awaited first, so the empty request log afterwards
  // means that the file was refused before an upload began.
  await chooseFile(chooser, 'Too large.bin', EVENT_ATTACHMENT_MAX_BYTES + 1)
  await card.getByText('This file is too large.').waitFor()
  expect(app.backend.requests.to(UPLOAD)).toEqual([])

  // What the user has started to write stays, and does not conflict with the file.
  await title.fill('Handover of the keys')
  const digest = await chooseFile(chooser, 'Largest.bin', EVENT_ATTACHMENT_MAX_BYTES)
  await card.getByText('The file is attached.').waitFor()
  await chooseFile(chooser, 'Notes.txt', 90)
  // Waits for the name of the second file, because the message about an attached file may still be
  // there from the first one.
  await card.getByTitle('Open the attachment').filter({ hasText: 'Notes.txt' }).waitFor()
  await save()
  expect(calendar.calendars.get(eventId).title).toBe('Handover of the keys')
  expect(filesOf()).toEqual(['Largest.bin', 'Notes.txt'])

  await openCard('Handover of the keys')
  await card.getByTitle('Open the attachment').filter({ hasText: 'Notes.txt' }).click()
  const preview = page.getByRole('dialog', { name: 'Open the attachment' })
  await preview.locator('pre').waitFor()
  // The preview opened at Notes.txt, the second of two files, so one step to the left leads to
  // Largest.bin.
  await page.keyboard.press('ArrowLeft')
  await preview.getByRole('heading', { name: 'Largest.bin' }).waitFor()
  await page.keyboard.press('Control+s')
  // Nothing exists at this path yet, so its appearance shows that the application has written
  // there.
  const path = join(temporaryFolder(), 'saved')
  ;(await waitFor('the dialog', () => dialogs[0])).confirm(path)
  await waitFor('the file', () => existsSync(path))
  expect(hash('sha256', readFileSync(path))).toBe(digest)
  // Closes the preview but not the card behind it, which the next steps go on using.
  await page.keyboard.press('Escape')
  await preview.waitFor({ state: 'detached' })

  // From here on only with the keyboard.
  await card.getByRole('button', { name: 'Remove: Largest.bin' }).press('Enter')
  // The first Enter does not remove the file yet. It must leave the focus one stop after the
  // button that confirms, so that Shift+Tab and Enter finish the removal.
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Enter')
  await card.getByText('The file is removed.').waitFor()
  expect(filesOf()).toEqual(['Notes.txt'])
  await title.fill('Handover')
  await save()
  expect(calendar.calendars.get(eventId).title).toBe('Handover')
})

test('a place is searched for once and shows on a map, and a link shows none', async () => {
  const { app, browser, page, create, card, showCalendar, openCard } = await openScreen()
  const location = '12 Mill Lane, Bristol'
  // The index moves each visit by an hour, to 10, 11 and 12, and the call follows at 13, so no
  // events overlap. All three visits share one location, which the count of searches at the end
  // relies on.
  for (const [hour, title] of ['First visit', 'Second visit', 'Third visit'].entries())
    create('google', title, 10 + hour, { location })
  create('google', 'Call', 13, { location: 'https://calls.example/garden' })
  await showCalendar()
  const map = card.getByRole('button', { name: 'Open in Google Maps' })
  const close = async (): Promise<void> => {
    await page.keyboard.press('Escape')
    await card.waitFor({ state: 'detached' })
  }

  await openCard('First visit')
  // An image has a natural width of 0 until it has loaded, and also if it fails. Three times 256
  // therefore means that three tiles have arrived. evaluateAll does not wait for elements, hence
  // the polling.
  const drawn = () =>
    map.locator('img').evaluateAll(images => images.map(image => Reflect.get(image, 'naturalWidth')))
  await expect.poll(drawn).toEqual([256, 256, 256])
  await close()

  // From here on each request for a tile fails. The second visit must still offer a working link
  // to the map.
  app.backend.faults.plan(
    'GET /map-tiles/{zoom}/{column}/{row}.png',
    { answer: { status: 503 } },
    Number.POSITIVE_INFINITY,
  )
  await openCard('Second visit')
  await map.click()
  // The query holds the full address with its postcode, not the shorter text of the event, so it
  // must come from the place that was found.
  const address = new URL(await browser.nextPage())
  expect([address.pathname, address.searchParams.get('query')]).toEqual([
    '/maps/search/',
    '12 Mill Lane, Bristol, BS2 8QN, United Kingdom',
  ])
  await close()

  await openCard('Third visit')
  await map.waitFor()
  await close()
  await openCard('Call')
  await card.getByRole('textbox', { name: 'Meeting link' }).waitFor()
  // count() does not wait, so the field for the link is awaited first. Otherwise 0 could just mean
  // that the card was not drawn yet.
  expect(await map.count()).toBe(0)
  // Three cards with the same location and one with a link lead to a single search: the result is
  // reused, and the link is not looked up.
  expect(app.backend.requests.to('GET /places')).toHaveLength(1)
})
