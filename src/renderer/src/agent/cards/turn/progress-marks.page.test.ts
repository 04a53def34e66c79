/*
 * Mounts the thinking line and the loading dots together, checks what each offers to a screen
 * reader, and then counts their animations under both motion settings.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import LoadingDots from './loading-dots.vue'
import ThinkingLine from './thinking-line.vue'

test('progress has a text for screen readers, and animates only if the user allows motion', async () => {
  showComponent(() => [h(ThinkingLine), h(LoadingDots)])
  const [thinking, loading] = page.getByRole('status').elements()
  expect(thinking?.textContent.trim()).toBe('Thinking')
  expect(loading?.getAttribute('aria-label')).toBe('Loading…')
  // Counts anew at each call, and `subtree` includes animations of child elements and
  // pseudo-elements, not just those of the mark itself.
  const movingParts = () => [thinking, loading].map(mark => mark?.getAnimations({ subtree: true }).length)
  await preferMotion('no-preference')
  expect(movingParts()).toEqual([2, 2])
  await preferMotion('reduce')
  expect(movingParts()).toEqual([0, 0])
})
