/*
 * Drives adding and reconnecting of Gmail and Outlook accounts from the click to the listed
 * mailbox, against a local backend with a scripted browser and hand-moved clocks. A typical test
 * opens a world, starts an attempt with `addAccount`, has the consent page answer through
 * `consent`, and passes the resulting link to `follow`, unless the status poll is made to find the
 * answer first. It then compares what the world has gathered: outcomes told to the user, reported
 * results, pushed events and backend requests. Many tests hold a request back or move a clock to
 * force one order of events, so the order of their lines matters.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { connectMailbox, consentScript } from '#local-backend/oauth/consents.ts'
import {
  authBlockedAccountIds,
  registerTerminalAuthFailure,
} from '#main/mail-api/direct/auth-failure-gate.ts'
import { ADD_ACCOUNT_TIMEOUT_MS, AddAccountAttemptTracker } from '#main/session/bind/add-mailbox-attempt.ts'
import type { Account } from '#shared/types/account.ts'
import { answerConsent, startBind } from '#tests/support/bind-mailbox.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openAdding } from '#tests/support/mailbox/open-adding.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * Method and path in one string, because fault plans and the record of received requests are both
 * keyed by it.
 */
const START = 'POST /api/oauth/bind/start'
const COMPLETE = 'POST /api/oauth/bind/complete'
const USER_TOKEN = 'GET /api/personalization/get_installed_custom_tools'
const ACCOUNTS = 'GET /api/vu-zodar/mailbox/accounts'
const THREAD = 'POST /api/vu-zodar/mailbox/thread/messages'
const NEW_ADDRESS = 'mara@ellison-prints.example'
/**
 * A Gmail account's id is its platform, a hyphen and its address, so finding this id in the
 * mailbox means that the new account is listed.
 */
const NEW_ID = `gmail-${NEW_ADDRESS}`

type Adding = Awaited<ReturnType<typeof openAdding>>

/** Holds a request back. `reached` settles when it waits. */
const hold = ({ backend }: Adding, endpoint: `${'GET' | 'POST'} /${string}`) => {
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  // Counted before the fault is planned, so that `reached` waits for a new request and is not
  // satisfied by one from an earlier step of the same test.
  const earlier = backend.requests.to(endpoint).length
  // Only the next request waits. The test with two crossing clicks relies on this: its second
  // start is answered while the first is still held.
  backend.faults.plan(endpoint, { heldUntil })
  return { release, reached: () => waitFor(endpoint, () => backend.requests.to(endpoint).length > earlier) }
}

const refresh = ({ service }: Adding) => service.refreshAccountsFromServer({ force: true })

test('a link that comes twice binds once, and a first account is listed before the account list answers', async () => {
  const readLog = captureLog()
  const world = await openAdding()
  const { backend, mail, mailbox, events } = world
  // Without any mailbox left, and after a refresh that tells the service so, the new account
  // counts as the first, which the tracked event must say with `account_count: 1`. The loop walks
  // a copy, so disconnecting cannot disturb it.
  for (const { accountId } of [...mail.all]) mail.disconnect(accountId)
  await refresh(world)
  await world.addAccount('google')
  const link = await world.consent()
  const list = Promise.withResolvers<void>()
  // While the account list cannot answer, a new row can only come from the redeem itself. That is
  // why it must be marked `provisional` first and lose the mark once the list is let through.
  backend.faults.plan(ACCOUNTS, { heldUntil: list.promise }, 9)
  // Followed together, not one after the other, so that the second link arrives while the first is
  // still being handled. One redeem and one outcome must come of both.
  const followed = Promise.all([world.follow(link), world.follow(link)])
  await waitFor('the new row', () => mailbox.accounts.has(NEW_ID))
  expect(world.pushed('onAccountsUpdated').map(({ accounts }) => accounts)).toContainEqual([
    expect.objectContaining({ id: NEW_ID, provisional: true }),
  ])
  list.resolve()
  await followed

  expect(mailbox.accounts.get(NEW_ID)).not.toHaveProperty('provisional')
  expect([world.outcomes(), world.reported()]).toEqual([['ok'], ['succeeded deeplink', 'funnel true']])
  expect(events).toContainEqual(expect.objectContaining({ is_first_account: true, account_count: 1 }))
  expect(world.pushed('onAddAccountPending')).toEqual([{ provider: 'google' }, { provider: null }])
  expect(world.addingClock.armedDelays()).toEqual([])
  const redeems = backend.requests.to(COMPLETE)
  expect(redeems).toHaveLength(1)
  // The redeem body carries the claim and its verifier, and neither may show up in the log or in
  // tracked events. Every value of the body is searched for, so a new field holding an ordinary
  // word that the log also uses would fail here.
  const written = (await readLog()) + JSON.stringify(events)
  for (const secret of Object.values(redeems[0]?.json() as object)) expect(written).not.toContain(secret)
})

