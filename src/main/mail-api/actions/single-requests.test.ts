/*
 * Runs contact search, unsubscribing, phishing reports, folder creation and meeting invitations
 * through the mail API against a local backend with simulated mailboxes. Each test opens its own
 * API, acts through it, and then checks both the returned value and the state left in the mailbox
 * or the requests that were sent. Where the simulated backend would not give a certain answer by
 * itself, a planned fault supplies it for that path, and has to be set before the call it is meant
 * for.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { targetOf } from '#tests/support/app/message-target.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const SEARCH = 'POST /api/vu-zodar/contacts/search'

test('contacts are only searched at Gmail and Outlook, and returned as one row per address', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 5 })
  const [gmail, imap] = [mail.of('gmail').accountId, mail.of('imap').accountId]
  mail.of('gmail').deliver({ from: { name: 'Quirin Zobel', address: 'qz@mail.example' } })
  // The draft's recipient is the bare word `zobel`. It matches the query but is no address, and
  // the result below has no row for it.
  await api.upsertDraft(composeData({ accountId: gmail, to: ['zobel'] }))
  expect(await api.searchContactsRemote({ query: ' ' })).toEqual([])
  expect(await api.searchContactsRemote({ query: 'zobel', accountIds: [imap] })).toEqual([])
  expect(await api.searchContactsRemote({ query: ' zobel ', accountIds: [imap, gmail] })).toEqual([
    {
      email: 'qz@mail.example',
      displayName: 'Quirin Zobel',
      photoUrl: expect.stringContaining('data:image/'),
      platform: 'gmail',
    },
  ])
  // Three searches led to one request. The blank query and the search at IMAP alone returned
  // early, and the third was sent with its query trimmed and the IMAP account removed.
  expect(backend.requests.to(SEARCH).map(request => request.json())).toEqual([
    { query: 'zobel', limit: 10, account_ids: [gmail] },
  ])

  // Covers the odd shapes of an answer: an address under `value` or `email`, a second spelling of
  // the same address, an empty one, an invisible text-direction character, a contact without a
  // name, and a null contact.
  const contacts = [
    {
      displayName: 'Ann',
      emails: [{ value: 'old@x.example' }, { email: 'ann@x.example', is_primary: true }],
    },
    { emails: [{ value: 'ANN@x.example' }, { value: '' }, { value: 'ben\u202e@x.example' }] },
    null,
  ]
  backend.faults.plan(SEARCH, { answer: ok({ contacts }) })
  const rows = await api.searchContactsRemote({ query: 'x' })
  expect(rows.map(row => `${row.displayName} ${row.email}`)).toEqual([
    'Ann ann@x.example',
    'Ann old@x.example',
    'ben ben@x.example',
  ])
})

test('unsubscribing reports the method it used, and fails if there is none', async () => {
  const { api, mail } = await openMailApi({ messagesPerMailbox: 300 })
  const mailbox = mail.of('gmail')
  // Fails the test at once if the mailbox has no message of that category, instead of passing
  // undefined on.
  const ofCategory = (category: string) =>
    mailbox.messages.find(message => message.category === category) ?? expect.unreachable()
  const unsubscribe = (category: string) => api.unsubscribe(targetOf(mailbox, ofCategory(category)))

  expect(await unsubscribe('promotion')).toEqual({ methodUsed: 'one_click', url: null })
  expect([...mailbox.unsubscribedSenders]).toEqual([ofCategory('promotion').from.address])
  expect(await unsubscribe('social')).toEqual({ methodUsed: 'mailto', url: null })
  // Only this method returns a URL, because the user has to finish in the browser; the other two
  // return null.
  expect(await unsubscribe('update')).toEqual({
    methodUsed: 'open_in_browser',
    url: expect.stringMatching(/^https:.*unsubscribe/),
  })
  await expect(unsubscribe('primary')).rejects.toMatchObject({ code: 'no_unsubscribe_link' })
})

test.each([
  ['gmail', 'spam', 'junk'],
  ['outlook', 'phishing', 'trash'],
  ['imap', 'none', 'junk'],
] as const)(
  'phishing at %s is reported as %s and goes to %s',
  async (provider, providerReport, destination) => {
    const { api, mail } = await openMailApi({ messagesPerMailbox: 5 })
    const mailbox = mail.of(provider)
    const message = mailbox.deliver()
    const report = await api.reportPhishing(targetOf(mailbox, message))
    expect(report).toMatchObject({ providerReport, destination })
    // The report can give the message a new id, so that one is looked up first. The exact list
    // shows that the message is in the destination and in no other folder.
    expect(mailbox.find(report.emailId ?? message.id)?.folderIds).toEqual([
      mailbox.findFolder(destination)?.id,
    ])
  },
)

test('a new folder is in the next list, and a refusal keeps its code', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 5 })
  for (const provider of ['outlook', 'imap'] as const) {
    const { accountId } = mail.of(provider)
    const parent = await api.createFolder({ accountId, folderName: 'Trips' })
    const child = await api.createFolder({ accountId, folderName: 'Oslo', parentFolderId: parent.id })
    expect(child).toMatchObject({ name: 'Oslo', parentId: parent.id, type: 'user' })
    // The list is fetched after both folders were created, so the child must appear below its
    // parent, not merely in the answer to its own creation.
    const account =
      (await api.listAccounts({ includeFolders: true })).find(({ id }) => id === accountId) ??
      expect.unreachable()
    expect(flattenAccountFolders(account.folders).find(({ id }) => id === parent.id)?.children).toMatchObject(
      [{ id: child.id }],
    )
    // Differs from the existing `Trips` only in case, and still counts as a duplicate.
    const twin = api.createFolder({ accountId, folderName: 'trips' })
    await expect(twin).rejects.toMatchObject({ code: 'DUPLICATE_NAME' })
  }
  const gmail = { accountId: mail.of('gmail').accountId, folderName: 'Trips' }
  await expect(api.createFolder(gmail)).rejects.toMatchObject({ code: 'PROVIDER_ERROR' })
  // A successful answer whose folder has a name but no id is treated as no folder, so the call
  // rejects instead of returning a folder that cannot be addressed.
  backend.faults.plan('POST /api/vu-zodar/mailbox/folder/create', {
    answer: ok({ folder: { name: 'Trips' } }),
  })
  await expect(api.createFolder(gmail)).rejects.toThrow('createFolder: server returned no folder')
})

test('an invitation remembers its answer, and one that came by a mailing list can be imported once', async () => {
  const { api, mail, backend } = await openMailApi({ messagesPerMailbox: 2000 })
  const mailbox = mail.of('gmail')
  // Finds an invitation whose first recipient is the owner, or with `false` one addressed to
  // somebody else, as through a mailing list.
  const invitationTo = (isOwner: boolean) => {
    const message = mailbox.messages.find(
      ({ invitation, to }) => invitation && (to[0]?.address === mailbox.owner.address) === isOwner,
    )
    return { ...targetOf(mailbox, message ?? expect.unreachable()), platform: 'gmail' }
  }
  const [own, listed] = [invitationTo(true), invitationTo(false)]

  // The strict comparison also rejects keys that are set to undefined, so the fallback and import
  // fields must be absent here.
  expect(await api.respondCalendarInvite({ ...own, response: 'TENTATIVE', scope: 'all' })).toStrictEqual({
    message: 'Response sent',
    providerUpdated: true,
    appliedScope: 'all',
  })
  expect((await api.readEmail(own)).calendarInvitation?.userResponseStatus).toBe('TENTATIVE')
  // The answer went out as a mail of its own, which is now the first message of the mailbox.
  expect(mailbox.messages[0]).toMatchObject({
    folderIds: ['SENT'],
    subject: expect.stringMatching(/^Tentative/),
  })

  const importTarget = { platform: 'google', accountEmail: mailbox.owner.address }
  // The owner is not the addressee, so the calendar is not updated: the answer goes by mail, and
  // the import is offered instead.
  expect(await api.respondCalendarInvite({ ...listed, response: 'ACCEPTED' })).toMatchObject({
    providerUpdated: false,
    fallback: 'ics_email',
    importAvailable: true,
    importTarget,
  })
  expect(await api.importCalendarInvite(listed)).toMatchObject({ imported: true, importTarget })
  // The repeated import resolves with a reason and does not reject, so callers must look at
  // `imported`.
  expect(await api.importCalendarInvite(listed)).toEqual({ imported: false, reason: 'already_on_calendar' })

  // `series` is no known scope and the target is not usable, so both are dropped even though the
  // import is flagged as available. The missing message becomes an empty text.
  const unusable = { applied_scope: 'series', import_available: true, import_target: { platform: 'caldav' } }
  backend.faults.plan('POST /api/vu-zodar/respond-calendar-invite', { answer: ok(unusable) })
  expect(await api.respondCalendarInvite({ ...own, response: 'DECLINED' })).toStrictEqual({
    message: '',
    providerUpdated: true,
  })
  // Unlike the refusal above, a server error rejects.
  backend.faults.plan('POST /api/vu-zodar/calendar-invite/import', { answer: json({}, 500) })
  await expect(api.importCalendarInvite(own)).rejects.toMatchObject({ code: 'HTTP_500' })
})

test('an answer to one date of a series is stored beside the answer to the series', async () => {
  const { api, mail, backend } = await openMailApi()
  const mailbox = mail.of('imap')
  const message = mailbox.messages.find(({ invitation }) => invitation?.isOccurrence)
  const target = { ...targetOf(mailbox, message ?? expect.unreachable()), platform: 'imap' }
  // The answer to the series comes first, so the later one to a single date would show up if it
  // overwrote it.
  await api.respondCalendarInvite({ ...target, response: 'ACCEPTED', scope: 'all' })
  await api.respondCalendarInvite({ ...target, response: 'DECLINED', scope: 'single' })
  expect((await api.readEmail(target)).calendarInvitation).toMatchObject({
    userResponseStatus: 'ACCEPTED',
    occurrenceResponseStatus: 'DECLINED',
  })

  // From here on the account needs a new sign-in. The refused answer must leave the stored
  // `ACCEPTED` as it was.
  backend.store.of(accountTroubles).set(mailbox.accountId, { isGrantRevoked: true })
  const late = api.respondCalendarInvite({ ...target, response: 'DECLINED', scope: 'all' })
  await expect(late).rejects.toMatchObject({ code: 'needs_reauth' })
  expect(mailbox.find(target.emailId)?.invitation?.response).toBe('ACCEPTED')
})
