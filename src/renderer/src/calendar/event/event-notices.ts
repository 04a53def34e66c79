import { defineStore } from 'pinia'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { askBeforeQuitCutsUploads } from '#renderer/core/quit-question.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Tells how a change of an event has ended, also when its details are closed by then, but never to the next user. */
export const useEventNotices = defineStore('eventNotices', () => {
  const user = useUserScope()
  const { fence, fenceLatest, showToast } = user
  /** By what was tried, and with which event or calendar. */
  const failureToasts = new Map<string, string>()
  const withdrawFailure = (attempt: string): void => dismissToast(failureToasts.get(attempt) ?? '')
  return {
    fence,
    fenceLatest,
    showToast,
    withdrawFailure,
    followUpload: askBeforeQuitCutsUploads(user),
    /** Stays until somebody closes it, or tries the same again. */
    showFailure(attempt: string, logKey: string, text = i18n.global.t(logKey)): void {
      withdrawFailure(attempt)
      failureToasts.set(attempt, showToast({ tone: 'error', text, logKey }))
    },
    /** For a request whose screen can close meanwhile. Call it before, and what it answers with the key of the failure. */
    prepareFailure(subtext = ''): (logKey: string) => void {
      const isSameUser = fence()
      const about = subtext && { subtext }
      return logKey => {
        if (isSameUser()) showToast({ tone: 'error', text: i18n.global.t(logKey), ...about, logKey })
      }
    },
  }
})
