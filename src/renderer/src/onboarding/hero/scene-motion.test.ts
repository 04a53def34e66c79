/*
 * Tests the functions that turn the progress of a scene, from 0 to 1, into positions and styles.
 * They are pure, so each test samples a few moments without a page or a clock. The expected
 * numbers follow from the constants of the scenes and the timeline, and change with them.
 */
import { expect, test } from 'vitest'
import { iconMotion } from './icon-motion.ts'
import { agentAnswers, calendarPill, connectMark, sortChip, sortLane, typeText } from './scene-motion.ts'

/**
 * connectMark returns null for a logo that is not drawn, so this lists the visible ones.
 */
const drawnMarks = (p: number) => [0, 1, 2, 3].filter(mark => connectMark(mark, p))
const counts = (p: number) => [0, 1, 2].map(lane => sortLane(lane, p).count)

test('the services appear one after the other, and each disappears when it reaches the icon', () => {
  // The first logo starts at 0.02, where its spring is still 0, and the second at 0.06.
  expect([0, 0.02, 0.021, 0.07, 0.31, 0.45, 1].map(drawnMarks)).toEqual([
    [],
    [],
    [0],
    [0, 1],
    [1, 2, 3],
    [2, 3],
    [],
  ])
})

test('the icon is in the centre for the services, and moves aside for the other scenes', () => {
  const [start, end] = [iconMotion({ index: 0, p: 0.24 }), iconMotion({ index: 0, p: 0.95 })]
  expect(start).toMatchObject({ x: 300, y: 170, scale: 1, badgeScale: 0 })
  expect(end).toMatchObject({ x: 300, y: 140, scale: 1, radians: 0 })
  // The check mark is fading out from 0.92 to 0.99: at 0.95, (1 - 0.03 / 0.07) cubed is about
  // 0.187.
  expect(end.badgeScale).toBeCloseTo(0.187, 2)
  expect(iconMotion({ index: 0, p: 0.27 }).radians).not.toBe(0)
  // The first scene starts with the icon still at the side, where the last one leaves it, so the
  // loop has no jump.
  for (const frame of [
    { index: 0, p: 0 },
    { index: 1, p: 0.24 },
    { index: 3, p: 0.5 },
  ])
    expect(iconMotion(frame)).toMatchObject({ x: 64, y: 140, scale: 0.6, radians: 0, badgeScale: 0 })
})

test('the date moves out of its email and becomes an invitation beside it', () => {
  expect(calendarPill(0.29)).toBeNull()
  expect(calendarPill(0.2901)).toMatchObject({ dateOpacity: 1, invitationOpacity: 0 })
  // The card is centred on 468, 140: 468 - 232 / 2 = 352 and 140 - 150 / 2 = 65.
  expect(calendarPill(1)).toMatchObject({
    style: { translate: 'calc(352 * var(--hero-x)) 65px', inlineSize: '232px', blockSize: '150px' },
    dateOpacity: 0,
    invitationOpacity: 1,
    invitationPlace: { insetInlineStart: '0px', insetBlockStart: '0px' },
  })
})

test('the answer is typed by whole characters, and can be accepted once it is complete', () => {
  // Each code point here takes two UTF-16 units, so cutting by units could leave half a character.
  const text = '👍🏽👍👍👍'
  for (const p of [0.35, 0.45, 0.55, 0.65]) expect(typeText(text, p).text.isWellFormed()).toBe(true)
  expect(typeText(text, 0.3)).toEqual({ text: '', hasCaret: true, isCaretLit: false })
  expect(typeText(text, 0.78)).toMatchObject({ text, hasCaret: false })
  expect([agentAnswers(0.8).opacity, agentAnswers(0.95).opacity]).toEqual([0, 1])
})

test('the count of a category rises as soon as a sender arrives there', () => {
  expect([0.35, 0.37, 0.51, 0.65, 1].map(counts)).toEqual([
    [0, 0, 0],
    [1, 0, 0],
    [2, 0, 0],
    [2, 1, 0],
    [2, 1, 1],
  ])
  const places = [0, 1, 2, 3].map(chip => sortChip(chip, 1)?.translate)
  // The second chip of a lane sits 72 + 6 before the first: 500 - 78 = 422. The wider one starts
  // at 462, so that it also ends at 572.
  expect(places).toEqual([
    'calc(500 * var(--hero-x)) 49px',
    'calc(422 * var(--hero-x)) 49px',
    'calc(462 * var(--hero-x)) 129px',
    'calc(500 * var(--hero-x)) 209px',
  ])
})
