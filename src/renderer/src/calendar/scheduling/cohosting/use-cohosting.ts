// Other people's booking links with the user as a co-host: loads them and runs the user's actions, one at a time.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, reactive, ref, shallowReactive, shallowRef, toRefs } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { SchedulingCohostingItem, SchedulingHostInvite } from '#shared/types/scheduling.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { readStoredValue, storeValue } from '../../stored-values.ts'
import { schedulingCodeOf, schedulingErrorKey } from '../error-keys.ts'
import { COHOST_V2_DISABLED_CODE } from '../hosts/roster-save.ts'
import { schedulingTelemetry } from '../scheduling-telemetry.ts'
import {
  buildCohostingCards,
  type CohostingCard,
  cohostingBadgeCount,
  groupCohostingCards,
  parseCohostingSeen,
  rememberCohostingSeen,
} from './cohosting-cards.ts'

/**
 * A failure carries a message key that can be shown as it is. An action that did not run, because
 * another one held `busyId`, is reported the same way, with that action's general message.
 */
export type CohostActionOutcome =
  | Readonly<{
      ok: true
      /** Set only by `reshare`. False when there was nothing to share. */
      shared?: boolean
    }>
  | Readonly<{ ok: false; errorKey: string }>

type ItemTest = (item: SchedulingCohostingItem) => boolean

type ScheduleChoice = Readonly<{ eventTypeId: string; scheduleId: string | null }>

const KEYS = 'calendar.scheduling.cohosting'
const SEEN_STORAGE_NAME = 'cohostingSeen'

const createFirstState = () => ({
  items: [] as readonly SchedulingCohostingItem[],
  legacyInvites: [] as readonly SchedulingHostInvite[],
  loaded: false,
  loading: false,
  loadErrorKey: '',
  /** The server has switched off co-hosts for this account. */
  disabled: false,
  /** The id of the link, owner or invitation that the running action concerns. */
  busyId: null as string | null,
  /** Message keys by the link's id. */
  rowErrors: {} as Readonly<Record<string, string>>,
})

