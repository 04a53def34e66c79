// Sends the user's answer to an invitation, and copies the meeting into the calendar when the answer offers that.
// Only one of them runs at a time.

import { computed, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { telemetryCode } from '#shared/telemetry/values.ts'
import type {
  CalendarInvitation,
  CalendarInviteImportTarget,
  InviteScope,
  InviteTarget,
} from '#shared/types/email.ts'
import { imapUnsupportedI18nKey } from '../../account-rules.ts'
import type { InviteChoice } from './invite-rules.ts'
import { useLateNews } from './late-news.ts'

/**
 * The ways in which an import can end without an error. A failed call sets `importError` instead,
 * and leaves the outcome undefined.
 */
type ImportOutcome = 'imported' | 'already' | 'unavailable'

/**
 * Both arguments are functions, so that each use reads the message that is current at that moment.
 * The returned refs are the state of the card.
 */
export const useInviteAnswer = (target: () => InviteTarget, invitation: () => CalendarInvitation) => {
  const { t } = useI18n()
  const { track } = useTracking()
  const prepareLateNews = useLateNews(() => invitation().summary)

  const pendingResponse = ref<InviteChoice>()
  const responding = computed(() => pendingResponse.value !== undefined)
  const responseError = ref('')
  // Not a ref, as nothing on the screen depends on it. The watcher below compares it with the
  // statuses that arrive.
  let lastAnswer: Readonly<{ response: InviteChoice; scope: InviteScope | undefined }> | undefined
  // Holds the last answer for the series, or for a meeting without a scope. An answer for one date
  // has its own ref, so that it does not replace this one.
  const localResponse = ref<InviteChoice>()
  const singleOccurrenceResponse = ref<InviteChoice>()
  const providerCalendarMissed = ref(false)

  const importing = ref(false)
  const importTarget = shallowRef<CalendarInviteImportTarget>()
  const importOutcome = ref<ImportOutcome>()
  const importError = ref('')

  const isBusy = computed(() => responding.value || importing.value)

  // A changed status in the message is newer than the answer here, also when another device has answered.
  watch(
    [() => invitation().userResponseStatus, () => invitation().occurrenceResponseStatus],
    ([seriesStatus, dateStatus]) => {
      // Both are dropped, whichever status has changed. Otherwise `given` would go on preferring
      // them to the message.
      localResponse.value = undefined
      singleOccurrenceResponse.value = undefined
      // The error ends only when the failed answer has arrived after all: the status can also be that of an earlier
      // answer. An answer for the series counts for each date without its own.
      const shown = [dateStatus ?? seriesStatus, ...(lastAnswer?.scope === 'all' ? [seriesStatus] : [])]
      // If “accepted” for the series has failed, a series that is accepted with a date that is
      // tentative keeps the error. It goes once the date has no status of its own, or the same
      // one.
      if (shown.every(status => status === lastAnswer?.response)) responseError.value = ''
    },
  )
  const given = computed(() => {
    const { userResponseStatus, occurrenceResponseStatus } = invitation()
    // An answer just given for the series hides the date's status in the message. If the message
    // says “declined” for the date and the user accepts the series, “accepted” is shown and not
    // the old status.
    const dateStatus =
      singleOccurrenceResponse.value ?? (localResponse.value ? undefined : occurrenceResponseStatus)
    return {
      status: dateStatus ?? localResponse.value ?? userResponseStatus,
      scope: dateStatus ? 'single' : 'all',
    } as const
  })

  // Sends one answer and shows its result. The new answer appears as given only after success, so
  // a failure leaves the earlier one in place.
  const respond = async (response: InviteChoice, scope?: InviteScope): Promise<void> => {
    if (isBusy.value) return
    pendingResponse.value = response
    // Stored before the call, since the message may show this answer later even though the call
    // fails.
    lastAnswer = { response, scope }
    responseError.value = ''
    const tellIfClosed = prepareLateNews()
    const startedAt = performance.now()
    const use = { provider: providerKindFromAccountId(target().accountId), response }
    track('mail_invite_response_started', { ...use, scope: scope ?? 'none' })

    const answer = { ...target(), response, addToCalendar: true, ...(scope && { scope }) }
    const result = await callMain(main => main.mail?.respondCalendarInvite(answer))
    // Cleared before the result is examined, so that the card is free again after a failure too.
    pendingResponse.value = undefined
    if (!result.success) {
      const { error } = result
      const unsupportedKey = imapUnsupportedI18nKey(error)
      responseError.value = unsupportedKey
        ? t(unsupportedKey)
        : localizedFailure(
            error,
            t('mail.invite.responseFailed'),
            '[Invite] respond',
            error.code ?? 'unknown',
          )
      // This takes the general text, while the card itself can show a more exact reason.
      tellIfClosed('mail.invite.responseFailed')
      const reason = telemetryCode(error.code ?? error.message)
      track('mail_invite_response_failed', { ...use, reason, scope: scope ?? 'none' })
      return
    }

    const { providerUpdated, appliedScope, importAvailable, importTarget: offered } = result.data
    track('mail_invite_response_succeeded', {
      ...use,
      duration_ms: Math.round(performance.now() - startedAt),
      provider_updated: providerUpdated,
      scope: scope ?? 'none',
      applied_scope: appliedScope ?? 'none',
    })
    const isImap = target().platform === 'imap'
    // For IMAP, a calendar that was not updated is not reported as missed.
    providerCalendarMissed.value = !isImap && !providerUpdated
    if (providerCalendarMissed.value && response !== 'DECLINED')
      tellIfClosed('mail.invite.calendarMissed', 'warn')
    // The result of an earlier import must not stand beside the new answer and its offer.
    importOutcome.value = undefined
    importError.value = ''
    // An IMAP account gets an offer only for a CalDAV calendar. A Google calendar offered there is
    // dropped.
    const isOffered = importAvailable && offered && (!isImap || offered.platform === 'caldav')
    importTarget.value = isOffered ? offered : undefined
    if (isOffered) track('mail_invite_import_offered', { ...use, applied_scope: appliedScope ?? 'none' })

    // The scope that was applied counts here, not the one requested. Without one, the answer
    // counts for the whole meeting, and an earlier answer for the date is forgotten.
    singleOccurrenceResponse.value = appliedScope === 'single' ? response : undefined
    if (appliedScope !== 'single') localResponse.value = response
  }

  // Needs the offer of an earlier answer. After a failure the offer remains, so the user can try
  // again.
  const importToCalendar = async (): Promise<void> => {
    if (!importTarget.value || isBusy.value) return
    importing.value = true
    importError.value = ''
    const tellIfClosed = prepareLateNews()
    const startedAt = performance.now()
    const provider = providerKindFromAccountId(target().accountId)
    track('mail_invite_import_started', { provider })
    const invite = target()
    const result = await callMain(main => main.mail?.importCalendarInvite(invite))
    importing.value = false
    const use = { provider, duration_ms: Math.round(performance.now() - startedAt) }
    if (!result.success) {
      importError.value = t('mail.invite.importFailed')
      tellIfClosed('mail.invite.importFailed')
      const code = telemetryCode(result.error.code ?? 'unknown')
      track('mail_invite_import_failed', { ...use, code })
    } else if (result.data.imported) {
      // The result may name no calendar. The offered one is kept then, as the card still needs its
      // label.
      importTarget.value = result.data.importTarget ?? importTarget.value
      importOutcome.value = 'imported'
      track('mail_invite_import_succeeded', use)
    } else {
      const { reason } = result.data
      // A refusal is a successful call. Apart from a meeting that is there already, all reasons
      // lead to the same outcome.
      importOutcome.value = reason === 'already_on_calendar' ? 'already' : 'unavailable'
      track('mail_invite_import_refused', { ...use, reason: telemetryCode(reason) })
    }
  }

  return {
    isBusy,
    pendingResponse,
    responseError,
    given,
    providerCalendarMissed,
    importing,
    importTarget,
    importOutcome,
    importError,
    respond,
    importToCalendar,
  }
}
