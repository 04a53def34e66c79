/*
 * Mounts the attachment list with a fake bridge and follows uploads, removals, downloads and links
 * through to what the user sees. showFiles records what reaches the bridge and what the list
 * emits, and returns refs with which a test can switch the event or hide the screen. It also
 * returns a server object whose answers can be replaced between steps, since the bridge looks them
 * up at each call.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { type App, defineComponent, h, ref } from 'vue'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { ATTACHMENT_PREVIEW_COMPONENT_KEY } from '#renderer/core/ports/provided-components.ts'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import type { EventAttachmentResult } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarEventAttachment } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventAttachmentsList from './event-attachments.vue'

const PLAN: CalendarEventAttachment = { attachmentId: 'a1', filename: 'Plan.pdf', size: 2048 }
/**
 * By default the event meets the conditions for changing attachments: source "outlook", the
 * capability, an account address and no cancelled status set here. A test overrides single fields
 * to break one of them.
 */
const eventWith = (attachments: readonly CalendarEventAttachment[], fields: Partial<CalendarEvent> = {}) =>
  exampleEvent({
    source: 'outlook',
    accountId: 'outlook-ada',
    accountEmail: 'ada@example.com',
    capabilities: { canManageAttachments: true },
    attachments,
    ...fields,
  })

/** Replaces the window's own preview. */
const Preview = defineComponent({
  props: ['attachments', 'initialIndex', 'calendarEvent'],
  emits: ['close', 'download'],
  // The button only emits the file, so a recorded download proves that the list itself handles the
  // event.
  setup:
    (props, { emit }) =>
    () => {
      const file = props.attachments[props.initialIndex]
      const save = () => emit('download', file)
      return h('section', { role: 'dialog' }, [h('p', file.filename), h('button', { onClick: save }, 'Save')])
    },
})

const showFiles = (opened: CalendarEvent, { hasPreview = true } = {}) => {
  const shown = ref(opened)
  const isScreenShown = ref(true)
  const changes: (string | undefined)[] = []
  const busy: boolean[] = []
  const [writes, opens, downloads] = [recordCalls(), recordCalls(), recordCalls()]
  const server = {
    answer: (): IpcResult<EventAttachmentResult> | Promise<IpcResult<EventAttachmentResult>> => ({
      success: true,
      data: { eventId: opened.id, event: eventWith([PLAN], { etag: '2' }), refreshRequired: false },
    }),
    // Reading the event again fails until a test replaces this answer.
    reread: (): IpcResult<CalendarEvent | null> => ({ success: false, error: { message: 'no' } }),
  }
  openPageBridge({
    calendar: {
      uploadAttachment: async ({ filename, fileBytes }) => {
        // Only the name and the byte count are kept, so comparing a file at the size limit stays
        // cheap.
        writes.answer([filename, fileBytes.length])
        return server.answer()
      },
      deleteAttachment: async ({ attachmentId }) => {
        writes.answer(attachmentId)
        return server.answer()
      },
      getEvent: async () => server.reread(),
    },
    shell: { openExternal: opens.answer },
    mail: {
      downloadAttachment: async file => {
        downloads.answer(file)
        return { success: true, data: { path: '' } }
      },
    },
  })
  const listeners = {
    // The etag is enough to tell which version was passed on: "2" comes from a change, "3" from
    // reading again.
    onChanged: ({ etag }: CalendarEvent) => changes.push(etag),
    onBusy: (isBusy: boolean) => busy.push(isBusy),
  }
  showComponent(
    defineComponent(() => {
      provideScreenShown(() => isScreenShown.value)
      // The render function reads the ref, so assigning another event updates the mounted list
      // instead of creating a new one.
      return () => h(EventAttachmentsList, { event: shown.value, ...listeners })
    }),
    {},
    (app: App) => (hasPreview ? app.provide(ATTACHMENT_PREVIEW_COMPONENT_KEY, Preview) : app),
  )
  return {
    shown,
    isScreenShown,
    changes,
    busy,
    server,
    writes: writes.calls,
    opens: opens.calls,
    downloads: downloads.calls,
  }
}

