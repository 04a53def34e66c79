import { expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { taggedFile } from '#local-backend/sample/tagged-file.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { addPageStyles, buildPageScript, runPageScript } from './support/app/page-script.ts'

const TIMES = {
  'start-time': '2031-03-04T15:00:00',
  'end-time': '2031-03-04T16:00:00',
  'time-zone-name': 'Europe/Lisbon',
}

const openProject = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail } = screen
  const { store } = app.backend
  const { id: projectId } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: '', sessionState: {} })
  const files = store.of(projectFiles)
  return {
    ...screen,
    projectId,
    calendar: await openCalendar(store),
    deliver: (path: string, values: Readonly<Record<string, string>>) =>
      files.put(projectId, {
        path,
        content: taggedFile('qorcal', { provider: 'google', account: gmail.owner.address, ...values }),
      }),
    readFile: (path: string) => parseQorcalFile(files.find(projectId, path)?.content.text ?? ''),
  }
}

test('an event that was confirmed is named by its file, which offers it no second time after a restart', async () => {
  const { app, projectId, deliver, readFile, calendar } = await openProject()
  const path = 'Samples.qorcal'
  const dialog = () => app.page().getByRole('dialog')
  const open = async () => {
    await app.page().getByRole('navigation', { name: 'Folders' }).waitFor()
    await app.page().evaluate(
      `document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('agentFileModal')
        .openProducedFile(${JSON.stringify(projectId)}, { name: ${JSON.stringify(path)} })`,
    )
  }
  deliver(path, { action: 'create', summary: 'Samples', ...TIMES })
  await open()
  await dialog().getByRole('textbox', { name: 'Title' }).fill('Larch samples')
  await dialog().getByRole('button', { name: 'Create event' }).click()
  await expect.poll(() => readFile(path)?.confirmedAt).toBeTruthy()
  const saved = readFile(path)
  expect([saved?.summary, saved?.startTime]).toEqual(['Larch samples', '2031-03-04T15:00'])
  expect(calendar.calendars.get(saved?.eventId ?? '').title).toBe('Larch samples')

  await app.process().quit()
  await app.startAgain()
  await open()
  await dialog().getByRole('button', { name: 'Open in the calendar' }).waitFor()
  expect(await dialog().getByRole('button', { name: 'Create event' }).count()).toBe(0)
}, 180_000)

test("the agent's change of an open event leaves what the user has written, and is saved with its file", async () => {
  const { app, projectId, deliver, readFile, calendar } = await openProject()
  const { event_id: eventId } = calendar.createEvent({
    platform: 'google',
    title: 'Samples',
    description: 'Bring gloves',
    timezone: 'Europe/Lisbon',
    start_time: '2031-03-04T09:00:00',
    end_time: '2031-03-04T10:00:00',
    attendees: ['ann@mail.example', 'ben@mail.example'],
  })
  const page = app.page()
  const folder = await buildPageScript('event-review-host.ts')
  await addPageStyles(page, folder)
  await runPageScript(page, folder)
  const run = (call: string, ...values: readonly string[]) =>
    page.evaluate(`eventReviewHost.${call}(...${JSON.stringify(values)})`)
  const field = (name: string) => page.getByRole('dialog').getByLabel(name, { exact: true })
  const button = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
  const propose = async (path: string, values: Readonly<Record<string, string>>) => {
    deliver(path, { action: 'modify', 'event-id': eventId, ...values })
    await run('openFile', projectId, path)
  }

  await run('edit', eventId)
  await button('Ask the assistant about this event').click()
  await field('Title').fill('Mine')
  await propose('Other account.qorcal', { account: 'other@mail.example', location: 'Nowhere' })
  await page.getByText('This proposal is for another event.').waitFor()

  const change = { summary: 'Theirs', location: 'Studio', attendees: 'ann@mail.example', ...TIMES }
  await propose('Change.qorcal', change)
  await page.getByText(/Filled in: .*Location.*, Start time/).waitFor()
  await button('Use the new value: Title').waitFor()
  await button('Use the new value: Guests').waitFor()
  expect([await field('Title').inputValue(), await field('Location').inputValue()]).toEqual([
    'Mine',
    'Studio',
  ])
  await field('Location').fill('Garden')
  await button('Undo all').click()
  expect([await field('Title').inputValue(), await field('Location').inputValue()]).toEqual([
    'Mine',
    'Garden',
  ])

  await propose('Change.qorcal', change)
  await button('Save').click()
  await expect.poll(() => readFile('Change.qorcal')?.confirmedAt).toBeTruthy()
  const { title, location, start, guests } = calendar.calendars.get(eventId)
  expect([title, location, start, guests.length]).toEqual(['Mine', 'Garden', '2031-03-04T15:00:00', 2])
}, 180_000)