test('links that arrive while the poll redeems change nothing; a foreign claim among them is used up', async () => {
  const world = await openAdding()
  await world.addAccount('outlook')
  const link = await world.consent()
  // Held before the poll is poked, so the poll's redeem is certain to be under way when the two
  // links arrive.
  const redeem = hold(world, COMPLETE)
  world.service.pokeBindStatusPoll()
  await redeem.reached()
  await world.follow(link)
  await world.follow(
    `vedovud://oauth/bind?bind_code=foreign&client_ref=${link.searchParams.get('client_ref')}`,
  )
  redeem.release()
  await expect.poll(world.outcomes).toEqual(['ok'])
  expect(world.reported()).toEqual(['succeeded poll', 'funnel true'])
  // The array must match in length too: the genuine link has added no request of its own. The
  // foreign claim does reach the backend although it names the waiting attempt, but without that
  // attempt's verifier.
  expect(world.backend.requests.to(COMPLETE).map(request => request.json())).toMatchObject([
    { via: 'poll' },
    { bind_code: 'foreign', code_verifier: '' },
  ])
})

test('forged links bind nothing, and those that name no waiting attempt leave the real consent its way', async () => {
  const world = await openAdding()
  const { api, mail } = world
  // Started directly at the API, past the service, so the service holds no verifier for this
  // claim. The link also names no attempt, which is why a `client_ref` is appended further down.
  const foreignLink = async () => answerConsent((await startBind(api)).authorizeUrl, 'Allow')
  await world.follow(await foreignLink())
  await world.addAccount('google')
  await world.follow(await foreignLink())
  expect(world.pushed('onOauthReturn')).toEqual([
    expect.objectContaining({ errorCode: 'verifier_mismatch', retryAllowed: false }),
    { ok: false, cancelled: false, errorCode: 'bind_expired', provider: 'google', flow: 'mail_bind' },
  ])

  // The foreign link before was told as the failure of the waiting Google attempt, so a fresh one
  // is needed. The next two links name no waiting attempt and must leave this one able to take its
  // real consent.
  await world.addAccount('google')
  await world.follow(`${await foreignLink()}&client_ref=7`)
  await world.follow('vedovud://oauth/redirect?flow=mail_bind&success=true')
  // Backend and service are counted separately: both begin with three accounts and must still have
  // three.
  expect([mail.all.length, world.service.getAccountCount()]).toEqual([3, 3])
  const link = await world.consent()
  await world.follow(link)
  expect(world.mailbox.accounts.has(NEW_ID)).toBe(true)

  await world.addAccount('google')
  link.searchParams.set('client_ref', String(Number(link.searchParams.get('client_ref')) + 1))
  await world.follow(link)
  await world.follow(await world.consent())
  // Three mailboxes at the start and five now leave room for the two genuine consents, and none
  // for the old link with its raised `client_ref`.
  expect([mail.all.length, world.backend.requests.to(COMPLETE).length]).toEqual([5, 4])
})

test('a browser tab from before the last start does not spoil the attempt after it', async () => {
  // This second tracker, its clock a minute behind, mints the id that a tab left open from an
  // earlier run would carry.
  const clock = manualClock(Date.now() - 60_000)
  const earlier = new AddAccountAttemptTracker({ clock, onPendingChanged() {}, onTimeout() {} })
  const world = await openAdding()
  await world.addAccount('google')
  await world.follow(`vedovud://oauth/bind?bind_code=old&client_ref=${earlier.mintId()}`)
  await world.follow(await world.consent())
  expect([world.outcomes(), world.mailbox.accounts.has(NEW_ID)]).toEqual([['ok'], true])
})

