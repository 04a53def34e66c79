/*
 * Checks how a stored delivery target, an id or an address, leads to a connected account and to
 * the address shown for it.
 */
import { expect, test } from 'vitest'
import type { SkillSchedule } from '#shared/types/agent-home.ts'
import { resolveDeliveryAccountId, scheduleDeliveryEmail } from './delivery-mailbox.ts'

const accounts = [
  { id: 'google:mara@work.example', email: 'mara@work.example' },
  { id: 'imap:mara@home.example', email: 'mara@home.example' },
  { id: 'outlook:mara@home.example', email: 'Mara@Home.example' },
  { id: 'imap:nameless', email: '' },
]

test.each([
  ['google:mara@work.example', 'google:mara@work.example', 'mara@work.example'],
  ['Google:Mara@Work.example', 'google:mara@work.example', 'mara@work.example'],
  ['MARA@work.example', 'google:mara@work.example', 'mara@work.example'],
  // Two accounts have this address.
  ['mara@home.example', 'mara@home.example', 'mara@home.example'],
  ['gone@work.example', 'gone@work.example', 'gone@work.example'],
  ['imap:nameless', 'imap:nameless', 'imap:nameless'],
  ['', '', ''],
])('finds the mailbox that "%s" means', (target, accountId, shown) => {
  expect(resolveDeliveryAccountId(target, accounts)).toBe(accountId)
  // The cast is enough because scheduleDeliveryEmail reads just these two fields.
  const schedule = {
    emailDelivery: true,
    emailDeliveryAccounts: [target],
  } as Partial<SkillSchedule> as SkillSchedule
  expect(scheduleDeliveryEmail(schedule, accounts)).toBe(shown)
  expect(scheduleDeliveryEmail({ ...schedule, emailDelivery: false }, accounts)).toBe('')
})
