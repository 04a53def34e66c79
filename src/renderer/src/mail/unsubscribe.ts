// Unsubscribes the user from a sender's list, in the reading pane and in a message's own window.

import { shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { ToastTone } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { parseMailtoFill, parseMailtoTo } from '#shared/mail/attachment-url.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import type { MessageRef } from '#shared/types/mail-changes.ts'
import type { MailtoFill } from '#shared/types/window-start.ts'

const TONES = {
  'mail.toast.unsubscribed': 'success',
  'mail.toast.unsubscribeBrowser': 'info',
  'mail.toast.unsubscribeFailed': 'error',
} as const satisfies Record<string, ToastTone>

type Outcome = keyof typeof TONES | Readonly<{ letterTo: string; fill: MailtoFill }>

/**
 * The text of a message to a list's server. Servers refuse mail without a text, or read the command from it, and all
 * of them know this one.
 */
const PLAIN_COMMAND = 'unsubscribe'

const log = getLogger('Unsubscribe')

export const useUnsubscribe = () => {
  const user = useUserScope()
  /**
   * The messages whose requests still run. There can be several, as a user who clears the inbox continues before the
   * first list has answered.
   */
  const runningIds = shallowReactive(new Set<string>())
  const isUnsubscribing = (emailId = ''): boolean => runningIds.has(emailId)

  return {
    isUnsubscribing,

    /** Offers in a toast to write the message that a list wants, as the user may be doing something else by now. */
    offerLetter(sender: string | null, write: () => void): void {
      const logKey = 'mail.toast.unsubscribeByMessage'
      user.showToast({
        text: i18n.global.t(logKey, { name: senderLabel(sender) }),
        action: { label: i18n.global.t('contact.popover.email'), onClick: write },
        duration: 0,
        logKey,
      })
    },

    /**
     * Runs once at a time for each message, and tells the user how it has ended. Some lists want a message to
     * unsubscribe: `compose` begins it, and the user sees it and sends it.
     */
    async unsubscribeFromEmail(
      message: MessageRef,
      compose: (address: string, fill: MailtoFill) => void,
    ): Promise<void> {
      const { emailId } = message
      if (isUnsubscribing(emailId)) return
      runningIds.add(emailId)
      const isSameUser = user.fence()
      const outcome = await requestUnsubscribe(message)
      runningIds.delete(emailId)
      if (outcome === 'mail.toast.unsubscribeFailed') log.error(`unsubscribe failed email_id:${emailId}`)
      if (!isSameUser()) return
      if (typeof outcome === 'object') compose(outcome.letterTo, outcome.fill)
      else user.showToast({ tone: TONES[outcome], text: i18n.global.t(outcome), logKey: outcome })
    },
  }
}

const requestUnsubscribe = async (message: MessageRef): Promise<Outcome> => {
  const answer = await callMain(main => main.mail?.unsubscribe(message))
  if (!answer.success) return 'mail.toast.unsubscribeFailed'
  const { methodUsed, url } = answer.data
  if (methodUsed !== 'open_in_browser') return 'mail.toast.unsubscribed'
  const letterTo = parseMailtoTo(url ?? '')
  if (url && letterTo) {
    const { subject, body } = parseMailtoFill(url)
    // The message must come from the address that is on the list.
    const { accountId } = message
    return { letterTo, fill: { subject: subject || PLAIN_COMMAND, body: body || PLAIN_COMMAND, accountId } }
  }
  // The main process refuses anything that is not a web address.
  const opening = await callMain(main => main.shell?.openExternal(url ?? ''))
  return opening.success ? 'mail.toast.unsubscribeBrowser' : 'mail.toast.unsubscribeFailed'
}
