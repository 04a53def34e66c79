// What every file of the booking pages receives: their state, the models beside it, and a way to run actions. All of
// it exists only while the pages are open.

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
  /** The server has answered this list at least once. */
  typesLoaded: boolean
  schedulesLoaded: boolean
  bookingsLoaded: boolean
  loading: boolean
  /** An error message for the user, or an empty text. */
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
  /** A link is being saved, published or unpublished. */
  savingType: boolean
  /** The status to show on the link's card until that is done. */
  shownStatus: Readonly<{ id: string; status: SchedulingEventTypeStatus }> | null
  pendingTypeDelete: string | null
  /**
   * The video services that the calendar of the edited link supports. Empty until the server has answered; then all
   * can be chosen.
   */
  videoProviders: readonly SchedulingVideoProviderOption[]
  /** The link that was just copied: "landing", or the key of a card. */
  copiedKey: string | null
  cardAction: Readonly<{ eventTypeId: string; lineId: string }> | null
  /** Message keys by the link's id. */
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
  /** The hosts of a link are being changed on the server. */
  hostMutationBusy: boolean
  rosterLoadFailed: boolean
  /** Somebody else's link that should be scrolled into view. */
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
  /** The hours on screen belong to a schedule that has not been created on the server yet. */
  creatingSchedule: boolean
  /** Somebody else's link for which the new schedule is being created. */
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
  /** The booking that the user may cancel, and the reason that they give. */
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

/**
 * The context for one file of the booking pages. `PanelContext<typeof panelRefresh>` also gives access to the actions
 * of `panelRefresh`, on which the file builds.
 */
export type PanelContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createPanelContext>,
  Files
>

type BusyFlag = 'savingType' | 'savingSchedule'

/** Thrown to end an action. The message is shown to the user. */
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

/** `refreshLists` is called when a request shows that the lists are outdated. */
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
    /** Returns the answer's data. A failure ends the calling action. */
    requestOrFail: <Data>(call: MainCall<IpcResult<Data>>, failedKey: string): Promise<Data> =>
      askMain(call, error => localizedFailure(error, t(failedKey), '[Scheduling]', failedKey)),
    /** Like `requestOrFail`, for requests about a link: the code of a refusal selects the message. */
    requestLinkOrFail: <Data>(call: MainCall<IpcResult<Data>>, failedKey: string): Promise<Data> =>
      askMain(call, error => failureText(error, failedKey)),
    fail(key: string, code?: string): never {
      throw new ActionFailure(t(key), code)
    },
    notify: notices.showToast,

    /**
     * Runs an action, and returns the code of its failure or null. Its messages reach the user even after the pages
     * have been closed.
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
    /**
     * Removes the current error once `isDone` holds: the server may have carried out the action although its answer
     * was lost.
     */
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

    /** Whether hosts are invited to share their calendar. Undefined until the backend has answered. */
    cohostV2: computed(() => (gate.state.value === 'unknown' ? undefined : gate.state.value === 'on')),
    isCohostingActive: computed(() => gate.state.value === 'on' && !cohosting.disabled),
    /** The mailboxes whose calendars accept bookings. */
    calendarAccounts: computed(() =>
      accounts.accounts.flatMap(account => {
        const provider = mailProviderForAccount(account)
        if (!provider || account.isShared) return []
        const { id, needsReauth, hasCalendarScope } = account
        const needsSignIn = needsReauth || hasCalendarScope === false
        return [{ id, displayEmail: accountDisplayEmail(account), provider, needsSignIn }]
      }),
    ),
    /** The user's own addresses, in every spelling. */
    ownAddresses: computed(() =>
      accounts.accounts.flatMap(account => [account.email, accountDisplayEmail(account)]),
    ),
    activeSchedule,
    /** Copies the hours of the active schedule into the editor. Unsaved hours are kept unless `force` is set. */
    syncScheduleDraft({ force = false } = {}): void {
      if (force || !(hours.isDirty.value || state.creatingSchedule)) hours.showSchedule(activeSchedule.value)
    },
  }
}
