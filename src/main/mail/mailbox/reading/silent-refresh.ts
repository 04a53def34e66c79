// Refreshes cached messages from the server without the user noticing. Someone who moves through a list opens many in a
// row, so each account has one refresh under way at most, and one waiting, which is the latest.

import { type Clock, SingleTimer } from '#main/foundation/clock.ts'

export const SILENT_REFRESH_SETTLE_MS = 1000

/** A refresh, which reports its own failures. */
type Refresh = () => Promise<void>

type Slot = { readonly timer: SingleTimer; pending: Refresh | null; isRunning: boolean }

export type SilentRefreshes = Readonly<{ clock: Clock; slotByAccount: Map<string, Slot> }>

export const createSilentRefreshes = (clock: Clock): SilentRefreshes => ({ clock, slotByAccount: new Map() })

/** Schedules a refresh. It replaces the one that waits, and does not push its time back. */
export const _scheduleSilentRefresh = (
  { clock, slotByAccount }: SilentRefreshes,
  accountId: string,
  refresh: Refresh,
): void => {
  const slot = slotByAccount.get(accountId) ?? {
    timer: new SingleTimer(clock),
    pending: null,
    isRunning: false,
  }
  slotByAccount.set(accountId, slot)
  slot.pending = refresh
  if (!slot.timer.isArmed && !slot.isRunning) _armSilentRefreshTimer(slot)
}

export const _clearSilentRefreshSlots = ({ slotByAccount }: SilentRefreshes): void => {
  for (const slot of slotByAccount.values()) {
    slot.timer.cancel()
    // A refresh that is still under way would otherwise arm the timer for the one that waits.
    slot.pending = null
  }
  slotByAccount.clear()
}

const _armSilentRefreshTimer = (slot: Slot): void =>
  slot.timer.arm(SILENT_REFRESH_SETTLE_MS, () => void runPending(slot))

const runPending = async (slot: Slot): Promise<void> => {
  const refresh = slot.pending
  if (!refresh) return
  slot.pending = null
  slot.isRunning = true
  await Promise.allSettled([Promise.try(refresh)])
  slot.isRunning = false
  if (slot.pending) _armSilentRefreshTimer(slot)
}
