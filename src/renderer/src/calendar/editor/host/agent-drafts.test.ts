/*
 * Checks that `useAgentDrafts` hands a proposal to the card or queues it, using a port that
 * collects the preview callbacks in a set.
 */
import { expect, test } from 'vitest'
import { createApp, effectScope, nextTick, ref, shallowRef } from 'vue'
import {
  type CalendarDraft,
  NOOP_QORCAL_AGENT_PORT,
  QORCAL_AGENT_PORT_KEY,
} from '#renderer/core/ports/calendar-agent-port.ts'
import { useAgentDrafts } from './agent-drafts.ts'

const DRAFT: CalendarDraft = { content: '', projectId: 'project', path: 'event.qorcal' }

test('a proposal appears on the card of the event that the assistant received, and waits while the card is busy', async () => {
  const previews = new Set<(draft: CalendarDraft) => boolean>()
  const openFile = () => [...previews].map(preview => preview(DRAFT))
  const isAgentOpen = ref(true)
  const isBusy = ref(true)
  const shown: CalendarDraft[] = []
  // `push` returns the new length, so the card reports true once it has taken a draft and false
  // while it is busy.
  const card = shallowRef({
    previewAgentDraft: (draft: CalendarDraft) => !isBusy.value && shown.push(draft) > 0,
  })
  const app = createApp({}).provide(QORCAL_AGENT_PORT_KEY, {
    ...NOOP_QORCAL_AGENT_PORT,
    registerCalendarDraftPreview(preview) {
      previews.add(preview)
      return () => void previews.delete(preview)
    },
  })
  const scope = effectScope()
  const drafts = app.runWithContext(() =>
    scope.run(() => useAgentDrafts({ card, isBusy, isAgentOpen: () => isAgentOpen.value })),
  )
  expect(openFile()).toEqual([])

  drafts?.attach()
  // Attaching again replaces the first callback; otherwise `openFile` would return two answers.
  drafts?.attach()
  expect([openFile(), drafts?.queued.value, shown]).toEqual([[true], DRAFT, []])
  isBusy.value = false
  await nextTick()
  expect([drafts?.queued.value, shown]).toEqual([null, [DRAFT]])

  isAgentOpen.value = false
  // The watcher runs only after this tick. Without the wait, closing and reopening would cancel
  // out and the event would stay attached.
  await nextTick()
  isAgentOpen.value = true
  expect(openFile()).toEqual([false])
  scope.stop()
  expect(previews.size).toBe(0)
})
