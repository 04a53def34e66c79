/*
 * Follows calendar events that the agent proposes in .qorcal files, from the file to the calendar
 * and back. The setup creates a project in the local backend, and the tests use the app's window
 * while they read files and calendar straight from the store. One test confirms a new event and
 * restarts the app; the other lets a scripted scene propose changes to an event in which the user
 * has already typed. Saving ends with confirmedAt in the file, so both tests poll for that before
 * they look at the calendar.
 */
import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { taggedFile } from '#local-backend/sample/tagged-file.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { openAgentFile } from './support/app/open-agent-file.ts'
import { reloadPage } from './support/app/reload-page.ts'

const TIMES = {
  'start-time': '2031-03-04T15:00:00',
  'end-time': '2031-03-04T16:00:00',
  'time-zone-name': 'Europe/Lisbon',
}

const openProject = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail } = screen
  const { store } = app.backend
  const agent = store.of(scriptedAgent)
  const { id: projectId } = agent.projects.create({ type: 'vedovud_agent', name: '', sessionState: {} })
  const files = store.of(projectFiles)
  return {
    ...screen,
    store,
    agent,
    projectId,
    calendar: await openCalendar(store),
    // The given values come last, so a caller can replace the provider or the account.
    deliver: (path: string, values: Readonly<Record<string, string>>) =>
      files.put(projectId, {
        path,
        content: taggedFile('qorcal', { provider: 'google', account: gmail.owner.address, ...values }),
      }),
    // A file that does not exist yet is read as empty text, so a poll can begin before the file is
    // there.
    readFile: (path: string) => parseQorcalFile(files.find(projectId, path)?.content.text ?? ''),
  }
}

test('a confirmed event is noted in its file, which does not offer it again after a restart', async () => {
  const { app, projectId, deliver, readFile, calendar } = await openProject()
  const path = 'Samples.qorcal'
  const dialog = () => app.page().getByRole('dialog')
  // Also runs directly after a restart, so it first waits for the folders, which show that the
  // window is ready. The page is asked for anew each time, because the restart brings another one.
  const open = async () => {
    await app.page().getByRole('navigation', { name: 'Folders' }).waitFor()
    await openAgentFile(app.page(), projectId, path)
  }
  deliver(path, { action: 'create', summary: 'Samples', ...TIMES })
  await open()
  // The title differs from the proposed one, so the file must have been written again with what
  // the user confirmed, and not merely marked.
  await dialog().getByRole('textbox', { name: 'Title' }).fill('Larch samples')
  await dialog().getByRole('button', { name: 'Create event' }).click()
  await expect.poll(() => readFile(path)?.confirmedAt).toBeTruthy()
  const saved = readFile(path)
  expect([saved?.summary, saved?.startTime]).toEqual(['Larch samples', '2031-03-04T15:00'])
  expect(calendar.calendars.get(saved?.eventId ?? '').title).toBe('Larch samples')

  await app.process().quit()
  await app.startAgain()
  await open()
  // Counting does not wait. Without waiting for this button first, the count of the other would be
  // 0 simply because the dialog was still empty.
  await dialog().getByRole('button', { name: 'Open in the calendar' }).waitFor()
  expect(await dialog().getByRole('button', { name: 'Create event' }).count()).toBe(0)
})

