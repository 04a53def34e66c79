// Publishes, pauses and deletes booking links.

import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { SchedulingEventType, SchedulingEventTypeStatus } from '#shared/types/scheduling.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'
import type { eventTypeActions } from './event-type-actions.ts'
import { storedLinks } from './stored-links.ts'

const KEYS = 'calendar.scheduling'

/**
 * Both actions report failures through `panel.run`, which returns a code instead of throwing when
 * a request is refused. They do nothing while a link or its hosts are being saved, so two changes
 * cannot overlap.
 */
export const publishActions = (panel: PanelContext<typeof panelRefresh | typeof eventTypeActions>) => {
  const { state, editor, actions } = panel
  const stored = storedLinks(panel)

  /**
   * Reads the links again if the failure shows that this one was deleted elsewhere. Its card disappears, and the
   * message stays.
   */
  const readAgainIfGone = async (failure: string | null): Promise<void> => {
    if (failure !== 'scheduling_not_found') return
    // Kept aside because the refresh may clear the message. It is put back only if the refresh
    // leaves no error of its own.
    const refusal = state.error
    await actions.refresh({ quiet: true })
    state.error ||= refusal
  }

  return {
    /** The status to show: while a change is being saved, the new one. */
    statusOf: ({ id, status }: SchedulingEventType): SchedulingEventTypeStatus =>
      state.shownStatus?.id === id ? state.shownStatus.status : status,

    async toggleTypeStatus({ id, status: before }: SchedulingEventType): Promise<void> {
      if (state.savingType || state.hostMutationBusy) return
      // Every status other than 'active' is switched to 'active'.
      const status = before === 'active' ? 'inactive' : 'active'
      const on = status === 'active'
      state.shownStatus = { id, status }
      track('calendar_event_type_toggled_started', { on })
      const { failure } = await panel.run('savingType', async () => {
        // Publishing checks the link as the server has it now, since the list may be outdated. If
        // the check fails, it throws and the update is not sent. Pausing needs no check.
        if (on) stored.requirePublishable(await stored.read(id), await panel.gate.resolved())
        await stored.update(id, { status })
      })
      state.shownStatus = null
      if (failure) {
        track('calendar_event_type_toggled_failed', { on, reason: failure })
        // If the answer was lost but the change was made, a later list shows the new status and
        // the message goes away.
        panel.forgetFailureOnce(() => state.eventTypes.some(link => link.id === id && link.status === status))
        return readAgainIfGone(failure)
      }
      track('calendar_booking_event_type_status_toggled', { status })
      track('calendar_event_type_toggled_succeeded', { on })
      await actions.refresh({ quiet: true })
    },

    async confirmDeleteType(id: string): Promise<void> {
      if (state.savingType || state.hostMutationBusy) return
      const { failure } = await panel.run('savingType', async () => {
        await panel.requestLinkOrFail(
          main => main.calendar?.deleteSchedulingEventType(id),
          `${KEYS}.deleteFailed`,
        )
        track('calendar_booking_event_type_deleted')
        state.pendingTypeDelete = null
        // The card is removed before the refresh, so it does not wait for the new list.
        state.eventTypes = state.eventTypes.filter(other => other.id !== id)
        if (editor.editingTypeId === id) actions.closeEditor()
        await actions.refresh()
      })
      // A link that is already gone is left out: its absence from the list would clear the message
      // at once, although `readAgainIfGone` is meant to keep it.
      if (failure && failure !== 'scheduling_not_found')
        panel.forgetFailureOnce(() => !state.eventTypes.some(link => link.id === id))
      await readAgainIfGone(failure)
    },
  }
}
