/*
 * Covers how raw slide fields become slides for display, and how the state of a slide or a deck
 * follows from them. It also covers when the live deck takes the place of the saved one. The state
 * depends on whether the turn is still running, so the same data is often checked both ways.
 */
import { expect, test } from 'vitest'
import type { LiveDeck, QevDeckRef } from '../session/types.ts'
import {
  deriveDeckState,
  deriveSlideState,
  isLiveDeckActiveFor,
  liveShowIndex,
  mapLiveSlides,
} from './live-slides.ts'

type Fields = Readonly<Record<string, unknown>>

const slidesOf = (...items: readonly Fields[]) => mapLiveSlides(items, { current_deck: 'Plan' })

// After the turn nothing is being written any more: a slide with text counts as ready even if it
// was never marked finished, and one without text as empty. Text of only white space counts as
// none.
test.each<[item: Fields, whileRunning: string, afterwards: string]>([
  [{}, 'empty', 'empty'],
  [{ phase: 'writing' }, 'writing', 'empty'],
  [{ content: '<h1>' }, 'writing', 'ready'],
  [{ content: '<h1>', phase: 'ready' }, 'ready', 'ready'],
  [{ content: '<h1>', is_finished: true }, 'ready', 'ready'],
  [{ content: ' \n', phase: 'ready' }, 'empty', 'empty'],
  [{ content: ' \n', phase: 'writing' }, 'writing', 'empty'],
])('a slide of %o is %s, and %s after the turn', (item, whileRunning, afterwards) => {
  const [slide] = slidesOf(item)
  // The agent's index is null, so the result rests on the slide's own fields alone.
  expect([true, false].map(isRunning => deriveSlideState(slide, 0, null, isRunning))).toEqual([
    whileRunning,
    afterwards,
  ])
})

test('a deck counts as being edited while the agent is working on a slide, or has finished only some', () => {
  const [ready, empty] = [{ content: 'a', phase: 'ready' }, {}]
  const stateOf = (items: readonly Fields[], agentIndex: number | null, isRunning = true) =>
    deriveDeckState(slidesOf(...items), agentIndex, isRunning)
  // One ready and one empty slide mean that the deck is half done, but only during a turn.
  expect([stateOf([ready, empty], null), stateOf([ready, empty], null, false)]).toEqual(['editing', 'idle'])
  // Two empty slides are idle until the agent's index points at one, which makes that slide count
  // as being written.
  expect([stateOf([ready, ready], 1), stateOf([empty, empty], null), stateOf([empty, empty], 1)]).toEqual([
    'idle',
    'idle',
    'editing',
  ])
})

test('slides have the size of their deck unless they name another one, and those of an earlier deck are left out', () => {
  const old = { content: 'old', file_path: 'Old.slides/slides/01.html' }
  const own = { content: 'new', file_path: '/home/agent/Plan.slides/slides/02.html', width: 800 }
  // The list is cut after the last slide of the current deck, which drops the third item. The
  // first keeps its place but is shown blank, so the second does not move. The width of -1 gives
  // way to 1920.
  const slides = mapLiveSlides([old, own, old], { current_deck: 'Plan', width: -1, height: 720 })
  expect(slides).toMatchObject([
    { html: '', width: 1920, height: 720 },
    { html: 'new', width: 800, height: 720 },
  ])
  expect(slides).toHaveLength(2)
})

test('the live slides replace the saved ones while the agent is working on that deck', () => {
  const live: LiveDeck = { deck: 'Plan', metaData: { show_index: 2 }, fileContents: [{}], isAsking: true }
  const shown: QevDeckRef = { mode: 'slides', projectId: 'p1', name: 'Plan' }
  expect(isLiveDeckActiveFor(live, shown)).toBe(true)
  // Each case breaks a single condition: a live deck, an open file, a running turn, the same name,
  // and slides instead of a document.
  expect([
    isLiveDeckActiveFor(null, shown),
    isLiveDeckActiveFor(live, undefined),
    isLiveDeckActiveFor({ ...live, isAsking: false }, shown),
    isLiveDeckActiveFor(live, { ...shown, name: 'Other' }),
    isLiveDeckActiveFor(live, { ...shown, mode: 'doc' }),
  ]).toEqual([false, false, false, false, false])
  const indexOf = (show_index: unknown) => liveShowIndex({ ...live, metaData: { show_index } })
  // Index 0 is valid and must not be mistaken for a missing one. Negative numbers and numbers sent
  // as text give null.
  expect([2, 0, -1, '2', undefined].map(indexOf)).toEqual([2, 0, null, null, null])
})
