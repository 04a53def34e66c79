// Lets the user undo a send. The main process holds a message back for the seconds that the user has chosen. During
// that time a toast or a key turns it into a draft again.

import { computed, onScopeDispose } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { dismissToast, updateToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import { listenToCancelledSends } from '../../draft-coordination.ts'
import type { PendingSendEntry } from '../drafts/draft-session.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createArchiveAnswered } from './archive-answered.ts'

const TICK_MS = 250

export const createUndoSend = ({ store, mail, actions }: WorkspaceContext<typeof createArchiveAnswered>) => {
  const user = useUserScope()
  const log = getLogger('UndoSend')
  const { t } = i18n.global
  /** `endsAtMs` counts from the start of the page, so that no change of the system's clock affects it. */
  const tracker = user.state(() => ({ pending: null as PendingSendEntry | null, endsAtMs: 0 }))
  let toastId = ''
  let stopClock = (): void => {}

  const endWindow = (): PendingSendEntry | null => {
    const { pending } = tracker
    tracker.pending = null
    stopClock()
    dismissToast(toastId)
    return pending
  }

  // The send can also be cancelled in the sidebar.
  onScopeDispose(
    listenToCancelledSends(opId => {
      if (tracker.pending?.opId === opId) endWindow()
    }),
  )

  const describeTimeLeft = (leftMs: number): string =>
    t('mail.toast.undoSendCountdown', { n: Math.ceil(leftMs / 1000) })

  const runClock = (send: PendingSendEntry): void => {
    const leftMs = tracker.endsAtMs - performance.now()
    if (leftMs > 0) {
      updateToast(toastId, { countdown: describeTimeLeft(leftMs) })
      stopClock = user.setTimeout(() => runClock(send), Math.min(leftMs, TICK_MS))
      return
    }
    log.info(`[UndoSend] window_elapsed op_id:${send.opId}`)
    void actions.archiveAnswered(endWindow()?.answered ?? null)
  }

  /** Turns the message into a draft again. False when it has left already. */
  const discardHeldSend = async ({ opId }: PendingSendEntry): Promise<boolean> => {
    try {
      const isDiscarded = await mail.opsDiscardHeldSend(opId)
      log.info(`[UndoSend] undo op_id:${opId} discarded:${isDiscarded}`)
      return isDiscarded
    } catch (error) {
      log.warn(`[UndoSend] undo failed op_id:${opId} reason:${messageOf(error)}`)
      return false
    }
  }

  const onUndoSendShortcut = async (): Promise<void> => {
    const isSameUser = user.fence()
    const send = endWindow()
    const isTakenBack = send !== null && (await discardHeldSend(send))
    if (!isSameUser()) return
    const logKey = isTakenBack ? 'mail.toast.undoSendDone' : 'mail.toast.undoSendTooLate'
    user.showToast({ tone: isTakenBack ? 'success' : 'warn', text: t(logKey), logKey })
    if (isTakenBack) store.scheduleUnreadCountsRefresh()
    else void actions.archiveAnswered(send?.answered ?? null)
  }

  /** Archives the original message before a quit, which sends the reply. A quit can call it twice. */
  const archivePendingAnswer = (): Promise<void> => {
    const { pending } = tracker
    if (pending) tracker.pending = { ...pending, answered: null }
    return actions.archiveAnswered(pending?.answered ?? null)
  }
  listenToMain(main => main.app?.registerQuitDraftFlush(archivePendingAnswer, 'last'))

  const hasPendingSend = computed(() => tracker.pending !== null)
  useKeymapContext('send.undoPending', hasPendingSend)

  return {
    hasPendingSend,
    onUndoSendShortcut,

    /** Offers to undo a send. Only the latest one can be undone: the one before it is final. */
    trackPendingSend(send: PendingSendEntry): void {
      const { opId, accountId, undoUntil, subject } = send
      const leftMs = undoUntil - Date.now()
      if (leftMs <= 0) {
        log.info(`[UndoSend] skip_track reason:already_elapsed op_id:${opId}`)
        void actions.archiveAnswered(send.answered)
        return
      }
      const previous = endWindow()
      if (previous) {
        log.info(`[UndoSend] superseding_pending previous_op_id:${previous.opId} op_id:${opId}`)
        void actions.archiveAnswered(previous.answered)
      }
      log.info(`[UndoSend] tracking op_id:${opId} account_id:${accountId} left_ms:${leftMs}`)
      tracker.pending = send
      tracker.endsAtMs = performance.now() + leftMs
      toastId = user.showToast({
        text: t('mail.toast.undoSendPending'),
        logKey: 'mail.toast.undoSendPending',
        duration: 0,
        // Apart from the headline, which a screen reader would otherwise repeat every second.
        countdown: describeTimeLeft(leftMs),
        ...(subject && { subtext: isolate(subject) }),
        action: { label: t('mail.toast.undoSend'), onClick: onUndoSendShortcut },
      })
      runClock(send)
    },

    /** Call it for mail that the user has moved or deleted: it must not be archived after the reply to it. */
    cancelArchiveAfterSend(filedIds: readonly string[]): void {
      const { pending } = tracker
      if (pending?.answered && filedIds.includes(pending.answered.emailId))
        tracker.pending = { ...pending, answered: null }
    },
  }
}
