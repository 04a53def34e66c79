/*
 * Drives the state behind a reader window with a fake mail facade and checks which changes end
 * with a reason in `gone`. The tests settle each opening by hand, so they can push events or start
 * another load while one is pending. Reads take their answers from a queue and fall back to the
 * same message when it is empty. The usual order is to start `load`, answer its opening, await the
 * load, and then push or refresh. Awaiting a load that waits on `openEmail` before answering it
 * would never finish.
 */
import { expect, test, vi } from 'vitest'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import { MailIpcError } from '../mail-error.ts'
import { useDetachedEmailDetail } from './detached-email.ts'

const [accountId, emailId] = ['gmail-ada@mail.test', 'm1']
const OWN = { accountId, emailId }

const emailIn = (folders: readonly string[], fields: Partial<EmailRow> = {}) =>
  ({ id: emailId, accountId, threadId: 't1', subject: 'Plan', folders, unread: true, ...fields }) as EmailRow

/**
 * `folders` says where the message lies, `folderId` where the window was opened from, with null
 * for unknown. The two may disagree, as in ['TRASH'] with 'INBOX'.
 */
const open = (folders: readonly string[], folderId: string | null = null) => {
  const email = emailIn(folders)
  const [openings, reads]: [PromiseWithResolvers<EmailOpenResponse>[], (() => EmailRow)[]] = [[], []]
  const mail = {
    openEmail: () => {
      // The first call fills `openings[0]`, the second `openings[1]`, and so on, so a test can
      // settle overlapping loads in any order.
      const opening = Promise.withResolvers<EmailOpenResponse>()
      openings.push(opening)
      return opening.promise
    },
    readEmail: vi.fn(async () => (reads.shift() ?? (() => email))()),
    listThreadMessages: vi.fn(async () => [email]),
    markRead: vi.fn(async () => true as const),
    listOriginFolderMembers: vi.fn(async (): Promise<readonly EmailRow[] | null> => [email]),
  }
  const reader = useDetachedEmailDetail({ ...OWN, threadId: null, folderId }, mail)
  return {
    mail,
    reader,
    openings,
    reads,
    // With null or an empty list as `threadMessages`, a reader without a known origin falls back
    // to `listThreadMessages`.
    answer: (index = 0, threadMessages: readonly EmailRow[] | null = null) => {
      // Only conversations contain the folders of their messages.
      const { folders: _, ...opened } = email
      openings[index]?.resolve({ email: opened, threadMessages } as EmailOpenResponse)
    },
    leave: (folder: string) => reader.onEmailUnmappedFromFolder({ ...OWN, folderId: folder }),
  }
}

// In the second row UNREAD and CATEGORY_UPDATES are mere marks, so one real folder is left and
// INBOX becomes the origin. In the third row two are left, so the origin stays unknown: leaving
// Label_1 counts, but losing STARRED does not.
test.each([
  ['the folder that it was opened from', 'INBOX', ['INBOX', 'Label_1'], 'Label_1', 'INBOX'],
  ['its only folder', null, ['INBOX', 'UNREAD', 'CATEGORY_UPDATES'], 'Label_1', 'INBOX'],
  ['any folder, when it lies in several', null, ['INBOX', 'Label_1'], 'STARRED', 'Label_1'],
])('the window closes when its message leaves %s', async (_, folderId, folders, other, origin) => {
  const { reader, answer, leave } = open(folders, folderId)
  const loading = reader.load()
  answer()
  await loading
  leave(other)
  // Neither removal is about this message: one has another id, the other has the same id in
  // another account.
  reader.onEmailRemoved({ accountId, emailId: 'sibling' })
  reader.onEmailRemoved({ accountId: 'imap-other', emailId })
  expect(reader.gone.value).toBeNull()
  leave(origin)
  // The first reason is kept, so this removal must not turn 'left_folder' into 'removed'.
  reader.onEmailRemoved(OWN)
  expect(reader.gone.value).toBe('left_folder')
})

