// Opens the e-mail store with the trash of the Gmail sample account, which is synced only when the test asks for it.

import { expect } from 'vitest'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { filedEmail, folderOf, openQuietMailbox } from '../mailbox/listed-mail.ts'
import { openStores } from './open-stores.ts'

export const NEWEST_MS = Date.UTC(2025, 5, 1, 23)

/** Returns ids in a range: `numberedIds(2, 4)` is m2 and m3. */
export const numberedIds = (from: number, to: number): string[] =>
  Array.from({ length: to - from }, (_, index) => `m${from + index}`)

export const failureOf = (message: string) => ({ success: false, error: { message } }) as const

/** Opens the store. The cache has m0, the newest message, to m(`rows` − 1). Nothing is loaded yet. */
export const openList = async (rows = 0) => {
  const world = await openQuietMailbox()
  const main = openStores(world)
  const store = useEmailStore()
  await useAccountsStore().load()
  const folder = folderOf(world.mailbox, world.mail.of('gmail').accountId, 'trash')
  store.activeAccountId = folder.accountId
  store.activeFolderKey = 'trash'

  /** Puts messages into the cache. Those with a negative number are newer than m0. */
  const cacheRows = (from: number, to: number, fields: Partial<EmailRow> = {}) =>
    world
      .stores()
      .storage.setEmails(
        numberedIds(from, to).map((id, n) => filedEmail(folder, id, NEWEST_MS - (from + n) * 1000, fields)),
      )
  await cacheRows(0, rows)

  return {
    world,
    main,
    store,
    folder,
    cacheRows,
    shownIds: () => store.emails.map(({ id }) => id),
    /** Loads the list, and waits for the reload that follows a first page. */
    async load(options: Parameters<typeof store.loadEmails>[0] = { source: 'cache' }): Promise<void> {
      await store.loadEmails(options)
      await expect.poll(() => store.windowLaneBusy, { interval: 5 }).toBe(false)
    },
  }
}
