/*
 * Checks how the composer's file list is matched with the server's answer after a save, and how
 * stored copies of a quoted message's files become references to the originals. Small builders
 * make the three shapes involved: entries of the composer, answers of the server, and the record
 * of what a save carried. The tests hand these straight to the functions and compare the lists
 * that come out, without an editor or a server. The table holds the cases of matching, order and
 * changes during a save, while the single tests look at inline pictures, kept fields and the
 * conversion in place.
 */
import { expect, test } from 'vitest'
import type { ComposeAttachmentRef, ReconciledAttachment, SavedAttachment } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { entryOfStoredFile } from './attachment-list.ts'
import { convertSeededOriginCopies, rebuildAttachmentsFromReconcile } from './attachment-reconcile.ts'
import { originGroupUrlParams } from './origin-group.ts'

/**
 * Uploaded unless a test overrides it, because an entry that is uploading or has failed never
 * counts as saved. The address is built from the client id, so a result shows whose bytes an entry
 * has kept.
 */
const entry = (
  clientId: string,
  filename: string,
  size: number,
  fields: Partial<ComposeAttachmentRef> = {},
): ComposeAttachmentRef => ({
  clientId,
  filename,
  size,
  mimeType: 'text/plain',
  status: 'uploaded',
  storageUrl: `/stored/${clientId}`,
  ...fields,
})
/**
 * Name and size are the same for each picture, so two of them differ only in client id and
 * Content-ID.
 */
const picture = (clientId: string, contentId: string, fields: Partial<ComposeAttachmentRef> = {}) =>
  entry(clientId, 'image.png', 9, { contentId, isInline: true, ...fields })

/**
 * A Content-ID also makes the answer inline; a test that needs one without the other overrides it.
 * The address '/elsewhere' must not turn up in a result, since adopted entries take their address
 * from the local entry or get null.
 */
const answer = (
  id: string,
  filename: string | null,
  size: number | null,
  contentId: string | null = null,
): ReconciledAttachment => ({
  id,
  filename,
  size,
  contentId,
  isInline: contentId !== null,
  mimeType: null,
  storageUrl: '/elsewhere',
})

/**
 * An entry without a client id is noted with null. It is then recognised by name, size and
 * normalised Content-ID instead.
 */
const noteSaved = (...entries: readonly ComposeAttachmentRef[]): readonly SavedAttachment[] =>
  entries.map(({ clientId = null, filename, size, contentId = null }) => ({
    clientId,
    filename,
    size,
    contentId,
  }))

test('a photo from a phone that no text shows stays in the list of files', () => {
  // The server calls the photo inline, but the local entry does not, and both must agree before an
  // adopted file is inline.
  const answers = [{ ...answer('1', 'Photo.jpg', 9), isInline: true }]
  const rebuilt = rebuildAttachmentsFromReconcile([entry('photo', 'Photo.jpg', 9)], answers, () => 'new')
  expect(rebuilt).toMatchObject([{ clientId: 'photo', id: '1', isInline: false }])
})

test('a picture in the text of a stored draft stays there, also where its type is unknown', () => {
  const file = { id: '1', filename: 'Logo', mimeType: 'application/octet-stream', size: 9 }
  const entries = ['logo@mail.test', null].map(contentId =>
    entryOfStoredFile({ ...file, contentId, isInlineFromApi: true }, '<img src="cid:logo@mail.test">'),
  )
  // Both files are inline according to the server. Only the one whose Content-ID the text cites is
  // taken for a picture; the other has nothing by which the text could show it.
  expect(entries.map(({ isInline }) => isInline)).toEqual([true, false])
})

test('a file that a phone has marked like a picture of the text stays in the list, unless the text can show it', () => {
  const marked = { id: '1', size: 9, contentId: 'p1@phone.test', isInlineFromApi: true }
  const plan = { ...marked, filename: 'Plan.pdf', mimeType: 'application/pdf' }
  const photo = { ...marked, filename: 'Lake.jpg', mimeType: 'image/jpeg' }
  // The first text shows neither file, the second cites the Content-ID in a background attribute,
  // and the third shows an image by a files address that names no Content-ID.
  const texts = [
    '<p>See the lake</p><img src="https://shop.test/logo.png">',
    '<table background="cid:p1@phone.test"></table>',
    '<img src="https://www.viriroro.example/api/files/s/1">',
  ]
  const isInText = (file: EmailAttachment) => texts.map(html => entryOfStoredFile(file, html).isInline)
  // One row for each file, one column for each text. The files address is enough for the JPEG but
  // not for the PDF, while a cited Content-ID counts for both.
  expect([isInText(plan), isInText(photo)]).toEqual([
    [false, true, false],
    [false, true, true],
  ])
})