test("the agent's change of an open event keeps what the user has written, and is saved in its file", async () => {
  const { app, agent, store, gmail, calendar } = await openProject()
  const page = app.page()
  const tomorrow = Temporal.Now.plainDateISO('UTC').add({ days: 1 })
  const { event_id: eventId } = calendar.createEvent({
    platform: 'google',
    title: 'Samples',
    description: 'Bring gloves',
    timezone: 'UTC',
    start_time: `${tomorrow}T09:00:00`,
    end_time: `${tomorrow}T10:00:00`,
    attendees: ['ann@mail.example', 'ben@mail.example'],
  })
  // The scene is registered once but reads this variable each time it plays, so a new value
  // changes what the next answer delivers.
  let proposal: Readonly<Record<string, string>> = {}
  agent.scenes.push({
    name: 'change',
    async play({ deliver }) {
      const event = {
        action: 'modify',
        provider: 'google',
        account: gmail.owner.address,
        'event-id': eventId,
      }
      // The proposal is spread last, so it can also override the account and so point to a
      // different event.
      const content = taggedFile('qorcal', { ...event, ...proposal })
      await deliver([{ path: 'Change.qorcal', description: 'The event', content }])
    },
  })
  const column = page.getByRole('region', { name: 'Assistant', exact: true })
  const card = page.getByTestId('calendar-action-card')
  const field = (name: string) => card.getByLabel(name, { exact: true })
  const button = (name: string) => card.getByRole('button', { name, exact: true })
  // Counts the Open buttons before asking. Since nth starts at 0, the old count is the index of
  // the new button: with one answer there, nth(1) is the second, and the click waits until it
  // appears.
  const propose = async (values: typeof proposal): Promise<void> => {
    proposal = values
    const openers = column.getByRole('listitem').getByRole('button', { name: 'Open', exact: true })
    const count = await openers.count()
    await column.getByRole('textbox', { name: 'Message to the agent' }).fill('change')
    await page.keyboard.press('Enter')
    await openers.nth(count).click()
  }

  // Written before the reload, so that the calendar finds the setting when the page starts.
  await page.evaluate("localStorage.setItem('vedovud.calendar.daysShown', '3')")
  await reloadPage(app)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  const chip = page.locator('.day-column [data-event-id]', { hasText: 'Samples' })
  await chip.dblclick()
  await button('Ask the assistant about this event').click()
  // The user's own title comes before any proposal, so each later summary meets a field that is
  // already changed.
  await field('Title').fill('Mine')
  await propose({ account: 'other@mail.example', location: 'Nowhere' })
  await page.getByText('This proposal is for another event.').waitFor()

  const times = { 'start-time': `${tomorrow}T15:00:00`, 'end-time': `${tomorrow}T16:00:00` }
  // Collides with the user's title and leaves out one of the two guests, while location and times
  // touch fields that the user has not edited.
  const change = { summary: 'Theirs', location: 'Studio', attendees: 'ann@mail.example', ...times }
  await propose(change)
  // Location and start time are filled in at once. The title and the shorter guest list are only
  // offered, each with a button to accept it.
  await page.getByText(/Filled in: .*Location.*, Start time/).waitFor()
  await button('Use the new value: Title').waitFor()
  await button('Use the new value: Guests').waitFor()
  expect([await field('Title').inputValue(), await field('Location').inputValue()]).toEqual([
    'Mine',
    'Studio',
  ])
  // Changes a field that the proposal had filled in. Undoing must then leave "Garden" alone and
  // not return to the value before the proposal.
  await field('Location').fill('Garden')
  await button('Undo all').click()
  expect([await field('Title').inputValue(), await field('Location').inputValue()]).toEqual([
    'Mine',
    'Garden',
  ])

  // The same change again now finds both title and location written by the user, so of these
  // fields just the times are filled in.
  await propose(change)
  await page.getByText(/Filled in: .*Start time/).waitFor()
  await button('Save').click()
  // The file lies in the project of the conversation, whose id the test does not know, so it
  // searches all projects and skips those without the file.
  const readChange = () =>
    agent.projects
      .all()
      .flatMap(({ id }) => store.of(projectFiles).find(id, 'Change.qorcal')?.content.text ?? [])
  await expect.poll(() => parseQorcalFile(readChange()[0] ?? '')?.confirmedAt).toBeTruthy()
  const { title, location, start, guests } = calendar.calendars.get(eventId)
  // Both guests remain although the proposal named one, because nobody pressed the button for the
  // new guest list.
  expect([title, location, start, guests.length]).toEqual(['Mine', 'Garden', `${tomorrow}T15:00:00`, 2])

  // The card stays open, and shows the event as the calendar has it now.
  await button('Save').waitFor()
  // Passing the event to the assistant again begins another conversation.
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
  await page.locator('.day-column [data-event-id]', { hasText: 'Mine' }).click()
  await page.getByRole('button', { name: 'Ask the assistant about this event' }).click()
  await column.getByText('What can I do for you?').waitFor()
  await column.getByText('Mine', { exact: true }).waitFor()
  // Without the focus in the prompt, "e" would edit the event, and the other letters would go into its title.
  await page.keyboard.type('explain')
  expect(await column.getByRole('textbox', { name: 'Message to the agent' }).inputValue()).toBe('explain')
})
