/*
 * Checks the sharing of calendars from the request to the parsed result. The first three tests
 * work against the data of the local backend, whose store they read or change to set up a case.
 * The last two queue answers by hand, to show how incomplete or refused replies are read. Steps
 * within a test build on each other: a share has to exist before it can be changed or revoked.
 */
import { expect, test } from 'vitest'
import { accountTroubles, missingPermissions } from '#local-backend/mail/accounts.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const LIST = 'GET /api/ai-calendar/sharing/permissions'
const SHARE = 'POST /api/ai-calendar/sharing/permissions'
const REVOKE = 'DELETE /api/ai-calendar/sharing/permissions/{id}'

// The two providers differ in the roles they allow: only Outlook has limitedRead.
test.each([
  ['gmail', 'google', ['freeBusyRead', 'read', 'write']],
  ['outlook', 'outlook', ['freeBusyRead', 'limitedRead', 'read', 'write']],
] as const)(
  'a share of the %s calendar can be read back, changed and revoked',
  async (box, platform, roles) => {
    const { api, backend } = await openCalendarApi()
    const accountEmail = backend.store.of(mailboxes).of(box).owner.address
    const email = 'new.person@elsewhere.example'
    // Fetches the list anew on each call, so a comparison shows what the backend has stored and
    // not what the last change returned. Undefined means that the entry is gone.
    const read = async () => {
      const list = await api.listSharingPermissions({ accountEmail })
      expect(list).toMatchObject({ accountEmail, platform, editable: true })
      return list.permissions.find(permission => permission.email === email)
    }
    const { permission } = await api.shareCalendar({ email, role: 'read', accountEmail })
    expect(permission).toMatchObject({
      role: 'read',
      isRemovable: true,
      isInsideOrganization: false,
      allowedRoles: roles,
    })
    expect(await read()).toEqual(permission)

    const change = { permissionId: permission.id, role: 'write', accountEmail } as const
    expect((await api.updateSharingPermission(change)).permission.role).toBe('write')
    // Apart from the role nothing may change, not even the id, which the revocation below still
    // uses.
    expect(await read()).toEqual({ ...permission, role: 'write' })

    await api.revokeSharingPermission({ permissionId: permission.id, accountEmail })
    expect(await read()).toBeUndefined()
    await expect(api.revokeSharingPermission({ permissionId: permission.id })).rejects.toThrow('no longer')
  },
)

test('the share for the whole organisation can be changed, but not revoked', async () => {
  const { api } = await openCalendarApi()
  const findRow = async () =>
    (await api.listSharingPermissions()).permissions.find(({ isOrgDefault }) => isOrgDefault)
  // The row is found by its flag, because it has no email to search for.
  const row = await findRow()
  const permissionId = row?.id ?? ''
  expect(row).toMatchObject({ email: null, isRemovable: false, isInsideOrganization: true })
  expect(row?.allowedRoles[0]).toBe('none')
  // The refusal comes with a code. Taking the access away is done with the role "none" instead,
  // after which the row is still listed.
  await expect(api.revokeSharingPermission({ permissionId })).rejects.toMatchObject({ code: 'not_removable' })
  await api.updateSharingPermission({ permissionId, role: 'none' })
  expect(await findRow()).toEqual({ ...row, role: 'none' })
})

test('the window is told why there is no list', async () => {
  const { api, backend } = await openCalendarApi()
  const { accountId, owner } = backend.store.of(mailboxes).of('gmail')
  const list = (accountEmail: string) => api.listSharingPermissions({ accountEmail })
  await expect(list('nobody@x.example')).rejects.toMatchObject({ code: 'no_calendar_account' })
  // The troubles add up: the account still needs a new login when the permission is removed below.
  // The last expectation therefore also shows that a missing permission is reported first.
  backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  await expect(list(owner.address)).rejects.toMatchObject({ code: 'reconnect_required' })
  backend.store.of(missingPermissions).set(accountId, ['calendar'])
  await expect(list(owner.address)).rejects.toMatchObject({ code: 'missing_scope' })
})

test('missing fields of the server are read cautiously', async () => {
  const { api, answerNext } = await openCalendarApi()
  // "Reader" becomes read, "owner" becomes write and "None" becomes none. "bogus", the empty text
  // and the number are left out, which gives three roles in the order sent.
  const allowed_roles = ['Reader', 'owner', 'bogus', 'None', '', 7]
  // The last two entries are dropped, one for its missing id and one because it is no object. "
  // WRITER " is still recognised after trimming.
  const permissions = [
    { id: 'a', role: ' WRITER ', allowed_roles },
    { id: 'b', role: 'emperor', email: '', is_removable: false, is_org_default: 'yes' },
    { role: 'read', email: 'without@id.example' },
    null,
  ]
  // The text "true" is not the boolean, so the list counts as read-only.
  answerNext(LIST, { status: 0, data: { permissions, platform: 'Gmail', editable: 'true' } })
  // The text "yes" does not make an entry the organisation's default. `isRemovable` is not listed
  // here because it is the one flag that is true when missing.
  const unsaid = { email: null, name: null, isOrgDefault: false, isInsideOrganization: false }
  expect(await api.listSharingPermissions()).toEqual({
    accountEmail: '',
    platform: 'google',
    editable: false,
    permissions: [
      { ...unsaid, id: 'a', role: 'write', isRemovable: true, allowedRoles: ['read', 'write', 'none'] },
      { ...unsaid, id: 'b', role: 'none', isRemovable: false, allowedRoles: [] },
    ],
  })
  answerNext(LIST, { status: 0, data: { platform: 'caldav' } })
  expect(await api.listSharingPermissions()).toMatchObject({ platform: null, permissions: [] })
})

test('a change whose answer lacks the changed entry has failed, and no log line names a person', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const readLog = captureLog()
  // The server reports success, but the entry has no id and cannot be used for later changes.
  answerNext(SHARE, { status: 0, data: { permission: { role: 'read' } } })
  await expect(api.shareCalendar({ email: 'ada@x.example', role: 'read' })).rejects.toMatchObject({
    message: 'shareCalendar: server returned no permission entry',
    status: -1,
  })
  expect(backend.requests.to(SHARE)[0]?.json()).toEqual({ email: 'ada@x.example', role: 'read' })

  answerNext(REVOKE, { status: -3, error_code: 'forbidden', message: 'Not yours' })
  // Each of these signs would alter the address if it were not encoded: "/" starts a new segment,
  // "?" a query and "#" a fragment.
  const strangeId = 'AAMk/+= ?#'
  await expect(api.revokeSharingPermission({ permissionId: strangeId })).rejects.toMatchObject({
    status: -3,
    code: 'forbidden',
  })
  // Without an account, the deletion has neither a query nor a body.
  const [revoked] = backend.requests.to(REVOKE)
  expect([revoked?.path, `${revoked?.query}`, revoked?.body.length]).toEqual([
    `/api/ai-calendar/sharing/permissions/${encodeURIComponent(strangeId)}`,
    '',
    0,
  ])
  // This list comes from the local backend, so the log also gets a line about an account.
  await api.listSharingPermissions()
  const log = await readLog()
  expect(log).toContain('sharing_permissions')
  // Looking for "@" covers the guest above as well as the owner of the account.
  expect(log).not.toContain('@')
})
