/*
 * Feeds single fields into the live state and checks the deck extracted from it, then checks the
 * buffer that joins pieces of text before they are applied. Object identity matters as much as
 * content here, since views use it to tell which slide has changed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createProjectFieldDeltaBuffer } from '../session/field-buffer.ts'
import { applyLiveField, extractLiveDeck, type LiveSessionState } from './live-deck.ts'

// The buffer works with timers, which the last test moves forward by hand.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const SLIDES = 'session_state.file_contents'

test('a deck grows slide by slide, and only the changed slide is a new object', () => {
  const state: LiveSessionState = {}
  // Naming index 2 first fills places 0 and 1 with empty slides.
  applyLiveField(state, `${SLIDES}[2].content`, '<h1>', 'append')
  expect(extractLiveDeck(state, true)).toBeNull()
  applyLiveField(state, 'session_state.meta_data', { current_deck: 'Plan' })
  const before = extractLiveDeck(state, true)
  expect(before).toEqual({
    deck: 'Plan',
    metaData: { current_deck: 'Plan' },
    fileContents: [{}, {}, { content: '<h1>' }],
    isAsking: true,
  })

  applyLiveField(state, `${SLIDES}[2].content`, 'Hi', 'append')
  // Only `content` is joined in append mode; any other attribute is replaced.
  applyLiveField(state, `${SLIDES}[2].is_finished`, true, 'append')
  applyLiveField(state, `${SLIDES}[1]`, { content: 'old', phase: 'writing' })
  applyLiveField(state, `${SLIDES}[1].content`, 'new')
  const after = extractLiveDeck(state, false)?.fileContents
  expect(after).toEqual([{}, { content: 'new', phase: 'writing' }, { content: '<h1>Hi', is_finished: true }])
  // The untouched slide is still the same object, while the deck extracted earlier keeps its old
  // text because the list is copied on each change.
  expect(after?.[0]).toBe(before?.fileContents[0])
  expect(before?.fileContents[2]).toEqual({ content: '<h1>' })
})

test('invalid fields change nothing, and a wrong index does not fill the memory', () => {
  const state: LiveSessionState = { meta_data: { current_deck: 'Plan' }, file_contents: [{ content: 'a' }] }
  const before = structuredClone(state)
  // The last two exceed the highest index, 999: 400 nines become Infinity as a number. An index of
  // `x` does not match the pattern at all.
  const wrong = [
    ['session_state.meta_data', 'text'],
    ['session_state.other', {}],
    [`${SLIDES}[0]`, 'text'],
    [`${SLIDES}[x].content`, 'b'],
    [`${SLIDES}[0].a.b`, 'b'],
    [`${SLIDES}[1000].content`, 'b'],
    [`${SLIDES}[${'9'.repeat(400)}]`, {}],
  ] as const
  for (const [name, value] of wrong) applyLiveField(state, name, value)
  expect(state).toEqual(before)
  // A value that is not text adds nothing, so the content stays `a`.
  applyLiveField(state, `${SLIDES}[0].content`, 7, 'append')
  expect(state).toEqual(before)
})

test('pieces of a text are combined at intervals, or all at once on request', () => {
  const applied: string[] = []
  const buffer = createProjectFieldDeltaBuffer((name, text) => void applied.push(`${name}:${text}`))
  buffer.push('a', '1')
  vi.advanceTimersByTime(60)
  for (const [name, text] of [
    ['a', '2'],
    ['b', '3'],
  ] as const)
    buffer.push(name, text)
  vi.advanceTimersByTime(60)
  // The wait for `a` began with its first piece and was not restarted by the second. `b` came 60
  // ms later and is still waiting.
  expect(applied).toEqual(['a:12'])
  buffer.push('a', '4')
  buffer.flushAll()
  expect(applied).toEqual(['a:12', 'b:3', 'a:4'])
  buffer.push('a', '5')
  // Disposing drops the pending `5` instead of applying it.
  buffer.dispose()
  vi.runAllTimers()
  expect(applied).toHaveLength(3)
})