test.each([null, 'INBOX'])('the window of a message from folder %s names all its folders', async folderId => {
  const { mail, reader, answer } = open(['INBOX', 'Label_1'], folderId)
  const loading = reader.load()
  answer(0, [])
  await loading
  expect(reader.ownFolderIds.value).toEqual(['INBOX', 'Label_1'])
  // With two folders and no origin, a refresh ends before it lists any members, so the folder
  // names would not change.
  if (!folderId) return
  mail.listOriginFolderMembers.mockResolvedValueOnce([emailIn(['INBOX'])])
  await reader.refreshFromCache(OWN)
  expect(reader.ownFolderIds.value).toEqual(['INBOX'])
})

test('the window stays open when its message leaves a folder that did not show it', async () => {
  const { mail, reader, reads, answer, leave } = open(['TRASH'], 'INBOX')
  // INBOX does not list the message during the load, so the reader drops it as the origin and
  // takes TRASH, the only folder that the conversation names.
  mail.listOriginFolderMembers.mockResolvedValueOnce([])
  const loading = reader.load()
  answer()
  await loading
  leave('INBOX')
  expect(reader.gone.value).toBeNull()

  // Null means that the members are unknown, while an empty list means that the message is not
  // among them.
  mail.listOriginFolderMembers.mockResolvedValueOnce(null)
  await reader.refreshFromCache(OWN)
  expect(reader.gone.value).toBeNull()
  mail.listOriginFolderMembers.mockResolvedValue([])
  // The user has cleared the stored mail, so the message comes from the server and is in no folder yet.
  reads.push(
    () => emailIn(['TRASH']),
    () => {
      // The first queued read refreshes the message. This one answers the check whether it is
      // stored, and its failure makes the absence from TRASH prove nothing.
      throw new MailIpcError({ message: 'Not cached', code: 'cache-miss' })
    },
  )
  await reader.refreshFromCache(OWN)
  expect(reader.gone.value).toBeNull()
  // The queue is empty now, so both reads succeed: the message is stored, yet TRASH no longer
  // lists it.
  await reader.refreshFromCache(OWN)
  expect(reader.gone.value).toBe('left_folder')
})

test.each([
  ['closes when its message was archived, which its conversation still shows', 'INBOX', 'left_folder'],
  ['stays when its message loses its star', 'STARRED', null],
  ['stays when its message never lay in the folder that showed it', 'SENT', null],
])('the window %s', async (_, folderId, reason) => {
  const { mail, reader, answer } = open([], folderId)
  mail.listOriginFolderMembers.mockResolvedValue([emailIn(['INBOX', 'STARRED', 'Label_1'])])
  const loading = reader.load()
  answer()
  await loading
  await reader.refreshFromCache(OWN)
  expect(reader.gone.value).toBeNull()
  // The folder still shows the message, but only with Label_1. That counts as leaving only if the
  // message lay in the folder before: INBOX did, STARRED is a mark, and SENT was never among its
  // folders.
  mail.listOriginFolderMembers.mockResolvedValue([emailIn(['Label_1'])])
  await reader.refreshFromCache(OWN)
  expect(reader.gone.value).toBe(reason)
})

test('pushes during the load are handled once the folder is known', async () => {
  const { mail, reader, answer, leave } = open(['INBOX'])
  const members = Promise.withResolvers<EmailRow[]>()
  mail.listThreadMessages.mockReturnValueOnce(members.promise)
  const loading = reader.load()
  answer()
  // Updates are ignored until a message is shown, so the pushes must wait for it. The load itself
  // still hangs on the member list.
  await expect.poll(() => reader.detail.value?.subject).toBe('Plan')
  // The three updates queue the same function in a set, so they end in a single read.
  for (let count = 0; count < 3; count++) reader.onEmailsUpdated({ accountId })
  leave('Label_1')
  expect(mail.readEmail).not.toHaveBeenCalled()
  members.resolve([emailIn(['INBOX'])])
  await loading
  expect([mail.readEmail.mock.calls.length, reader.gone.value]).toEqual([1, null])

  // A repeated load holds pushes back again, even though INBOX is already known as the origin.
  const again = reader.load()
  leave('INBOX')
  expect(reader.gone.value).toBeNull()
  answer(1)
  await again
  expect(reader.gone.value).toBe('left_folder')
})

