import { expect, test } from 'vitest'
import type { CalendarInvitation } from '#shared/types/email.ts'
import { findFurtherDescription } from './invite-body.ts'

const ADDRESSES = Array.from({ length: 300_000 }, (_, number) => `<http:${number}>`).join('')

// Anyone can send such invitations. A plain search for their words or addresses would take minutes.
test.each([
  ['one letter', `${'a'.repeat(200)}b${'a'.repeat(1_000_000)}`, 'a'.repeat(2_000_000), true],
  ['addresses', ADDRESSES, 'x'.repeat(5_000_000) + ADDRESSES, false],
])('a long description of %s does not block the window', (_, description, textBody, isFurther) => {
  const calendarInvitation = { method: 'REQUEST', description } as CalendarInvitation
  expect(findFurtherDescription({ textBody, calendarInvitation }) !== null).toBe(isFurther)
})