/** `onScheduleRejected` is called when the server has refused the schedule that the user chose for a link. */
export const useCohosting = ({ onScheduleRejected }: Readonly<{ onScheduleRejected?: () => void }> = {}) => {
  // Only the top-level fields are tracked. `items` and `rowErrors` therefore have to be replaced
  // by new values; a change inside them would not update the page.
  const state = shallowReactive(createFirstState())
  const notices = useEventNotices()
  // Grows as soon as links are listed on the open page, and is what gets stored. `seenBefore` is a
  // snapshot of it that is only renewed in `setViewing`.
  const seen = shallowRef(parseCohostingSeen(readStoredValue(SEEN_STORAGE_NAME)))
  /** The links seen before the page was opened. Cards stay marked as new while they are on screen. */
  const seenBefore = shallowRef(seen.value)
  const viewing = ref(false)
  // The choice that is being saved at the moment. `load` draws it over each list that arrives
  // meanwhile, so the row does not jump back to the old schedule.
  let pendingChoice: ScheduleChoice | null = null
  /**
   * Tests whether a link shows a change that seemed to fail, by the link's id. If it does, only the answer was lost.
   */
  const failedChanges = new Map<string, ItemTest>()
  // `latestLoad` numbers the list requests, so that only the newest may write its answer.
  // `generation` changes only in `reset`, and tells running actions that the state they started
  // with is gone.
  let latestLoad = 0
  let generation = 0

  // The cards are compared with `seenBefore`, the badge with `seen`. A link that is listed while
  // the page is open enters `seen` at once, yet its card is still judged by the older snapshot.
  const cards = computed(() => buildCohostingCards(state.items, seenBefore.value, state.legacyInvites))
  const groups = computed(() => groupCohostingCards(cards.value))
  const badge = computed(() =>
    cohostingBadgeCount(buildCohostingCards(state.items, seen.value, state.legacyInvites)),
  )

  // Raising both counters comes with emptying the state: a running `load` then stops before it
  // writes, and a running action no longer touches `busyId`, which may by then belong to a new
  // action.
  const reset = (): void => {
    latestLoad++
    generation++
    pendingChoice = null
    Object.assign(state, createFirstState())
  }
  listenToMain(main => main.auth?.onLoggedOut(reset))

  // Once the scope is disposed, nobody sees the message beside a row. Failures that arrive later
  // are told through the notice that was prepared before the request.
  let areOpen = true
  tryOnScopeDispose(() => {
    areOpen = false
  })

  // Returns a test to call after an await. If an action starts in generation 0 and `reset` raises
  // it to 1, the test gives false, and the action must leave the state alone.
  const fence = (): (() => boolean) => {
    const started = generation
    return () => generation === started
  }

  const markListedSeen = (): void => {
    const marked = rememberCohostingSeen(seen.value, state.items)
    // The same set coming back means that there was nothing new, which saves a write to storage
    // after each load.
    if (marked === seen.value) return
    seen.value = marked
    storeValue(SEEN_STORAGE_NAME, [...marked])
  }

  const setViewing = (isOnScreen: boolean): void => {
    viewing.value = isOnScreen
    if (!isOnScreen) return
    // The snapshot has to be taken before the listed links are marked. The other way round, it
    // would already contain them, and no card could count as new.
    seenBefore.value = seen.value
    markListedSeen()
  }

  // Loads may overlap, and each checks after every await whether it is still the newest. If load 5
  // starts while load 4 waits, load 4 returns without writing anything and leaves `loading` on,
  // since load 5 will switch it off.
  const load = async (): Promise<void> => {
    const number = ++latestLoad
    const isLatest = (): boolean => number === latestLoad
    state.loading = true
    const answer = await callMain(main => main.calendar?.listSchedulingCohosting())
    if (!isLatest()) return
    if (answer.success) {
      // Fetched before anything is written, so that the links and their older invitations change
      // on the page together.
      const legacyInvites = await listLegacyInvites(answer.data)
      if (!isLatest()) return
      // The tests run on the server's answer itself. A choice that is merely shown ahead of saving
      // therefore cannot pass for a change that was saved.
      for (const item of answer.data)
        if (failedChanges.get(item.eventTypeId)?.(item)) setRowError(item.eventTypeId)
      Object.assign(state, { items: answer.data, legacyInvites, loaded: true, loadErrorKey: '' })
      // The server did not know this choice yet when the list was requested.
      if (pendingChoice) showChoice(pendingChoice)
      // Links that arrive while the page is open count as seen without another call of
      // `setViewing`.
      if (viewing.value) markListedSeen()
    } else if (answer.error.code === COHOST_V2_DISABLED_CODE) {
      // Being switched off is a state of its own and not a failed load, so no load error is shown
      // beside it.
      state.disabled = true
      state.loadErrorKey = ''
    } else state.loadErrorKey = `${KEYS}.loadFailed`
    state.loading = false
  }

  const showChoice = ({ eventTypeId, scheduleId }: ScheduleChoice): void => {
    state.items = state.items.map(item =>
      item.eventTypeId === eventTypeId ? withSchedule(item, scheduleId) : item,
    )
  }

  const setRowError = (eventTypeId: string, key?: string): void => {
    // Takes the link's entry out and builds a new record, which the shallow state needs to notice
    // the change. Without a key, the message is simply removed.
    const { [eventTypeId]: _, ...others } = state.rowErrors
    state.rowErrors = key ? { ...others, [eventTypeId]: key } : others
  }

  const setRowFailure = (eventTypeId: string, key: string, showsChange: ItemTest): void => {
    setRowError(eventTypeId, key)
    failedChanges.set(eventTypeId, showsChange)
  }

  /** Sets the schedule for a link. It shows at once, and is undone if saving fails. Returns whether it was saved. */
  const setSchedule = async (
    card: CohostingCard,
    scheduleId: string | null,
    { isNew }: Readonly<{ isNew: boolean }>,
  ): Promise<boolean> => {
    if (state.busyId) return false
    // Choosing the schedule that is already set counts as saved, without a request or telemetry.
    if (scheduleId === card.scheduleId) return true
    const { eventTypeId, owner, myRow } = card.item
    const isCurrent = fence()
    const tellFailure = notices.prepareFailure(card.item.name)
    // The stage is appended to the event's name. A successful save sends two events: one ending in
    // `_succeeded` and one with the bare name.
    const report = (stage: string, more = {}): void =>
      track(`calendar_cohost_schedule_changed${stage}`, { is_new: isNew, ...more })

    state.busyId = eventTypeId
    setRowError(eventTypeId)
    // Remembered before the request goes out, because a list that was requested earlier may still
    // arrive during the save.
    pendingChoice = { eventTypeId, scheduleId }
    showChoice(pendingChoice)
    report('_started')
    const choice = { eventTypeId, hostKey: myRow.cohost.host_key, ownerDorovId: owner.dorovId, scheduleId }
    const answer = await callMain(main => main.calendar?.setSchedulingCohostSchedule(choice))
    const code = failureCode(answer)
    if (code) report('_failed', { reason: code })
    else {
      report('_succeeded')
      report('')
    }
    // The caller still learns the result after a reset, but the rest would write into the state of
    // the new generation.
    if (!isCurrent()) return !code

    // Both are released before the reload below. If `pendingChoice` were still set, `load` would
    // draw a refused choice over the server's answer.
    state.busyId = null
    pendingChoice = null
    if (code) {
      // The card was passed in before the change, so it still holds the schedule to go back to.
      showChoice({ eventTypeId, scheduleId: card.scheduleId })
      const errorKey = schedulingErrorKey(code, `${KEYS}.errors.saveFailed`)
      // If the user chose `s2` and only the answer was lost, the reload below lists the link with
      // `s2`. The test then passes, and `load` removes the message.
      setRowFailure(
        eventTypeId,
        errorKey,
        ({ myRow }) => myRow.cohost.availability_schedule_id === scheduleId,
      )
      if (!areOpen) tellFailure(errorKey)
      onScheduleRejected?.()
    }
    // Not awaited, and `busyId` is already free. Unlike in `runAction`, the next action can start
    // while this list is still loading.
    void load()
    return !code
  }

  /**
   * Runs an action and then reads the list again, before the next action can start. Returns undefined while another
   * action is running.
   */
  const runAction = async <Outcome>(
    busyId: string,
    act: () => Promise<Readonly<{ outcome: Outcome; reloads: boolean }>>,
  ): Promise<Outcome | undefined> => {
    if (state.busyId) return undefined
    const isCurrent = fence()
    state.busyId = busyId
    const { outcome, reloads } = await act()
    // `busyId` is held until the list has arrived, so the next action starts from what the server
    // says after this one.
    if (reloads && isCurrent()) await load()
    if (isCurrent()) state.busyId = null
    return outcome
  }

  const reshare = async (ownerDorovId: string): Promise<CohostActionOutcome> => {
    const fallback = `${KEYS}.errors.shareFailed`
    const outcome = await runAction<CohostActionOutcome>(ownerDorovId, async () => {
      const answer = await callMain(main => main.calendar?.reshareSchedulingAvailability(ownerDorovId))
      const code = failureCode(answer)
      // An owner for whom there is nothing to share is no error: the result is `ok: true` with
      // `shared: false`.
      const isDone = !code || code === 'scheduling_grant_not_applicable'
      return {
        outcome: isDone ? { ok: true, shared: !code } : failed(code, fallback),
        reloads: isDone,
      }
    })
    // `runAction` gives undefined if another action was running, which becomes a failure with the
    // general message.
    return outcome ?? failed(null, fallback)
  }

  const leave = async (card: CohostingCard): Promise<CohostActionOutcome> => {
    const fallback = `${KEYS}.errors.leaveFailed`
    const { eventTypeId, owner, myRow, relationship } = card.item
    if (!card.canLeave) return failed(null, fallback)
    const outcome = await runAction<CohostActionOutcome>(eventTypeId, async () => {
      track('calendar_cohost_left_started', { relationship })
      const membership = { ownerDorovId: owner.dorovId, eventTypeId, invitedAt: myRow.invited_at }
      const answer = await callMain(main => main.calendar?.leaveSchedulingCohost(membership))
      const code = failureCode(answer)
      // "Not found" means that the user has already left.
      const isDone = !code || code === 'scheduling_not_found'
      if (isDone) {
        track('calendar_cohost_left_succeeded', { relationship, changed: !code })
        track('calendar_cohost_left', { relationship })
        // The link disappears at once. The reload that follows may fail, and the link the user has
        // left still stays off the list.
        state.items = state.items.filter(item => item.eventTypeId !== eventTypeId)
        return { outcome: { ok: true }, reloads: true }
      }
      track('calendar_cohost_left_failed', { relationship, reason: code })
      // The link has changed since it was listed. This gets its own message and a reload, while
      // other failures leave the list as it is.
      const hasChanged = code === 'scheduling_conflict'
      return {
        outcome: hasChanged ? { ok: false, errorKey: `${KEYS}.errors.linkChanged` } : failed(code, fallback),
        reloads: hasChanged,
      }
    })
    return outcome ?? failed(null, fallback)
  }

  const stopSharing = async (ownerDorovId: string): Promise<CohostActionOutcome> => {
    const fallback = `${KEYS}.errors.stopFailed`
    const outcome = await runAction<CohostActionOutcome>(ownerDorovId, async () => {
      track('calendar_cohost_sharing_stopped_started')
      const answer = await callMain(main => main.calendar?.stopSchedulingSharing(ownerDorovId))
      const code = failureCode(answer)
      const isDone = !code || code === 'scheduling_grant_not_applicable'
      // With the code for "not applicable" the goal is reached as well, but `changed` is reported
      // as false because the answer was no success.
      if (isDone)
        track('calendar_cohost_sharing_stopped_succeeded', {
          changed: answer.success && answer.data.changed,
        })
      else track('calendar_cohost_sharing_stopped_failed', { reason: code })
      return { outcome: isDone ? { ok: true } : failed(code, fallback), reloads: isDone }
    })
    return outcome ?? failed(null, fallback)
  }

  /** Answers an invitation of the older kind. Returns whether the server has accepted the answer. */
  const respondLegacy = async (
    { item, legacyInvite }: CohostingCard,
    response: 'accepted' | 'declined',
  ): Promise<boolean> => {
    if (!legacyInvite) return false
    const { id } = legacyInvite
    const isCurrent = fence()
    const tellFailure = notices.prepareFailure(item.name)
    const hasLanded = await runAction(id, async () => {
      setRowError(item.eventTypeId)
      const answer = await callMain(main => main.calendar?.respondSchedulingHostInvite(id, response))
      // Success alone is not enough: the answer has to name this invitation and carry the status
      // that was asked for.
      const isTaken = answer.success && answer.data.id === id && answer.data.status === response
      if (isTaken) schedulingTelemetry.cohostInviteResponded(response)
      else if (isCurrent()) {
        // Recorded before `runAction` reloads, so that the same reload can clear it. Only an
        // acceptance can be confirmed this way, by the user's row being joined; after a lost
        // answer to a decline, the message stays.
        setRowFailure(
          item.eventTypeId,
          `${KEYS}.errors.saveFailed`,
          other => response === 'accepted' && hasJoined(other),
        )
        if (!areOpen) tellFailure(`${KEYS}.errors.saveFailed`)
      }
      return { outcome: isTaken, reloads: true }
    })
    return hasLanded ?? false
  }

  const consentOpened = (): void => track('calendar_cohost_consent_opened', { surface: 'app' })

  // `toRefs` ties each property to its field in `state`, so users of this object also see the
  // fields that `load` and `reset` replace with `Object.assign`.
  return reactive({
    ...toRefs(state),
    cards,
    groups,
    badge,
    load,
    setViewing,
    setSchedule,
    reshare,
    leave,
    stopSharing,
    respondLegacy,
    consentOpened,
    reset,
  })
}

