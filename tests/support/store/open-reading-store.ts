import type { SampleAttachment, SampleMessage } from '#local-backend/sample/records.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import { openReading } from '../mailbox/open-reading.ts'
import { openStores } from './open-stores.ts'

/** An answer for interceptors that let a call fail. */
export const FAILURE = { success: false, error: { message: 'HTTP_500' } } as const

/** Opens the e-mail store with empty accounts and the Gmail inbox on screen. No list is loaded. */
export const openReadingStore = async () => {
  const world = await openReading()
  const { server, accountId } = world
  const main = openStores(world)
  const store = useEmailStore()
  await store.loadAccounts()
  store.setAccountScope(accountId)

  return {
    world,
    server,
    accountId,
    main,
    store,

    /** Delivers an unread conversation, whose bodies are not in the cache. Returns its rows, the newest first. */
    async deliverThread(
      length: number,
      fieldsOf: (index: number) => Partial<SampleMessage> = () => ({}),
    ): Promise<readonly EmailRow[]> {
      let previous: SampleMessage | undefined
      for (let index = 0; index < length; index++) {
        const date = Date.now() - (length - index) * 60_000
        previous = server.deliver({
          date,
          attachments: [],
          ...(previous && { previous }),
          ...fieldsOf(index),
        })
      }
      const { emails } = await useMail().listFromNetwork({ accountId, folderId: 'INBOX', limit: 100 })
      return emails.filter(({ threadId }) => threadId === previous?.threadId)
    },

    fileNamed: (filename: string): SampleAttachment => ({
      id: filename,
      filename,
      mimeType: 'application/pdf',
      size: 900,
    }),

    /** Selects a row, as a click does. */
    select(row: EmailRow | undefined, prefetched?: EmailOpenResponse): Promise<void> {
      if (!row) throw new Error('There is no such row')
      store.markSelected(row)
      return store.openReadingEmail(row, prefetched)
    },
  }
}
