// Loads the data of the booking pages: four lists that are read together, and single links that are read or written in
// between. The newest information about a link wins, whichever request brought it.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type {
  SchedulingBooking,
  SchedulingEventType,
  SchedulingHost,
  SchedulingSchedule,
} from '#shared/types/scheduling.ts'
import { hostEmailOf, hostKeyOf } from './hosts/host-identity.ts'
import type { PanelContext } from './panel-context.ts'

type Refresh = Readonly<{
  /** Shows no loading indicator. */
  quiet?: boolean
  /** Keeps the message about a failed action of the user. */
  keepsRefusal?: boolean
}>

export const panelRefresh = ({
  user,
  state,
  editor,
  hours,
  activeSchedule,
  problems,
  failureText,
  syncScheduleDraft,
}: PanelContext) => {
  let latestRefresh = 0
  /** Rises with each request for the list of links, and with each change of a link or host. */
  let typesVersion = 0
  let latestBookingsRequest = 0
  let appliedBookingsRequest = 0
  let postponedRefresh: Refresh | null = null
  /** The error comes from a refresh, not from an action of the user. */
  let isLoadFailure = false
  watch(
    () => state.error,
    () => {
      isLoadFailure = false
    },
    { flush: 'sync' },
  )

  const postponeRefresh = ({ quiet = false }: Refresh): void => {
    postponedRefresh = { quiet: quiet && postponedRefresh?.quiet !== false }
  }

  const applyBookings = (request: number, answer: IpcResult<readonly SchedulingBooking[]>): void => {
    if (!answer.success || request <= appliedBookingsRequest) return
    appliedBookingsRequest = request
    state.bookings = answer.data
    state.bookingsLoaded = true
  }

  /** Unsaved hours stay with their schedule, even if another one has become the default or theirs was deleted. */
  const applySchedules = (schedules: readonly SchedulingSchedule[]): void => {
    const edited = hours.isDirty.value && !state.creatingSchedule ? activeSchedule.value : undefined
    state.schedules = edited ? withEdited(schedules, edited) : schedules
    state.schedulesLoaded = true
    if (edited) state.selectedScheduleId = edited.id
  }

  /** Keeps the known hosts of a link if the answer contains less about them. */
  const keepKnownHosts = (eventType: SchedulingEventType): SchedulingEventType => {
    const known = state.eventTypes.find(({ id }) => id === eventType.id)?.hosts
    const saysLess = !eventType.hosts || (known?.[0]?.cohost && !eventType.hosts[0]?.cohost)
    return saysLess && known ? { ...eventType, hosts: known } : eventType
  }

  const refresh = async (options: Refresh = {}): Promise<void> => {
    if (state.hostMutationBusy) return postponeRefresh(options)
    postponedRefresh = null
    const isSameUser = user.fence()
    const refreshNumber = ++latestRefresh
    const typesAsked = ++typesVersion
    const bookingsRequest = ++latestBookingsRequest
    if (!options.quiet) state.loading = true
    if (isLoadFailure || !options.keepsRefusal) state.error = ''
    const [eventTypes, schedules, bookings, linkInfo] = await Promise.all([
      callMain(main => main.calendar?.listSchedulingEventTypes()),
      callMain(main => main.calendar?.listSchedulingSchedules()),
      callMain(main => main.calendar?.listSchedulingBookings()),
      callMain(main => main.calendar?.schedulingLinkInfo()),
    ])
    if (refreshNumber !== latestRefresh || !isSameUser()) return

    if (eventTypes.success && typesAsked === typesVersion) {
      state.eventTypes = eventTypes.data.map(keepKnownHosts)
      state.typesLoaded = true
      problems.probe(eventTypes.data)
    } else if (eventTypes.success) postponeRefresh(options)
    if (schedules.success) applySchedules(schedules.data)
    applyBookings(bookingsRequest, bookings)
    if (linkInfo.success) state.linkInfo = linkInfo.data
    syncScheduleDraft()

    // A failed action of the user stays in view.
    if (!state.error) {
      state.error = describeFailures({ types: eventTypes, availability: schedules, bookings })
      isLoadFailure = state.error !== ''
    }
    state.loading = false
    await refreshIfPostponed()
  }

  /** Names the lists that failed, if others have been loaded. */
  const describeFailures = (answers: Readonly<Record<string, IpcResult<unknown>>>): string => {
    const failures = Object.entries(answers).flatMap(([tab, answer]) => {
      if (answer.success) return []
      const name = i18n.global.t(`calendar.scheduling.tabs.${tab}`)
      return { name, reason: failureText(answer.error, 'calendar.scheduling.loadFailed') }
    })
    const hasOthers = failures.length < Object.keys(answers).length
    const names = hasOthers ? failures.map(({ name }) => name) : []
    return [...names, ...new Set(failures.map(({ reason }) => reason))].join(' · ')
  }

  const refreshIfPostponed = async (): Promise<void> => {
    if (postponedRefresh && !state.hostMutationBusy)
      await refresh({ ...postponedRefresh, keepsRefusal: true })
  }
  watch(
    () => state.hostMutationBusy,
    isBusy => !isBusy && void refreshIfPostponed(),
  )

  /** Applies the server's newest version of a link. */
  const applyHostUpdate = (eventType: SchedulingEventType): void => {
    typesVersion++
    const newest = keepKnownHosts(eventType)
    problems.record(newest)
    state.eventTypes = state.eventTypes.map(other => (other.id === newest.id ? newest : other))
    if (editor.editingTypeId !== eventType.id) return
    const { status } = eventType
    editor.draft.status = status
    editor.patchBaseline({ status })
  }

  const refreshBookings = repeatWhileAsked(async () => {
    const isSameUser = user.fence()
    const request = ++latestBookingsRequest
    const answer = await callMain(main => main.calendar?.listSchedulingBookings())
    if (isSameUser()) applyBookings(request, answer)
  })

  return {
    refresh,
    applyHostUpdate,
    refreshBookings,

    /** Loads what is missing after the servers could not be reached. */
    async refreshIfFailed(): Promise<void> {
      const areAllLoaded =
        state.typesLoaded && state.schedulesLoaded && state.bookingsLoaded && state.linkInfo !== null
      if (isLoadFailure || !areAllLoaded) await refresh({ keepsRefusal: true })
    },

    /**
     * Called before a request. The returned function tells whether the links are unchanged, so that a late answer
     * about one may be applied.
     */
    fenceEventTypes(): () => boolean {
      const version = typesVersion
      return () => version === typesVersion
    },

    patchHost(eventTypeId: string, host: SchedulingHost): void {
      typesVersion++
      const email = hostEmailOf(host)
      const isSame = (known: SchedulingHost): boolean =>
        hostKeyOf(known) === hostKeyOf(host) || (email !== '' && hostEmailOf(known) === email)
      state.eventTypes = state.eventTypes.map(eventType => {
        if (eventType.id !== eventTypeId || !eventType.hosts) return eventType
        const hosts = eventType.hosts.map(known => (isSame(known) ? host : known))
        const patched = { ...eventType, hosts, problems: problems.reasonsFor(eventType) }
        problems.record(patched)
        return patched
      })
    },
  }
}

const withEdited = (
  schedules: readonly SchedulingSchedule[],
  edited: SchedulingSchedule,
): readonly SchedulingSchedule[] => {
  if (schedules.some(({ id }) => id === edited.id)) return schedules
  const hasDefault = schedules.some(({ isDefault }) => isDefault)
  return [...schedules, { ...edited, isDefault: edited.isDefault && !hasDefault }]
}
