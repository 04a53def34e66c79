/*
 * Mounts the notes drawer in a real page on top of a fake bridge and checks what the user sees,
 * copies and opens. The fake holds back each request for notes until the test settles it, so a
 * test decides in which order answers, failures and network changes arrive. Opened pages and
 * tracked events are only recorded, for the tests to compare afterwards.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, type Ref, ref } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarMeetingNote, MeetingNoteContent } from '#shared/types/meeting-notes.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import MeetingNotesDrawer from './meeting-notes-drawer.vue'

type Drawer = InstanceType<typeof MeetingNotesDrawer>

const note = (taskId: string, fields: Partial<CalendarMeetingNote> = {}): CalendarMeetingNote => ({
  taskId,
  title: taskId,
  status: 'completed',
  summaryPreview: null,
  audioDurationSec: null,
  createdAt: null,
  origin: 'other',
  matchedBy: 'explicit',
  webUrl: `https://notes.example/${taskId}`,
  ...fields,
})

const content = (taskId: string, fields: Partial<MeetingNoteContent> = {}): MeetingNoteContent => ({
  taskId,
  title: '',
  markdown: '',
  actionItems: [],
  ...fields,
})

const item = (task: string, assignee: string | null = null, deadline: string | null = null) => ({
  task,
  assignee,
  deadline,
  priority: null,
})

/**
 * Opens the drawer for the first notes and returns the controls of the fake bridge. `open` shows
 * other notes in the same mounted drawer, which is how a test replaces notes whose answer is still
 * pending.
 */
const openDrawer = (first: CalendarMeetingNote) => {
  // Requests that wait for an answer, by task id. A second request for the same id would replace
  // the first, so a test takes each one out with `asked`.
  const questions = new Map<string, PromiseWithResolvers<MeetingNoteContent>>()
  const openedPages = recordCalls<[address: string]>()
  const tracking = recordCalls<[name: string, properties: object]>()
  const { push } = openPageBridge({
    meetingNotes: {
      async getContent(taskId) {
        // The promise is settled from the test. A rejection becomes a failed result instead of an
        // exception, as the bridge's callers expect an answer with `success`.
        const question = Promise.withResolvers<MeetingNoteContent>()
        questions.set(taskId, question)
        try {
          return { success: true, data: await question.promise }
        } catch {
          return { success: false, error: { message: 'unreachable' } }
        }
      },
    },
    mail: {
      // Only the search for the id `planning` finds an e-mail. Other notes, such as `harvest`,
      // have no recap e-mail and so no button to open it.
      search: ({ query }) => ({
        success: true,
        data: query === 'planning' ? ([{ id: 'recap', accountId: 'gmail-a', isDraft: false }] as never) : [],
      }),
    },
    shell: { openExternal: openedPages.answer },
    tracking: { event: tracking.answer },
  })
  const drawer: Ref<Drawer | null> = ref(null)
  const onOpenEmail = vi.fn()
  showComponent({ render: () => h(MeetingNotesDrawer, { ref: drawer, onOpenEmail }) })
  const open = (opened: CalendarMeetingNote) => drawer.value?.open(opened)
  open(first)
  /** Waits for the request for these notes. */
  const asked = async (taskId: string) => {
    // The component asks some time after it opens, so the request has to be polled for.
    await expect.poll(() => questions.has(taskId)).toBe(true)
    const question = questions.get(taskId)
    if (!question) throw new Error(`Nobody asks for ${taskId}`)
    // Taking the request out lets a later call wait for a new request for the same notes, as the
    // test of the lost network does.
    questions.delete(taskId)
    return question
  }
  const tracked = () => tracking.calls.map(([name]) => name)
  return { push, open, asked, onOpenEmail, openedPages, tracked }
}

/**
 * Runs of white space become one space, so that the template's line breaks do not matter in
 * comparisons.
 */
const text = () => page.getByRole('dialog').element().textContent.replace(/\s+/g, ' ')

test('notes load nothing from outside and run no scripts, and their links open in the browser', async () => {
  const { asked, openedPages } = openDrawer(note('planning', { webUrl: 'https://notes.example/full' }))
  // Mixes formatting that must survive with an outside image, an inline handler, a script and a
  // `javascript:` link, which must all be gone from the drawer.
  const markdown = [
    '**Beans** first ![plan](https://spy.example/p.png) <img src=x onerror="document.title = 1">',
    '<script>document.title = 1</script>',
    '[run](javascript:document.title=1) [read](https://beans.example/)',
  ].join('\n\n')
  ;(await asked('planning')).resolve(content('planning', { title: 'Planning of the beds', markdown }))
  await expect.element(page.getByRole('heading', { name: 'Planning of the beds' })).toBeVisible()
  const drawer = page.getByRole('dialog').element()
  expect(drawer.querySelector('img, script, [onerror]')).toBeNull()
  // The `javascript:` link has lost its anchor altogether, so the ordinary link is the only one
  // left.
  expect([...drawer.querySelectorAll('a')].map(link => link.getAttribute('href'))).toEqual([
    'https://beans.example/',
  ])
  await page.getByRole('link', { name: 'read' }).click()
  await page.getByRole('button', { name: 'Open the full notes' }).click()
  // Both addresses went through the shell, in the order of the clicks, and the page itself stayed
  // where it was.
  expect(openedPages.calls).toEqual([['https://beans.example/'], ['https://notes.example/full']])
  await expect.element(page.getByRole('dialog')).toBeVisible()
})

