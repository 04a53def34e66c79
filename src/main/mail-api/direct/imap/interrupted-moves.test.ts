/*
 * Puts a line between the session and a real server that hides MOVE, so that a move becomes copy,
 * mark and expunge, and then breaks, refuses or delays one of these commands. A first `mutate`
 * fails on purpose, and the next one has to find out how far the server got. `other` reaches the
 * server without the line and looks at the folders themselves, so the checks do not depend on what
 * the session reports. What counts is that no message is lost and none is there twice.
 */
import { expect, test } from 'vitest'
import { openLineWithoutMove } from '#tests/support/mail-servers/line-without-move.ts'
import { openImap, openSession, plainMessage } from '#tests/support/mail-servers/open-imap.ts'

// The flag tells whether the server still carries out the command at which the line breaks. The
// session sees the same lost connection either way and cannot tell the two cases apart.
test.each([
  ['the copy was made, but not confirmed', /UID COPY/, true],
  ['the original was not marked yet', /UID STORE/, false],
  ['the original was marked, but not removed', /UID EXPUNGE/, false],
  ['the original was removed', /UID EXPUNGE/, true],
])('without MOVE, a move continues where its connection broke: %s', async (_, command, isCarriedOut) => {
  const { credentials, account, other, deliver } = await openImap()
  const line = await openLineWithoutMove(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
  const message = `Message-ID: <plans@mail.test>\r\n${plainMessage('Plans')}`
  // An older copy that the user keeps there.
  await deliver(message, { folder: 'Archive' })
  // One message can be found again by its Message-ID, while the other is meant to be recognised
  // without one.
  const ids = [await deliver(message), await deliver(plainMessage('Without an id'))]
  await deliver(plainMessage('Stays'))

  line.breakAt(command, { isCarriedOut })
  await expect(imap.mutate(ids, 'archive')).rejects.toMatchObject({ code: 'NoConnection' })
  const results = await imap.mutate(ids, 'archive')
  // Every message is reported once, whichever step its move had reached. The order of the results
  // is left open.
  expect(results.map(({ sourceId }) => sourceId).toSorted()).toEqual(ids.toSorted())
  const subjectsIn = async (folder: string) => {
    await other.mailboxOpen(folder)
    const rows = await other.fetchAll('1:*', { envelope: true })
    return rows.map(({ envelope }) => envelope?.subject)
  }
  expect(await subjectsIn('INBOX')).toEqual(['Stays'])
  // One "Plans" is the user's older copy and the other is the moved message. A third would mean
  // that the move was repeated without removing its first copy, and a single one that the user's
  // copy was deleted.
  expect(await subjectsIn('Archive')).toEqual(['Plans', 'Plans', 'Without an id'])
})

test.each([
  ['to another folder', 'trash', 'Trash'],
  ['back', 'inbox', 'INBOX'],
  ['to the same folder', 'archive', 'Archive'],
] as const)(
  'without MOVE, a message is in one place when it goes %s after an interrupted move, with the marks it got meanwhile',
  async (_, action, place) => {
    const { credentials, account, other, deliver } = await openImap()
    const line = await openLineWithoutMove(account.tlsPort)
    const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
    const id = await deliver(plainMessage('Plans'))
    // At this point the copy is in Archive, and the original is still in INBOX, marked as deleted.
    line.breakAt(/UID EXPUNGE/, { isCarriedOut: false })
    await expect(imap.mutate([id], 'archive')).rejects.toMatchObject({ code: 'NoConnection' })
    // This change must undo the interrupted attempt first: the original loses \Deleted, then its
    // copy goes. Otherwise the read mark and the next move would leave the Archive copy behind.
    await imap.mutate([id], 'mark_read')
    await imap.mutate([id], action)
    const found: Record<string, readonly string[]> = {}
    for (const folder of ['INBOX', 'Archive', 'Trash']) {
      const { exists } = await other.mailboxOpen(folder)
      // An empty folder has no message that 1:* could name, so it is not asked.
      const rows = exists ? await other.fetchAll('1:*', { flags: true }) : []
      // A folder gets an entry only if it holds a message, so a leftover copy would show as a
      // second key. \Recent is set by the server and says nothing about the move.
      for (const { flags = new Set<string>() } of rows)
        found[folder] = [...flags].filter(flag => flag !== '\\Recent')
    }
    expect(found).toEqual({ [place]: ['\\Seen'] })
  },
)

test('without MOVE, a move that the server refuses halfway leaves no copy, however often it is tried', async () => {
  const { credentials, account, other, deliver } = await openImap()
  const line = await openLineWithoutMove(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
  for (const subject of ['One', 'Two']) await deliver(plainMessage(subject))
  const id = await deliver(plainMessage('Plans'))
  // The two earlier messages give "Plans" the UID 3. Its copy is made, but the original cannot be
  // marked, so the copy has to be removed again in both attempts.
  line.refuse(/UID STORE 3 /)
  for (let attempt = 0; attempt < 2; attempt++) {
    await expect(imap.mutate([id], 'archive')).rejects.toMatchObject({ code: 'provider_rejected' })
    expect(await other.status('Archive', { messages: true })).toMatchObject({ messages: 0 })
  }
  expect(await imap.read(id)).toMatchObject({ subject: 'Plans' })
})

test('a copy is kept if another program removes its original before the move continues', async () => {
  const { credentials, account, other, deliver } = await openImap()
  const line = await openLineWithoutMove(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
  const id = await deliver(plainMessage('Plans'))
  line.breakAt(/UID EXPUNGE/, { isCarriedOut: false })
  await expect(imap.mutate([id], 'archive')).rejects.toMatchObject({ code: 'NoConnection' })
  // The second attempt begins by taking \Deleted off the original. The other program removes the
  // original at that moment, which leaves the copy in Archive as the last one.
  line.delayAt(/-FLAGS/, async () => {
    await other.mailboxOpen('INBOX')
    await other.messageDelete('1:*')
  })
  // Whether this call succeeds does not matter here. The test looks only at where the mail is
  // afterwards.
  await imap.mutate([id], 'archive').catch(() => undefined)
  expect(await other.status('INBOX', { messages: true })).toMatchObject({ messages: 0 })
  expect(await other.status('Archive', { messages: true })).toMatchObject({ messages: 1 })
})

test('mail that also came by a mailing list keeps its copies apart after an interrupted move', async () => {
  const { credentials, account, deliver } = await openImap()
  const line = await openLineWithoutMove(account.tlsPort)
  const imap = openSession({ ...credentials, imap: { ...credentials.imap, port: line.tlsPort } })
  const deliverPlans = (subject: string) =>
    deliver(`Message-ID: <plans@mail.test>\r\n${plainMessage(subject)}`)
  const former = new Map([
    [await deliverPlans('Plans'), 'Plans'],
    [await deliverPlans('[Club] Plans'), '[Club] Plans'],
  ])
  // The ids are passed against the order of their UIDs, so matching copies by their position in
  // the request would swap the two subjects.
  const newestFirst = [...former.keys()].toReversed()
  // The originals are gone when the move continues, and both copies share one Message-ID. With
  // UIDs 1 and 2 in Archive, "[Club] Plans" has no later sibling and gets the last, 2, while
  // "Plans" has one and gets 1.
  line.breakAt(/UID EXPUNGE/, { isCarriedOut: true })
  await expect(imap.mutate(newestFirst, 'archive')).rejects.toMatchObject({ code: 'NoConnection' })
  const results = await imap.mutate(newestFirst, 'archive')
  const moved = new Map<string, string>()
  for (const { sourceId, destinationId = '' } of results)
    moved.set(sourceId, (await imap.read(destinationId)).subject)
  expect(moved).toEqual(former)
})
