import { expect, test } from 'vitest'
import { accountEmailFromAccountId, canonicalPlatform, providerKindFromAccountId } from './account-ids.ts'
import { addressSet, bareAddressOf, sameEmail } from './addresses.ts'
import { decodeBase64Url, encodeBase64Url } from './attachment-url.ts'
import { categoryScopeForAccount, rawCategoryForTab } from './categories.ts'
import { isGmailArchivedFolderSet, isGroupEmail, isGroupFolderId } from './folder-ids.ts'
import {
  findFolderById,
  findFolderByKey,
  flattenAccountFolders,
  insertFolderIntoTree,
} from './folder-tree.ts'
import { FOLDER_MATCHERS, folderKeyOf, folderKeyOfName } from './folders.ts'
import { deriveSelfAddresses, identityDisplayName, selfIdentityAddresses } from './identities.ts'
import {
  canonicalImapRfcThreadId,
  imapRfcThreadId,
  imapThreadScope,
  messageAncestry,
  parseImapRfcThreadId,
} from './imap-thread-ids.ts'
import { isLocalImapDraft, isLocalImapSentCopy } from './local-imap-rows.ts'
import {
  imapMessageIdForIntent,
  isClientTempEmailId,
  isPlaceholderMessageIdToken,
  isVedovudIntentMessageId,
  messageIdDomain,
  normalizeMessageId,
} from './message-ids.ts'
import {
  displayNameOf,
  formatRecipient,
  quoteDisplayName,
  splitAddressList,
  stripDisplayQuotes,
} from './recipients.ts'

// Malformed values from stored records and strangers' headers, and what each function returns for them.
const NOTHING: readonly unknown[] = [undefined, null, '', 5]

type AnyFunction = (...values: never[]) => unknown

const cases: readonly (readonly [AnyFunction, fallback: unknown])[] = [
  [accountEmailFromAccountId, ''],
  [canonicalPlatform, null],
  [providerKindFromAccountId, 'unknown'],
  [addressSet, new Set()],
  [bareAddressOf, ''],
  [sameEmail, false],
  [decodeBase64Url, expect.toSatisfy(answer => answer === null || answer === '')],
  [encodeBase64Url, expect.any(String)],
  [(tab: never) => rawCategoryForTab('gmail', tab), null],
  [categoryScopeForAccount, expect.objectContaining({ kind: 'all' })],
  [isGmailArchivedFolderSet, false],
  [isGroupEmail, false],
  [isGroupFolderId, false],
  [flattenAccountFolders, []],
  [(account: never) => findFolderByKey(account, 'inbox'), null],
  [(folderId: never) => findFolderById({ folders: {} }, folderId), null],
  [(tree: never) => insertFolderIntoTree(tree, 'parent', {} as never), null],
  [folderKeyOf, null],
  [folderKeyOfName, null],
  [FOLDER_MATCHERS.trash, false],
  [deriveSelfAddresses, []],
  [selfIdentityAddresses, []],
  [(account: never) => identityDisplayName(null, true, account), ''],
  [imapThreadScope, expect.stringMatching(/^[\w-]{22}$/)],
  [(header: never) => messageAncestry(header, header), []],
  [(header: never) => imapRfcThreadId('imap-a@x', header, header, header), null],
  [parseImapRfcThreadId, null],
  [canonicalImapRfcThreadId, expect.toSatisfy(answer => NOTHING.includes(answer))],
  [isLocalImapDraft, false],
  [isLocalImapSentCopy, false],
  [imapMessageIdForIntent, expect.stringMatching(/^<vedovud\.[0-9a-f]{32}@mail\.viriroro\.example>$/)],
  [isClientTempEmailId, false],
  [isPlaceholderMessageIdToken, true],
  [isVedovudIntentMessageId, false],
  [messageIdDomain, 'mail.viriroro.example'],
  [normalizeMessageId, ''],
  [displayNameOf, ''],
  [formatRecipient, ''],
  [quoteDisplayName, '""'],
  [splitAddressList, []],
  [stripDisplayQuotes, ''],
]

test('malformed values give the fallback of each rule', () => {
  for (const [rule, fallback] of cases) {
    for (const value of NOTHING) {
      expect.soft(rule(value as never, value as never), `${rule.name || rule} of ${value}`).toEqual(fallback)
    }
  }
})

// Anyone can send such a header. A backtracking pattern would take minutes for each.
test.each(['<', '>', '"', ',', '\\', '"\\', '<a@', 'a@b ', '>,<'])(
  'reads a header of 1 MB that repeats %s',
  part => {
    const header = part.repeat(1_000_000 / part.length)
    for (const [rule] of cases) rule(header as never, header as never)
  },
)
