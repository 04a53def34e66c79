/*
 * Checks when refusals block an account, what the user is told, and which account lists lift the
 * block again. The block is kept by the auth failure gate under the account's id, while the
 * mailbox holds the needsReauth flag that the windows see; the two can differ, so several tests
 * read both. Troubles set at the backend make requests fail, and a refresh then brings the list
 * that lifts the block or leaves it.
 */
import { expect, test } from 'vitest'
import { dropAccount } from '#local-backend/mail/accounts.ts'
import {
  type AuthBlockReason,
  isAccountAuthBlocked,
  registerAuthFailure,
  registerTerminalAuthFailure,
} from '#main/mail-api/direct/auth-failure-gate.ts'
import { ACCOUNTS_ROUTE, openAccounts } from '#tests/support/mailbox/open-accounts.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { clearAuthFailuresForAccount } from './revival.ts'

const openRefused = async () => {
  const opened = await openAccounts()
  const { accountId } = opened.gmail
  return {
    ...opened,
    accountId,
    // The calls run one after another, so each refusal is counted before the next begins. A
    // blocked account rejects too, without a request.
    async refuse(times: number): Promise<void> {
      for (let count = 0; count < times; count++)
        await expect(opened.api.listEmails({ accountId, folderId: 'INBOX' })).rejects.toThrow()
    },
    isFlagged: (id = accountId) => opened.mailbox.accounts.get(id)?.needsReauth,
    // Counts requests whose body names the account. Fetching the account list does not add to it,
    // so a refresh leaves the number unchanged.
    countRequests: () =>
      opened.backend.requests.all.filter(({ body }) => String(body).includes(accountId)).length,
  }
}

test('three refusals prompt once and stop this account alone; its change waits for the reconnect', async () => {
  const world = await openRefused()
  const { accountId, gmail, outlook, mailbox, troubles, pushed, refuse, isFlagged, countRequests } = world
  troubles.set(accountId, { isGrantRevoked: true })
  await refuse(2)
  expect(pushed('onOpsReauthNeeded')).toEqual([])
  await refuse(1)
  const shown = pushed('onAccountsUpdated').at(-1)?.accounts
  expect(shown?.find(({ id }) => id === accountId)?.needsReauth).toBe(true)
  const requestCount = countRequests()
  expect(requestCount).toBeGreaterThanOrEqual(3)

  const message = gmail.messages.find(({ id, starred }) => !starred && world.mailOf(accountId).includes(id))
  const emailId = message?.id ?? ''
  // The change is made while the account is blocked, so it can only be queued.
  await world.stores().opsService.toggleStar({ accountId, emailId, isStarred: true })
  await refuse(2)
  await world.refresh()
  const arrived = outlook.deliver({})
  await world.syncInbox(outlook.accountId)
  expect(world.mailOf(outlook.accountId)).toContain(arrived.id)
  // An unchanged count shows three things at once: the star was not sent, the two further reads
  // ended on this device, and the refresh did not set the account going again.
  expect([isFlagged(), countRequests()]).toEqual([true, requestCount])
  expect(pushed('onOpsReauthNeeded')).toMatchObject([{ accountId, blockReason: 'needs_reauth' }])

  clearAuthFailuresForAccount(mailbox, accountId)
  // Lifting the block clears the flag at once, but the star has not reached the provider yet.
  expect([isFlagged(), gmail.find(emailId)?.starred]).toEqual([false, false])
  troubles.clear()
  await world.refresh('oauth-bind')
  await waitFor('the change to leave', () => gmail.find(emailId)?.starred)

  // Counting starts afresh after the reconnect: three more refusals bring the second prompt, and
  // no more than that.
  troubles.set(accountId, { isGrantRevoked: true })
  await refuse(3)
  expect(pushed('onOpsReauthNeeded')).toHaveLength(2)
})

test('a tenant’s block is told once and never asks for a new sign-in', async () => {
  const { accountId, troubles, pushed, refuse, refresh, isFlagged, api } = await openRefused()
  troubles.set(accountId, { isTenantBlocked: true })
  await refuse(4)
  // Reports the account once more by the direct way, which must neither repeat the notice nor
  // replace its reason.
  api._onNeedsReauth(accountId)
  await refresh()
  expect(pushed('onOpsReauthNeeded')).toMatchObject([{ blockReason: 'tenant_resource_disabled' }])
  // Blocked but not flagged: a new sign-in would not help against the tenant's setting, so none is
  // offered.
  expect([isFlagged(), isAccountAuthBlocked(accountId)]).toEqual([false, true])
})

