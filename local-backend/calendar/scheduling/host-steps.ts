// The steps that a host's invitation can take, and the status after each.

import type { HostRow } from './records.ts'

const SHARED = { shares_availability: true, check_availability: true }
const NOT_SHARED = { shares_availability: false, check_availability: false }

/**
 * What each step changes. Only older invitations know "declined": for a co-host, a refused invitation has
 * expired.
 */
const STEPS = {
  accept: { status: 'accepted', cohost_status: 'joined', ...SHARED },
  decline: { status: 'declined', cohost_status: 'expired', ...NOT_SHARED },
  expire: { cohost_status: 'expired' },
  bounce: { cohost_status: 'undeliverable' },
  share: SHARED,
  stopSharing: NOT_SHARED,
} as const satisfies Record<string, Partial<HostRow>>

export type HostStep = keyof typeof STEPS

export const applyStep = (row: HostRow, step: HostStep): HostRow => {
  const isAnswer = step === 'accept' || step === 'decline'
  return { ...row, ...STEPS[step], ...(isAnswer && { responded_at: new Date().toISOString() }) }
}
