import type { SampleAttachment, SampleMessage } from '#local-backend/sample/records.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import { openReading } from '../mailbox/open-reading.ts'
import { openStores } from './open-stores.ts'

/** For an interceptor to answer. */
export const FAILURE = { success: false, error: { message: 'HTTP_500' } } as const

/** The e-mail store over empty accounts, showing the Gmail inbox. No list is loaded. */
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

    /** Unread, on the server and without bodies in the cache. Answers the rows, newest first. */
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

    /** As a click on the row does. */
    select(row: EmailRow | undefined, prefetched?: EmailOpenResponse): Promise<void> {
      if (!row) throw new Error('There is no such row')
      store.markSelected(row)
      return store.openReadingEmail(row, prefetched)
    },
  }
}
