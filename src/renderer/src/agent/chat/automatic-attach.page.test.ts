/*
 * Mounts the prompt composer together with the logic that attaches the calendar event open beside
 * the chat. Assigning `inputs.attachCalendar` stands for the user opening another event. The tests
 * then compare what the composer shows or submits with what `attach.event()` returns: the
 * attachment follows the open event until it is locked or a prompt is sent.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive, shallowRef } from 'vue'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAutomaticAttach } from './automatic-attach.ts'
import type { ChatViewProps } from './chat-context.ts'
import type { AgentPromptComposer, AgentSubmitPayload } from './prompt/composer-state.ts'
import PromptComposer from './prompt/prompt-composer.vue'

/**
 * The title doubles as the id, so events with different titles are different events. The cast
 * covers the fields that are left out.
 */
const eventOf = (title: string) => ({ event_id: title, title }) as CalendarAttachPayload

const openAtMeeting = async () => {
  const inputs = shallowReactive({
    embedded: true,
    attachCalendar: eventOf('Meeting'),
  } satisfies ChatViewProps)
  // Still null when `useAutomaticAttach` receives it during setup; Vue fills it when the composer
  // is mounted.
  const composer = shallowRef<AgentPromptComposer | null>(null)
  const submitted: AgentSubmitPayload[] = []
  const onSubmit = (payload: AgentSubmitPayload) => void submitted.push(payload)
  let attach: ReturnType<typeof useAutomaticAttach> | undefined
  showComponent({
    setup() {
      attach = useAutomaticAttach({ inputs, composer })
      return () => h(PromptComposer, { ref: composer, onSubmit })
    },
  })
  await expect.element(page.getByText('Meeting')).toBeVisible()
  return { inputs, submitted, attach }
}

test('a prompt is about the event in the composer, even after the user has opened another one', async () => {
  const { inputs, attach } = await openAtMeeting()
  inputs.attachCalendar = eventOf('Lunch')
  await expect.element(page.getByText('Lunch')).toBeVisible()
  expect(attach?.event()?.title).toBe('Lunch')

  attach?.lock()
  inputs.attachCalendar = eventOf('Dinner')
  // Gives the new event two rounds of updates to reach the composer. Without them, the check could
  // pass simply because nothing had reacted yet.
  await nextTick()
  await nextTick()
  await expect.element(page.getByText('Lunch')).toBeVisible()
  expect(attach?.event()?.title).toBe('Lunch')
})

test('a prompt that waits for its picture keeps the event that it was sent with', async () => {
  // Holds the upload open, so that the prompt is sent while its picture is not ready.
  const uploaded = Promise.withResolvers<void>()
  openPageBridge({
    mail: {
      async uploadInlineImage() {
        await uploaded.promise
        return { success: true, data: { fileWrapperUrl: 'https://files.example/plan.png' } }
      },
    },
  })
  const { inputs, submitted, attach } = await openAtMeeting()
  const box = page.getByRole('textbox')
  await box.fill('Is there room for this?')
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['no picture'], 'plan.png', { type: 'image/png' }))
  // A constructed paste event carries the file without the system clipboard. The file needs just
  // the type of an image, since the upload is answered by the bridge.
  box.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('{Enter}')
  // The user has pressed Enter but the upload is still pending, so this change falls between
  // sending and the actual submission.
  inputs.attachCalendar = eventOf('Lunch')
  await nextTick()
  await nextTick()
  uploaded.resolve()
  // The array must match in length as well, so the prompt is submitted once, with the event from
  // the moment of sending.
  await expect
    .poll(() => submitted)
    .toMatchObject([{ images: ['https://files.example/plan.png'], attachContext: { title: 'Meeting' } }])
  expect(attach?.event()?.title).toBe('Meeting')
})
