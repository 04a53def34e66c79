/*
 * Checks the reversal that `_planRemovalReverse` plans for removed mail: which steps are queued,
 * in which order, and which mail shows in its folder again at once. `removal` builds the stored
 * row of a removal, the planner turns it into steps, and `describeStep` shortens each step to a
 * line of text, so that a case of the table reads as a route between folders. The provider at the
 * start of the account id decides which rules apply. Two tests after the table cover what it
 * leaves out: the mark on the pin of an unconfirmed removal, and the removals that get no plan.
 */
import { expect, test } from 'vitest'
import { GMAIL_SYNTHETIC_ARCHIVE_ID as ARCHIVE } from '#shared/mail/folder-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueInput, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoredPayload } from '../op-payload.ts'
import { _planRemovalReverse } from './reverse-plan.ts'

const WELL_KNOWN: Partial<Record<FolderKey, string>> = { inbox: 'IN', archive: ARCHIVE, trash: 'BIN' }
const folders = {
  // Gmail gets no archive folder here, so its cases pass only when the planner falls back on the
  // synthetic id. Keys missing from the map, such as spam, give null as well.
  resolveWellKnownFolderId: (accountId: string, key: FolderKey) =>
    key === 'archive' && accountId === 'gmail-a' ? null : (WELL_KNOWN[key] ?? null),
}

/**
 * `apply` is spread last, so a case can add fields or replace the thread id. A conversation has
 * its id in the payload and a null `emailId`, because the planner reads the one for threads and
 * the other for single messages.
 */
const removal = (provider: string, opType: OpType, sourceFolder: string, apply: object = {}): QueuedOp => {
  const isThread = opType.startsWith('thread-')
  return {
    id: 'removal',
    accountId: `${provider}-a`,
    emailId: isThread ? null : 'm',
    opType,
    payloadJson: JSON.stringify({ sourceFolder, apply: { ...(isThread && { threadId: 't' }), ...apply } }),
    status: 'confirmed',
    attemptCount: 0,
    lastError: null,
    lastErrorCode: null,
    createdAt: 1,
    nextRetryAt: null,
  }
}

/**
 * An archive of `m` that waits for an earlier step and is pinned to `Label_1` becomes "then
 * archive m from IN pin Label_1". Account, platform and `originUncertain` do not appear in the
 * text, so the table cannot notice a change in them.
 */
const describeStep = ({ opType, emailId, threadId, sourceFolder, undoOf, apply }: EnqueueInput): string => {
  const { targetFolderId, restoreFolderId }: StoredPayload['apply'] = apply
  return [
    undoOf?.after && 'then',
    `${opType} ${emailId ?? threadId} from ${sourceFolder}`,
    targetFolderId && `to ${targetFolderId}`,
    restoreFolderId && `pin ${restoreFolderId}`,
  ]
    .filter(Boolean)
    .join(' ')
}

const LABEL = 'Label_1'
/**
 * `members(true, false)` gives `m0` in the inbox, `m1` outside it, and a conversation that counts
 * as being in the inbox. Cases that need another answer for the conversation override
 * `undoThreadInInbox` after the spread.
 */
const members = (...areInInbox: boolean[]) => ({
  undoMembers: areInInbox.map((wasInInbox, index) => ({ id: `m${index}`, wasInInbox })),
  undoThreadInInbox: areInInbox.includes(true),
})
/**
 * The route when nothing of the conversation was in the inbox. Only the second step carries the
 * pin, and it archives the whole thread instead of one member after another.
 */
const throughInbox = (pin: string) => [
  'thread-move t from BIN to IN',
  `then thread-archive t from IN pin ${pin}`,
]

