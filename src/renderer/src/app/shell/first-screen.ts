// What nobody sees yet must not hold up the first screen. An idle moment alone does not tell: before the mail shows, the
// page is idle whenever it waits for an answer.

import { until } from '@vueuse/core'
import { type Ref, ref } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import type { useEmailStore } from '../../mail/store/email/email-store.ts'

type MailList = Pick<ReturnType<typeof useEmailStore>, 'emails' | 'lastSyncTime' | 'listError'>

/** For a list that is neither read nor given up. */
const LIST_LIMIT_MS = 10_000
/** On a busy machine no moment is idle. */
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
