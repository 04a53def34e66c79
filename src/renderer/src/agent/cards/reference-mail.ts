// Connects a card of e-mails with the user's mailbox: fills its rows from the cache, and marks opened e-mails as read.

import { type Ref, readonly, shallowRef, watch } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { resolveAccountForEmailContext } from '#renderer/mail/account-for-email.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { AgentEmailReference } from '../session/types.ts'
import { type CachedEnvelope, readKeyOf } from './reference-rows.ts'

type EmailPlace = Readonly<{ emailId: string; accountId: string }>

/** Looks up only what a row of `shown` lacks, and each e-mail once. */
export const useReferenceMail = (shown: Readonly<Ref<readonly AgentEmailReference[]>>) => {
  const mail = useMail()
  // Ends with the component.
  const user = useUserScope()
  const isShown = user.fence()
  const lookedUp = new Set<string>()
  const envelopes = shallowRef<ReadonlyMap<string, CachedEnvelope>>(new Map())
  /** E-mails that show as read here. The value says where the e-mail lies once the change is queued, and is null before. */
  const opened = shallowRef<ReadonlyMap<string, EmailPlace | null>>(new Map())

  /** Returns undefined when no connected account has the e-mail. */
  const findAccountId = async (reference: AgentEmailReference): Promise<string | undefined> => {
    const { account_id: accountId, account_email: email, platform, message_id: messageId } = reference
    if (accountId || !email) return accountId || undefined
    const accounts = await mail.listAccounts({ includeFolders: false })
    const found = resolveAccountForEmailContext({ accounts, email, platform, messageId })
    return found.status === 'resolved' ? found.account.id : undefined
  }

  /** Reads only from the cache. */
  const readEnvelope = async (reference: AgentEmailReference): Promise<CachedEnvelope | undefined> => {
    const { message_id: emailId, thread_id: conversationId } = reference
    const accountId = await findAccountId(reference)
    if (!accountId || !isShown()) return undefined
    const email = await mail.readEmail({
      emailId,
      accountId,
      ...(conversationId && { conversationId }),
      cacheOnly: true,
      followsMoves: true,
    })
    return { subject: email.subject ?? '', from: email.from ?? '', date: email.date ?? '' }
  }

  const fillRows = async (): Promise<void> => {
    const found = await Promise.all(
      shown.value.map(async reference => {
        const key = readKeyOf(reference)
        const { message_id: id, subject, from } = reference
        if (!id || subject || from || lookedUp.has(key)) return []
        lookedUp.add(key)
        // What the cache lacks stays as the agent has reported it.
        const envelope = await readEnvelope(reference).catch(() => undefined)
        return envelope ? [[key, envelope] as const] : []
      }),
    )
    const entries = found.flat()
    if (entries.length > 0 && isShown()) envelopes.value = new Map([...envelopes.value, ...entries])
  }
  watch(shown, fillRows, { immediate: true })

  /** Posts of a group mailbox never show as unread: marking them would mark them for all members. */
  const isUnread = (reference: AgentEmailReference): boolean =>
    reference.unread === true && !reference.group_id && !opened.value.has(readKeyOf(reference))

  const showUnread = (key: string): void => {
    opened.value = new Map([...opened.value].filter(([other]) => other !== key))
  }

  /** The server can silently refuse a change long after the queue has taken it. Only the cache then shows it. */
  const takeBackRefused = async (accountId: string): Promise<void> => {
    for (const [key, place] of opened.value) {
      if (place?.accountId !== accountId) continue
      const email = await mail.readEmail({ ...place, cacheOnly: true }).catch(() => null)
      if (email?.unread) showUnread(key)
    }
  }
  user.listen(main => main.mail?.onEmailsUpdated(({ accountId }) => void takeBackRefused(accountId)))

  return {
    envelopes: readonly(envelopes),
    isUnread,

    /** Shows the e-mail as read at once, and reverts that when the change fails. */
    async markRead(reference: AgentEmailReference): Promise<void> {
      const { message_id: emailId } = reference
      if (!emailId || !isUnread(reference)) return
      const key = readKeyOf(reference)
      opened.value = new Map(opened.value).set(key, null)
      try {
        const accountId = await findAccountId(reference)
        if (!accountId) throw new Error('No connected mailbox has this e-mail')
        // With this source, a folder that accepts no such change fails without a message.
        await mail.markRead({ emailId, accountId, isRead: true, source: 'auto_read' })
        opened.value = new Map(opened.value).set(key, { emailId, accountId })
      } catch {
        showUnread(key)
      }
    },
  }
}
