// Reads and updates the user's booking links on the server. Every answer is shown at once.

import type { SchedulingEventType, SchedulingEventTypeInput } from '#shared/types/scheduling.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'
import { collectiveGateErrors } from './link-states.ts'

const KEYS = 'calendar.scheduling'

export const storedLinks = ({ requestLinkOrFail, fail, actions }: PanelContext<typeof panelRefresh>) => ({
  async read(id: string): Promise<SchedulingEventType> {
    const stored = await requestLinkOrFail(
      main => main.calendar?.getSchedulingEventType(id),
      `${KEYS}.loadFailed`,
    )
    if (stored.id !== id) fail(`${KEYS}.hostErrors.scheduling_invalid_response`)
    actions.applyHostUpdate(stored)
    return stored
  },

  async update(id: string, changes: SchedulingEventTypeInput): Promise<SchedulingEventType> {
    const saved = await requestLinkOrFail(
      main => main.calendar?.updateSchedulingEventType(id, changes),
      `${KEYS}.createFailed`,
    )
    actions.applyHostUpdate(saved)
    return saved
  },

  /** Ends the action with an error if the link cannot be published as it is. */
  requirePublishable(link: SchedulingEventType, cohostV2: boolean): void {
    const { configuration, consent } = collectiveGateErrors(link, cohostV2)
    if (configuration) fail(`${KEYS}.hosting.validation`, 'configuration')
    if (consent) fail(`${KEYS}.hosting.pending`, 'consent')
  },
})
