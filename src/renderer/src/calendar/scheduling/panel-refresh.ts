// What the booking pages know of the server: four lists that are read together, and single links that were read or
// written since. The newest word about a link wins, whichever request brought it.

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
  /** Shows no sign of loading. */
  quiet?: boolean
  /** What the user has tried, and could not do, stays in sight. */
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
  /** Grows with each list that is asked for and each link or host that is taken over. */
  let typesVersion = 0
  let latestBookingsRequest = 0
  let appliedBookingsRequest = 0
  let owed: Refresh | null = null
  /** The error is of a refresh, and not of something that the user has tried. */
  let isLoadFailure = false
  watch(
    () => state.error,
    () => {
      isLoadFailure = false
    },
    { flush: 'sync' },
  )

  const owe = ({ quiet = false }: Refresh): void => {
    owed = { quiet: quiet && owed?.quiet !== false }
  }

  const applyBookings = (request: number, answer: IpcResult<readonly SchedulingBooking[]>): void => {
    if (!answer.success || request <= appliedBookingsRequest) return
    appliedBookingsRequest = request
    state.bookings = answer.data
    state.bookingsLoaded = true
  }

  /** Unsaved hours stay with their schedule, also when another one has become the default or theirs is gone. */
  const applySchedules = (schedules: readonly SchedulingSchedule[]): void => {
    const edited = hours.isDirty.value && !state.creatingSchedule ? activeSchedule.value : undefined
    state.schedules = edited ? withEdited(schedules, edited) : schedules
    state.schedulesLoaded = true
    if (edited) state.selectedScheduleId = edited.id
  }

  /** Some answers say less about the hosts than an earlier one. */
  const keepKnownHosts = (eventType: SchedulingEventType): SchedulingEventType => {
    const known = state.eventTypes.find(({ id }) => id === eventType.id)?.hosts
    const saysLess = !eventType.hosts || (known?.[0]?.cohost && !eventType.hosts[0]?.cohost)
    return saysLess && known ? { ...eventType, hosts: known } : eventType
  }

  const refresh = async (options: Refresh = {}): Promise<void> => {
    if (state.hostMutationBusy) return owe(options)
    owed = null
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
    } else if (eventTypes.success) owe(options)
    if (schedules.success) applySchedules(schedules.data)
    applyBookings(bookingsRequest, bookings)
    if (linkInfo.success) state.linkInfo = linkInfo.data
    syncScheduleDraft()

    // What the user has tried meanwhile, and could not do, stays in sight.
    if (!state.error) {
      state.error = describeFailures({ types: eventTypes, availability: schedules, bookings })
      isLoadFailure = state.error !== ''
    }
    state.loading = false
    await refreshIfOwed()
  }

  /** Beside lists that are there, it names those that are not. */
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

  const refreshIfOwed = async (): Promise<void> => {
    if (owed && !state.hostMutationBusy) await refresh({ ...owed, keepsRefusal: true })
  }
  watch(
    () => state.hostMutationBusy,
    isBusy => !isBusy && void refreshIfOwed(),
  )

  /** The server's newest word about a link. */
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

    /** After a time without the servers. */
    async refreshIfFailed(): Promise<void> {
      const areAllLoaded =
        state.typesLoaded && state.schedulesLoaded && state.bookingsLoaded && state.linkInfo !== null
      if (isLoadFailure || !areAllLoaded) await refresh({ keepsRefusal: true })
    },

    /** Afterwards it tells whether the links are still as they were, so that a slow answer about one may be taken. */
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