test('a listed file with a Content-ID is still listed after a save', () => {
  // The answer becomes inline through its Content-ID, so the local false has to win.
  const photo = entry('photo', 'Lake.jpg', 9, { contentId: 'p1@phone.test', isInline: false })
  const rebuilt = rebuildAttachmentsFromReconcile(
    [photo],
    [answer('1', 'Lake.jpg', 9, 'p1@phone.test')],
    () => 'new',
  )
  expect(rebuilt).toMatchObject([{ clientId: 'photo', id: '1', isInline: false }])
})

/**
 * Shared by the table and the conversion test. The conversion replaces places in the array and
 * leaves the entry objects alone, so these stay unchanged.
 */
const plan = entry('plan', 'plan.txt', 10)
const notes = entry('notes', 'notes.txt', 20)
/**
 * Has the name of the plan above but size 30 instead of 10, so the name alone cannot decide.
 */
const longPlan = entry('long plan', 'plan.txt', 30)

/** Each entry of the new list reads "client id=id on the server". */
const CASES: readonly Readonly<{
  name: string
  current: readonly ComposeAttachmentRef[]
  answers: readonly ReconciledAttachment[]
  /**
   * Without this, each uploaded entry counts as carried by the save.
   */
  saved?: readonly SavedAttachment[]
  /**
   * An entry without an id on the server ends at the equals sign, and "new" stands for a file that
   * the composer did not know.
   */
  expected: readonly string[]
}>[] = [
  {
    name: 'the answer decides what the draft has, and in which order',
    current: [plan, notes, entry('gone', 'gone.txt', 5)],
    answers: [answer('2', 'notes.txt', 20), answer('', 'odd.txt', 1), answer('1', 'plan.txt', 10)],
    expected: ['notes=2', 'plan=1'],
  },
  {
    name: 'of two namesakes the one of equal size is meant, without a size the first',
    current: [plan, longPlan],
    answers: [answer('1', 'plan.txt', 30), answer('2', 'plan.txt', null)],
    expected: ['long plan=1', 'plan=2'],
  },
  {
    name: 'a file that still uploads, or has failed, is no counterpart',
    current: [
      { ...plan, status: 'uploading' },
      { ...notes, status: 'failed' },
    ],
    answers: [answer('1', 'plan.txt', 10)],
    expected: ['new=1', 'plan=', 'notes='],
  },
  {
    name: 'a picture that the answer lacks stays while the body shows it',
    current: [picture('logo', 'Logo@x'), picture('map', 'map@x'), picture('old', 'old@x')],
    answers: [answer('1', 'renamed.png', 9, '<LOGO@X>')],
    expected: ['logo=1', 'map='],
  },
  {
    name: 'a file added during the save stays, one removed during it stays away',
    current: [plan, notes],
    answers: [answer('1', 'plan.txt', 10), answer('2', 'removed.txt', 5)],
    saved: noteSaved(plan, entry('removed', 'removed.txt', 5)),
    expected: ['plan=1', 'notes='],
  },
  {
    name: 'a file replaced by a namesake during the save does not come back as that one',
    current: [longPlan],
    answers: [answer('1', 'plan.txt', 10)],
    saved: noteSaved(plan),
    expected: ['long plan='],
  },
  {
    name: 'of two saved namesakes the one that is left keeps its own id',
    current: [longPlan],
    answers: [answer('1', 'plan.txt', 10), answer('2', 'plan.txt', 30)],
    saved: noteSaved(plan, longPlan),
    expected: ['long plan=2'],
  },
  {
    name: 'a file that the save has not carried was added elsewhere',
    current: [plan],
    answers: [answer('1', 'plan.txt', 10), answer('2', 'from the phone.txt', 5)],
    saved: noteSaved({ ...plan, clientId: undefined }),
    expected: ['plan=1', 'new=2'],
  },
]

