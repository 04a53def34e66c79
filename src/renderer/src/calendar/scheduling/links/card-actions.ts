// The actions on the card of a booking link: copying its address, and solving its problems.

import { callMain } from '#renderer/core/bridge.ts'
import { writeClipboardText } from '#renderer/core/clipboard.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { SchedulingEventType } from '#shared/types/scheduling.ts'
import { calendarHostApi } from '../../host-api.ts'
import { isSameMailbox } from '../availability/mailbox-choice.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'
import type { CardReasonLine } from './card-reasons.ts'

/**
 * How long a copied link stays marked, in milliseconds.
 */
const COPIED_MS = 1800

export const cardActions = (panel: PanelContext<typeof panelRefresh>) => {
  const { user, state, actions, calendarAccounts } = panel
  // Does nothing until the first copy, then holds the function that cancels the latest timer.
  let stopShowingCopied = (): void => {}

  /** Returns the code of a failure, or null. */
  const reconnect = async (accountId: string | null | undefined): Promise<string | null> => {
    // A missing id is compared as an empty string.
    const account = calendarAccounts.value.find(({ id }) => isSameMailbox(id, accountId ?? ''))
    if (!account) return 'no_account'
    const answer = await calendarHostApi.mail.reconnectAccount(account.id, account.provider)
    return codeOf(answer, 'reconnect_failed')
  }

  // Switches off the availability check for one host, then brings the link up to date itself, so
  // `runCardAction` does not refresh after it.
  const stopCountingHost = async (eventTypeId: string, hostKey: string): Promise<string | null> => {
    const use = { on: false, surface: 'card' }
    track('calendar_cohost_check_availability_toggled_started', use)
    const answer = await callMain(main =>
      main.calendar?.setSchedulingCohostCheck(eventTypeId, hostKey, false),
    )
    const failure = codeOf(answer, 'request_failed')
    if (failure) {
      track('calendar_cohost_check_availability_toggled_failed', { ...use, reason: failure })
      return failure
    }
    track('calendar_cohost_check_availability_toggled_succeeded', use)
    track('calendar_cohost_check_availability_toggled', { on: false })
    // Taken before the read, so that a change to the links during the read can be noticed
    // afterwards.
    const areTypesSame = actions.fenceEventTypes()
    const fresh = await panel.readEventType(eventTypeId)
    // The host was switched off successfully, so this is no failure; only the outdated reading is
    // dropped.
    if (!areTypesSame()) return null
    if (fresh) actions.applyHostUpdate(fresh)
    else await actions.refresh({ quiet: true })
    return null
  }

  // Returns a failure code, or null. Null also covers a line without a solution and a `connect`
  // without a provider.
  const solveProblem = async (
    { id, calendarId }: SchedulingEventType,
    { action }: CardReasonLine,
    provider: 'google' | 'outlook' | undefined,
  ): Promise<string | null> => {
    if (action.kind === 'dontCount') return stopCountingHost(id, action.hostKey)
    // A link without its own calendar falls back on the first account.
    if (action.kind === 'reconnect') return reconnect(calendarId ?? calendarAccounts.value[0]?.id)
    if (action.kind !== 'connect' || !provider) return null
    return codeOf(await calendarHostApi.mail.addAccount(provider), 'connect_failed')
  }

  return {
    // An empty text leaves both the error and the copied mark as they are.
    async copyText(text: string, key: string): Promise<void> {
      if (!text) return
      state.error = ''
      if (!(await writeClipboardText(text))) {
        state.error = i18n.global.t('calendar.scheduling.copyFailed')
        return
      }
      track('calendar_booking_link_copied', { target: key === 'landing' ? key : 'event_type' })
      state.copiedKey = key
      // Without this, copying A and then B one second later would remove B's mark after 0.8
      // seconds, when A's timer ran out.
      stopShowingCopied()
      stopShowingCopied = user.setTimeout(() => {
        state.copiedKey = null
      }, COPIED_MS)
    },

    /** `provider` belongs to the mailbox that the user wants to add. */
    async runCardAction(
      eventType: SchedulingEventType,
      line: CardReasonLine,
      provider?: 'google' | 'outlook',
    ): Promise<void> {
      // One action runs at a time across all cards, and none starts while a link or its hosts are
      // being saved.
      if (state.cardAction || state.savingType || state.hostMutationBusy) return
      // Drops only this link's old error; those of other cards stay.
      const { [eventType.id]: _, ...otherErrors } = state.cardActionErrors
      state.cardActionErrors = otherErrors
      // Set before the first await, so a second click already finds it and returns.
      state.cardAction = { eventTypeId: eventType.id, lineId: line.id }
      const { kind } = line.action
      const failure = await solveProblem(eventType, line, provider)
      state.cardAction = null
      if (failure) {
        // The log and the tracking get the code, while the card gets a translation key.
        panel.log.warn(`Card action failed action:${kind} reason:${failure}`)
        const key = `calendar.scheduling.card.${kind === 'dontCount' ? 'dontCountFailed' : 'connectFailed'}`
        state.cardActionErrors = { ...state.cardActionErrors, [eventType.id]: key }
      } else if (kind !== 'dontCount') await actions.refresh({ quiet: true })
    },

    /** Reconnects the calendar that other people's links check. Returns false when there is none to reconnect. */
    async reconnectCohostCalendar(): Promise<boolean> {
      // An account that needs a new sign-in is preferred; otherwise the first one is reconnected.
      const [first] = calendarAccounts.value
      const broken = calendarAccounts.value.find(({ needsSignIn }) => needsSignIn)
      const failure = await reconnect((broken ?? first)?.id)
      // Only a missing account becomes false. Other failures are thrown with their code as the
      // message.
      if (failure === 'no_account') return false
      if (failure) throw new Error(failure)
      return true
    },
  }
}

/**
 * Uses the error's own code if there is one, otherwise the fallback of the calling action.
 */
const codeOf = (answer: IpcResult<unknown>, fallback: string): string | null =>
  answer.success ? null : (answer.error.code ?? fallback)
