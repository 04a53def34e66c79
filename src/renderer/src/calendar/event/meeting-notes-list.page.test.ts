/*
 * Checks the list of meeting notes against a fake server whose answers the test gives by hand.
 * Each request leaves an open promise under its event id, and `answer` or `fail` settles it, so a
 * test decides in which order answers arrive. The event sits in a ref that the render function
 * reads, so replacing it moves the same mounted list to another event.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import type { CalendarMeetingNote, CalendarMeetingNotes } from '#shared/types/meeting-notes.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MeetingNotesList from './meeting-notes-list.vue'

const note = (title: string, fields: Partial<CalendarMeetingNote> = {}): CalendarMeetingNote => ({
  taskId: title,
  title,
  status: 'completed',
  summaryPreview: null,
  audioDurationSec: null,
  createdAt: null,
  origin: 'bot',
  matchedBy: 'explicit',
  webUrl: '',
  ...fields,
})

const openList = (eventId: string) => {
  const questions = new Map<string, PromiseWithResolvers<CalendarMeetingNotes>>()
  const server = { isOut: false }
  const { push } = openPageBridge({
    meetingNotes: {
      async byCalendarEvents([asked]) {
        // Refuses at once and leaves no open question, unlike `fail`, which breaks off a request
        // that is already waiting.
        if (server.isOut) return { success: false, error: { message: 'No connection' } }
        const question = Promise.withResolvers<CalendarMeetingNotes>()
        questions.set(asked?.eventId ?? '', question)
        return { success: true, data: await question.promise }
      },
    },
    tracking: { event: recordCalls<[name: string, properties: object]>().answer },
  })
  const event = ref(exampleEvent({ id: eventId }))
  const onOpen = vi.fn()
  showComponent({ render: () => h(MeetingNotesList, { event: event.value, onOpen }) })
  const answer = async (id: string, notes: readonly CalendarMeetingNote[]) => {
    // Waits until the list has asked about this event, so a test can answer without knowing when
    // the request is made.
    await expect.poll(() => questions.has(id)).toBe(true)
    questions.get(id)?.resolve({ [`google_${id}`]: notes })
    // Removing the question makes a second `answer` for the same event wait for a new request.
    questions.delete(id)
  }
  const fail = (id: string) => questions.get(id)?.reject(new Error('No connection'))
  const rows = () => [...document.querySelectorAll('li')].map(row => row.textContent.trim())
  return { server, push, event, onOpen, answer, fail, rows }
}

test('notes that could not be loaded without a network appear once the servers answer', async () => {
  const { server, push, event, answer, fail, rows } = openList('planning')
  server.isOut = true
  event.value = exampleEvent({ id: 'harvest' })
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Resolves when everything that follows from a failure has happened.
  const settle = () => new Promise(done => setTimeout(done))
  // The request for 'harvest' has been refused by now. The older one for 'planning' fails after
  // it, and this late failure must not keep 'harvest' from being loaded again.
  await settle()
  fail('planning')
  await settle()
  server.isOut = false
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  // No question is recorded while the server is out, so this answers a request made after the
  // servers came back.
  await answer('harvest', [note('Harvest')])
  await expect.poll(rows).toHaveLength(1)
})

test('the notes of a meeting are listed newest first and folded, and can be opened', async () => {
  const { onOpen, answer, rows } = openList('planning')
  const newest = note('Third', { createdAt: '2024-05-08T10:00:00Z', summaryPreview: '**Beans** first' })
  // Given out of order. 'Broken' has the latest date but has failed, so 'Third' must come first.
  await answer('planning', [
    note('Undated'),
    note('First', { createdAt: '2024-05-06T10:00:00Z' }),
    note('Broken', { status: 'failed', createdAt: '2024-05-09T10:00:00Z' }),
    note('Second', { createdAt: '2024-05-07T10:00:00Z', status: 'summarizing' }),
    newest,
  ])
  await expect.poll(rows).toHaveLength(4)
  // The preview is Markdown, and its asterisks must not show.
  expect(rows()[0]).toMatch(/Third\s*Beans first/)
  // A note still being summarised keeps its place by date, but without its title.
  expect(rows()[1]).not.toContain('Second')
  expect(rows()[2]).toContain('First')
  await page.getByRole('button', { name: /Third/ }).click()
  expect(onOpen).toHaveBeenCalledExactlyOnceWith(newest)
  await page.getByRole('button', { name: 'Show one more' }).click()
  // The undated note sorts behind all dated ones, so it is the one that was folded away.
  await expect.poll(() => rows().at(-1)).toContain('Undated')
})

test('late notes are not shown for the next event', async () => {
  const { event, answer, rows } = openList('planning')
  event.value = exampleEvent({ id: 'harvest' })
  await answer('harvest', [note('Harvest')])
  await expect.poll(rows).toHaveLength(1)
  // The first event's answer arrives last, when the list already shows the next event.
  await answer('planning', [note('Planning')])
  // Nothing should change, so there is nothing to poll for; a timer lets pending promise callbacks
  // run first.
  await new Promise(resolve => setTimeout(resolve))
  expect(rows().join()).toContain('Harvest')
})

test('a note that is still being written appears once it is finished', async () => {
  // Fakes intervals alone. Timeouts stay real, as the waiting in the other steps may need them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { answer, rows } = openList('planning')
  await answer('planning', [note('Planning', { status: 'processing' })])
  await expect.poll(rows).toHaveLength(1)
  expect(rows().join()).not.toContain('Planning')
  // After 30 seconds the list has to ask again by itself; the next `answer` waits for that second
  // request.
  vi.advanceTimersByTime(30_000)
  await answer('planning', [note('Planning')])
  await expect.poll(() => rows().join()).toContain('Planning')
})
