/*
 * Tests who may use a team's agent, how the group chat of a meeting is opened and filled, and how
 * mail is forwarded into a channel. The first two tests use small objects in place of the services
 * and record what reaches them. The last two run against a mail backend, where the final one moves
 * an IMAP message first, so that the window still holds an outdated id. Opened pages are collected
 * in a list and no browser is started.
 */
import { expect, test } from 'vitest'
import { refreshAccounts } from '#main/mail/mailbox/accounts/listing.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { GroupMeeting, MeetingGroup } from '#shared/types/meeting-group.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { snoozeHandlers } from '../mail/changes/snooze-handlers.ts'
import { dezarudForwardHandlers } from '../mail/sending/dezarud-forward-handlers.ts'
import {
  type DezarudAgentServices,
  type MeetingGroupServices,
  meetingGroupHandlers,
  requireDezarudAgentFeature,
} from './dezarud-handlers.ts'

const environment = {
  getURL: (path: string) => `https://www.viriroro.example${path}`,
  deepLinkScheme: 'vedovud' as const,
}

/**
 * Returns the list together with the services that fill it, so a test can spread the object into
 * its handlers and read the pages afterwards.
 */
const openBrowser = () => {
  const pages: string[] = []
  return { pages, environment, shell: { openAddress: async (address: string) => void pages.push(address) } }
}

/**
 * Builds a user who may use everything unless told otherwise. The cast is needed because only the
 * few functions used by these tests exist.
 */
const userWith = ({ isDogfood = true, isWanted = true } = {}) =>
  ({
    userInfo: { getUserCenterInfo: async () => ({ isDogfood }), refresh: async () => null },
    config: {
      // One flag drives both settings, the one for group chats and the one for the agent, so
      // isWanted: false turns both off.
      getCalendarDezarudGroupChatEnabled: () => isWanted,
      getDogfoodPrefs: () => ({ 'vedovud-dezarud-agent-enabled': isWanted }),
    },
  }) as unknown as DezarudAgentServices & MeetingGroupServices

test("a team's agent runs conversations for internal users who want that, and those that it already runs", async () => {
  const dezarudTarget = { ownerId: 'o', agentId: 'a', serverId: 's', serverSlug: 'team' }
  // Only the project "running" has an inbox id, which marks a conversation that the agent already
  // runs.
  const dezarudService = {
    workspaceSnapshot: async (_target: unknown, projectId: string) =>
      projectId === 'running' ? { inbox_id: 'i' } : { inbox_id: '' },
  }
  // Turns a refusal into false, so that several cases can be compared in one list.
  const ask = (user: Parameters<typeof userWith>[0], projectId?: string) =>
    requireDezarudAgentFeature(
      { ...userWith(user), dezarudService },
      projectId ? { projectId, dezarudTarget } : {},
    ).then(
      () => true,
      () => false,
    )
  expect([await ask({}), await ask({ isDogfood: false }), await ask({ isWanted: false })]).toEqual([
    true,
    false,
    false,
  ])
  // The same external user may go on with the running conversation but may not start a new one.
  expect([await ask({ isDogfood: false }, 'running'), await ask({ isDogfood: false }, 'new')]).toEqual([
    true,
    false,
  ])
})

test('the group chat of a meeting opens only at its own address, and invalid requests never reach the team chat', async () => {
  const browser = openBrowser()
  // Records both creating and inviting, so an empty list proves that neither got through.
  const asked: unknown[] = []
  // Has no channel yet. The service reads this variable at each call, so assigning a new group
  // below changes what the handlers see.
  let group: MeetingGroup = { available: true, serverId: 's', workspaceSlug: 'a/b' }
  const dezarudService = {
    getCalendarGroup: async () => group,
    createCalendarGroup: async (...created: unknown[]) => {
      asked.push(created)
      return group
    },
    inviteCalendarGroupAttendees: async (...invited: unknown[]) => {
      asked.push(invited)
      return { invited: [], failed: [] }
    },
  }
  // All users share one service and one list of pages, so their effects are collected in the same
  // place.
  const handlersFor = (user?: Parameters<typeof userWith>[0]) =>
    meetingGroupHandlers({ ...userWith(user), ...browser, dezarudService })
  const handlers = handlersFor()
  const open = () => handlers.dezarudCalendarGroupOpen(WINDOW, { serverId: 's', icalUid: 'u' })
  const refusedWith = (message: string) => ({ success: false, error: { message } })

  // The group counts as available, but without a channel there is no address to open.
  expect(await open()).toEqual(refusedWith('calendar_group_unavailable'))
  // Both the slug "a/b" and the channel "c?" contain characters that would change the path. They
  // have to arrive as a%2Fb and c%3F.
  group = { ...group, channelId: 'c?' }
  await dataOf(open())
  expect(browser.pages).toEqual(['https://www.viriroro.example/dezarud/a%2Fb/channel/c%3F'])

  const event: GroupMeeting = {
    icalUid: 'u',
    eventId: 'e',
    source: 'google',
    accountId: undefined,
    title: ' Plan ',
    startTime: '2026-01-01',
    endTime: '2026-01-02',
    organizerEmail: undefined,
    attendeeEmails: ['a@b.example'],
  }
  // The cast lets malformed values past the type check, as they could come from a window.
  const create = (given: unknown) => handlers.dezarudCalendarGroupCreate(WINDOW, given as never)
  const invite = (emails: unknown) =>
    handlers.dezarudCalendarGroupInvite(WINDOW, { serverId: 's', channelId: 'c', emails: emails as string[] })
  // Each request has one defect: a list in place of an object, no event, an unknown source, a
  // title of 513 characters, a line break in the server id, no addresses, 501 addresses, a blank
  // address among valid ones, and a blank meeting id.
  const odd = [
    create([]),
    create({ serverId: 's' }),
    create({ serverId: 's', event: { ...event, source: 'ics' } }),
    create({ serverId: 's', event: { ...event, title: 'x'.repeat(513) } }),
    create({ serverId: 's\n', event }),
    invite([]),
    invite(Array.from({ length: 501 }, () => 'a@b.example')),
    invite(['a@b.example', ' ']),
    handlers.dezarudCalendarGroup(WINDOW, ' '),
  ]
  expect(await Promise.all(odd)).toEqual(odd.map(() => refusedWith('invalid_args')))
  // Either condition alone closes the feature. The meeting id is valid here, so the refusal can
  // only come from the user's rights.
  for (const closedTo of [{ isWanted: false }, { isDogfood: false }])
    expect(await handlersFor(closedTo).dezarudCalendarGroup(WINDOW, 'u')).toEqual(
      refusedWith('calendar_group_not_enabled'),
    )
  // Has to stand before the two valid calls, which fill the list.
  expect(asked).toEqual([])
  await dataOf(create({ serverId: 's', event }))
  await dataOf(invite(['a@b.example']))
  // The event arrives as it was given, including the spaces around its title.
  expect(asked).toEqual([
    ['s', event],
    ['s', 'c', ['a@b.example']],
  ])
})