test('an account that is gone leaves the registry once, and its mail stays until a list lacks it', async () => {
  const { accountId, backend, mailbox, pushed, refuse, mailOf, settle, api } = await openRefused()
  const mail = mailOf(accountId)
  const list = Promise.withResolvers<void>()
  // Holding the list back separates the two steps: the refusal takes the account out of the
  // registry, and only the list that lacks it removes the mail.
  backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: list.promise })
  dropAccount(backend.store, accountId)
  await refuse(1)
  api._onNeedsReauth(accountId)
  expect(pushed('onOpsReauthNeeded')).toMatchObject([{ accountId, blockReason: 'account_removed' }])
  expect(pushed('onAccountsChanged')).toHaveLength(1)
  expect([mailbox.accounts.has(accountId), mailOf(accountId)]).toEqual([false, mail])
  list.resolve()
  await settle()
  expect(mailOf(accountId)).toEqual([])
})

test('an account that another device removes and adds again at once continues to work here', async () => {
  const { accountId, mail, refuse, settle, refresh, isFlagged } = await openRefused()
  mail.disconnect(accountId)
  await refuse(3)
  await settle()
  mail.reconnect(accountId)
  await refresh()
  expect([isFlagged(), isAccountAuthBlocked(accountId)]).toEqual([false, false])
})

/**
 * The day must have a single digit, as the zero before it is fixed.
 */
const validatedOn = (day: number) => ({ last_validated_at: `2026-01-0${day}T00:00:00Z` })

test.each<[AuthBlockReason, 'gmail' | 'imap', readonly string[]]>([
  ['needs_reauth', 'gmail', ['new sign-in']],
  ['tenant_resource_disabled', 'gmail', []],
  ['account_not_connected', 'gmail', ['bind', 'return', 'validated return']],
  ['account_removed', 'gmail', ['bind', 'return', 'validated return']],
  ['needs_reauth', 'imap', ['validation', 'validated return']],
  ['account_not_connected', 'imap', ['bind', 'validated return']],
  ['account_removed', 'imap', ['validated return']],
])('a block for %s on %s is lifted by %j, and by no other list', async (reason, platform, expected) => {
  const world = await openAccounts()
  const { accountId } = world[platform]
  // This trouble keeps the backend from proving the IMAP login by itself.
  world.troubles.set(accountId, { needsReauth: true })
  world.backend.faults.plan(
    'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/verify',
    { drop: 'before-effect' },
    Infinity,
  )
  // Refreshes once with the account's row altered; null leaves the row out. The given fields come
  // last, so they can override needs_reauth.
  const list = async (fields: object | null, why?: string) => {
    const stop = world.listWith({ [accountId]: fields && { needs_reauth: false, ...fields } })
    await world.refresh(why)
    stop()
  }
  const events = {
    'plain list': () => list(validatedOn(1)),
    'new sign-in': () => list({ ...validatedOn(1), needs_reauth: true }).then(() => list(validatedOn(1))),
    bind: () => list(validatedOn(1), 'oauth-bind'),
    return: () => list(null).then(() => list(validatedOn(1))),
    // Day 2 is later than the day 1 of all lists before it. The event after this one needs day 3,
    // because day 2 has been seen by then.
    validation: () => list(validatedOn(2)),
    'validated return': () => list(null).then(() => list(validatedOn(3))),
  }
  // Gives the later lists something to be compared with, so that the plain list brings no news.
  await list(validatedOn(1))
  const lifting: string[] = []
  for (const [name, happen] of Object.entries(events)) {
    // Blocks anew for each event, since the one before may have lifted the block.
    registerTerminalAuthFailure(accountId, reason)
    await happen()
    if (isAccountAuthBlocked(accountId)) continue
    lifting.push(name)
    expect(world.mailbox.accounts.get(accountId)?.needsReauth).toBe(false)
    // Only a sign-in that was mended elsewhere is on probation.
    expect(registerAuthFailure(accountId)).toBe(reason === 'needs_reauth')
  }
  // The order counts as well and is that of the events above. For needs_reauth on imap, day 2
  // after day 1 lifts the block, then day 3 after an absence.
  expect(lifting).toEqual(expected)
})

test('a list that was asked for before the bind lifts nothing; the bind’s own does', async () => {
  const { accountId, service, backend, settle } = await openRefused()
  registerTerminalAuthFailure(accountId, 'account_not_connected')
  const earlier = service.refreshAccountsFromServer({ force: true })
  const bindList = Promise.withResolvers<void>()
  // The first plan changes nothing and is used up by the earlier request, so that the hold below
  // meets the bind's own.
  backend.faults.plan(ACCOUNTS_ROUTE, {})
  backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: bindList.promise })
  void service.refreshAccountsFromServer({ force: true, reason: 'oauth-bind' })
  await earlier
  // The earlier list does show the account, but it may describe the time before the bind.
  expect(isAccountAuthBlocked(accountId)).toBe(true)
  bindList.resolve()
  await settle()
  expect(isAccountAuthBlocked(accountId)).toBe(false)
})