test('an account whose redeem has worked is listed, and no failure told, also when the answer is lost', async () => {
  const world = await openAdding()
  await world.addAccount('google')
  const link = await world.consent()
  // The backend carries out the bind and then drops the answer, so the service sees a failure
  // although the account exists. The account list has to settle it: the success is reported as a
  // landing, and no outcome is announced.
  world.backend.faults.plan(COMPLETE, { drop: 'after-effect' })
  await world.follow(link)
  expect(world.mailbox.accounts.has(NEW_ID)).toBe(true)
  expect([world.outcomes(), world.reported()]).toEqual([[], ['succeeded landing', 'funnel true']])
  expect(world.pushed('onAddAccountPending').at(-1)).toEqual({ provider: null })
  expect(world.pushed('onAccountsChanged')).toHaveLength(1)
})

test('of two clicks whose answers cross only the later opens a page', async () => {
  const world = await openAdding()
  const start = hold(world, START)
  const first = world.addAccount('outlook')
  await start.reached()
  await world.addAccount('outlook')
  start.release()
  // The first click gets its start answer after the second has stored its flow. `arm` then refuses
  // it and the launch ends as superseded, without a page or a deadline, yet the caller is still
  // told success.
  expect([await first, world.browser.pages.length]).toEqual([{ success: true, data: true }, 1])
  await world.follow(await world.consent())
  expect([world.outcomes(), world.addingClock.armedDelays()]).toEqual([['ok'], []])
})

// `test.for` passes each row as one array instead of spreading it, so the callbacks take `row` and
// pick from it.
test.for([
  ['the bind', false],
  ['the older page', true],
] as const)('a link of %s that is back before the browser has opened leaves no deadline', async row => {
  const world = await openAdding()
  world.backend.store.of(consentScript).lacksBind = row[1]
  // The link is followed inside the opening, before `openExternal` has resolved. By then the flow
  // must already be stored, and `addAccount` must notice in `returnedAttempts` that the attempt is
  // over, or it would arm a deadline that nothing ends.
  world.browser.onOpen = async () => world.follow(await world.consent())
  await world.addAccount('google')
  expect([world.outcomes(), world.addingClock.armedDelays()]).toEqual([['ok'], []])
})

test.for(['link', 'poll'])('a decline that the %s reports first is announced once', async first => {
  const world = await openAdding()
  await world.addAccount('google')
  const link = await world.consent('Deny')
  if (first === 'poll') world.service.pokeBindStatusPoll()
  else await world.follow(link)
  await expect.poll(world.outcomes).toEqual(['cancelled'])
  // The same decline arrives a second time, after either the link or the poll has already told it.
  await world.follow(link)
  expect([world.outcomes(), world.reported()]).toEqual([['cancelled'], ['failed cancelled', 'funnel false']])
})

test('after the deadline a consent binds nothing, but a redeem that began before it has its own time', async () => {
  const world = await openAdding()
  const { addingClock, backend, mail } = world
  // Deadline and status poll share one clock, so advancing it also lets polls run. With the status
  // kept pending, the poll cannot find a consent, and the link remains the only way in.
  backend.faults.plan('GET /api/oauth/bind/status', { answer: ok({ stage: 'pending' }) }, 99)
  await world.addAccount('google')
  await addingClock.advance(ADD_ACCOUNT_TIMEOUT_MS)
  await world.follow(await world.consent())
  expect([world.outcomes(), mail.all.length]).toEqual([['timeout', 'verifier_mismatch'], 3])
  // The deadline has already closed the funnel for this attempt, so the late refusal is reported
  // as a failure but adds no second `funnel false`.
  expect(world.reported()).toEqual(['failed timeout', 'funnel false', 'failed verifier_mismatch'])

  await world.addAccount('google')
  // One millisecond short of the deadline. With the second advance the clock stands at twice the
  // timeout less 2 ms after the start, far past the original deadline, and the redeem that began
  // in time must still succeed.
  await addingClock.advance(ADD_ACCOUNT_TIMEOUT_MS - 1)
  const redeem = hold(world, COMPLETE)
  const followed = world.follow(await world.consent())
  await redeem.reached()
  await addingClock.advance(ADD_ACCOUNT_TIMEOUT_MS - 1)
  redeem.release()
  await followed
  expect(world.outcomes().slice(2)).toEqual(['ok'])
})

