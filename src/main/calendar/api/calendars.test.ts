/*
 * Tests how calendar rows are parsed and how the calendar API combines server answers with the
 * calendars of mailboxes. The parser is called directly in the first table. The other tests open
 * an API, set the server's next answers with `answerNext`, and then call the operation, so an
 * answer must be set before the call that uses it. The mailbox side is an object whose live roster
 * can be made to fail while its cached accounts stay readable.
 */
import { expect, test } from 'vitest'
import type { CalendarAccount, CalendarEntry } from '#shared/types/calendar-accounts.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { parseCalendarEntry } from './account-parser.ts'
import { ImapCalendarSessionChangedError } from './errors.ts'
import type { ImapCalendars } from './imap-calendars.ts'

const STATUS = 'GET /api/ai-calendar/connection-status'
const ACCOUNTS = 'GET /api/ai-calendar/accounts'
const CALENDARS = 'GET /api/ai-calendar/calendars'
/**
 * The `{id}` part covers an encoded calendar id, such as 'a%40b%2Fc' in the last test.
 */
const COLOR = 'PUT /api/ai-calendar/calendars/{id}/color'

const mailboxCalendar: CalendarEntry = {
  id: 'imap-caldav:1',
  accountId: 'imap-b',
  name: 'Home',
  isPrimary: true,
  isOwner: true,
  platform: 'caldav',
  canInvite: false,
  canReply: false,
}
const mailboxAccount: CalendarAccount = {
  id: 'imap-b',
  platform: 'caldav',
  email: 'b@example.org',
  displayName: '',
  isPrimary: false,
  calendars: [mailboxCalendar],
  outOfOffice: null,
}

/**
 * The caller decides how the live read of accounts ends. The connected ids and the cached accounts
 * stay fixed, so a failed read can still be answered from the cache.
 */
const mailboxes = (accounts: ImapCalendars['accounts']): ImapCalendars => ({
  connectedAccountIds: () => ['imap-b'],
  accounts,
  cachedAccounts: () => [mailboxAccount],
  events: async () => [],
})

/**
 * These owners supply the account and platform that a row does not state. The platform also
 * decides whether `access_role` and `is_visible` have a meaning.
 */
const outlook = { accountId: 'outlook-a', platform: 'outlook' } as const
const google = { accountId: 'gmail-a', platform: 'google' } as const

// A role counts only for Google: 'reader' gives false there and undefined for Outlook. Likewise
// `is_visible` stands in for a missing `is_selected` only on 'caldav' and 'ics' calendars.
// Deletion is checked before `can_create`, so it wins over an explicit true.
test.each([
  ['an older server names neither owner nor rights', {}, google, { isOwner: true, name: 'c' }],
  ['a colleague shares it', { is_owner: false }, google, { isOwner: false }],
  ['a deleted one takes no events', { is_deleted: true, can_create: true }, google, { canCreate: false }],
  ['a Google role says who may write', { access_role: 'writer' }, google, { canCreate: true }],
  ['a Google reader', { access_role: 'reader' }, google, { canCreate: false }],
  [
    'what the server says goes before the role',
    { access_role: 'reader', can_create: true },
    google,
    { canCreate: true },
  ],
  ['the same role elsewhere says nothing', { access_role: 'reader' }, outlook, { canCreate: undefined }],
  ['a subscription that is hidden', { platform: 'ics', is_visible: false }, google, { isSelected: false }],
  ['a tick of a provider', { is_visible: false }, outlook, { isSelected: undefined }],
  [
    'a stated account',
    { account_id: 'x', platform: 'GMAIL' },
    outlook,
    { accountId: 'x', platform: 'google' },
  ],
] as const)('%s', (_words, row, owner, fields) => {
  // Apart from the id, the row has only the fields of its case, which is why the first case
  // expects the id 'c' as the name.
  const entry = parseCalendarEntry({ id: 'c', ...row }, owner)
  expect({ ...fields, ...entry }).toEqual({ ...entry, ...fields })
})

