// Shows one message on top of any screen, as when the assistant points to it.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { isGroupEmail } from '#shared/mail/folder-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { OpenEmailQuery } from '#shared/types/reading.ts'
import { useMail } from '../mail-facade.ts'

type MarkRead = (change: Readonly<{ emailId: string; accountId: string; isRead: true }>) => Promise<unknown>

type ReaderModalState = { isOpen: boolean; loading: boolean; error: string | null; detail: EmailRow | null }

const log = getLogger('ReaderModal')

const createClosedState = (): ReaderModalState => ({
  isOpen: false,
  loading: false,
  error: null,
  detail: null,
})

export const useEmailReaderModal = (
  fetchEmail: (request: OpenEmailQuery) => Promise<EmailRow>,
  readCached?: (emailId: string, accountId: string) => Promise<EmailRow>,
  markRead?: MarkRead,
) => {
  const user = useUserScope()
  const state = user.state(createClosedState)
  let isLatestOpen = () => false
  let latestRequest: OpenEmailQuery | undefined

  const markOpenedRead = (email: EmailRow): void => {
    // A group mailbox has no read state.
    if (!email.unread || !email.accountId || isGroupEmail(email)) return
    markRead?.({ emailId: email.id, accountId: email.accountId, isRead: true }).catch(error =>
      log.debug(`[ReaderModal] mark read failed reason:${messageOf(error)}`),
    )
  }

  /** Opens a message. The latest call wins, and closing does not cancel it. */
  const open = async (request: OpenEmailQuery): Promise<void> => {
    const isLatest = user.fenceLatest('open')
    isLatestOpen = isLatest
    latestRequest = request
    Object.assign(state, createClosedState(), { isOpen: true, loading: true })
    try {
      const email = await fetchEmail(request)
      if (!isLatest()) return
      state.detail = email
      markOpenedRead(email)
    } catch (error) {
      if (!isLatest()) return
      log.warn('[ReaderModal] reader detail load failed', error)
      state.error = i18n.global.t('mail.detail.loadFailed')
    }
    state.loading = false
  }

  /** Call it for every message whose cached copy has changed. */
  const refreshFromCache = async (emailId: string, accountId: string): Promise<void> => {
    const isSameOpen = isLatestOpen
    const isShown = () => isSameOpen() && state.isOpen && state.detail?.id === emailId
    if (!readCached || !isShown()) return
    try {
      const email = await readCached(emailId, accountId)
      if (isShown()) state.detail = email
    } catch (error) {
      log.debug(`[ReaderModal] refresh failed reason:${messageOf(error)}`)
    }
  }

  /** Opens the same message again, after a failure. */
  const retry = async (): Promise<void> => {
    if (latestRequest) await open(latestRequest)
  }

  const close = (): void => void Object.assign(state, createClosedState())

  return { ...toRefs(state), open, retry, refreshFromCache, close }
}

export const useEmailReaderModalStore = defineStore('emailReaderModal', () => {
  const mail = useMail()
  return useEmailReaderModal(
    async request => (await mail.openEmail(request)).email,
    (emailId, accountId) => mail.readEmail({ emailId, accountId, skipSilentRefresh: true }),
    // With this source no error is shown when the folder has no read state.
    change => mail.markRead({ ...change, source: 'auto_read' }),
  )
})