/**
 * The pattern accepts both labels, so the same locator finds the input when idle and when busy.
 */
const chooser = page.getByLabelText(/Attach a file|Working/)
const fileNamed = (name: string) => page.getByTitle('Open the attachment').filter({ hasText: name })
const choose = async (size: number, name = 'Notes.txt'): Promise<void> => {
  // An upload that starts while another runs is silently ignored, so the input must be free first.
  await expect.element(chooser).toBeEnabled()
  const input = chooser.element() as HTMLInputElement
  const chosen = new DataTransfer()
  chosen.items.add(new File([new Uint8Array(size)], name))
  input.files = chosen.files
  // Setting the files from a script fires no event, so the change has to be announced by hand.
  input.dispatchEvent(new Event('change'))
}

test('files are uploaded at once, and the returned event is passed on', async () => {
  const { changes, busy, server, writes } = showFiles(eventWith([]))
  await choose(3)
  await expect.element(page.getByRole('status')).toHaveTextContent('The file is attached.')
  await expect.element(fileNamed('Plan.pdf')).toBeVisible()
  await choose(3)
  await expect.poll(() => changes).toEqual(['2', '2'])
  // Each recorded call is a list of its arguments, hence the extra brackets around the name and
  // size.
  expect(writes).toEqual([[['Notes.txt', 3]], [['Notes.txt', 3]]])
  expect(busy).toEqual([true, false, true, false])

  server.answer = () => ({ success: false, error: { message: 'refused' } })
  await page.getByRole('button', { name: 'Remove: Plan.pdf' }).click()
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await page.getByRole('button', { name: 'Remove', exact: true }).click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('The attachments were not changed. Try again.')
  // A refused removal leaves the question open, so the same button can be pressed again.
  await expect.element(page.getByText('Remove “Plan.pdf” from the event?')).toBeVisible()

  // Without an event in the answer the old list stays, and refreshRequired makes the list offer
  // another try.
  const changed = { eventId: 'event', refreshRequired: true }
  server.answer = () => ({ success: true, data: changed })
  await page.getByRole('button', { name: 'Remove', exact: true }).click()
  const retry = page.getByRole('button', { name: 'Try again' })
  // This first try still gets the default failure, so the offer must remain for the second one.
  await retry.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Your change is saved, but the list could not be updated.')
  server.reread = () => ({ success: true, data: eventWith([], { etag: '3' }) })
  await retry.click()
  await expect.element(fileNamed('Plan.pdf')).not.toBeInTheDocument()
  await expect.element(retry).not.toBeInTheDocument()
  // Neither the refusal nor the answer without an event added an entry.
  expect(changes).toEqual(['2', '2', '3'])
  await expect.element(chooser).toHaveFocus()
})

test('a file above the size limit is not sent, but one at the limit is', async () => {
  const { writes } = showFiles(eventWith([]))
  // The limit itself is allowed: one byte more is refused before the file is read, and exactly the
  // limit is sent.
  await choose(EVENT_ATTACHMENT_MAX_BYTES + 1)
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('This file is too large. Up to 25 MB can be attached.')
  expect(writes).toEqual([])
  await choose(EVENT_ATTACHMENT_MAX_BYTES)
  await expect.poll(() => writes).toEqual([[['Notes.txt', EVENT_ATTACHMENT_MAX_BYTES]]])
})