test('a deadline that passes while the page of the next attempt opens does not spoil that one', async () => {
  const world = await openAdding()
  await world.addAccount('google')
  // Set only after the first attempt has its page, so the clock jumps while the second page opens.
  // The second attempt's flow is stored by then but its deadline is not yet armed, so the one
  // timeout belongs to the first attempt.
  world.browser.onOpen = () => world.addingClock.advance(ADD_ACCOUNT_TIMEOUT_MS)
  await world.addAccount('google')
  await world.follow(await world.consent())
  expect([world.outcomes(), world.mailbox.accounts.has(NEW_ID)]).toEqual([['timeout', 'ok'], true])
})

// Rows with an endpoint sign out while that request is held; rows without one sign out once the
// page is open. The user token is fetched only on the older page, so its row needs a backend that
// lacks the bind.
test.for([
  ['the start', START, false],
  ['the user token', USER_TOKEN, true],
  ['the consent', undefined, false],
  ['the older page', undefined, true],
  ['the redeem', COMPLETE, false],
] as const)('a sign-out during the wait for %s leaves nothing to the next user', async row => {
  const [, endpoint, lacksBind] = row
  const world = await openAdding()
  world.backend.store.of(consentScript).lacksBind = lacksBind
  const held = endpoint && hold(world, endpoint)
  const added = world.addAccount('google')
  // A redeem starts only after a consent, so this row has to run the whole chain before there is
  // anything to hold.
  const waiting = endpoint === COMPLETE ? added.then(() => world.consent()).then(world.follow) : added
  await (held ? held.reached() : waiting)
  const pagesBefore = world.browser.pages.length
  // The next user is signed in before the held answer is released, so the late answer meets a
  // different session. It must open no page, list no account, report nothing and arm no timer for
  // that user.
  await world.service.close()
  await world.open('next user')
  held?.release()
  await waiting
  if (!held) await world.follow(await world.consent())
  expect([world.outcomes(), world.reported(), world.addingClock.armedDelays()]).toEqual([[], [], []])
  expect([world.browser.pages.length, world.mailbox.accounts.has(NEW_ID)]).toEqual([pagesBefore, false])
})

test.for([
  ['Allow', false, ['ok']],
  ['Deny', false, []],
  ['Allow', true, ['ok']],
] as const)('a mailbox that appears first reports the success: %s, older page %s', async row => {
  const [choice, lacksBind, outcomes] = row
  const world = await openAdding()
  world.backend.store.of(consentScript).lacksBind = lacksBind
  await world.addAccount('google')
  // A new mailbox of another provider does not end the Google attempt, so nothing may be reported
  // until the Google one appears.
  connectMailbox(world.backend.store, 'microsoft', 'other@harbour-trust.example')
  await refresh(world)
  expect(world.reported()).toEqual([])
  connectMailbox(world.backend.store, 'google', NEW_ADDRESS)
  await refresh(world)
  expect(world.pushed('onAddAccountPending').at(-1)).toEqual({ provider: null })
  await world.follow(await world.consent(choice))
  // The success was reported when the mailbox appeared. A later Allow is still announced but not
  // reported again, and a later Deny is kept silent, since the account is there.
  expect([world.outcomes(), world.reported()]).toEqual([outcomes, ['succeeded landing', 'funnel true']])
})

test('an account that recovers by itself ends the wait, but the refusal of its reconnect is still announced', async () => {
  const world = await openAdding()
  const { store } = world.backend
  const { accountId } = world.mail.of('outlook')
  store.of(accountTroubles).set(accountId, { needsReauth: true })
  await refresh(world)
  await world.addAccount('outlook', { reconnectAccountId: accountId })
  store.of(accountTroubles).clear()
  await refresh(world)
  // Recovery clears the pending state, but it is not reported as a success of the attempt.
  expect([world.pushed('onAddAccountPending').at(-1), world.reported()]).toEqual([{ provider: null }, []])
  // Set while the consent page is still open, so the refusal comes after the wait has ended and
  // must be announced all the same.
  store.of(consentScript).refusal = 'mailbox_hosted_elsewhere'
  await world.follow(await world.consent())
  expect(world.pushed('onOauthReturn')).toMatchObject([
    { errorCode: 'mailbox_hosted_elsewhere', mailProvider: 'google', reconnectAccountId: accountId },
  ])
})

