// Tells the user what the queue has done in the background, and offers what can be done about a failed send.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { type ToastAction, useAppToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import { OP_KINDS, type OpType } from '#shared/types/op-kinds.ts'
import type { SendAsRecoveryAction, SendFailure, SendSuccess } from '#shared/types/op-queue.ts'
import { announceSentDraft } from '../../draft-coordination.ts'
import type { createListFilters } from '../list-filters.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import { describeDrainGroup, describeDrainGroupSuccess, feedbackTier } from './drain-texts.ts'
import { selectSendFailureAction, selectSendFailureToast } from './send-failure-text.ts'

/** Whether the click has already shown a toast. All removals do, except a move back to the inbox. */
const isReportedAtOnce = (opType: OpType): boolean => {
  const { target } = OP_KINDS[opType]
  return target !== undefined && target !== 'inbox'
}

const MIN_REPORTED_CLICKS = 3
const MERGED_CLICKS_TOAST_MS = 2500
const SUCCESS_TOAST_MS = 4000

type Context = WorkspaceContext<typeof createListFilters>

export const createDrainToasts = (context: Context) => {
  const { store, showMail, mail, log, queue, findAccount, admitAccount, actions } = context
  const user = useUserScope()
  const { t } = i18n.global
  const { toasts, update, dismiss } = useAppToast()
  const successToasts = new Map<OpType, { readonly id: string; count: number }>()
  /** Maps an account to the toast about its unsaved draft. */
  const draftFailures = new Map<string, string>()
  /** Maps an operation and its message to the toast about the failed send: the message can be sent again by either. */
  const sendFailures = new Map<string, string>()

  /** Remembers the toast of a failed send, which is closed once the message or its draft has been sent. */
  const keepSendFailure = ({ opId, emailId }: Partial<SendSuccess>, toastId: string): void => {
    for (const key of [opId, emailId]) if (key) sendFailures.set(key, toastId)
  }

  /** Closes the toast of a failed send once the message was sent, so that the user does not send it again. */
  const withdrawSendFailure = ({ opId, emailId }: SendSuccess): void => {
    for (const key of [opId, emailId ?? '']) dismiss(sendFailures.get(key) ?? '')
  }

  // A user who corrects the draft saves it, and each save can give it a new id.
  mail.onDraftIdRewired(({ oldId, newId }) => {
    const toastId = sendFailures.get(oldId)
    if (toastId) sendFailures.set(newId, toastId)
  })

  const recoverSend = async ({ opId, emailId }: SendFailure, action: SendAsRecoveryAction): Promise<void> => {
    const isSameUser = user.fence()
    try {
      const isQueued = await mail.recoverSendAsFailure(opId, action)
      if (isQueued && emailId) announceSentDraft(emailId)
      if (!isSameUser()) return
      if (isQueued) user.showToast({ text: t('mail.toast.sendRecoveryQueued') })
      else user.showToast({ tone: 'warn', text: t('mail.toast.sendRecoveryUnavailable') })
    } catch (error) {
      log.error(`[MailWorkspace] send-as recovery failed action:${action} reason:${messageOf(error)}`)
      if (!isSameUser()) return
      const text = t('mail.toast.sendRecoveryFailed')
      keepSendFailure({ opId, emailId }, user.showToast({ tone: 'error', text }))
    }
  }

  const openSentFolder = (accountId: string): void => {
    // The toast stays until it is closed, and the account may be removed by then.
    if (!admitAccount(accountId)) return
    showMail()
    actions.dropListFilters()
    if (store.activeAccountId !== accountId) {
      store.suppressFolderRestore = true
      store.activeAccountId = accountId
    }
    store.activeFolderKey = 'sent'
    store.activeFolderId = null
  }

  const buildPrimaryAction = (accountId: string, failure: SendFailure): ToastAction | undefined => {
    const action = selectSendFailureAction(failure, accountId)
    if (!action) return undefined
    return action === 'open_sent'
      ? { label: t('mail.toast.openSentFolder'), onClick: () => openSentFolder(accountId) }
      : { label: t('mail.toast.resendFromOwnAddress'), onClick: () => recoverSend(failure, action) }
  }

  const reportFailedSend = (accountId: string, failure: SendFailure): void => {
    const action = buildPrimaryAction(accountId, failure)
    const secondaryAction = failure.canPostToGroupConversation
      ? {
          label: t('mail.toast.postToGroupConversation'),
          onClick: () => recoverSend(failure, 'post_to_group_conversation'),
        }
      : undefined
    withdrawSendFailure(failure)
    const id = user.showToast({
      tone: 'error',
      ...selectSendFailureToast(failure, (key, values = {}) => t(key, values), accountId),
      action,
      secondaryAction,
      actionsBelow: Boolean(action ?? secondaryAction),
    })
    keepSendFailure(failure, id)
  }

  queue.onDrainErrors(({ accountId, groups, sendFailures }) => {
    for (const { opType, errorClass, count } of groups) {
      const tier = feedbackTier(opType)
      if (tier === 3) continue
      // The account was removed elsewhere, and an open draft moves to another one.
      if (tier === 'draft' && !findAccount(accountId)) continue
      const tone = tier === 1 || errorClass === 'gone' ? 'info' : 'warn'
      const id = user.showToast({ tone, text: describeDrainGroup(opType, errorClass, count) })
      if (tier === 'draft') draftFailures.set(accountId, id)
    }
    for (const failure of sendFailures) reportFailedSend(accountId, failure)
  })

  /** Merges the reports of all accounts into one toast, as to the user they are one change. */
  const reportSuccess = (opType: OpType, count: number): void => {
    const shown = successToasts.get(opType)
    if (shown && toasts.value.some(({ id }) => id === shown.id)) {
      shown.count += count
      update(shown.id, { text: describeDrainGroupSuccess(opType, shown.count), duration: SUCCESS_TOAST_MS })
      return
    }
    const text = describeDrainGroupSuccess(opType, count)
    successToasts.set(opType, { id: user.showToast({ text, duration: SUCCESS_TOAST_MS }), count })
  }

  queue.onDrainSuccess(({ groups, sendSuccesses }) => {
    for (const { opType, count } of groups)
      if (feedbackTier(opType) === 2 && !isReportedAtOnce(opType)) reportSuccess(opType, count)
    for (const sent of sendSuccesses) {
      withdrawSendFailure(sent)
      const text = t('mail.toast.sendSucceeded', { subject: sent.subject || t('mail.toast.untitledSubject') })
      const missing = (sent.missingFiles ?? []).map(name => name || t('mail.detail.unnamedAttachment'))
      if (missing.length === 0) user.showToast({ tone: 'success', text })
      else {
        const subtext = `${missing.join(', ')}: ${t('compose.attachFrom.resolveFailed')}`
        user.showToast({ tone: 'warn', text, subtext, duration: 0 })
      }
    }
  })

  queue.onReductionMerged(({ mergedCount: n }) => {
    if (n >= MIN_REPORTED_CLICKS)
      user.showToast({ text: t('mail.toast.reductionMerged', { n }), duration: MERGED_CLICKS_TOAST_MS })
  })

  return {
    keepSendFailure,
    /** Closes the toast that a draft of this account was not saved on the server. */
    withdrawDraftFailure(accountId: string): void {
      dismiss(draftFailures.get(accountId) ?? '')
    },
  }
}
