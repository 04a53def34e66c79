/*
 * Pins the rules that decide what a line and an empty list show, through tables of cases and one
 * plain test. Each table case states just the fields that matter and is spread last over neutral
 * defaults, so its values win. Many cases set two competing conditions at once, which makes the
 * order of the checks in the rules part of what is tested.
 */
import { expect, test } from 'vitest'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { recipientsLabel, resolveMailListEmptyState, rowCarriesFiles, rowFolderIds } from './line-rules.ts'

test.each([
  [{ emailCount: 1, loading: true, error: true }, null],
  [{ fillPending: true, error: true }, 'loading'],
  [{ error: true, filterActive: true }, 'syncFailed'],
  [{ categoryActive: true }, 'emptyFilter'],
  [{}, 'emptyFolder'],
])('a list with %o shows %s', (flags, state) => {
  // With these flags all false, a case shows which condition wins: loaded messages beat loading
  // and error, waiting beats an error, and an error beats a filter.
  const idle = {
    loading: false,
    loadingMore: false,
    fillPending: false,
    firstSyncPending: false,
    error: false,
  }
  const unfiltered = { emailCount: 0, filterActive: false, categoryActive: false }
  expect(resolveMailListEmptyState({ ...idle, ...unfiltered, ...flags })).toBe(state)
})

// The blank entry in the first case is dropped before counting, so one name remains and no "+1"
// follows. A null list counts as empty, and the search moves on to the next one.
test.each([
  [{ to: [' ', 'Ada <ada@mail.test>'], cc: ['ben@mail.test'], bcc: ['cy@mail.test'] }, 'Ada'],
  [{ to: [], cc: ['Ben <ben@mail.test>'], bcc: ['cy@mail.test'] }, 'Ben'],
  [{ to: null, cc: [], bcc: ['Cy <cy@mail.test>', 'dan@mail.test', 'eve@mail.test'] }, 'Cy +2'],
  [{ to: [], cc: [], bcc: [] }, ''],
])('a sent message with the recipients %o is one to "%s"', (recipients, label) => {
  expect(recipientsLabel(exampleEmail('sent', 1, recipients))).toBe(label)
})

const plain = exampleEmail('plain', 2)
const withFile = exampleEmail('file', 1, { hasAttachments: true })
/**
 * Without a count the key is left out, which the rule reads as 0: unseen members are then assumed
 * and the flag decides.
 */
const flagged = (localMessageCount?: number) => ({
  meta: { hasAttachments: true, ...(localMessageCount && { localMessageCount }) },
})

// The flag decides only while distinct ids number fewer than the count. With a count of 2, `plain`
// and `other` make 2, so the flag is ignored; `plain` in both lists makes 1, so it holds.
test.each([
  ['a file of its own', { email: withFile, isThreadMember: true }, true],
  ['a file of a loaded member', { members: [plain, withFile] }, true],
  ['a file of a cached member', { cached: [withFile] }, true],
  ['a member’s line beside a file', { members: [withFile], isThreadMember: true }, false],
  ['conversations off', { cached: [withFile], folderGroupsConversations: false }, false],
  ['a flag and every member seen', { ...flagged(2), cached: [exampleEmail('other', 1)] }, false],
  ['a flag and one member seen twice', { ...flagged(2), cached: [plain] }, true],
  ['a flag without a count', flagged(), true],
])('the paperclip of a line with %s', (_, fields, isShown) => {
  const line = { email: plain, members: [plain], threadId: 't', cached: undefined, meta: undefined }
  expect(
    rowCarriesFiles({ ...line, isThreadMember: false, folderGroupsConversations: true, ...fields }),
  ).toBe(isShown)
})

test('a row lies in the folders of its own account’s members, a draft not in Drafts', () => {
  const email = exampleEmail('draft', 4, { isDraft: true, folders: ['DRAFT', 'INBOX'] })
  // The foreign message is skipped, while one with an empty account counts as own. Its empty
  // folder id is dropped and its second INBOX merges with the first.
  const members = [
    email,
    exampleEmail('foreign', 3, { accountId: 'imap-other', folders: ['Foreign'] }),
    exampleEmail('unowned', 2, { accountId: '', folders: ['Projects', '', 'INBOX'] }),
  ]
  const row = { email, members, ownerAccountId: email.accountId, draftsFolderId: 'DRAFT' }
  expect(rowFolderIds({ ...row, isThreadMember: false })).toEqual(['INBOX', 'Projects'])
  expect(rowFolderIds({ ...row, isThreadMember: true })).toEqual(['INBOX'])
})
