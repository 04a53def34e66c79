// Shows a toast about the outcome of a request when the invitation's card, which would show it, was closed meanwhile.

import { tryOnScopeDispose } from '@vueuse/core'
import { defineStore } from 'pinia'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import type { ToastTone } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

const useInviteNotices = defineStore('inviteNotices', () => {
  const { fence, showToast } = useUserScope()
  return { fence, showToast }
})

/** Call the returned function before the request, and its result afterwards with the key of the text. */
export const useLateNews = (meeting: () => string) => {
  const notices = useInviteNotices()
  let hasClosed = false
  tryOnScopeDispose(() => {
    hasClosed = true
  })

  return () => {
    const isSameUser = notices.fence()
    const subtext = isolate(meeting())
    return (logKey: string, tone: ToastTone = 'error'): void => {
      if (hasClosed && isSameUser()) notices.showToast({ tone, text: i18n.global.t(logKey), subtext, logKey })
    }
  }
}
