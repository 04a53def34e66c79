// What a card of e-mails asks of the user's mailboxes: it fills its rows from the cache, and marks as read what is opened.

import { type Ref, readonly, shallowRef, watch } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { AgentEmailReference } from '../session/types.ts'
import { type CachedEnvelope, readKeyOf } from './reference-rows.ts'

/** Of `shown` only what a row lacks is looked up, and each e-mail once. */
export const useReferenceMail = (shown: Readonly<Ref<readonly AgentEmailReference[]>>) => {
  const mail = useMail()
  // It ends with the card.
  const { fence } = useUserScope()
  const isShown = fence()
  const lookedUp = new Set<string>()
  const envelopes = shallowRef<ReadonlyMap<string, CachedEnvelope>>(new Map())
  const opened = shallowRef<ReadonlySet<string>>(new Set())

  /** Nothing when no connected mailbox has the e-mail. */
  const findAccountId = async (reference: AgentEmailReference): Promise<string | undefined> => {
    const { account_id: accountId, account_email: address } = reference
    if (accountId || !address) return accountId || undefined
    const accounts = await mail.listAccounts({ includeFolders: false })
    return accounts.find(({ email }) => email.toLowerCase() === address.toLowerCase())?.id
  }

  /** Never from the network. */
  const readEnvelope = async (reference: AgentEmailReference): Promise<CachedEnvelope | undefined> => {
    const { message_id: emailId, thread_id: conversationId } = reference
    const accountId = await findAccountId(reference)
    if (!accountId || !isShown()) return undefined
    const email = await mail.readEmail({
      emailId,
      accountId,
      ...(conversationId && { conversationId }),
      cacheOnly: true,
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
        // What the cache lacks stays as the agent has told it.
        const envelope = await readEnvelope(reference).catch(() => undefined)
        return envelope ? [[key, envelope] as const] : []
      }),
    )
    const entries = found.flat()
    if (entries.length > 0 && isShown()) envelopes.value = new Map([...envelopes.value, ...entries])
  }
  watch(shown, fillRows, { immediate: true })

  /** Posts of a group mailbox are read for all its members. */
  const isUnread = (reference: AgentEmailReference): boolean =>
    reference.unread === true && !reference.group_id && !opened.value.has(readKeyOf(reference))

  return {
    envelopes: readonly(envelopes),
    isUnread,

    /** Shows at once, and is taken back when it fails. */
    async markRead(reference: AgentEmailReference): Promise<void> {
      if (!reference.message_id || !isUnread(reference)) return
      const key = readKeyOf(reference)
      opened.value = new Set([...opened.value, key])
      try {
        const accountId = await findAccountId(reference)
        if (!accountId) throw new Error('No connected mailbox has this e-mail')
        await mail.markRead({ emailId: reference.message_id, accountId, isRead: true })
      } catch {
        opened.value = new Set([...opened.value].filter(other => other !== key))
      }
    },
  }
}
