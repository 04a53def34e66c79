/*
 * Checks under which folders a message is filed, with one table row for each case: its name, the
 * fields of the message, and the expected folders in their order.
 */
import { expect, test } from 'vitest'
import { GMAIL_SYNTHETIC_ARCHIVE_ID as ARCHIVE } from '#shared/mail/folder-ids.ts'
import { computeEmailFolders } from './email-folders.ts'

/**
 * The capital letter shows that the platform is compared without regard to case. The folder counts
 * only when there are no labels: `Label_1` yields no INBOX, an empty list does.
 */
const gmail = (...labelIds: readonly string[]) => ({ platform: 'Gmail', folderId: 'INBOX', labelIds })

test.each([
  ['Outlook ignores labels', { platform: 'outlook', parentFolderId: 'AAMk', labels: ['Red'] }, ['AAMk']],
  ['states are no folders', gmail('INBOX', 'UNREAD', 'CATEGORY_UPDATES', 'STARRED'), ['INBOX', 'STARRED']],
  ['trash and spam hide every other label', gmail('SPAM', 'INBOX', 'TRASH'), ['SPAM', 'TRASH']],
  ['archived mail keeps its labels', gmail('Label_1'), ['Label_1', ARCHIVE]],
  ['archived mail that is only unread', gmail('UNREAD'), [ARCHIVE]],
  ['the archive is named once', gmail(ARCHIVE), [ARCHIVE]],
  ['no labels: not archived', gmail(), ['INBOX']],
  ['only Gmail has that archive', { platform: 'imap', labelIds: [], labels: ['Work'] }, ['Work']],
  [
    'IMAP folders have any name',
    { platform: 'imap', folderId: 'UNREAD 1', labels: ['UNREAD 1'] },
    ['UNREAD 1'],
  ],
  ['neither labels nor a folder', { platform: 'imap', folderId: '' }, []],
])('%s', (_name, email, folders) => {
  expect(computeEmailFolders(email)).toEqual(folders)
})
