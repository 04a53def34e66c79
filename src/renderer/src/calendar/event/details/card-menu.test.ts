/*
 * Checks which actions remain in the card's menu once those with a button elsewhere are left out.
 * Each expectation changes one flag of the card, while permissions and context stay the same.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { resolveEventPermissions } from '../event-permissions.ts'
import { buildEventCardMenuItems } from './card-menu.ts'

test('the menu of the card omits actions that have their own button', () => {
  const actionsWith = (card: Partial<Parameters<typeof buildEventCardMenuItems>[2]>) =>
    buildEventCardMenuItems(
      resolveEventPermissions(exampleEvent()),
      {
        hasOrganizerEmail: true,
        hasReplyAllRecipients: true,
        forwardRoute: 'forward-disabled',
        calendarGroup: { hasGroup: false, busy: false },
        color: {},
      },
      { hasNewerFeatures: false, hasReplyButton: false, canDuplicate: true, ...card },
    ).map(({ action }) => action)

  // The order is that of the full menu, since filtering keeps it.
  expect(actionsWith({})).toEqual(['color', 'duplicate', 'reply', 'reply-all', 'forward', 'dezarud-group'])
  // `reply` stays, because it depends on `hasReplyButton` alone.
  expect(actionsWith({ hasNewerFeatures: true })).toEqual(['color', 'duplicate', 'reply', 'dezarud-group'])
  expect(actionsWith({ hasReplyButton: true })).not.toContain('reply')
  expect(actionsWith({ canDuplicate: false })).not.toContain('duplicate')
})
