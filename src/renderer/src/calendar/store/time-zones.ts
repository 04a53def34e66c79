// The time zone in which the calendar shows days and times, the further zones beside it, and the offer to follow the
// computer into a new zone. The views start on days, not on instants, so a change of zone does not move them.

import { watch } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { systemZone } from '../calendar-zone.ts'
import type { CalendarContext } from './context.ts'
import { pinnedAfterSystemTzUpdate, storeSetting, type TimezoneLayout } from './settings.ts'
import type { SessionState } from './state.ts'

export const timeZones = ({
  settings,
  state,
  window,
}: Pick<CalendarContext, 'settings' | 'window'> &
  Readonly<{ state: Pick<SessionState, 'plannerSelection'> }>) => {
  const acknowledge = (zone: string): void => {
    settings.acknowledgedSystemTz = zone
    // Stored even if it did not change: the computer may have travelled by the next start.
    storeSetting(settings, 'acknowledgedSystemTz')
    window.systemTzBannerZone = null
  }

  const checkSystemZone = (): void => {
    const zone = systemZone()
    if (zone === settings.acknowledgedSystemTz || zone === settings.referenceTz) acknowledge(zone)
    else if (zone !== window.systemTzBannerZone) {
      window.systemTzBannerZone = zone
      track('cal_tz_change_banner_shown')
    }
  }

  let isPaneActive = false
  // A laptop can travel asleep, with the calendar on screen.
  watch(
    () => window.now,
    () => {
      if (isPaneActive) checkSystemZone()
    },
  )

  const addTimezone = (zone: string): void => {
    if (!settings.pinnedTimezones.includes(zone))
      settings.pinnedTimezones = [...settings.pinnedTimezones, zone]
  }

  const setReferenceTz = (zone: string): void => {
    if (zone === settings.referenceTz) return
    settings.referenceTz = zone
    // The selected hours would mean other times in the new zone.
    state.plannerSelection = null
    addTimezone(zone)
    checkSystemZone()
  }

  return {
    setReferenceTz,
    addTimezone,

    /** Removes a pinned zone, but never the reference zone. */
    removeTimezone(zone: string): void {
      if (zone !== settings.referenceTz)
        settings.pinnedTimezones = settings.pinnedTimezones.filter(pinned => pinned !== zone)
    },

    setTimezoneLayout(layout: TimezoneLayout): void {
      settings.timezoneLayout = layout
    },

    /** Called when a pane appears or disappears. The computer may have travelled meanwhile. */
    setCalendarPaneActive(active: boolean): void {
      isPaneActive = active
      if (active) checkSystemZone()
    },

    acceptSystemTzUpdate(): void {
      if (!window.systemTzBannerZone) return
      // The computer may have travelled on since the banner was shown.
      const zone = systemZone()
      settings.pinnedTimezones = pinnedAfterSystemTzUpdate(
        settings.pinnedTimezones,
        settings.referenceTz,
        zone,
      )
      setReferenceTz(zone)
      acknowledge(zone)
      track('cal_tz_change_banner_accepted')
    },

    declineSystemTzUpdate(): void {
      if (!window.systemTzBannerZone) return
      acknowledge(window.systemTzBannerZone)
      // Zones that the user has never changed are not stored, and would follow the computer at the next start.
      storeSetting(settings, 'referenceTz')
      storeSetting(settings, 'pinnedTimezones')
    },
  }
}
