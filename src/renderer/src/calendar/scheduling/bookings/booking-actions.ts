/*
 * Provides the panel action that cancels a booking. Inside `run` it sends the request, records the
 * outcome, marks the booking as cancelled in the shared panel state and then refreshes; afterwards
 * it looks at whether `run` reported a failure. `cancellingId` in that state lets one cancellation
 * run at a time.
 */
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'

const KEYS = 'calendar.scheduling'

export const bookingActions = ({
  state,
  run,
  forgetFailureOnce,
  requestOrFail,
  log,
  actions,
}: PanelContext<typeof panelRefresh>) => ({
  /** Cancels a booking with the reason that the user has typed. */
  async cancelBooking(id: string): Promise<void> {
    // A call during another cancellation, even of a different booking, returns without sending
    // anything.
    if (state.cancellingId) return
    state.cancellingId = id
    // A reason of nothing but spaces becomes empty: it is sent as undefined, kept as null and
    // tracked as no reason.
    const reason = state.cancelReason.trim()
    const { failure } = await run(null, async tell => {
      const { calendarSyncFailed } = await requestOrFail(
        main => main.calendar?.cancelSchedulingBooking(id, reason || undefined),
        `${KEYS}.cancelBookingFailed`,
      )
      track('calendar_booking_cancelled', {
        with_reason: reason !== '',
        calendar_sync_failed: calendarSyncFailed,
      })
      if (calendarSyncFailed) {
        log.warn(`cancelBooking calendar_sync_failed booking_id:${id}`)
        const key = `${KEYS}.cancelCalendarSyncFailed`
        // Only the user can now remove the event from the calendar.
        tell({ tone: 'warn', text: i18n.global.t(key), duration: 0, logKey: key })
      }
      // Marking the booking here shows the cancellation without waiting for the refresh.
      state.bookings = state.bookings.map(booking =>
        booking.id === id ? { ...booking, status: 'cancelled', cancellationReason: reason || null } : booking,
      )
      // Meanwhile the user may have opened another booking to cancel it.
      if (state.cancelTargetId === id) state.cancelTargetId = null
      await actions.refresh()
    })
    // Cleared after the refresh has ended too, so no other cancellation starts before that.
    state.cancellingId = null
    // A failed call may still have cancelled the booking, for example when its answer was lost.
    // The condition holds once the list shows this booking as cancelled.
    if (failure)
      forgetFailureOnce(() => state.bookings.some(other => other.id === id && other.status === 'cancelled'))
  },
})