test('a late answer is not shown for the next notes', async () => {
  const { open, asked } = openDrawer(note('planning'))
  const late = await asked('planning')
  // Waiting for the button ensures that the e-mail search for the first notes is over, so its
  // disappearance below proves that the switch resets it.
  await expect.element(page.getByRole('button', { name: 'Open the mail' })).toBeVisible()
  open(note('harvest', { summaryPreview: '# Many *peas*' }))
  await expect.element(page.getByRole('button', { name: 'Open the mail' })).not.toBeInTheDocument()
  const harvest = await asked('harvest')
  late.resolve(content('planning', { title: 'Planning', markdown: 'Beans' }))
  // Gives the late answer a full turn of the event loop to reach the drawer. Without this pause
  // the checks could pass before a wrong update happens.
  await new Promise(resolve => setTimeout(resolve))
  expect(text()).toContain('Many peas')
  // The late answer must not end the loading state either, since the request for `harvest` is
  // still open.
  await expect.element(page.getByRole('dialog')).toHaveAttribute('aria-busy', 'true')
  harvest.reject(new Error('unreachable'))
  await expect.element(page.getByRole('dialog')).toHaveAttribute('aria-busy', 'false')
  // The preview stays as the fallback when the full notes fail to load.
  expect(text()).toContain('Many peas')
  expect(text()).not.toContain('Beans')
})

// Covers the edges of each part: 20 seconds count as 1 min, 5400 / 60 gives 90 min, a duration of
// 0 is left out, and so is a date that cannot be parsed.
test.each<[string, Partial<CalendarMeetingNote>]>([
  [
    'May 8, 10:05 AM 1 min Recorded in the meeting',
    { createdAt: '2024-05-08T10:05:00Z', audioDurationSec: 20 },
  ],
  ['90 min Recorded on your device', { audioDurationSec: 5400, origin: 'device', createdAt: 'soon' }],
  ['Recorded in the meeting Matched by time', { matchedBy: 'auto_time_overlap', audioDurationSec: 0 }],
])('the drawer says where the notes come from: %s', async (expected, fields) => {
  openDrawer(note('planning', fields))
  // Fixes the zone, so that 10:05 does not depend on the machine that runs the test.
  useCalendar().setReferenceTz('UTC')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  const origin = document.querySelector('.origin')
  expect([...(origin?.children ?? [])].map(part => part.textContent.trim()).join(' ')).toBe(expected)
})

test('action items are copied line by line', async () => {
  const { asked, tracked } = openDrawer(note('planning'))
  // Replaces the real clipboard, which could refuse access in a test browser.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const actionItems = [item('Buy beans', 'Ada', 'Friday'), item('Water them')]
  ;(await asked('planning')).resolve(content('planning', { actionItems }))
  await page.getByRole('button', { name: 'Copy' }).click()
  // An item without an assignee says so, while a missing deadline drops its separator too.
  expect(copied).toHaveBeenCalledExactlyOnceWith('- Buy beans — Ada · Friday\n- Water them — Unassigned')
  expect(text()).toContain('There is no summary of this meeting.')
  await expect
    .poll(() => useAppToast().toasts.value.map(toast => toast.text))
    .toEqual(['Action items copied'])
  expect(tracked()).toContain('meeting_notes_action_items_copied')
  copied.mockRestore()
})

test('opening the recap e-mail closes the drawer, and so does Escape', async () => {
  const { open, onOpenEmail } = openDrawer(note('planning'))
  await page.getByRole('button', { name: 'Open the mail' }).click()
  expect(onOpenEmail).toHaveBeenCalledExactlyOnceWith({ emailId: 'recap', accountId: 'gmail-a' })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  open(note('harvest'))
  // Escape is sent to the focused element, so the focus must have arrived in the drawer first.
  await expect.element(page.getByRole('button', { name: 'Close' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('notes that could not be loaded without a network appear once the servers answer', async () => {
  const { push, asked } = openDrawer(note('planning'))
  ;(await asked('planning')).reject(new Error('unreachable'))
  // The first attempt must have failed before the network changes, or the second request would not
  // be a retry.
  await expect.element(page.getByRole('dialog')).toHaveAttribute('aria-busy', 'false')
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Vue runs watchers in batches. Without this tick, going offline and online could merge into no
  // visible change, and nothing would be asked again.
  await nextTick()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  ;(await asked('planning')).resolve(content('planning', { markdown: 'Beans first' }))
  await expect.element(page.getByText('Beans first')).toBeVisible()
})
