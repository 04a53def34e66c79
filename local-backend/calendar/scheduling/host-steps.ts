// What the person behind a host row does, and what becomes of their invitation.

import type { HostRow } from './records.ts'

const SHARED = { shares_availability: true, check_availability: true }
const NOT_SHARED = { shares_availability: false, check_availability: false }

/** A refusal is known to the older invitations alone: for a co-host it is one more invitation that is over. */
const STEPS = {
  accept: { status: 'accepted', cohost_status: 'joined', ...SHARED },
  decline: { status: 'declined', cohost_status: 'expired', ...NOT_SHARED },
  expire: { cohost_status: 'expired' },
  bounce: { cohost_status: 'undeliverable' },
  share: SHARED,
  stopSharing: NOT_SHARED,
} as const satisfies Record<string, Partial<HostRow>>

export type HostStep = keyof typeof STEPS

export const afterStep = (row: HostRow, step: HostStep): HostRow => {
  const isAnswer = step === 'accept' || step === 'decline'
  return { ...row, ...STEPS[step], ...(isAnswer && { responded_at: new Date().toISOString() }) }
}
