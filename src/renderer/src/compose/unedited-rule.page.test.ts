/*
 * Tests the rule that decides whether a composer still shows what it was opened with. The messages
 * in UNTOUCHED are put together with the composer's own builders for quotes and signatures; a test
 * takes one, changes something in a copy and checks the verdict. The table is shared, so the tests
 * spread its messages into new objects and never write to them. It is built once, when the module
 * loads, which also fixes the time zone of the quote headers.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp } from 'vitest/browser'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { EMPTY_LINE } from './body/empty-lines.ts'
import { buildForwardHtml, buildReplyHtml } from './quote-block.ts'
import {
  injectPromoSignatureForMode,
  injectSignatureForMode,
  wrapSignature,
} from './signatures/signature-placement.ts'
import { composerIsUnedited } from './unedited-rule.ts'

const file = (fields: Partial<EmailAttachment>): EmailAttachment => ({
  id: '1',
  filename: 'plan.pdf',
  mimeType: 'application/pdf',
  size: 9,
  contentId: null,
  isInlineFromApi: false,
  ...fields,
})

/**
 * The first file is the picture that the text cites by its Content-ID, so a forward does not list
 * it. The second only shares its name and is carried along. The last two differ in nothing but
 * their id and count as one file, which is why inherited holds just 2 and 3.
 */
const origin: EmailRow = {
  id: 'm1',
  accountId: 'gmail-me@x.test',
  folderId: 'INBOX',
  threadId: 't1',
  subject: 'Plan',
  snippet: '',
  from: 'Ben <ben@x.test>',
  to: ['me@x.test', 'cy@x.test'],
  date: '2026-03-12T10:24:00Z',
  unread: false,
  isStarred: false,
  isDraft: false,
  htmlBody: '<p>Look</p><img src="cid:logo">',
  attachments: [
    file({ contentId: '<logo>', filename: 'logo.png' }),
    file({ id: '2', filename: 'logo.png' }),
    file({ id: '3' }),
    file({ id: '4' }),
  ],
}

const sign = (mode: 'new' | 'reply' | 'forward', body: string) =>
  injectPromoSignatureForMode(
    mode,
    injectSignatureForMode(mode, body, wrapSignature('Mara')),
    '<div data-vdv-sig="1">Sent with Vedovud</div>',
  )

const nobody = { cc: [], bcc: [], selfAddrs: ['me@x.test'], originMail: origin }
/**
 * These have no id of their own, only that of the original file. describeFile falls back to it, so
 * the second one reads "|3|plan.pdf".
 */
const inherited: readonly ComposeAttachmentRef[] = [
  { ...file({ filename: 'logo.png' }), id: null, originAttachmentId: '2' },
  { ...file({}), id: null, originAttachmentId: '3' },
]

/**
 * Some entries differ from the opening values in ways that must not matter: capitals in the
 * contact's address, a blank behind the subject in replyAll, and the group in Cc.
 */
const UNTOUCHED = {
  new: { ...nobody, mode: 'new', originMail: null, to: [], subject: '', body: sign('new', '') },
  contact: {
    ...nobody,
    mode: 'new',
    originMail: null,
    to: ['Ben <BEN@x.test>'],
    cc: ['Cy <cy@x.test>'],
    prefillTo: ['ben@x.test'],
    prefillCc: ['cy@x.test'],
    subject: '',
    body: sign('new', ''),
  },
  'signed with a picture': {
    ...nobody,
    mode: 'new',
    originMail: null,
    to: [],
    subject: '',
    body: injectSignatureForMode('new', '', wrapSignature('Mara <img src="cid:photo">')),
    attachments: [
      {
        ...file({ filename: 'photo.png', contentId: 'photo' }),
        isInline: true,
        storageUrl: 'https://x.test/p',
      },
    ],
  },
  reply: {
    ...nobody,
    mode: 'reply',
    to: ['ben@x.test'],
    subject: 'RE: Plan',
    body: sign('reply', buildReplyHtml(origin)),
  },
  replyAll: {
    ...nobody,
    mode: 'replyAll',
    to: ['cy@x.test', 'ben@x.test'],
    subject: 'RE: Plan ',
    body: sign('reply', buildReplyHtml(origin)),
  },
  'answer to a group from an alias': {
    ...nobody,
    mode: 'reply',
    to: ['ben@x.test'],
    cc: ['team@x.test'],
    groupEmail: 'Team <team@x.test>',
    subject: 'RE: Plan',
    body: sign('reply', buildReplyHtml(origin)),
  },
  forward: {
    ...nobody,
    mode: 'forward',
    to: [],
    subject: 'FW: Plan',
    body: sign('forward', buildForwardHtml(origin)),
    attachments: inherited,
  },
} as const

