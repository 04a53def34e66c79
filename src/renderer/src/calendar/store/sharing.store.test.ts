/*
 * Opens the calendar store on a local backend and checks the list of people who may see an
 * account's calendar. `openSharing` prepares each test with the addresses of both accounts and a
 * short form of the list. The first test makes changes one after another. The others hold answers
 * back with `holdNext` and release them after a switch of account or a sign-out, which fixes the
 * order in which overlapping requests end.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'

const openSharing = async () => {
  const opened = await openCalendar()
  const { calendar, world } = opened
  const [gmail, outlook] = (['gmail', 'outlook'] as const).map(
    provider => world.backend.store.of(mailboxes).of(provider).owner.address,
  )
  await calendar.refreshCalendarAccounts()
  return {
    ...opened,
    gmail: gmail ?? '',
    outlook: outlook ?? '',
    // Reads the list anew at each call. An entry without an address, such as the one for the whole
    // organisation, appears as "everybody".
    people: () => calendar.sharingPermissions.map(({ email, role }) => `${email ?? 'everybody'} ${role}`),
  }
}

test('a calendar can be shared with more people, with other roles, and no longer', async () => {
  const { calendar, main, outlook, people } = await openSharing()
  await calendar.loadSharingPermissions(outlook)
  const first = people()
  expect(first[0]).toBe('everybody freeBusyRead')
  expect(calendar).toMatchObject({ sharingPlatform: 'outlook', sharingAccountEmail: outlook })

  // The address is stored trimmed and in lower case, so the second call finds the same person: the
  // list gains one entry, with the role "write", not two.
  expect(await calendar.shareCalendarWith('  Nina@Example.com ', 'read')).toBeNull()
  expect(await calendar.shareCalendarWith('nina@example.com', 'write')).toBeNull()
  expect(people()).toEqual([...first, 'nina@example.com write'])
  const [everybody, ...others] = calendar.sharingPermissions
  expect(await calendar.updateSharingRole(everybody?.id ?? '', 'none')).toBeNull()
  expect(await calendar.revokeSharing(others.at(-1)?.id ?? '')).toBeNull()
  const changed = ['everybody none', ...first.slice(1)]
  expect(people()).toEqual(changed)
  // Loading again proves that the server has kept the changes, not just the list in the store.
  await calendar.loadSharingPermissions(outlook)
  expect(people()).toEqual(changed)

  // An address without an @ is refused before any request goes out, so the number of calls stays
  // the same.
  const requests = main.calendar.callsOf('shareCalendar').length
  expect(await calendar.shareCalendarWith('nina', 'read')).toBe('invalid_email')
  expect(main.calendar.callsOf('shareCalendar')).toHaveLength(requests)
  expect(await calendar.revokeSharing('gone')).toBe('permission_not_found')
  expect(people()).toEqual(changed)
})

test("the list shows only people who may see the opened account's calendar", async () => {
  const { calendar, main, gmail, outlook, people } = await openSharing()
  await calendar.loadSharingPermissions(outlook)
  const [, colleague] = calendar.sharingPermissions
  // Both changes go out while the Outlook account is open. Their answers are held until the Gmail
  // list shows.
  const held = (['shareCalendar', 'revokeSharingPermission'] as const).map(operation =>
    main.calendar.holdNext(operation),
  )
  const changes = [
    calendar.shareCalendarWith('nina@example.com', 'read'),
    calendar.revokeSharing(colleague?.id ?? ''),
  ]
  await Promise.all(held.map(({ answered }) => answered))
  // This load of the Outlook list is overtaken by the Gmail one and must neither replace its list
  // nor its account.
  const slow = main.calendar.holdNext('listSharingPermissions')
  const overtaken = calendar.loadSharingPermissions(outlook)
  await slow.answered
  await calendar.loadSharingPermissions(gmail)
  const own = people()
  for (const { release } of [...held, slow]) release()
  // Null means that the server has accepted the change, even though the list on screen was left
  // alone.
  expect(await Promise.all(changes)).toEqual([null, null])
  await overtaken
  expect(people()).toEqual(own)
  expect(calendar).toMatchObject({
    sharingPlatform: 'google',
    sharingAccountEmail: gmail,
    sharingLoading: false,
  })
  expect(own).not.toContain('nina@example.com read')
  await calendar.loadSharingPermissions(outlook)
  expect(people()).toContain('nina@example.com read')
})

test('a list that cannot be loaded says why, and is not shown to the next user', async () => {
  const { calendar, main, gmail } = await openSharing()
  await calendar.loadSharingPermissions(gmail)
  const shown = calendar.sharingPermissions
  await calendar.loadSharingPermissions('stranger@example.com')
  expect([calendar.sharingError, calendar.sharingPermissions]).toEqual(['no_calendar_account', shown])
  // A rejected call brings no code, so the general one for a failed load is reported.
  main.calendar.intercept('listSharingPermissions', () => Promise.reject(new Error('Broken')))
  await calendar.loadSharingPermissions(gmail)
  expect(calendar.sharingError).toBe('sharing_fetch_failed')

  // The sign-out comes between the server's answer and its arrival in the store, which must then
  // stay empty.
  const held = main.calendar.holdNext('shareCalendar')
  const late = calendar.shareCalendarWith('nina@example.com', 'read')
  await held.answered
  main.signOut()
  held.release()
  await late
  expect(calendar).toMatchObject({ sharingPermissions: [], sharingAccountEmail: null, sharingError: null })
})
