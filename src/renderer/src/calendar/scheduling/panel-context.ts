// What every file of the booking pages gets: their state, the models beside it, and how an action ends. The pages exist
// while they are on screen.

import { tryOnScopeDispose, whenever } from '@vueuse/core'
import { computed } from 'vue'
import { callMain, type MainCall } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { ToastSpec } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { accountDisplayEmail } from '#shared/mail/account-ids.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type {
  SchedulingBooking,
  SchedulingEventType,
  SchedulingEventTypeStatus,
  SchedulingLinkInfo,
  SchedulingSchedule,
  SchedulingVideoProviderOption,
} from '#shared/types/scheduling.ts'
import { useEventNotices } from '../event/event-notices.ts'
import { useScheduleDraft } from './availability/schedule-draft.ts'
import { cohostV2Gate } from './cohosting/cohost-gate.ts'
import type { CohostingCard } from './cohosting/cohosting-cards.ts'
import { useCohosting } from './cohosting/use-cohosting.ts'
import { schedulingErrorKey } from './error-keys.ts'
import { useCohostRoster } from './hosts/use-cohost-roster.ts'
import { useEventTypeEditor } from './links/event-type-editor.ts'
import { useCardProblems } from './links/use-card-problems.ts'

export const PANEL_TABS = ['types', 'availability', 'bookings', 'invites'] as const
export type PanelTab = (typeof PANEL_TABS)[number]

type Lists = {
  eventTypes: readonly SchedulingEventType[]
  schedules: readonly SchedulingSchedule[]
  bookings: readonly SchedulingBooking[]
  linkInfo: SchedulingLinkInfo | null
  /** The server has answered this list once. */
  typesLoaded: boolean
  schedulesLoaded: boolean
  bookingsLoaded: boolean
  loading: boolean
  /** A text for the user; empty when there is none. */
  error: string
}

const createLists = (): Lists => ({
  eventTypes: [],
  schedules: [],
  bookings: [],
  linkInfo: null,
  typesLoaded: false,
  schedulesLoaded: false,
  bookingsLoaded: false,
  loading: false,
  error: '',
})

type Links = {
  /** A link is being saved, published or taken back. */
  savingType: boolean
  /** What the card of that link shows meanwhile. */
  shownStatus: Readonly<{ id: string; status: SchedulingEventTypeStatus }> | null
  pendingTypeDelete: string | null
  /** Of the calendar of the edited link. Empty while the server has not said: then every app can be chosen. */
  videoProviders: readonly SchedulingVideoProviderOption[]
  /** The link that was just copied: "landing", or a key of the card. */
  copiedKey: string | null
  cardAction: Readonly<{ eventTypeId: string; lineId: string }> | null
  /** Message keys by the id of the link. */
  cardActionErrors: Readonly<Record<string, string>>
}

const createLinks = (): Links => ({
  savingType: false,
  shownStatus: null,
  pendingTypeDelete: null,
  videoProviders: [],
  copiedKey: null,
  cardAction: null,
  cardActionErrors: {},
})

type Hosts = {
  /** A screen below changes the hosts of a link on the server. */
  hostMutationBusy: boolean
  rosterLoadFailed: boolean
  /** The link of somebody else that is to be brought into view. */
  cohostFocusId: string | null
}

const createHosts = (): Hosts => ({
  hostMutationBusy: false,
  rosterLoadFailed: false,
  cohostFocusId: null,
})

type Hours = {
  selectedScheduleId: string | null
  savingSchedule: boolean
  /** The hours on screen are those of a schedule that the server does not have yet. */
  creatingSchedule: boolean
  /** The link of somebody else for which that schedule is made. */
  cohostDetour: CohostingCard | null
  pendingScheduleDelete: boolean
}

const createHours = (): Hours => ({
  selectedScheduleId: null,
  savingSchedule: false,
  creatingSchedule: false,
  cohostDetour: null,
  pendingScheduleDelete: false,
})

type Bookings = {
  expandedBookingId: string | null
  /** The booking that the user is asked about, and the reason that they give. */
  cancelTargetId: string | null
  cancelReason: string
  cancellingId: string | null
}

const createBookings = (): Bookings => ({
  expandedBookingId: null,
  cancelTargetId: null,
  cancelReason: '',
  cancellingId: null,
})

const createPanelState = () => ({
  tab: 'types' as PanelTab,
  ...createLists(),
  ...createLinks(),
  ...createHosts(),
  ...createHours(),
  ...createBookings(),
})

/** `PanelContext<typeof panelRefresh>` is for a file that builds on that one, and calls its actions. */
export type PanelContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createPanelContext>,
  Files
>

type BusyFlag = 'savingType' | 'savingSchedule'

