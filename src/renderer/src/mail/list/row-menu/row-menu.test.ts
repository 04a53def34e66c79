/*
 * Checks the choice of items and the place of the submenu as plain functions, without a page. Each
 * case is a row of a table: changed flags with the expected items, or a menu and window with the
 * expected place.
 */
import { expect, test } from 'vitest'
import { buildMailRowMenuItems, type MailRowMenuContext } from './row-menu-items.ts'
import { resolveSubmenuPlacement } from './submenu-place.ts'

/**
 * An ordinary read message with every permission. A case names only the fields in which it
 * differs.
 */
const ROW: MailRowMenuContext = {
  isGroupRow: false,
  isDraft: false,
  isScheduledView: false,
  isSnoozedView: false,
  isSpamView: false,
  unread: false,
  marked: false,
  canArchive: true,
  canDelete: true,
  canSpam: true,
  canSnooze: true,
  canMove: true,
  platform: 'outlook',
  senderLabel: 'Ben',
  hasSenderAddress: true,
}

/**
 * The bar stands for a separator, as in the text that the test joins, so one comparison covers
 * items, order and groups.
 */
const ANSWERS = 'open-window | reply reply-all forward'

test.each<[Partial<MailRowMenuContext>, string]>([
  [{}, `${ANSWERS} | archive delete mark-unread snooze | move mark spam report-phishing | find-from`],
  [
    { unread: true, marked: true, isSpamView: true, canArchive: false, canSnooze: false },
    `${ANSWERS} | delete mark-read | move unmark not-spam | find-from`,
  ],
  [
    { isSnoozedView: true, canArchive: false, canDelete: false, canMove: false, canSpam: false },
    `${ANSWERS} | mark-unread unsnooze | mark | find-from`,
  ],
  [{ isGroupRow: true }, 'open-window | find-from'],
  [{ isDraft: true }, 'delete | find-from'],
  [{ isDraft: true, canDelete: false }, 'find-from'],
  [{ isDraft: true, hasSenderAddress: false }, 'delete'],
  [{ isScheduledView: true }, ''],
])('a row with %o offers %s', (fields, offered) => {
  const items = buildMailRowMenuItems({ ...ROW, ...fields })
  expect(items.map(item => (item.separatorBefore ? `| ${item.action}` : item.action)).join(' ')).toBe(offered)
})

// A menu ending at 300 gives 300 - 4 = 296. One from 700 to 900 would need 896 + 280 = 1176 of
// 1000, so the other side is used: 700 - 280 + 4 = 424. At a width of 400 neither side fits, and
// the limit 400 - 280 - 8 = 112 holds.
test.each([
  ['beside the menu', { left: 100, right: 300 }, 1000, false, { left: 296, side: 'trailing' }],
  ['on the other side', { left: 700, right: 900 }, 1000, false, { left: 424, side: 'leading' }],
  ['right to left', { left: 700, right: 900 }, 1000, true, { left: 424, side: 'trailing' }],
  ['right to left, on the other side', { left: 100, right: 300 }, 1000, true, { left: 296, side: 'leading' }],
  ['inside a narrow window', { left: 100, right: 300 }, 400, false, { left: 112, side: 'trailing' }],
] as const)('the folders open %s', (_, menu, width, isRightToLeft, place) => {
  const submenu = { width: 280, height: 360 }
  const at = (rowTop: number, height: number) =>
    resolveSubmenuPlacement({ menu, rowTop, submenu, viewport: { width, height }, isRightToLeft })
  expect(at(200, 800)).toEqual({ ...place, top: 200, maxHeight: 360 })
  // The item is too low for the full height, so the top moves up to 800 - 360 - 8 = 432.
  expect(at(700, 800)).toMatchObject({ top: 432, maxHeight: 360 })
  // The height shrinks to 300 - 16 = 284, which leaves 8 as the only top.
  expect(at(200, 300)).toMatchObject({ top: 8, maxHeight: 284 })
})