test.for(Object.entries(UNTOUCHED))('%s: only what the user adds makes a draft', ([, message]) => {
  expect(composerIsUnedited(message)).toBe(true)
  expect(composerIsUnedited({ ...message, body: `${EMPTY_LINE}&nbsp;${message.body}` })).toBe(true)
  const upload = { filename: 'new.txt', mimeType: 'text/plain', size: 1, storageUrl: 'https://x.test/new' }
  for (const change of [
    { body: `<div>x</div>${message.body}` },
    { body: `${message.body}<div>x</div>` },
    { body: `<div><img src="https://web.test/cat.gif"></div>${message.body}` },
    { subject: 'Else' },
    { to: [...message.to, 'di@x.test'] },
    { bcc: ['di@x.test'] },
    { attachments: [upload] },
    // A picture makes a draft without any text.
    { attachments: [{ ...upload, isInline: true }] },
  ])
    expect(composerIsUnedited({ ...message, ...change }), JSON.stringify(change)).toBe(false)
})

test.for(['reply', 'replyAll', 'forward'] as const)(
  '%s: an answer between the quoted lines or in their header makes a draft, and a quote that is taken out does not',
  mode => {
    const message = UNTOUCHED[mode]
    // The quoted text now ends in "LookYes" and no longer in "Look", which is enough to call the
    // quote edited.
    const body = message.body.replace('Look', 'Look<div>Yes</div>')
    expect(composerIsUnedited({ ...message, body })).toBe(false)
    for (const [shown, written] of [
      ['From:', 'Yes From:'],
      ['Ben &lt;', 'Yes Ben &lt;'],
      ['Plan</span>', 'Plan Yes</span>'],
    ] as const) {
      // Replacing a text that is absent changes nothing, so this makes sure that the edit really
      // happens.
      expect(message.body).toContain(shown)
      expect(composerIsUnedited({ ...message, body: message.body.replace(shown, written) }), written).toBe(
        false,
      )
    }
    const otherFiles = { ...origin, attachments: [file({ filename: 'else.pdf' })] }
    expect(composerIsUnedited({ ...message, originMail: otherFiles, attachments: undefined })).toBe(true)
    // Without the "From:" of the current language the header cannot be compared, and it counts as
    // unedited.
    const inGerman = message.body.replace('From:', 'Von:')
    expect(composerIsUnedited({ ...message, body: inGerman })).toBe(true)
    expect(composerIsUnedited({ ...message, attachments: undefined, body: sign('new', '') })).toBe(true)
  },
)

test.for(['reply', 'forward'] as const)(
  '%s: a screenshot between the quoted lines makes a draft without a word',
  mode => {
    const message = { ...UNTOUCHED[mode], attachments: mode === 'forward' ? inherited : [] }
    const shot = {
      ...file({ filename: 'shot.png', contentId: 'shot' }),
      isInline: true,
      storageUrl: 'https://x.test/s',
    }
    // The screenshot is cited inside the quote, so selectUserAttachments takes it for one of the
    // quote's pictures, and the text stays the same. Only the number of pictures tells, as it is
    // one higher than in the given quote.
    const body = message.body.replace('Look', 'Look<img src="cid:shot">')
    expect(composerIsUnedited(message)).toBe(true)
    expect(composerIsUnedited({ ...message, body, attachments: [...message.attachments, shot] })).toBe(false)
  },
)

test('an answer that was opened in another time zone makes no draft, unless something was written in its header', async () => {
  const travelTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId })
  // Runs even when an expectation fails, so that later tests do not stay in the other zone.
  onTestFinished(async () => void (await travelTo('')))
  // The mail's 10:24 UTC is 00:24 in Honolulu and 16:09 in Kathmandu, so the header written at
  // loading differs from the newly built one in at least one of them.
  for (const zone of ['Pacific/Honolulu', 'Asia/Kathmandu']) {
    await travelTo(zone)
    const message = UNTOUCHED.reply
    expect(composerIsUnedited(message)).toBe(true)
    // Only the date is taken out before the comparison, so a word in front of a label still
    // counts.
    for (const row of ['Sent:', 'To:'])
      expect(composerIsUnedited({ ...message, body: message.body.replace(row, `Yes ${row}`) })).toBe(false)
  }
})