export type Cohosting = ReturnType<typeof useCohosting>

const hasJoined = ({ myRow }: SchedulingCohostingItem): boolean => myRow.cohost.cohost_status === 'joined'

/**
 * Lists invitations of the older kind, which exist only while somebody is still invited. If that fails, the links show
 * without them.
 */
const listLegacyInvites = async (
  items: readonly SchedulingCohostingItem[],
): Promise<readonly SchedulingHostInvite[]> => {
  // This also holds for an empty list, so without links there is no second request.
  if (items.every(hasJoined)) return []
  const answer = await callMain(main => main.calendar?.listSchedulingHostInvites())
  return answer.success ? answer.data : []
}

/**
 * Copies each level down to the changed field, and leaves the listed item as it was.
 */
const withSchedule = (item: SchedulingCohostingItem, scheduleId: string | null): SchedulingCohostingItem => ({
  ...item,
  myRow: { ...item.myRow, cohost: { ...item.myRow.cohost, availability_schedule_id: scheduleId } },
})

/**
 * Null means success and nothing else. A failure without a code about booking links gives
 * `scheduling_request_failed`, so callers can test the result for truth.
 */
const failureCode = (answer: IpcResult<unknown>): string | null =>
  answer.success ? null : schedulingCodeOf(answer.error)

/**
 * Codes without an explanation of their own, such as `scheduling_request_failed`, end up with the
 * action's fallback.
 */
const failed = (code: string | null, fallback: string): CohostActionOutcome => ({
  ok: false,
  errorKey: schedulingErrorKey(code, fallback),
})
