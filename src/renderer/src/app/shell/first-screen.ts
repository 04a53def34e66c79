// Tells when the first screen is there, so that what nobody sees yet does not hold it up. An idle moment alone is no
// sign: before the mail shows, the page is idle whenever it waits for an answer.

import { until } from '@vueuse/core'
import { type Ref, ref } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import type { useEmailStore } from '../../mail/store/email/email-store.ts'

type MailList = Pick<ReturnType<typeof useEmailStore>, 'emails' | 'lastSyncTime' | 'listError'>

/** The longest wait for a mail list that neither loads nor fails. */
const LIST_LIMIT_MS = 10_000
/** The longest wait for an idle moment, which a busy machine may never have. */
const IDLE_LIMIT_MS = 1000

/** Becomes true when the mail, or the screen of another mode, is there and the page has time for the rest. */
export const useFirstScreen = (
  activeMode: Readonly<Ref<ShellMode>>,
  mailList: MailList,
): Readonly<Ref<boolean>> => {
  const isThere = ref(false)
  const hasMail = () => mailList.emails.length > 0 || mailList.lastSyncTime || mailList.listError
  const waitForIt = async () => {
    const hasContent = () => activeMode.value !== 'mail' || Boolean(hasMail())
    await until(hasContent).toBe(true, { timeout: LIST_LIMIT_MS })
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: IDLE_LIMIT_MS }))
    isThere.value = true
  }
  void waitForIt()
  return isThere
}