test('during an upload, an older version of the event changes nothing, and another event keeps its own files', async () => {
  const { shown, changes, busy, server } = showFiles(eventWith([]))
  // The promise stays open, so the event can be switched while the upload is still running.
  const held = Promise.withResolvers<IpcResult<EventAttachmentResult>>()
  server.answer = () => held.promise
  await choose(3)
  await expect.poll(() => busy).toEqual([true])
  // Only the calendar differs, which is not part of an event's identity, so this counts as the
  // event being changed and its older files are ignored.
  shown.value = eventWith([{ ...PLAN, filename: 'Old.pdf' }], { calendarId: 'other name' })
  await expect.element(chooser).toBeDisabled()
  await expect.element(fileNamed('Old.pdf')).not.toBeInTheDocument()
  // A different id makes it another event, whose files are shown even while the upload runs.
  shown.value = eventWith([{ ...PLAN, filename: 'Other.pdf' }], { id: 'other' })
  await expect.element(fileNamed('Other.pdf')).toBeVisible()
  // The answer belongs to the event that is no longer shown, so it ends the busy state but neither
  // replaces the files nor reports a change.
  held.resolve({ success: true, data: { eventId: '', event: eventWith([PLAN]), refreshRequired: false } })
  await expect.poll(() => busy).toEqual([true, false])
  await expect.element(fileNamed('Other.pdf')).toBeVisible()
  expect(changes).toEqual([])

  const refused = Promise.withResolvers<IpcResult<EventAttachmentResult>>()
  server.answer = () => refused.promise
  await choose(3)
  await expect.element(chooser).toBeDisabled()
  // This time the upload began on the event "other", and the first event is shown again before the
  // refusal arrives.
  shown.value = eventWith([])
  refused.resolve({ success: false, error: { message: 'refused' } })
  // A late failure appears as a toast with the event's title, since a message in the list would
  // seem to concern the event shown now.
  await expect
    .poll(() => useAppToast().toasts.value)
    .toMatchObject([
      { text: 'The attachments were not changed. Try again.', subtext: isolate(shown.value.title) },
    ])
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('a file opens in the preview and can be saved there, and a click beside it closes it', async () => {
  const { downloads } = showFiles(eventWith([PLAN]))
  await fileNamed('Plan.pdf').click()
  const preview = page.getByRole('dialog', { name: 'Open the attachment' })
  await preview.getByRole('button', { name: 'Save' }).click()
  const calendarEvent = { accountEmail: 'ada@example.com', eventId: eventWith([]).id }
  expect(downloads).toEqual([
    [
      {
        accountId: 'outlook-ada',
        messageId: '',
        attachmentId: 'a1',
        filename: 'Plan.pdf',
        calendarEvent,
        openAfter: false,
      },
    ],
  ])
  // Saving leaves the preview open.
  await expect.element(preview).toBeVisible()
  // The event does not bubble, so it reaches only the element around the preview, as a press
  // beside it would.
  preview.element().parentElement?.dispatchEvent(new MouseEvent('mousedown'))
  await expect.element(preview).not.toBeInTheDocument()
})

test.each([
  ['https://files.example/plan', 'google', true],
  ['file:///etc/passwd', 'google', false],
  ['javascript:alert(1)', 'google', false],
  ['/plan', 'google', false],
  [undefined, 'google', false],
  ['https://files.example/plan', 'outlook', true],
  [undefined, 'outlook', false],
] as const)(
  'without a preview, a file at %s of %s opens in the browser: %s',
  async (fileUrl, source, opens) => {
    // Without a link the field is left out altogether, not set to undefined.
    const file = { ...PLAN, ...(fileUrl && { fileUrl }) }
    // A cancelled event has no input and no remove buttons, so the only button that can remain is
    // the file itself.
    const shown = showFiles(eventWith([file], { source, status: 'cancelled' }), { hasPreview: false })
    await page.getByText('Plan.pdf').click()
    expect(shown.opens).toEqual(opens ? [[fileUrl]] : [])
    await expect.element(chooser).not.toBeInTheDocument()
    // A file that cannot be opened is shown without a button, so nothing suggests that a click
    // would work.
    expect(page.getByRole('button').elements()).toHaveLength(opens ? 1 : 0)
  },
)

test('the preview closes when the user goes to another screen', async () => {
  const { isScreenShown } = showFiles(eventWith([PLAN]))
  await fileNamed('Plan.pdf').click()
  const preview = page.getByRole('dialog')
  await expect.element(preview).toBeVisible()
  // The list stays mounted here, so the preview must react to the screen and cannot rely on being
  // removed with it.
  isScreenShown.value = false
  await expect.element(preview).not.toBeInTheDocument()
})