test('a message is forwarded into a channel, which then opens, and a malformed request is refused', async () => {
  const { api, service, mail } = await openMailbox({ messagesPerMailbox: 0 })
  service.markSessionRestoreComplete()
  const browser = openBrowser()
  const handlers = dezarudForwardHandlers({ emailApi: api, mailService: service, ...browser })
  const gmail = mail.of('gmail')
  // A valid request, which the cases below vary in one point at a time.
  const forward = {
    accountId: gmail.accountId,
    messageId: gmail.deliver().id,
    channelId: 'design',
    idempotencyKey: 'key',
  }
  const send = (given: object) => handlers.forwardToDezarud(WINDOW, given as typeof forward)
  const openChannel = () =>
    handlers.openDezarudChannel(WINDOW, { workspaceSlug: 'team', channelId: 'design' })
  // The channel cannot be opened before something has been forwarded to it. The same call succeeds
  // at the end of the test.
  expect(await openChannel()).toMatchObject({ success: false })
  // A list, a channel id with a trailing space, a group given besides the channel, a caption of
  // 4001 characters, and an account email that is not an address.
  const odd = [
    [forward],
    { ...forward, channelId: 'design ' },
    { ...forward, groupId: 'g' },
    { ...forward, caption: 'x'.repeat(4001) },
    { ...forward, accountEmail: 'x' },
  ]
  for (const given of odd) expect(await send(given)).toMatchObject({ error: { message: 'invalid_args' } })
  // This request is well formed, so it gets past the check of its shape and fails at the account
  // lookup with another message.
  expect(await send({ ...forward, accountId: 'gmail-gone' })).toMatchObject({
    error: { message: 'account_not_registered' },
  })
  // An empty caption is allowed, unlike one that is too long.
  expect(await dataOf(send({ ...forward, caption: '' }))).toMatchObject({ channelId: 'design' })
  await dataOf(openChannel())
  expect(browser.pages).toEqual(['https://www.viriroro.example/dezarud/team/channel/design'])
})

test('an IMAP message that has moved since its window was opened is forwarded and unsubscribed by its new id', async () => {
  const { api, backend, call, accountId, mailbox, service, query, ...world } = await openImapMailCalls()
  // A second client puts the folder and the message on the server, and this device learns of them
  // only by updating.
  const other = await world.connectOtherClient()
  await other.mailboxCreate('Travel')
  await other.append('INBOX', plainMessage('Tickets'))
  await service.updateFolderManual(accountId, 'INBOX')
  await refreshAccounts(mailbox)
  // Asks the database anew at each call, so it gives the current id and not the one from the
  // start.
  const storedId = () => String(query('SELECT id FROM emails WHERE account_id = ?', accountId)[0])
  // Kept from before the move, as a window that was opened earlier would hold it.
  const messageId = storedId()
  const move = { accountId, emailId: messageId, folderId: 'INBOX', targetFolderId: 'Travel' }
  await dataOf(call.moveToFolder(move))
  // The new id is known only after the server has carried out the move.
  await world.untilSettled()
  // Checks the premise: if the id had stayed the same, the rest of the test would prove nothing.
  expect(storedId()).not.toBe(messageId)

  const handlers = dezarudForwardHandlers({ emailApi: api, mailService: service, ...openBrowser() })
  const forward = { accountId, messageId, channelId: 'design', idempotencyKey: 'key' }
  // The answer is not looked at, because only the request that reached the backend matters here.
  await handlers.forwardToDezarud(WINDOW, forward)
  const [request] = backend.requests.to('POST /api/vu-zodar/emails/forward-to-dezarud')
  // The handler was given the old id, so it must have found the new one itself.
  expect(JSON.parse(String(request?.body))).toMatchObject({ message_id: storedId() })

  // A window with just the one function that this call needs.
  const window = { isClosed: () => false } as PlatformWindow
  await snoozeHandlers({ emailApi: api, mailService: service }).unsubscribe(window, {
    accountId,
    emailId: messageId,
  })
  const [unsubscribing] = backend.requests.to('POST /api/vu-zodar/emails/unsubscribe')
  // Unsubscribing must translate the old id in the same way as forwarding does.
  expect(JSON.parse(String(unsubscribing?.body))).toMatchObject({ email_id: storedId() })
})
