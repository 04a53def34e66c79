// Which video apps the edited link can use. A new link whose calendar has no app meets at another place.

import { watch } from 'vue'
import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { PanelContext } from '../panel-context.ts'
import { autoMeetingApp, type MeetingApp } from './location-options.ts'

export const videoProviders = ({ user, state, log, editor, calendarAccounts }: PanelContext) => {
  /** The default location is chosen only once each time the editor opens. */
  let isLocationSettled = false

  /** The calendar whose app is used by default. */
  const autoCalendarId = (): string => editor.draft.calendarId || calendarAccounts.value[0]?.id || ''

  const applyNewLinkLocationDefault = (): void => {
    if (isLocationSettled || !editor.isEditorOpen || editor.editingTypeId) return
    isLocationSettled = true
    const { locationType, videoProvider } = editor.draft
    if (locationType !== 'video' || videoProvider !== 'auto') return
    if (autoMeetingApp(autoCalendarId(), state.videoProviders)) return
    editor.draft.locationType = 'custom'
    editor.patchBaseline({ locationType: 'custom' })
  }

  const loadVideoProviders = async (calendarId: string): Promise<void> => {
    const isNewest = user.fenceLatest('videoProviders')
    const answer = await callMain(main => main.calendar?.listSchedulingVideoProviders(calendarId))
    if (!isNewest()) return
    if (!answer.success) log.warn(`listSchedulingVideoProviders failed reason:${answer.error.message}`)
    else if (answer.data.length > 0) {
      state.videoProviders = answer.data
      applyNewLinkLocationDefault()
    }
  }

  watch(
    () => editor.hasSession,
    () => {
      isLocationSettled = false
    },
  )
  watch(
    () => (editor.isEditorOpen ? autoCalendarId() : null),
    calendarId => {
      if (calendarId === null) return
      state.videoProviders = []
      void loadVideoProviders(calendarId)
    },
  )

  return {
    autoCalendarId,
    /** Loads the apps again, since the user may have connected one in the browser. */
    async refreshVideoProviders(): Promise<void> {
      if (editor.isEditorOpen) await loadVideoProviders(autoCalendarId())
    },
    /** The user has chosen a location, which must not be replaced by the default. */
    settleLocation(): void {
      isLocationSettled = true
    },

    async openProviderConnections(provider: MeetingApp): Promise<void> {
      const answer = await callMainPlain(main => main.userCenter?.openAccountSettings())
      if (answer.success) track('calendar_booking_video_provider_connect_clicked', { provider })
      else state.error = i18n.global.t('calendar.scheduling.openLinkFailed')
    },
  }
}