test.each(CASES)('$name', ({ current, answers, saved: savedAttachments, expected }) => {
  const keptCids: string[] = []
  // The body counts as showing logo and map throughout. In the picture case the answer claims
  // logo, map stays without an id because it is cited, and old is dropped because it is not.
  const rebuilt = rebuildAttachmentsFromReconcile(current, answers, () => 'new', {
    citedCids: new Set(['logo@x', 'map@x']),
    onKeptCited: cid => keptCids.push(cid),
    savedAttachments,
  })
  expect(rebuilt.map(({ clientId, id }) => `${clientId}=${id ?? ''}`)).toEqual(expected)
  // Only a picture that stays for the body's sake is reported, so logo, which the answer has
  // named, must be missing here.
  expect(keptCids).toEqual(expected.includes('map=') ? ['map@x'] : [])
})

test('an entry keeps where its bytes are and how the body cites it', () => {
  const local = picture('logo', 'Logo@x', {
    orvistoPath: '/logo.png',
    pendingId: 'p',
    cloudSource: 'orvisto',
  })
  // The empty name and the size 0 fall back to the local values, and the Content-ID matches
  // despite its brackets and capitals.
  const [rebuilt] = rebuildAttachmentsFromReconcile([local], [answer('1', '', 0, '<LOGO@X>')], () => 'new')
  expect(rebuilt).toMatchObject({
    id: '1',
    filename: 'image.png',
    size: 9,
    contentId: 'Logo@x',
    storageUrl: '/stored/logo',
    orvistoPath: '/logo.png',
  })
  // An adopted entry is built from a fixed set of fields, so marks that belong to the upload do
  // not survive.
  expect(rebuilt).not.toHaveProperty('pendingId')
  expect(rebuilt).not.toHaveProperty('cloudSource')
})

test('a stored copy of a quoted file becomes a reference to it, unless its bytes would be lost or it was edited', () => {
  const original = (id: string, filename: string, size: number): EmailAttachment => ({
    id,
    filename,
    size,
    mimeType: 'text/plain',
    contentId: null,
    isInlineFromApi: false,
    postId: 'post',
  })
  // Each original tries one rule. The plan of size 11 must be passed over for the one of 10,
  // notes.txt has no id to refer to, and edited.txt is 8 here but 9 in the draft. The entries for
  // saved.txt and image.png are skipped themselves, one for its id and one for being inline.
  const origin = {
    id: 'quoted',
    groupId: 'group',
    conversationId: 'talk',
    attachments: [
      original('a', 'plan.txt', 11),
      original('b', 'plan.txt', 10),
      original('', 'notes.txt', 20),
      original('c', 'saved.txt', 5),
      original('d', 'image.png', 9),
      original('e', 'unmeasured.txt', 7),
      original('f', 'edited.txt', 8),
    ],
  }
  const entries = [
    plan,
    entry('unmeasured', 'unmeasured.txt', 0),
    notes,
    entry('saved', 'saved.txt', 5, { id: '7' }),
    picture('logo', 'logo@x'),
    entry('edited', 'edited.txt', 9),
  ]
  const untouched = entries.slice(2)
  expect(convertSeededOriginCopies(entries, origin)).toBe(2)
  expect(entries.slice(2)).toEqual(untouched)
  // The origin has no messageId, so originRfcMessageId is undefined, which toEqual treats like a
  // missing key.
  expect(entries[0]).toEqual({
    ...plan,
    storageUrl: null,
    pageUrl: null,
    originMessageId: 'quoted',
    originAttachmentId: 'b',
    originGroupId: 'group',
    originGroupConversationId: 'talk',
    originGroupPostId: 'post',
  })
  // Size 0 means unknown and matches by name alone; the entry then takes the size 7 of the
  // original.
  expect(entries[1]).toMatchObject({ originAttachmentId: 'e', size: 7, storageUrl: null })
  const group = { groupId: 'group', conversationId: 'talk', postId: 'post' }
  expect(entries.slice(0, 3).map(originGroupUrlParams)).toEqual([group, group, null])
})

// Each match uses up its original: the first entry takes a, the second b, and the third finds none
// left and keeps its stored copy.
test('two files of one name and unknown size are both taken along', () => {
  const file = { filename: 'scan.pdf', mimeType: 'application/pdf', contentId: null, isInlineFromApi: false }
  const attachments = ['a', 'b'].map((id, index) => ({ ...file, id, size: index + 1 }))
  const entries = ['1', '2', '3'].map(clientId => entry(clientId, 'scan.pdf', 0))
  expect(convertSeededOriginCopies(entries, { id: 'quoted', attachments })).toBe(2)
  const places = entries.map(({ originAttachmentId, storageUrl }) => originAttachmentId ?? storageUrl)
  expect(places).toEqual(['a', 'b', '/stored/3'])
})