test('a reconnected account works, however often its old sign-in was refused during the consent', async () => {
  const world = await openAdding()
  const { accountId, owner } = world.mail.of('outlook')
  const [shared, untouched] = ['outlook-team', world.mail.of('gmail').accountId]
  const registered = world.service.listKnownAccounts()
  // A copy of the Outlook account under another id and address, registered as shared by that
  // owner. It depends on the owner's sign-in, so reconnecting the owner must unblock it as well.
  const team = { ...world.mailbox.accounts.get(accountId), id: shared, email: 'team@x.example' } as Account
  const sharedOwnerEmail = owner.address
  world.service.registerAccounts([...registered, { ...team, isShared: true, sharedOwnerEmail }])
  await world.addAccount('outlook', { reconnectAccountId: accountId })
  // Registered after the attempt has begun, as requests with the old sign-in would do. The Gmail
  // id is the control: reconnecting Outlook must leave it blocked.
  for (const id of [accountId, shared, untouched]) registerTerminalAuthFailure(id, 'needs_reauth')
  await world.follow(await world.consent())
  expect(authBlockedAccountIds()).toEqual([untouched])
  expect(world.mailbox.accounts.get(accountId)?.needsReauth).toBe(false)
})

test('an account that is added brings its mail at once', async () => {
  // With long polling off, the mail can only come from a sync that the adding itself sets off.
  const world = await openAdding({ messagesPerMailbox: 20, longPollOptions: { enabled: false } })
  await world.addAccount('google')
  await world.follow(await world.consent())
  await expect.poll(() => world.query('SELECT id FROM emails WHERE account_id = ?', NEW_ID)).not.toEqual([])
})

test('a reconnected account brings at once what it has missed', async () => {
  const world = await openAdding({ longPollOptions: { enabled: false } })
  const outlook = world.mail.of('outlook')
  const { accountId } = outlook
  world.backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  await refresh(world)
  await world.addAccount('outlook', { reconnectAccountId: accountId })
  // Delivered between the click and the consent, so only a sync after the reconnect can bring it.
  const { id } = outlook.deliver()
  await world.follow(await world.consent())
  await expect.poll(() => world.stores().storage.getEmail(id)).toMatchObject({ id })
})

