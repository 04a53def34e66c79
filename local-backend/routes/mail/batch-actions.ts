// Makes the same change to many messages from any of the user's mailboxes. Each one succeeds or fails by
// itself.

import { z } from 'zod'
import { Refusal } from '../../answers.ts'
import { assertProviderAdmits } from '../../mail/accounts.ts'
import { findMailbox, isOnMailServer, OfMessage } from '../../mail/asked-mailbox.ts'
import {
  archive,
  type MessageChange,
  moveByUser,
  moveTo,
  setRead,
  setStarred,
  timedChange,
} from '../../mail/message-changes.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const Batch = z.object({ items: z.array(OfMessage) })

type Item = z.infer<typeof OfMessage>
type Failure = Readonly<{ error_code: string; error: string; retryable: boolean }>

const FAILURES = {
  notConnected: {
    error_code: 'account_not_connected',
    error: 'This mailbox is not connected',
    retryable: false,
  },
  onMailServer: {
    error_code: 'provider_unavailable',
    error: 'The mailbox cannot be reached',
    retryable: true,
  },
  gone: { error_code: 'email_not_found', error: 'Email not found', retryable: false },
} as const

const tryChange = (store: UserStore, item: Item, change: MessageChange): Failure | undefined => {
  try {
    const mailbox = findMailbox(store, item)
    assertProviderAdmits(store, mailbox?.accountId ?? item.account_id)
    if (!mailbox) return isOnMailServer(store, item) ? FAILURES.onMailServer : FAILURES.notConnected
    const message = mailbox.find(item.email_id)
    if (!message) return FAILURES.gone
    change(message, mailbox)
    return undefined
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return { error_code: error.code, error: error.message, retryable: false }
  }
}

const batchRoute = <Asked extends z.infer<typeof Batch>>(
  name: string,
  shape: z.ZodType<Asked>,
  changeOf: (asked: Asked) => MessageChange,
) =>
  userRoute(`POST /api/vu-zodar/emails/${name}-batch`, (request, store) => {
    const asked = request.readBody(shape)
    // Duplicates are removed: an IMAP message that is named twice would be moved and then be missing under
    // its old id.
    const items = new Map(asked.items.map(item => [`${item.account_id}\0${item.email_id}`, item]))
    return timedChange(() => {
      const success: string[] = []
      const failed: (Failure & Item)[] = []
      for (const item of items.values()) {
        const failure = tryChange(store, item, changeOf(asked))
        if (failure) failed.push({ email_id: item.email_id, ...failure })
        else success.push(item.email_id)
      }
      return { results: { success, failed } }
    })
  })

export default [
  batchRoute('mark-read', Batch, () => setRead(true)),
  batchRoute('mark-unread', Batch, () => setRead(false)),
  batchRoute('toggle-star', Batch.extend({ is_starred: z.boolean() }), asked => setStarred(asked.is_starred)),
  batchRoute('archive', Batch, () => archive),
  batchRoute('move-to-folder', Batch.extend({ folder_id: z.string() }), asked => moveByUser(asked.folder_id)),
  // This never deletes for good: a batch whose answer was lost is repeated, and would then find its messages
  // in the trash.
  batchRoute('delete', Batch, () => moveTo('trash')),
]