test('a message without a text asks its server again only when it is not stored any more', async () => {
  const { mail, reader, reads, answer } = open(['INBOX'], 'INBOX')
  const loading = reader.load()
  answer()
  await loading
  await reader.refreshFromCache(OWN)
  const fromCache = expect.objectContaining({ cacheOnly: true })
  expect(mail.readEmail.mock.calls).toEqual([[fromCache]])

  reads.push(
    () => {
      throw new MailIpcError({ message: 'Not cached', code: 'cache-miss' })
    },
    () => emailIn(['INBOX'], { textBody: 'Hello' }),
  )
  await reader.refreshFromCache(OWN)
  // One read came from the first refresh. This one adds the cache miss and the read that follows
  // it, which makes 3.
  expect([reader.detail.value?.textBody, mail.readEmail.mock.calls.length]).toEqual(['Hello', 3])
  await reader.refreshFromCache(OWN)
  expect(mail.readEmail).toHaveBeenLastCalledWith(expect.not.objectContaining({ cacheOnly: true }))
})

test('a failed load can be repeated, and only the newest one counts', async () => {
  const { mail, reader, openings, reads, answer } = open(['INBOX'])
  // Both loads are pending, and only the second is the latest. Its failure ends the loading state
  // although the first has no answer yet.
  const loads = [reader.load(), reader.load()]
  openings[1]?.reject(new Error('offline'))
  await loads[1]
  expect([reader.error.value, reader.loading.value]).toEqual(['This message could not be loaded.', false])
  // The late answer belongs to the older load, so it is dropped before the message is shown or
  // marked as read.
  answer(0)
  await loads[0]
  expect([reader.detail.value, mail.markRead.mock.calls.length]).toEqual([null, 0])

  const retry = reader.load()
  expect([reader.error.value, reader.loading.value]).toEqual([null, true])
  answer(2)
  await retry
  expect([reader.detail.value?.id, mail.markRead.mock.calls.length]).toEqual([emailId, 1])

  reads.push(() => {
    throw new Error('offline')
  })
  // A failed refresh keeps the shown message and sets no error, unlike a failed load.
  await reader.refreshFromCache(OWN)
  expect([reader.detail.value?.id, reader.error.value, reader.gone.value]).toEqual([emailId, null, null])
  const last = reader.load()
  openings[3]?.reject(new MailIpcError({ message: 'gone', code: 'email-gone' }))
  await last
  expect([reader.error.value, reader.gone.value]).toEqual([null, 'email_gone'])
})

test.each(['email-gone', 'not_found'])(
  'the window closes when its message no longer exists at the next read: %s',
  async code => {
    const { reader, reads, answer } = open(['INBOX'], 'INBOX')
    const loading = reader.load()
    answer()
    await loading
    // Only a cache miss leads to a second read. This failure is passed on and closes the window.
    reads.push(() => {
      throw new MailIpcError({ message: 'Moved on the IMAP server', code })
    })
    await reader.refreshFromCache(OWN)
    expect(reader.gone.value).toBe('email_gone')
  },
)

test('a post of a group is read from its group, also when it is read again', async () => {
  const { mail, reader, openings, reads } = open(['group-g1'], 'group-g1')
  // The first read supplies the conversation id c1, which the later reads of the group carry
  // along.
  reads.push(() => emailIn(['group-g1'], { conversationId: 'c1' }))
  await reader.load()
  expect([reader.detail.value?.groupId, openings, mail.markRead.mock.calls]).toEqual(['g1', [], []])
  await reader.refreshFromCache(OWN)
  const ofGroup = expect.objectContaining({ groupId: 'g1', conversationId: 'c1' })
  expect(mail.readEmail.mock.calls.slice(1)).toEqual([[ofGroup], [ofGroup]])
  expect(reader.detail.value?.groupId).toBe('g1')
})