// The last column lists the restored message ids joined by commas, or the thread id, or undefined
// when nothing shows before the commit. For "from a label alone", the mail lies in `BIN` and was
// not in the inbox, so it first goes to `IN` and is then archived with its pin on `Label_1`.
test.each<[string, QueuedOp, steps: string[], restored: string | undefined]>([
  ['from the inbox', removal('gmail', 'archive', 'IN'), [`not-spam m from ${ARCHIVE} pin IN`], 'm'],
  [
    'from a label, also in the inbox',
    removal('gmail', 'delete-soft', LABEL, { wasInInbox: true }),
    [`not-spam m from BIN pin ${LABEL}`],
    'm',
  ],
  [
    'from a label alone',
    removal('gmail', 'delete-soft', LABEL, { wasInInbox: false }),
    ['not-spam m from BIN', `then archive m from IN pin ${LABEL}`],
    'm',
  ],
  [
    'from the archive of Gmail',
    removal('gmail', 'delete-soft', ARCHIVE),
    ['not-spam m from BIN', `then archive m from IN pin ${ARCHIVE}`],
    'm',
  ],
  [
    'from the starred mail, which takes no move',
    removal('gmail', 'archive', 'STARRED', { wasInInbox: true }),
    [`not-spam m from ${ARCHIVE} pin STARRED`],
    'm',
  ],
  [
    'from the sent mail, also in the inbox',
    removal('gmail', 'archive', 'SENT', { wasInInbox: true }),
    [`not-spam m from ${ARCHIVE} pin SENT`],
    'm',
  ],
  [
    'from the sent mail, under its labels',
    removal('gmail', 'archive', 'SENT', { wasInInbox: false }),
    [`not-spam m from ${ARCHIVE}`, 'then archive m from IN pin SENT'],
    'm',
  ],
  ['from the spam', removal('gmail', 'delete-soft', 'SPAM'), ['move m from BIN to SPAM pin SPAM'], 'm'],
  [
    'from the archive of Outlook',
    removal('outlook', 'delete-soft', ARCHIVE),
    [`move m from BIN to ${ARCHIVE} pin ${ARCHIVE}`],
    'm',
  ],
  [
    'from a view, to the real folder',
    removal('outlook', 'delete-soft', 'aggregate:inbox', { physicalSourceFolder: 'F' }),
    ['move m from BIN to F pin F'],
    'm',
  ],
  [
    'from a view, to the hint',
    removal('outlook', 'delete-soft', 'group-1'),
    ['move m from BIN to HINT pin HINT'],
    'm',
  ],
  [
    'an Outlook conversation, member by member',
    removal('outlook', 'thread-trash', 'IN', { undoMemberIds: ['m0', 'm1'] }),
    ['not-spam m0 from BIN pin IN', 'not-spam m1 from BIN pin IN'],
    'm0,m1',
  ],
  [
    'a large Outlook conversation',
    removal('outlook', 'thread-trash', 'F'),
    ['thread-move t from BIN to F pin F'],
    undefined,
  ],
  [
    'a Gmail conversation',
    removal('gmail', 'thread-trash', 'IN', {
      undoOthers: [{ id: 'own' }, { id: 'bin', place: 'trash' }, { id: 'junk', place: 'spam' }],
    }),
    [
      'thread-move t from BIN to IN pin IN',
      'then archive own from IN',
      'then delete-soft bin from IN',
      'then mark-spam junk from IN',
    ],
    't',
  ],
  [
    'all members in the inbox',
    removal('gmail', 'thread-trash', LABEL, members(true, true)),
    [`thread-move t from BIN to IN pin ${LABEL}`],
    'm0,m1',
  ],
  [
    'some members in the inbox',
    removal('gmail', 'thread-trash', LABEL, members(true, false)),
    [`thread-move t from BIN to IN pin ${LABEL}`, `then archive m1 from IN pin ${LABEL}`],
    'm0,m1',
  ],
  [
    'no member in the inbox',
    removal('gmail', 'thread-trash', LABEL, members(false)),
    throughInbox(LABEL),
    'm0',
  ],
  [
    'a large conversation outside the inbox',
    removal('gmail', 'thread-trash', LABEL, { undoThreadInInbox: false }),
    throughInbox(LABEL),
    't',
  ],
  [
    'no member in the inbox, but the rest of the conversation',
    removal('gmail', 'thread-trash', LABEL, { ...members(false), undoThreadInInbox: true }),
    [`thread-move t from BIN to IN pin ${LABEL}`, `then archive m0 from IN pin ${LABEL}`],
    'm0',
  ],
  [
    'a conversation partly in spam and partly in the inbox',
    removal('gmail', 'thread-trash', 'SPAM', { ...members(false), undoThreadInInbox: true }),
    ['thread-move t from BIN to IN pin SPAM', 'then move m0 from IN to SPAM pin SPAM'],
    'm0',
  ],
  [
    'a conversation partly in spam and partly archived',
    removal('gmail', 'thread-trash', 'SPAM', {
      ...members(false),
      undoThreadInInbox: false,
      undoOthers: [{ id: 'old' }],
    }),
    [
      'thread-move t from BIN to IN pin SPAM',
      'then move m0 from IN to SPAM pin SPAM',
      'then archive old from IN',
    ],
    'm0',
  ],
  ['an archived conversation', removal('gmail', 'thread-trash', ARCHIVE), throughInbox(ARCHIVE), 't'],
])('steps that bring removed mail back: %s', (_, row, steps, restored) => {
  // The hint counts only after both source folders of the payload, so it decides just the
  // `group-1` case. Without a plan both fields are undefined, and the comparison of the steps
  // fails.
  const { reverses, restore } =
    _planRemovalReverse(folders, row, { hint: 'HINT', isKnownApplied: true }) ?? {}
  expect(reverses?.map(describeStep)).toEqual(steps)
  expect(restore && ('threadId' in restore ? restore.threadId : restore.emailIds.join())).toBe(restored)
})

test('without a hint the mail goes to the inbox, and an unconfirmed removal marks its pin', () => {
  // `group-1` is no folder to restore to, so the inbox is the last choice, and a single step from
  // the archive is enough.
  const plan = _planRemovalReverse(folders, removal('gmail', 'archive', 'group-1'), { isKnownApplied: false })
  expect(plan?.reverses.map(({ apply }) => apply)).toEqual([{ restoreFolderId: 'IN', originUncertain: true }])
})

test('removed mail cannot be brought back on IMAP, without any folder, or without the conversation', () => {
  const known = { isKnownApplied: true }
  // Each row stops at a different point: IMAP removals are not reversible, an aggregate view
  // without folders leaves no place to restore to, and an unreadable payload has no thread id.
  expect([
    _planRemovalReverse(folders, removal('imap', 'archive', 'IN'), known),
    _planRemovalReverse(undefined, removal('gmail', 'archive', 'aggregate:inbox'), known),
    _planRemovalReverse(folders, { ...removal('gmail', 'thread-trash', 'IN'), payloadJson: '{' }, known),
  ]).toEqual([null, null, null])
})