/** Ends an action. The message is for the user. */
class ActionFailure extends Error {
  override readonly name = 'ActionFailure'
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

const log = getLogger('Scheduling')

/** Null when the link cannot be read. */
const readEventType = async (id: string): Promise<SchedulingEventType | null> => {
  const answer = await callMain(main => main.calendar?.getSchedulingEventType(id))
  return answer.success && answer.data.id === id ? answer.data : null
}

/** `refreshLists`: something has shown that they are old. */
export const createPanelContext = ({ refreshLists }: Readonly<{ refreshLists: () => void }>) => {
  const user = useUserScope()
  const state = user.state(createPanelState)
  const notices = useEventNotices()
  const accounts = useAccountsStore()
  const { t } = i18n.global

  const gate = cohostV2Gate()
  const cohosting = useCohosting({ onScheduleRejected: refreshLists })
  const roster = useCohostRoster({ onGateOff: () => void cohosting.load() })
  const editor = useEventTypeEditor()
  const hours = useScheduleDraft()
  const problems = useCardProblems({ fetch: readEventType })
  user.onSignOut(() => {
    editor.reset()
    roster.reset()
    problems.reset()
    hours.showSchedule()
  })

  const activeSchedule = computed(
    () =>
      state.schedules.find(({ id }) => id === state.selectedScheduleId) ??
      state.schedules.find(({ isDefault }) => isDefault) ??
      state.schedules[0],
  )

  let areOpen = true
  tryOnScopeDispose(() => {
    areOpen = false
  })

  const failureText = (error: IpcError, fallbackKey: string): string =>
    localizedFailure(error, t(schedulingErrorKey(error.code, fallbackKey)), '[Scheduling]', fallbackKey)

  const askMain = async <Data>(
    call: MainCall<IpcResult<Data>>,
    explain: (error: IpcError) => string,
  ): Promise<Data> => {
    const answer = await callMain(call)
    if (answer.success) return answer.data
    throw new ActionFailure(explain(answer.error), answer.error.code)
  }

  return {
    user,
    state,
    log,
    gate,
    cohosting,
    roster,
    editor,
    hours,
    problems,
    readEventType,
    failureText,
    /** The answer's data. A failure ends the action that waits for it. */
    demand: <Data>(call: MainCall<IpcResult<Data>>, failedKey: string): Promise<Data> =>
      askMain(call, error => localizedFailure(error, t(failedKey), '[Scheduling]', failedKey)),
    /** The same about a link, of which the code of a refusal can say more. */
    demandLink: <Data>(call: MainCall<IpcResult<Data>>, failedKey: string): Promise<Data> =>
      askMain(call, error => failureText(error, failedKey)),
    fail(key: string, code?: string): never {
      throw new ActionFailure(t(key), code)
    },
    notify: notices.showToast,

    /**
     * Answers the code of a failure. Its message and `tell` still reach the user when the pages are closed.
     */
    async run(
      busyFlag: BusyFlag | null,
      act: (tell: (toast: ToastSpec) => void) => Promise<void>,
    ): Promise<Readonly<{ failure: string | null }>> {
      const isSameUser = notices.fence()
      const tellFailure = notices.prepareFailure()
      if (busyFlag) state[busyFlag] = true
      state.error = ''
      try {
        await act(toast => isSameUser() && notices.showToast(toast))
        return { failure: null }
      } catch (error) {
        if (!(error instanceof ActionFailure)) throw error
        state.error = error.message
        const failure = error.code ?? 'request_failed'
        if (!areOpen) tellFailure(failure, error.message)
        return { failure }
      } finally {
        if (busyFlag) state[busyFlag] = false
      }
    },
    /** The server can have done it although its answer was lost. The failure goes once the lists show that. */
    forgetFailureOnce(isDone: () => boolean): void {
      const { error } = state
      const forget = (): void => {
        if (state.error === error) state.error = ''
      }
      whenever(() => state.error !== error || isDone(), forget, {
        immediate: true,
        once: true,
        flush: 'sync',
      })
    },

    /** Hosts are invited to lend their calendar. Undefined while the backend has not said so. */
    cohostV2: computed(() => (gate.state.value === 'unknown' ? undefined : gate.state.value === 'on')),
    isCohostingActive: computed(() => gate.state.value === 'on' && !cohosting.disabled),
    /** The mailboxes whose calendars take bookings. */
    calendarAccounts: computed(() =>
      accounts.accounts.flatMap(account => {
        const provider = mailProviderForAccount(account)
        if (!provider || account.isShared) return []
        const { id, needsReauth, hasCalendarScope } = account
        const needsSignIn = needsReauth || hasCalendarScope === false
        return [{ id, displayEmail: accountDisplayEmail(account), provider, needsSignIn }]
      }),
    ),
    /** The user's own, in any spelling. */
    ownAddresses: computed(() =>
      accounts.accounts.flatMap(account => [account.email, accountDisplayEmail(account)]),
    ),
    activeSchedule,
    /** Takes the hours over from the active schedule. Unsaved ones stay unless it is forced. */
    syncScheduleDraft({ force = false } = {}): void {
      if (force || !(hours.isDirty.value || state.creatingSchedule)) hours.showSchedule(activeSchedule.value)
    },
  }
}
