/*
 * Checks which items buildEventMenuItems returns, in what order, and where the separators and
 * disabled items fall. The helper flattens a menu into one line, so a single string comparison
 * covers all of that. Icons and labels are not compared.
 */
import { expect, test } from 'vitest'
import { buildEventMenuItems, type EventMenuContext } from './event-menu.ts'

const NOTHING = { canEdit: false, canRsvp: false, canDelete: false }
const ALL = { canEdit: true, canRsvp: true, canDelete: true }

/** Lists the items of a menu, such as "duplicate | reply forward(off)". */
const menu = (permissions: typeof ALL, context: EventMenuContext): string =>
  buildEventMenuItems(permissions, context)
    .map(
      ({ action, separatorBefore, disabled }) =>
        `${separatorBefore ? '| ' : ''}${action}${disabled ? '(off)' : ''}`,
    )
    .join(' ')

// The expected line doubles as the test's name. In the last row the null route drops "forward", so
// "reply-all" comes first in its group and gets the separator.
test.each<[expected: string, permissions: typeof ALL, context: EventMenuContext]>([
  ['duplicate', NOTHING, {}],
  ['duplicate | forward', NOTHING, { forwardRoute: 'copy' }],
  ['duplicate | reply forward(off)', NOTHING, { hasOrganizerEmail: true, forwardRoute: 'forward-disabled' }],
  [
    'color edit duplicate | reply-all | dezarud-group(off) | rsvp-accept rsvp-tentative rsvp-decline | delete',
    ALL,
    {
      color: {},
      hasReplyAllRecipients: true,
      forwardRoute: null,
      calendarGroup: { hasGroup: true, busy: true },
    },
  ],
])('%s', (expected, permissions, context) => {
  expect(menu(permissions, context)).toBe(expected)
})
