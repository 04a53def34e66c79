/*
 * Lists pairs of results for the shared mail and telemetry functions, each under a sentence that
 * states the rule it stands for. The left half of a pair is computed while this module loads, and
 * the right half is what must come out; nothing is compared here. A function that throws therefore
 * breaks the import of the whole table, not one case. The thread id cases share one account with
 * its scope, and the cases about local rows share one sent message, which they vary.
 */
import { decodeBase64Url, encodeBase64Url } from '#shared/mail/attachment-url.ts'
import {
  canonicalImapRfcThreadId,
  IMAP_RFC_THREAD_PREFIX,
  IMAP_RFC_THREAD_V1_PREFIX,
  IMAP_RFC_THREAD_V2_PREFIX,
  imapRfcThreadId,
  imapThreadScope,
  messageAncestry,
  parseImapRfcThreadId,
} from '#shared/mail/imap-thread-ids.ts'
import { isLocalImapDraft, isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import {
  IMAP_MESSAGE_REF_PREFIX,
  imapMessageIdForIntent,
  isClientTempEmailId,
  isPlaceholderMessageId,
  isPlaceholderMessageIdToken,
  isVedovudIntentMessageId,
  messageIdDomain,
  normalizeMessageId,
} from '#shared/mail/message-ids.ts'
import { isEarlyWake } from '#shared/mail/snooze.ts'
import { bucketCount, folderTypeOf, shortHash, telemetryCode } from '#shared/telemetry/values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { Cases } from './cases.ts'

/**
 * Several expected values belong to exactly this text: `SCOPE` and the `shortHash` result must be
 * replaced together with it. The `imap-` at its start matters too, since the same row under a
 * `gmail-` account must not count as a local sent copy.
 */
const ACCOUNT = 'imap-ann@example.org'
/**
 * What `imapThreadScope` must return for `ACCOUNT`, in lower and in upper case. It is written out,
 * because a value computed here would change along with the function and hide the change.
 */
const SCOPE = 'iJj7-3_iGpPF08XhiqdblQ'
const thread = (encodedRoot: string): string => `imap-thread:v2:${SCOPE}:${encodedRoot}`

/**
 * The row for which `isLocalImapSentCopy` is true. Each variation changes one field, so a wrong
 * result points to the condition behind it. With `isDraft: true` it becomes the local draft,
 * although `folderId` is still `Sent` and `localSmtpSent` still true. An `id` that starts with
 * `IMAP_MESSAGE_REF_PREFIX` rules out both.
 */
const sent: EmailRow = {
  id: '<a@x>',
  accountId: ACCOUNT,
  folderId: 'Sent',
  threadId: null,
  subject: '',
  snippet: '',
  from: null,
  date: '2026-01-01T00:00:00.000Z',
  unread: false,
  isStarred: false,
  isDraft: false,
  platform: 'imap',
  messageId: '<a@x>',
  localSmtpSent: true,
}

/**
 * What `messageIdDomain` must give when it finds no usable domain. That case filters this value
 * out and expects an empty list, so a failure shows just the domains that were wrongly accepted.
 * Its longest input has 250 letters and `.com`, together 254 characters, where DNS allows 253.
 */
const FALLBACK = 'mail.viriroro.example'

/**
 * Results and expected values match by position, so an input added on the left needs its value at
 * the same place on the right. `map` also passes the index, which is why
 * `canonicalImapRfcThreadId` is wrapped: passed directly, it would take 0 for the account. Edges
 * are chosen on purpose: 09:00+01:00 is the same instant as 08:00Z and still counts as an early
 * wake, while a snooze that ends one second later does not. The counts 5 and 6, 10 and 11 and so
 * on lie on both sides of a bucket's limit.
 */
export const idCases: Cases = {
  'base64url keeps every character': [
    ['', 'a/b+c=', 'Grüße 📎', '\uFEFFx'].map(text => decodeBase64Url(encodeBase64Url(text))),
    ['', 'a/b+c=', 'Grüße 📎', '\uFEFFx'],
  ],
  'base64url has no character that an address would change': [encodeBase64Url('>>>???~~'), 'Pj4-Pz8_fn4'],
  'what is no base64url of a text': [['a', '*', '_w'].map(decodeBase64Url), [null, null, null]],

  'ids that the client made up': [
    ['0f8fad5b-d9cb-469f-a165-70867728950e', '0f8fad5b-d9cb-169f-a165-70867728950e', '18c2f0a1b2c3d4e5'].map(
      isClientTempEmailId,
    ),
    [true, false, false],
  ],
  'Message-IDs compare without brackets, in their own letter case': [
    ['<Ab@X>', ' Ab@X ', '< Ab@X >', '<>'].map(normalizeMessageId),
    ['Ab@X', 'Ab@X', 'Ab@X', ''],
  ],
  'words in place of a Message-ID': [
    [
      ['', 'NULL', ' none ', 'a@x'].map(isPlaceholderMessageId),
      ['<null>', '<>', '<a@x>'].map(isPlaceholderMessageIdToken),
    ],
    [
      [true, true, true, false],
      [true, true, false],
    ],
  ],
  'the domain of new Message-IDs': [
    ['ann@Bücher.Example.', 'a@b@x.example', ' ann@x.example.. '].map(messageIdDomain),
    ['xn--bcher-kva.example', 'x.example', 'x.example'],
  ],
  'what is no domain gives the fallback': [
    [
      'ann',
      '',
      null,
      'ann@',
      'ann@.',
      'a@x y',
      'a@<x>',
      'a@a.com\\b',
      'a@a.com:80',
      'a@a%62.com',
      'a@a.com/b',
      'a@a?b',
      'a@a#b',
      'a@a／b',
      `a@${'x'.repeat(250)}.com`,
    ]
      .map(messageIdDomain)
      .filter(domain => domain !== FALLBACK),
    [],
  ],
  'a repeated send has the same Message-ID': [
    imapMessageIdForIntent('imap-ann@Bücher.example', 'send-1'),
    '<vedovud.6bf1d241c2be56eac8365388e506d01f@xn--bcher-kva.example>',
  ],
  'our own sends are known by their Message-ID': [
    [
      imapMessageIdForIntent(ACCOUNT, 'x'),
      '<vedovud.news@x>',
      'x.vedovud.ff064ca0f689443af97ff87bb8191f8f@x',
    ].map(isVedovudIntentMessageId),
    [true, false, false],
  ],

  'a mailbox in its thread ids': [
    [imapThreadScope(ACCOUNT), imapThreadScope(ACCOUNT.toUpperCase())],
    [SCOPE, SCOPE],
  ],
  'ancestors: the oldest first, the parent last, no placeholders': [
    messageAncestry(['<null>', '<a@x>', '<b@x> <c@x>', 'a@x', ''], 'Your message of Monday <d@x>'),
    ['a@x', 'b@x', 'c@x', 'd@x'],
  ],
  'remarks are no ancestors': [messageAncestry([], 'Your message of Monday'), []],
  'a conversation grows from its first ancestor, else from the message': [
    [
      imapRfcThreadId(ACCOUNT, ['<undefined>', '<root@x.example>', '<b@x>'], '<b@x>', '<c@x>'),
      imapRfcThreadId(ACCOUNT, null, '<root@x.example>', '<c@x>'),
      imapRfcThreadId(ACCOUNT, [], null, '<wurzel-ä@x>'),
      imapRfcThreadId(ACCOUNT, ['<none>'], '', '<>'),
    ],
    [thread('cm9vdEB4LmV4YW1wbGU'), thread('cm9vdEB4LmV4YW1wbGU'), thread('d3VyemVsLcOkQHg'), null],
  ],
  'thread ids of both forms, and what is none': [
    [
      `${IMAP_RFC_THREAD_V1_PREFIX}cm9vdEB4LmV4YW1wbGU`,
      thread('d3VyemVsLcOkQHg'),
      `${IMAP_RFC_THREAD_V1_PREFIX}*`,
      thread('_w'),
      `${IMAP_RFC_THREAD_V2_PREFIX}:cm9vdA`,
      `${IMAP_RFC_THREAD_V2_PREFIX}cm9vdA`,
      `${IMAP_RFC_THREAD_PREFIX}v3:${SCOPE}:cm9vdA`,
      'imap:v2:INBOX:1:7',
      '',
    ].map(parseImapRfcThreadId),
    [
      { version: 1, scope: null, root: 'root@x.example' },
      { version: 2, scope: SCOPE, root: 'wurzel-ä@x' },
      ...Array(7).fill(null),
    ],
  ],
  'an older thread id becomes that of the mailbox, any other stays': [
    [`${IMAP_RFC_THREAD_V1_PREFIX}cm9vdA`, thread('cm9vdA'), '18c2f0a1'].map(id =>
      canonicalImapRfcThreadId(id, ACCOUNT),
    ),
    [thread('cm9vdA'), thread('cm9vdA'), '18c2f0a1'],
  ],

  'a sent message that only this device has': [
    [
      sent,
      { ...sent, id: `${IMAP_MESSAGE_REF_PREFIX}v2:Sent:1:7` },
      { ...sent, localSmtpSent: false },
      { ...sent, isDraft: true },
      { ...sent, accountId: 'gmail-ann@example.org' },
      null,
    ].map(isLocalImapSentCopy),
    [true, false, false, false, false, false],
  ],
  'a draft that only this device has': [
    [
      { ...sent, isDraft: true },
      { ...sent, isDraft: true, id: `${IMAP_MESSAGE_REF_PREFIX}v2:Drafts:1:7` },
      sent,
      null,
    ].map(isLocalImapDraft),
    [true, false, false, false],
  ],

  'a conversation that new mail woke early': [
    [
      { resurfacedAt: '2026-01-01T08:00:00Z', snoozedUntil: '2026-01-01T09:00:00.000+01:00' },
      { resurfacedAt: '2026-01-01T08:00:00Z', snoozedUntil: '2026-01-01T08:00:01Z' },
      { resurfacedAt: 'soon', snoozedUntil: 'soon' },
      { resurfacedAt: '2026-01-01T08:00:00Z' },
      null,
    ].map(isEarlyWake),
    [true, false, false, false, false],
  ],

  'an id in usage events': [
    [shortHash(ACCOUNT), shortHash(''), shortHash(null)],
    ['8898fbfb7fe2', undefined, undefined],
  ],
  'a count in usage events': [
    [-3, 0, 1, 2, 5, 6, 10, 11, 20, 21, 50, 51, 100, 101, 500, 501].map(bucketCount).join(' '),
    '0 0 1 2-5 2-5 6-10 6-10 11-20 11-20 21-50 21-50 51-100 51-100 101-500 101-500 501+',
  ],
  'a folder in usage events': [
    ['INBOX', 'DeletedItems', 'group-7', 'aggregate:inbox', 'Family/Ann', ''].map(folderTypeOf),
    ['inbox', 'trash', 'group', 'aggregate', 'custom', undefined],
  ],
  'a code in usage events': [
    ['http_5xx', 'E-1.2', 'ann@example.org', 'two words', 'x'.repeat(65), '', undefined].map(telemetryCode),
    ['http_5xx', 'E-1.2', 'unknown', 'unknown', 'unknown', 'unknown', undefined],
  ],
}
