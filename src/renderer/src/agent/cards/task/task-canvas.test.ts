/*
 * Replays a helper's file activity through the activity store and checks which slides
 * `readTaskCanvas` finds in the resulting history. One test covers order and completeness, the
 * other a deck that has been named from outside.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useSubagentActivityStore } from '../../session/subagent-activity-store.ts'
import { readTaskCanvas } from './task-canvas.ts'

const slidesOf = (deck: string, count: number): readonly string[] =>
  Array.from({ length: count }, (_, index) => `${deck}.slides/slides/${index + 1}.html`)

/** Returns the slides on the card of a helper that has worked on these files in this order. */
const showSlides = (paths: readonly string[], reportedDeck?: string): readonly string[] => {
  // The new Pinia has to be active before the store is requested, so that no history carries over
  // from an earlier call.
  openPageBridge({})
  setActivePinia(createPinia())
  const activities = useSubagentActivityStore()
  for (const [step, path] of paths.entries()) {
    // The three events of a path share a step id. They name the file by turns as `/w/…` and
    // relative to the project.
    const frame = { call_id: 'c', child_session_id: 's', title: path, step_id: `${step}`, state: 'running' }
    activities.apply({ ...frame, kind: 'tool', detail: { path: `/w/${path}` } })
    activities.apply({ ...frame, kind: 'diff', detail: { path } })
    activities.apply({ ...frame, kind: 'tool', detail: { path: `/w/${path}` }, state: 'completed' })
  }
  return readTaskCanvas(activities.getActivity('c')?.history ?? [], reportedDeck).slides
}

test('a deck keeps all its slides in order while the helper revises them', () => {
  const slides = slidesOf('Plan', 25)
  const backwards = slides.toReversed()
  // This makes 25 + 3 × 25 = 100 steps. The last pass ends at slide 1, yet the result still runs
  // from 1 to 25.
  expect(showSlides([...slides, ...backwards, ...backwards, ...backwards])).toEqual(slides)
})

test('slides of a deck that the helper has only looked at are left out', () => {
  const slides = slidesOf('Plan', 3)
  expect(showSlides([...slides, ...slidesOf('Last year', 2)], 'Plan')).toEqual(slides)
})
