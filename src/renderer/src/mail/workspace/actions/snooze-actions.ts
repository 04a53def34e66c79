// Snoozes conversations and brings them back. These changes do not go through the queue: the user waits for the
// server's answer, and an undo is a request of its own.

import { callMain } from '#renderer/core/bridge.ts'
import { getDateTimeFormat, i18n } from '#renderer/core/i18n/i18n.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { SNOOZE_UNDO_TOAST_MS } from '#shared/mail/limits.ts'
import { isGroupOpUnsupportedError } from '#shared/mail/refusals.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import type { SnoozeTarget, UnsnoozeRequest } from '#shared/types/snooze.ts'
import { imapUnsupportedI18nKey } from '../../account-rules.ts'
import type { SnoozeRequest } from '../../list/list-types.ts'
import { refreshBesideOpenMessage } from '../beside-open-message.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createRemovalRunner } from './removal-runner.ts'

/** The chosen preset and the control that offered it, for the usage events. */
type Use = Readonly<{ preset: string; surface: string }>
type Snooze = SnoozeTarget & Use & Readonly<{ snoozedUntil: string }>

const HOUR_MS = 3_600_000

export const createSnoozeActions = (context: WorkspaceContext<typeof createRemovalRunner>) => {
  const { store, findAccount, actions } = context
  const user = useUserScope()
  const { t, locale } = i18n.global

  // Falls back to the active account when no account id is given. It returns null when the account
  // or its platform is unknown, and both callers then stop without a message.
  const findTarget = (threadId: string, accountId: string): SnoozeTarget | null => {
    const account = findAccount(accountId || store.activeAccountId)
    return account?.platform ? { threadId, accountId: account.id, platform: account.platform } : null
  }

  // Not awaited, so the user's action does not wait for the number.
  const recount = (accountId: string): void =>
    void store.probeSnoozedVisibility({ accountIds: [accountId], force: true })

  /** Updates the number of snoozed conversations. Loading the list of snoozed mail counts them too. */
  const reloadOrRecount = async (accountId: string): Promise<void> => {
    if (store.isSnoozedView) await refreshBesideOpenMessage(store)
    else recount(accountId)
  }

  /** Snoozes a conversation. Returns whether that has succeeded. */
  const snooze = async (wanted: Snooze, keyOf: (error: IpcError) => string): Promise<boolean> => {
    const { threadId, accountId, platform, snoozedUntil, preset, surface } = wanted
    // Measured before the request, so the wait for the answer does not shorten it: a time 90
    // minutes ahead gives 1.5.
    const hoursAhead = (Date.parse(snoozedUntil) - Date.now()) / HOUR_MS
    // Both are taken before the request because they belong to the user of this moment. After the
    // wait another user may be active, who must get no toast, count or usage event from this one.
    const tellFailure = user.prepareFailure()
    const isSameUser = user.fence()
    const answer = await callMain(main =>
      main.mail?.snoozeThread({ threadId, accountId, platform, snoozedUntil }),
    )
    if (!isSameUser()) return false
    if (!answer.success) {
      tellFailure(keyOf(answer.error))
      mailTelemetry.snoozeFailed({ preset, surface, reason: answer.error.code ?? 'unknown' })
      return false
    }
    mailTelemetry.snoozeSet({ preset, surface, hoursAhead })
    // Only the number is updated here. The rows are the caller's part: a removal takes them out,
    // and a changed time reloads the list.
    recount(accountId)
    return true
  }

  // Leaves the list and the number alone. Callers update them after a true result, which also
  // means that the user is still the same.
  const unsnooze = async (request: UnsnoozeRequest, use: Use): Promise<boolean> => {
    const tellFailure = user.prepareFailure()
    const isSameUser = user.fence()
    const answer = await callMain(main => main.mail?.unsnoozeThread(request))
    if (!isSameUser()) return false
    if (answer.success) mailTelemetry.snoozeUndone(use)
    else tellFailure('mail.snooze.errorGeneric')
    return answer.success
  }

  // Undoes a changed time by snoozing again until the former one, not by ending the snooze. Preset
  // and surface are split off for the usage event, and the rest is the request. A refusal, for
  // instance because the former time has passed meanwhile, gives the general failure text.
  const restoreTime = async ({ preset, surface, ...former }: Snooze): Promise<void> => {
    const isSameUser = user.fence()
    const tellFailure = user.prepareFailure()
    const answer = await callMain(main => main.mail?.snoozeThread(former))
    if (!isSameUser()) return
    if (!answer.success) return tellFailure('mail.snooze.errorGeneric')
    mailTelemetry.snoozeUndone({ preset, surface })
    await reloadOrRecount(former.accountId)
  }

  // With null as undo the spread adds nothing, and the toast has no button.
  const reportSnoozed = (snoozedUntil: string, undo: (() => Promise<void>) | null): void => {
    const when = getDateTimeFormat(locale.value, { weekday: 'short', hour: 'numeric', minute: '2-digit' })
    user.showToast({
      text: t('mail.snooze.snoozedToast', { when: when.format(new Date(snoozedUntil)) }),
      duration: SNOOZE_UNDO_TOAST_MS,
      logKey: 'mail.snooze.snoozedToast',
      ...(undo && { action: { label: t('mail.snooze.undo'), onClick: undo } }),
    })
  }

  const changeSnoozeTime = async (wanted: Snooze): Promise<void> => {
    // Read before the request, as the store may hold the new time afterwards. Without a known
    // former time there is nothing to go back to, so no undo is offered.
    const formerTime = store.snoozedUntilByThread.get(wanted.threadId)
    if (!(await snooze(wanted, timeErrorKeyOf))) return
    const undo = formerTime ? () => restoreTime({ ...wanted, snoozedUntil: formerTime }) : null
    reportSnoozed(wanted.snoozedUntil, undo)
    await refreshBesideOpenMessage(store)
  }

  return {
    /** Snoozes a conversation. In the list of snoozed mail it changes the time. */
    async onSnoozeThread(request: SnoozeRequest): Promise<void> {
      const { threadId, memberIds, snoozedUntil, presetId, surface = 'list_hover' } = request
      const target = findTarget(threadId, request.accountId)
      if (!target) return
      const wanted: Snooze = { ...target, snoozedUntil, preset: presetId, surface }
      if (store.isSnoozedView) return changeSnoozeTime(wanted)
      // The callback's result decides the removal: after false the conversation stays in the list
      // and the open message stays open.
      await actions.runRemoval(actions.threadIdsWithoutOpenDraft(threadId, memberIds), async () => {
        if (!(await snooze(wanted, errorKeyOf))) return false
        // The undo looks at the view when it is clicked, not when the toast appeared: it reloads
        // the list under Snoozed and elsewhere only recounts.
        reportSnoozed(snoozedUntil, async () => {
          if (await unsnooze({ ...target, isUndo: true }, wanted)) await reloadOrRecount(target.accountId)
        })
        return true
      })
    },

    // Ends a snooze on request, without an undo. The preset once chosen is not known here, so the
    // usage event names it as unknown.
    async onUnsnoozeThread({ threadId, accountId }: Pick<SnoozeRequest, 'threadId' | 'accountId'>) {
      const target = findTarget(threadId, accountId)
      if (!target || !(await unsnooze(target, { preset: 'unknown', surface: 'snoozed_folder' }))) return
      const logKey = 'mail.snooze.unsnoozedToast'
      user.showToast({ text: t(logKey), logKey })
      await reloadOrRecount(target.accountId)
    },
  }
}

const timeErrorKeyOf = ({ code }: IpcError): string => {
  if (code === 'snoozed_until_in_past') return 'mail.snooze.errorInPast'
  return code === 'snoozed_until_too_far' ? 'mail.snooze.errorTooFar' : 'mail.snooze.errorGeneric'
}

/**
 * The first match wins: a refusal for IMAP accounts, then one for group conversations, then the
 * time errors. Changing a time under Snoozed uses only the last step.
 */
const errorKeyOf = (error: IpcError): string =>
  imapUnsupportedI18nKey(error) ??
  (isGroupOpUnsupportedError(error) ? 'mail.toast.groupOpUnsupported' : timeErrorKeyOf(error))