test('the calendars of IMAP accounts are added to those that the server lists', async () => {
  // Several parts are unreadable on purpose. The calendar without an id is dropped, the number
  // among the scope keys is no text, and 'native' becomes 'full' because only 'no_decline' is a
  // restriction.
  const readable = {
    id: 'gmail-a',
    color_write_capability: { status: 'ok', scope_keys: [1] },
    out_of_office: 'native',
    calendars: [{}],
  }
  const accounts = { status: 0, data: { accounts: [readable, {}], default_account_id: 'gmail-a' } }
  // The second calendar names no account, and it is absent from the expected list.
  const calendars = {
    status: 0,
    data: { calendars: [{ id: 'c', account_id: 'gmail-a' }, { id: 'homeless' }] },
  }
  // The API receives a function that looks up `roster` at each call, so assigning a new one later
  // changes the behaviour of the API already open.
  let roster: ImapCalendars['accounts'] = async () => [mailboxAccount]
  const { api, answerNext } = await openCalendarApi({ imapCalendars: mailboxes(() => roster()) })
  const readAll = async () => {
    answerNext(ACCOUNTS, accounts)
    answerNext(CALENDARS, calendars)
    answerNext(STATUS, { status: 0, data: { google: { connected: false }, outlook: false } })
    return [await api.listCalendarAccounts(), await api.listCalendars(), await api.getConnectionStatus()]
  }
  // Neither provider is connected, so `anyConnected` is true because of the mailbox. The plain
  // false for Outlook is expected back as an object with `connected: false`.
  const all = [
    {
      accounts: [
        {
          id: 'gmail-a',
          platform: 'google',
          calendars: [],
          colorWriteCapability: { status: 'ok' },
          outOfOffice: 'full',
        },
        mailboxAccount,
      ],
      defaultAccountId: 'gmail-a',
      sourcesConnected: true,
    },
    [{ id: 'c' }, mailboxCalendar],
    { anyConnected: true, google: { connected: false }, outlook: { connected: false } },
  ]
  expect(await readAll()).toMatchObject(all)
  // After an ordinary failure the result must be the same as before, since `cachedAccounts` still
  // knows the mailbox.
  roster = () => Promise.reject(new Error('no answer'))
  expect(await readAll()).toMatchObject(all)

  // A changed session is not covered by the cache: the account list must reject with this error.
  // The status below must still resolve, although the roster keeps failing, and its answer has no
  // `data` wrapper.
  roster = () => Promise.reject(new ImapCalendarSessionChangedError())
  answerNext(ACCOUNTS, accounts)
  await expect(api.listCalendarAccounts()).rejects.toThrow(ImapCalendarSessionChangedError)
  answerNext(STATUS, { status: 0, google: { connected: true } })
  expect(await api.getConnectionStatus()).toMatchObject({ anyConnected: true })
})

test.each([
  [['imap-b'], true],
  [[], false],
])(
  'after a start without the providers of the mailboxes %j a calendar counts as connected: %s',
  async (ids, anyConnected) => {
    // The roster fails and the cache is empty, which leaves `connectedAccountIds` as the only sign
    // of a mailbox. One id gives true, and none gives false because Google is not connected
    // either.
    const unread: ImapCalendars = {
      ...mailboxes(() => Promise.reject(new Error('no answer'))),
      connectedAccountIds: () => ids,
      cachedAccounts: () => [],
    }
    const { api, answerNext } = await openCalendarApi({ imapCalendars: unread })
    answerNext(STATUS, { status: 0, data: { google: { connected: false } } })
    expect(await api.getConnectionStatus()).toMatchObject({ anyConnected })
  },
)

test('a colour is read back as the provider has stored it, and a refusal is a result', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const change = { calendarId: 'a@b/c', accountId: 'gmail-a', color: '#123456' }
  // Each case holds the answer, the HTTP status and the expected result. The provider's '#16a765'
  // goes before the requested '#123456', which is used only when no provider colour is given. A
  // numeric status 0 means success but returns no colour. The last body says 'ok', so its error
  // must come from the status 502.
  const cases: [object, number, object][] = [
    [
      { status: 'ok', data: { color: '#123456', provider_response: { backgroundColor: '#16a765' } } },
      200,
      { status: 'ok', color: '#16a765' },
    ],
    [{ status: 'ok', data: { color: '#123456' } }, 200, { status: 'ok', color: '#123456' }],
    [
      { status: 'reconnect_required', message: 'Grant it' },
      200,
      { status: 'reconnect_required', message: 'Grant it' },
    ],
    [{ status: 'surprise' }, 200, { status: 'error' }],
    [{ status: 0, data: { color: '#123456' } }, 200, { status: 'ok' }],
    [{ status: -2, message: 'Bad colour' }, 200, { status: 'error', message: 'Bad colour' }],
    [{ detail: [] }, 422, { status: 'error' }],
    [{ status: 'ok' }, 502, { status: 'error' }],
  ]
  for (const [answer, httpStatus, result] of cases) {
    answerNext(COLOR, answer, httpStatus)
    // The answer is passed as the message, so that a failure shows which case it belongs to.
    expect(await api.updateCalendarColor(change), JSON.stringify(answer)).toEqual(result)
  }
  const [request] = backend.requests.to(COLOR)
  // The slash in 'a@b/c' must be encoded, or it would split the id into two path segments.
  expect(request?.path).toContain('/a%40b%2Fc/')
  expect(request?.json()).toEqual({ account_id: 'gmail-a', color: '#123456', foreground_color: null })
})
