/*
 * Checks the functions that decide where a reply goes and whom it names, on plain objects without
 * a mail server. The origins are partial messages, since the builders accept missing fields. Most
 * expectations compare whole results, so the order of the entries and the spelling of names and
 * quotes count too.
 */
import { expect, test } from 'vitest'
import { buildForwardSubject, buildReplySubject } from '#shared/mail/reply-subject.ts'
import { shouldPostToOutlookGroupConversation } from './reply-headers.ts'
import {
  buildReplyRecipients,
  extractFirstRecipientName,
  hasAddedPeople,
  resolveGroupReplyCcTopUp,
  splitAddressMetadata,
  threadParticipants,
} from './reply-recipients.ts'

// A prefix of the same kind counts in any case and stays as written, while a different one does
// not: "FW: Plans" still gets "RE: " in front.
test('a subject gets its prefix once', () => {
  expect(['Plans', 're: Plans', 'FW: Plans', null].map(buildReplySubject)).toEqual([
    'RE: Plans',
    're: Plans',
    'RE: FW: Plans',
    'RE: ',
  ])
  expect(['Re: Plans', 'Fw:Plans'].map(buildForwardSubject)).toEqual(['FW: Re: Plans', 'Fw:Plans'])
})

test('only a reply from the own address is posted to a group; otherwise the group is kept in Cc', () => {
  const post = {
    mode: 'reply',
    platform: 'Outlook',
    selectedIsPrimary: true,
    groupId: 'g',
    threadId: 't',
  } as const
  // Each change is laid over a reply that qualifies. Only the first two still do: the unchanged
  // one, and a draft that knows which message it answers.
  const changes = [
    {},
    { mode: 'draft', replyToMessageId: 'm' },
    { mode: 'draft' },
    { mode: 'forward' },
    { selectedIsPrimary: false },
    { platform: 'gmail' },
    { threadId: null },
  ] as const
  const posted = changes.filter(change => shouldPostToOutlookGroupConversation({ ...post, ...change }))
  expect(posted).toEqual(changes.slice(0, 2))

  const rows = { groupEmail: 'Team <Team@x.test>', to: ['ben@x.test'], cc: [], bcc: [] }
  expect(resolveGroupReplyCcTopUp(rows)).toBe('team@x.test')
  // The group already gets the mail through Bcc, whatever the case of its address, so nothing is
  // added.
  expect(resolveGroupReplyCcTopUp({ ...rows, bcc: ['TEAM@x.test'] })).toBeNull()
})

test('a reply to all leaves out the user, however their Gmail address is spelled, and meeting rooms, but not from a note to themselves', () => {
  const room = 'Room 4 <c_188@resource.calendar.google.com>'
  const origin = {
    from: 'Ben <ben@x.test>',
    to: ['Ida <Ida.Ode+shop@googlemail.com>', 'j.o@x.test', room],
    cc: ['idaode@gmail.com', 'jo@x.test', room],
  }
  expect(
    buildReplyRecipients({ origin, selfAddrs: ['ida.ode@gmail.com', 'jo@x.test'], mode: 'replyAll' }),
  ).toEqual({ to: ['Ben <ben@x.test>', 'j.o@x.test'], cc: [], bcc: [] })

  // Leaving out the user empties both To and Cc, so the unfiltered sender is used.
  const note = { from: 'Jo <jo@x.test>', to: ['jo@x.test'] }
  expect(buildReplyRecipients({ origin: note, selfAddrs: ['jo@x.test'], mode: 'replyAll' }).to).toEqual([
    'Jo <jo@x.test>',
  ])
})

test('a reply to all reaches people whose name stands behind the address, and several in one text', () => {
  // The two texts in To name four people. The address inside the quoted name before "via" belongs
  // to that name and is no recipient.
  const origin = {
    from: 'root@x.test (Cron Daemon)',
    to: ['ben@x.test, "Ode, Ida" <ida@x.test>', "'di@x.test' via Sales, EMEA <sales@x.test>, eva@x.test"],
    cc: ['cy@x.test (Cy (Shop))'],
  }
  const recipients = buildReplyRecipients({ origin, selfAddrs: [], mode: 'replyAll' })
  expect(recipients).toEqual({
    to: [
      ...['Cron Daemon <root@x.test>', 'ben@x.test', '"Ode, Ida" <ida@x.test>'],
      ...['"\'di@x.test\' via Sales, EMEA" <sales@x.test>', 'eva@x.test'],
    ],
    cc: ['"Cy (Shop)" <cy@x.test>'],
    bcc: [],
  })
  // The origin is split into single entries before the comparison, so the second person in a text
  // does not look added.
  expect(hasAddedPeople(recipients, origin)).toBe(false)
})

test('a reply goes to the sender when the message names no address for replies', () => {
  const from = 'Shop <shop@x.test>'
  const replyTo = (text: string) =>
    buildReplyRecipients({ origin: { from, replyTo: text }, selfAddrs: [], mode: 'reply' }).to
  // Reply-To counts once one of its entries yields an address. The first two texts yield none.
  expect(['undefined', ' ', 'Ben <ben@x.test>'].map(replyTo)).toEqual([[from], [from], ['Ben <ben@x.test>']])
})

test('participants stand once, where they first appear, under the first name given', () => {
  const origin = {
    from: 'list@x.test',
    replyTo: 'mailto:Ben@x.test',
    to: ['Me <me@x.test>, "cy@x.test" <cy@x.test>', 'nobody'],
    cc: ['"Ben \\"B\\" Ode" <ben@x.test>', 'Other <ben@x.test>'],
  }
  expect(threadParticipants(origin, ['ME@x.test'])).toEqual([
    { email: 'Ben@x.test', displayName: 'Ben "B" Ode' },
    { email: 'cy@x.test', displayName: '' },
  ])
})

test("the assistant's recipients are parted into addresses and names", () => {
  // A comma inside quotes does not split, empty pieces fall away, and a name is kept only where
  // its piece has no address.
  expect(splitAddressMetadata('"Ode, Ben" <ben@x.test>; Cy ,, d@x.test, "Ode, Ida"')).toEqual({
    emails: ['ben@x.test', 'd@x.test'],
    names: ['Cy', 'Ode, Ida'],
  })
  expect(splitAddressMetadata('"Boss <a@x.test>" <b@y.test>').emails).toEqual(['b@y.test'])
})

// The name before the brackets wins. Without one, the address is cut at its at sign and then at
// the first dot or underscore.
test.each([
  ["'Ada L' <a@x.test>", 'Ada L'],
  ['ada.lovelace@x.test', 'ada'],
  ['<ada_l@x.test>', 'ada'],
  [' Ada ', 'Ada'],
])('%s is greeted as %s', (entry, name) => expect(extractFirstRecipientName([entry, 'b@x.test'])).toBe(name))