test('a reconnected account gets its texts at once for a time without a network', async () => {
  const world = await openAdding({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { backend, mail, prefetchClock, query } = world
  const { accountId } = mail.of('outlook')
  await world.addAccount('outlook', { reconnectAccountId: accountId })
  // From here the backend refuses the account's texts. The row is then stored by hand without a
  // body, so there is one known message whose text is missing.
  backend.store.of(accountTroubles).set(accountId, { isGrantRevoked: true })
  const { id, threadId } = mail.of('outlook').deliver()
  const row = { id, threadId, accountId, date: new Date().toISOString(), folderId: 'none' }
  await world.stores().storage.setEmails([row])
  const drain = async () => {
    await prefetchClock.advance(2000)
    // True once the text has been asked for and no further try is scheduled. The first poll thus
    // proves that prefetching has given up with `has_full_body` at 0, and only the reconnect can
    // set it going again.
    const answered = backend.requests.to(THREAD).length > 0 && prefetchClock.armedDelays().length === 0
    return [answered, query('SELECT has_full_body FROM emails WHERE id = ?', id)[0]]
  }
  await expect.poll(drain).toEqual([true, 0])
  await world.follow(await world.consent())
  await expect.poll(drain).toEqual([true, 1])
})

test('a reconnect asks for exactly its mailbox, or for the owner of a shared one', async () => {
  const world = await openAdding()
  const { backend, browser, mail, service } = world
  const owner = world.mailbox.accounts.get(mail.of('outlook').accountId)
  if (!owner) throw new Error('No Outlook account')
  const shared = { ...owner, id: 'outlook-team', email: 'team@x.example', isShared: true }
  service.registerAccounts([
    owner,
    { ...shared, sharedOwnerEmail: owner.email.toUpperCase() },
    { ...shared, id: 'outlook-orphan', sharedOwnerEmail: 'gone@x.example' },
  ])
  // The hint loses to the reconnect target. For the shared mailbox that target is its owner, found
  // although the owner's address is registered in capitals, so both fields carry the owner's
  // address.
  await world.addAccount('outlook', { reconnectAccountId: shared.id, loginHint: 'other@x.example' })
  expect(backend.requests.to(START)[0]?.json()).toMatchObject({
    target_email: owner.email,
    login_hint: owner.email,
  })

  // This answer lacks the promise that the target address is enforced. The first three rows fail
  // while the target is looked up, before any request, so the planned answer is still there for
  // the fourth, which must refuse to open a page.
  backend.faults.plan(START, { answer: ok({ bind_token: 't', authorize_url: 'https://x.example' }) })
  for (const [provider, reconnectAccountId, code] of [
    ['outlook', 'outlook-orphan', 'reconnect-target-unavailable'],
    ['outlook', 'outlook-unknown', 'reconnect-target-unavailable'],
    ['google', owner.id, 'reconnect-target-unavailable'],
    ['outlook', owner.id, 'reconnect-unsupported'],
  ])
    expect(await world.addAccount(provider, { reconnectAccountId })).toMatchObject({ error: { code } })
  expect(browser.pages).toHaveLength(1)
})

test.for([
  ['lacks the bind', { answer: json({}, 404) }, 'reconnect-unsupported'],
  ['fails', { answer: json({}, 500) }, undefined],
  ['hangs up', { drop: 'before-effect' }, undefined],
] as const)('a backend that %s adds through the older page, and reconnects nothing', async row => {
  const [, fault, code] = row
  const world = await openAdding()
  world.backend.faults.plan(START, fault, 9)
  // A reconnect never falls back, because the older page is not given the address that must be
  // bound. The same fault lets a plain add continue there.
  const reconnect = await world.addAccount('google', { reconnectAccountId: world.mail.of('gmail').accountId })
  expect(reconnect).toMatchObject({ success: false, ...(code && { error: { code } }) })
  expect(world.browser.pages).toEqual([])

  // A hint that is no address is dropped, and a Google attempt without a hint must ask for the
  // account chooser.
  await world.addAccount('google', { loginHint: 'no address' })
  expect(world.browser.pages).toEqual([expect.stringContaining('&force_account_selection=1')])
  await world.follow(await world.consent())
  expect(world.mailbox.accounts.has(NEW_ID)).toBe(true)
  expect([world.reported(), world.addingClock.armedDelays()]).toEqual([
    ['succeeded deeplink', 'funnel true'],
    [],
  ])
})

test('a refused start opens no page, and a browser that does not open leaves no verifier', async () => {
  const world = await openAdding()
  // A 403 is a refusal, not an outage, so the older page is not tried.
  world.backend.faults.plan(START, { answer: json({ error: 'forbidden' }, 403) })
  expect([(await world.addAccount('google')).success, world.browser.pages]).toEqual([false, []])
  // The opening fails after the flow has been stored, so the flow has to be cleared again. The
  // error leaves `addAccount` before a deadline is armed.
  world.browser.onOpen = () => Promise.reject(new Error('No browser'))
  expect(await world.addAccount('google')).toMatchObject({ error: { message: 'No browser' } })
  expect([world.mailbox.adding.bindFlow.pending, world.addingClock.armedDelays()]).toEqual([null, []])
})

test('bound addresses that are known get no second row, and a list that lacks the others keeps them', async () => {
  const { service, mail } = await openAdding()
  const accounts = [mail.of('gmail').owner.address.toUpperCase(), ' new@x.example ', 'NEW@x.example', ' ']
  await service.registerBoundAccountsAndRefresh({ platform: 'gmail', accounts }, 'oauth-bind')
  expect(service.listKnownAccounts().slice(3)).toMatchObject([{ id: 'gmail-new@x.example' }])
})
