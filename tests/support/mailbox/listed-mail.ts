/*
 * Helpers for tests of mail lists: they open a mailbox that stays quiet, find its folders, and
 * build and read lists of messages. `folderOf` gives the account and folder that `filedEmail`
 * files a message under, and `idsOf` reduces a list to its ids for comparison.
 */
import { findFolderIdByKey } from '#main/mail/mailbox/folder-lookups.ts'
import type { MailboxContext } from '#main/mail/mailbox/mailbox-context.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { createMailbox } from './open-mailbox.ts'

type World = Awaited<ReturnType<typeof createMailbox>>

/** Opens the mailbox without a change stream, so that nothing is fetched unless the test asks for it. */
export const openWithoutStream = async (world: Pick<World, 'backend' | 'open'>): Promise<void> => {
  // The promise never resolves, so the poll gets no answer. It must be planned before `open`,
  // which could otherwise start polling first. The plan covers 1000 requests.
  world.backend.faults.plan('GET /api/vu-zodar/poll/mail', { heldUntil: new Promise(() => undefined) }, 1000)
  await world.open()
}

export const openQuietMailbox = async (messagesPerMailbox = 5): Promise<World> => {
  const world = await createMailbox({ messagesPerMailbox })
  await openWithoutStream(world)
  return world
}

/**
 * Throws if the account has no such folder, so a wrong setup fails here and not later as an empty
 * list.
 */
export const folderOf = (mailbox: MailboxContext, accountId: string, key: FolderKey): AccountFolder => {
  const folderId = findFolderIdByKey(mailbox, accountId, key)
  if (!folderId) throw new Error(`${accountId} has no folder for ${key}`)
  return { accountId, folderId }
}

/** Creates an item for `setEmails`: a read message in its own conversation. */
export const filedEmail = (
  { accountId, folderId }: AccountFolder,
  id: string,
  dateMs: number,
  fields: Partial<EmailRow> = {},
) => ({
  email: {
    id,
    accountId,
    threadId: `thread-${id}`,
    subject: id,
    from: 'Ben <ben@mail.test>',
    date: new Date(dateMs).toISOString(),
    unread: false,
    ...fields,
  },
  folders: [folderId],
})

/**
 * Keeps the order of the list, so a test can check the sorting too.
 */
export const idsOf = ({ emails }: Readonly<{ emails: readonly Pick<EmailRow, 'id'>[] }>): string[] =>
  emails.map(({ id }) => id)
