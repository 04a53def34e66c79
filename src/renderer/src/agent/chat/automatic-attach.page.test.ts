import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive, shallowRef } from 'vue'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAutomaticAttach } from './automatic-attach.ts'
import type { ChatViewProps } from './chat-context.ts'
import type { AgentPromptComposer } from './prompt/composer-state.ts'
import PromptComposer from './prompt/prompt-composer.vue'

const eventOf = (title: string) => ({ event_id: title, title }) as CalendarAttachPayload

test('a prompt is about the event that the composer names, also after the user has gone on to another one', async () => {
  const inputs = shallowReactive({
    embedded: true,
    attachCalendar: eventOf('Meeting'),
  } satisfies ChatViewProps)
  const composer = shallowRef<AgentPromptComposer | null>(null)
  let attach: ReturnType<typeof useAutomaticAttach> | undefined
  showComponent({
    setup() {
      attach = useAutomaticAttach({ inputs, composer })
      return () => h(PromptComposer, { ref: composer })
    },
  })
  await expect.element(page.getByText('Meeting')).toBeVisible()
  inputs.attachCalendar = eventOf('Lunch')
  await expect.element(page.getByText('Lunch')).toBeVisible()
  expect(attach?.event()?.title).toBe('Lunch')

  attach?.lock()
  inputs.attachCalendar = eventOf('Dinner')
  await nextTick()
  await nextTick()
  await expect.element(page.getByText('Lunch')).toBeVisible()
  expect(attach?.event()?.title).toBe('Lunch')
})