test('words that begin in the promotional line make a draft', () => {
  const { body, ...message } = UNTOUCHED.new
  expect(composerIsUnedited({ ...message, body })).toBe(true)
  // The words stand inside the element of the promotional line, and must not be left out together
  // with it.
  expect(composerIsUnedited({ ...message, body: body.replace('Vedovud<', 'Vedovud Sunday works<') })).toBe(
    false,
  )
})

test('words that begin in the signature make a draft, and another signature of the user does not', () => {
  const body = `${EMPTY_LINE}${wrapSignature('<div>Kind regards</div><div>Me</div>')}`
  const message = { ...UNTOUCHED.new, attachments: undefined, body }
  // The second signature matches despite the blank between its lines, because both sides are
  // compared without blanks, as "KindregardsMe".
  const signatures = ['<p>Best</p>', '<div>Kind regards</div> <div>Me</div>']
  expect(composerIsUnedited({ ...message, signatures })).toBe(true)
  expect(
    composerIsUnedited({ ...message, signatures, body: body.replace('Kind', 'Sunday works. Kind') }),
  ).toBe(false)
  // Enter splits a signature that has no paragraphs.
  const split = EMPTY_LINE + wrapSignature('Me') + wrapSignature('Sunday works')
  // The halves are read together as "MeSundayworks", which is none of the user's signatures.
  expect(composerIsUnedited({ ...message, signatures: ['Me'], body: split })).toBe(false)
})

test('a file that is too large for a forward is not missed in it, and one that the user has removed is', () => {
  const size = 12 * 2 ** 20
  const attachments = [file({ size }), file({ id: '2', filename: 'film.mp4', size })]
  const forward = { ...UNTOUCHED.forward, originMail: { ...origin, attachments } }
  const [plan] = inherited.slice(1)
  const carried = [{ ...plan, originAttachmentId: '1', size }] as ComposeAttachmentRef[]
  // Beside the carried file the film finds no room, so it is not expected. With the empty list
  // below, a file would still fit, so its absence means that the user removed it.
  expect(composerIsUnedited({ ...forward, attachments: carried })).toBe(true)
  expect(composerIsUnedited({ ...forward, attachments: [] })).toBe(false)
})

test('a forward counts its files, once they are in the list', () => {
  expect(composerIsUnedited({ ...UNTOUCHED.forward, attachments: undefined })).toBe(true)
  expect(composerIsUnedited({ ...UNTOUCHED.forward, attachments: [] })).toBe(false)
  // Pictures of the quote do not count as files: this one is known by its original id, the
  // uploaded one by a Content-ID that the quote cites.
  const picture = { ...file({}), id: null, isInline: true, originAttachmentId: '1' }
  expect(composerIsUnedited({ ...UNTOUCHED.forward, attachments: [picture, ...inherited] })).toBe(true)
  const uploaded = { ...picture, originAttachmentId: null, storageUrl: 'https://x.test/a', contentId: 'logo' }
  expect(composerIsUnedited({ ...UNTOUCHED.forward, attachments: [uploaded, ...inherited] })).toBe(true)
})

test.for([
  ['imap-ada@x.test', true],
  ['gmail-ada@x.test', false],
] as const)('a forward from %s lacks 5 of 25 files, and is unedited: %s', ([accountId, isUnedited]) => {
  // 25 files of 9 bytes make 225 bytes, so their number matters here and not their size. The Gmail
  // account still has room for the missing five, so there they count as removed.
  const files = Array.from({ length: 25 }, (_, n) => file({ id: `${n}`, filename: `${n}.txt` }))
  const attachments = files.slice(0, 20).map(({ id, ...taken }) => ({ ...taken, originAttachmentId: id }))
  const originMail = { ...origin, accountId, attachments: files }
  const message = { ...UNTOUCHED.forward, originMail, attachments, body: sign('forward', '') }
  expect(composerIsUnedited(message)).toBe(isUnedited)
})
