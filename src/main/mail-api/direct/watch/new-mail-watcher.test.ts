// Tests devices of one user, each with its own runtime, with one account on Dovecot and one local backend.

import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, inject, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { watchProgress } from '#local-backend/mail/imap/inbox-watch.ts'
import { sessions } from '#local-backend/sessions.ts'
import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { endpointOf } from '#tests/support/mail-servers/mail-credentials.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { createEmailApiService } from '../../email-api-service.ts'
import { createTransport } from '../../transport/transport.ts'
import { createNativeImap } from '../imap/imap-session.ts'
import type { NativeImap } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { NativeMailRuntime } from '../runtime/mail-runtime.ts'
import type { WatcherWiring, WatchOutcome, WatchTransition } from '../runtime/watcher-wiring.ts'
import { NativeMailWatcher } from './new-mail-watcher.ts'

/**
 * The part of a reported event that the tests compare. It is read from the request body, so
 * refused reports are included.
 */
type Report = Readonly<{ device_id: string; uids: number[]; details: { subject: string }[] }>

const WATCH = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/watch'
const MINUTE_MS = 60_000

/**
 * Prepares one account for one backend user. All devices added to it share the session and
 * transport and differ in device id, clock and user data folder, so they compete for the same
 * lease.
 */
const openWatchedMailbox = async (user: 'sample' | 'other' = 'sample') => {
  const world = await openDirectMail()
  const { backend, account, accountId, environment, keychain } = world
  // The other user is added to the same backend with the same mailbox address, which leaves the
  // settings of the user as the difference between the two cases.
  const store = user === 'sample' ? backend.store : backend.users.add({ name: 'Ada', email: account.address })
  const server = endpointOf(account, 'implicit')
  store.of(imapAccounts).put({ ...account, username: account.address, imap: server, smtp: server })
  const sessionId = store.of(sessions).open()
  const transport = createTransport({ auth: { getSessionId: () => sessionId }, environment })

  const addDevice = async (deviceId: string) => {
    const clock = manualClock()
    const outcomes: WatchOutcome[] = []
    const states: WatchTransition[] = []
    const imapCalls: string[] = []
    const watchers: NativeMailWatcher[] = []
    // The bound push functions collect what the watchers report, in order. Both arrays outlive a
    // single watcher, so they also show what its successor does.
    const observer = { onOutcome: outcomes.push.bind(outcomes), onState: states.push.bind(states) }
    const start = { userId: 'ada', userDataFolder: temporaryFolder(), keychain, transport }
    const runtime = new NativeMailRuntime(
      { ...start, onNeedsReauth: vi.fn(), onAccountRemoved: vi.fn() },
      {
        // Sessions talk to the real IMAP server. The proxy notes the name of a method when it is
        // read, which happens with each call, so imapCalls shows which IMAP work a device did.
        createSession: credentials =>
          new Proxy<NativeImap>(createNativeImap(credentials), {
            get(imap, name: keyof NativeImap) {
              if (typeof imap[name] === 'function') imapCalls.push(name)
              return imap[name]
            },
          }),
        // The runtime may create a second watcher for the account, for example after a new login.
        // All are kept, and tick() below uses the latest.
        createWatcher: wiring => {
          const watcher = new NativeMailWatcher({ ...wiring, deviceId, observer }, clock)
          watchers.push(watcher)
          return watcher
        },
      },
    )
    afterUse(() => runtime.close())
    await runtime.account(accountId)
    const tick = async () => {
      await watchers.at(-1)?.tick()
      // An error code says more than the status, so it wins: a lost lease gives renew_rejected,
      // not lease_lost. Ticks on standby or without trouble have no code and give their status.
      return outcomes.at(-1)?.errorCode ?? outcomes.at(-1)?.status
    }
    return { runtime, clock, states, imapCalls, watchers, tick }
  }

  // Delivers through a separate client, so the IMAP calls recorded for a device stay its own.
  const receive = async (subject: string, body?: string) => {
    const other = await world.connectOtherClient()
    await other.append('INBOX', plainMessage(subject, body))
    await other.logout()
  }
  const reports = () => backend.requests.to(`${WATCH}/events`).map(request => request.json() as Report)
  const reported = () =>
    reports().map(({ device_id, details }) => [device_id, ...details.map(one => one.subject)])
  return { ...world, addDevice, receive, reports, reported }
}

test('the application watches every account that it serves, and returns the lease at sign-out', async () => {
  const { backend, accountId, auth, environment, keychain } = await openDirectMail()
  vi.spyOn(deviceConfigService, 'getDeviceId').mockReturnValueOnce('laptop')
  const api = createEmailApiService({ auth, environment, keychain })
  api.startNativeMail('ada', temporaryFolder())
  afterUse(api.logoutNativeMail)
  await api.listEmails({ accountId })
  // Renewal is the last request of a tick that keeps its lease. Waiting for it ensures that there
  // is a lease to return at sign-out.
  await backend.requests.waitFor(`${WATCH}/lease/renew`)
  await api.logoutNativeMail()
  await backend.requests.waitFor(`${WATCH}/lease/release`)
})

test('one of two devices reports each new message, and the other takes over when the first is gone', async () => {
  const { addDevice, receive, reported } = await openWatchedMailbox()
  // Must not appear in the reports below: the first claim starts from the mail that is already
  // there.
  await receive('Before anybody watched')
  const [laptop, desktop] = [await addDevice('laptop'), await addDevice('desktop')]
  expect([await laptop.tick(), await desktop.tick()]).toEqual(['ok', 'standby'])
  await receive('One')
  await receive('Two')
  const standbyDelays = []
  // The delays are read before each tick, so the first one stems from the tick above. The streak
  // doubles one minute to 2 and 4, and the 8 that would follow is cut to 5.
  for (let round = 0; round < 4; round++) {
    standbyDelays.push(...desktop.clock.armedDelays())
    await Promise.all([laptop.tick(), desktop.tick()])
  }
  expect(standbyDelays.map(ms => ms / MINUTE_MS)).toEqual([1, 2, 4, 5])
  // Five ticks on standby needed one folder listing, the one before the first heartbeat.
  expect(desktop.imapCalls).toEqual(['folders'])

  // The laptop stays silent, as if it had been killed.
  await receive('Three')
  // Moves the date but not the real timers, so network traffic goes on as usual while the lease of
  // the laptop runs out.
  vi.setSystemTime(Date.now() + 3 * MINUTE_MS)
  afterUse(() => vi.useRealTimers())
  // The desktop has to tick first. The laptop then learns from its heartbeat that somebody else is
  // the holder, and drops its old lease.
  expect([await desktop.tick(), await laptop.tick()]).toEqual(['ok', 'standby'])
  expect(reported()).toEqual([
    ['laptop', 'One', 'Two'],
    ['desktop', 'Three'],
  ])
  // The repeated standby ticks had the same state and reason, and so gave one transition.
  expect(desktop.states).toMatchObject([
    { state: 'standby', reason: 'held_by_other_device' },
    { state: 'connected' },
  ])
})

test('an inbox that was created again is watched again after one failed tick', async () => {
  const { addDevice, receive, reported, account, accountId, backend } = await openWatchedMailbox()
  await receive('Old')
  await receive('Older')
  const { tick } = await addDevice('laptop')
  await tick()
  const { uidvalidity = 0 } = backend.store.of(watchProgress).get(accountId) ?? {}
  // UIDVALIDITY counts in seconds here. An inbox created again within the same second could get
  // the old number, and the change would go unnoticed.
  await waitFor(
    'the clock, from which Dovecot takes a UIDVALIDITY',
    () => Date.now() / 1000 > uidvalidity + 1.1,
  )
  rmSync(join(inject('imapServer').folder, 'mail', account.address), { recursive: true, maxRetries: 5 })
  await receive('Restored')
  // The failed tick gives the lease up, so the next one claims again and gets fresh progress.
  // Restored is older than that claim and is therefore not reported, unlike New.
  expect([await tick(), await tick()]).toEqual(['history_expired', 'ok'])
  await receive('New')
  await tick()
  expect(reported()).toEqual([['laptop', 'New']])
})

test.each([
  ['sample', true],
  ['other', false],
] as const)(
  'the text of a message is sent to the backend only with the mail AI on: %s user',
  async (user, isSent) => {
    const { addDevice, receive, reported, backend } = await openWatchedMailbox(user)
    const { tick } = await addDevice('laptop')
    await tick()
    await receive('Hello', 'The confidential text')
    await tick()
    expect(reported()).toEqual([['laptop', 'Hello']])
    // Searches the bodies of all requests, not just the snapshots, because the preview in the
    // details could carry the text as well.
    expect(backend.requests.all.some(({ body }) => body.includes('confidential'))).toBe(isSent)
  },
)

test('a heartbeat that reports a newer login replaces it, and the next watcher continues', async () => {
  const { addDevice, receive, reported, rotateLogin, accountId } = await openWatchedMailbox()
  const { tick, watchers, runtime } = await addDevice('laptop')
  await tick()
  const { credentialGeneration } = rotateLogin()
  await receive('Meanwhile')
  // The heartbeat still names the old generation, so this tick ends on standby. The new login then
  // brings a second watcher, which may appear only after the tick has resolved, hence the poll.
  expect(await tick()).toBe('standby')
  await expect.poll(() => watchers).toHaveLength(2)
  expect((await runtime.account(accountId))?.credentials.credential_generation).toBe(credentialGeneration)
  expect(await tick()).toBe('ok')
  expect(reported()).toEqual([['laptop', 'Meanwhile']])
})

test('after the network returns, the backend learns of new mail at once', async () => {
  const { addDevice, receive, reported, backend } = await openWatchedMailbox()
  const { tick, runtime } = await addDevice('laptop')
  await tick()
  await receive('Meanwhile')
  backend.faults.plan(`${WATCH}/device`, { drop: 'before-effect' })
  expect(await tick()).toBe('ECONNRESET')
  // The manual clock is not advanced, so the report can only come from the tick that this call
  // starts, not from the timer of the failed one.
  runtime.noteNetworkReturn()
  await expect.poll(reported).toEqual([['laptop', 'Meanwhile']])
})

test('refusals lose the lease but no message, and the backend recognises repeated and falsified reports', async () => {
  const { addDevice, receive, reports, backend, accountId, auth, environment } = await openWatchedMailbox()
  const { tick } = await addDevice('laptop')
  const tickWith = (path: string, answer: object, status?: number) => {
    backend.faults.plan(`${WATCH}/${path}`, { answer: json(answer, status) })
    return tick()
  }
  // The grant lacks a token and progress, so parseGrant refuses it and the tick ends on standby
  // without a lease.
  expect(await tickWith('lease', { granted: true })).toBe('standby')
  expect(await tickWith('lease/renew', { renewed: false })).toBe('renew_rejected')
  await receive('One')
  expect(await tickWith('events', { status: 'rejected', reason: 'stale_lease' })).toBe('ack_stale_lease')
  expect(await tickWith('events', {}, 500)).toBe('watch_unavailable')
  // One release follows the rejected report and one the failure with status 500. The unusable
  // grant left nothing to return, and a refused renewal drops the lease without a request.
  expect(backend.requests.to(`${WATCH}/lease/release`)).toHaveLength(2)
  expect([await tick(), await tick()]).toEqual(['ok', 'ok'])
  // UID 1 was sent with the rejected report, with the failed one and with the accepted one. The
  // last tick found nothing new and sent none.
  expect(reports().map(({ uids }) => uids)).toEqual([[1], [1], [1]])

  const path = `/api/vu-zodar/mailbox/imap-smtp/accounts/${accountId}/watch/events`
  // Repeats the accepted report, which keeps index 2 because later posts are added after it.
  // Changed UIDs no longer match the hash, whereas device_id is not hashed and fails at the lease
  // instead.
  const post = async (event: object) =>
    (await createTransport({ auth, environment }).post('report', path, { ...reports()[2], ...event })).data
  expect(await post({})).toEqual({ status: 'duplicate' })
  expect(await post({ uids: [2] })).toMatchObject({ reason: 'content_hash_mismatch' })
  expect(await post({ device_id: 'desktop' })).toMatchObject({ reason: 'stale_lease' })
})

test('a lease that is granted while the watcher closes is returned', async () => {
  const { addDevice, backend } = await openWatchedMailbox()
  const { tick, watchers, clock, imapCalls } = await addDevice('laptop')
  const { promise, resolve } = Promise.withResolvers<void>()
  backend.faults.plan(`${WATCH}/lease`, { heldUntil: promise })
  const ticking = tick()
  await backend.requests.waitFor(`${WATCH}/lease`)
  // At this moment the watcher knows of no lease, so close() itself returns none. The running tick
  // has to do it once the held answer arrives.
  watchers[0]?.close()
  resolve()
  await ticking
  // No timer is armed and the mail was not fetched: the tick stopped right after the claim.
  expect([clock.armedDelays(), imapCalls]).toEqual([[], ['folders']])
  expect(await (await addDevice('desktop')).tick()).toBe('ok')
})

test('failed ticks become less frequent, refused logins most of all, and only changes of the state are reported', async () => {
  const clock = manualClock()
  const borrow = vi.fn<WatcherWiring['borrow']>()
  const observer = { onOutcome: vi.fn(), onState: vi.fn<WatcherWiring['observer']['onState']>() }
  const watcher = new NativeMailWatcher({ deviceId: 'laptop', borrow, request: vi.fn(), observer }, clock)
  watcher.start()
  expect(clock.armedDelays()).toEqual([1000])
  // Six failures in a row give 1, 2, 4 and 8 minutes, then 16 and 32 cut to 15. The refused login
  // waits 60, and the success returns to 1.
  const codes = ['history_expired', ...Array(5).fill('watch_unavailable'), 'needs_reauth', undefined]
  const minutes = []
  for (const code of codes) {
    borrow.mockImplementation(() =>
      code ? Promise.reject(new NativeMailError(code, '')) : Promise.resolve(),
    )
    // Advancing by exactly the armed delay runs one tick through its timer.
    await clock.advance(clock.armedDelays()[0] ?? 0)
    minutes.push(...clock.armedDelays().map(ms => ms / MINUTE_MS))
    // Has no effect after a refused login. Otherwise borrow would be called once more than there
    // are codes.
    if (code === 'needs_reauth') watcher.retry()
  }
  expect(borrow).toHaveBeenCalledTimes(codes.length)
  expect(minutes).toEqual([1, 2, 4, 8, 15, 15, 60, 1])
  expect(observer.onState.mock.calls.map(([{ state, reason }]) => [state, reason])).toEqual([
    ['reconnecting', 'history_expired'],
    ['reconnecting', 'watch_unavailable'],
    ['paused', 'watch_unavailable'],
    ['credential_invalid', 'needs_reauth'],
    ['connected', undefined],
  ])
  // Seven failures came before the last tick, which makes it attempt 8.
  expect(observer.onOutcome.mock.lastCall).toMatchObject([
    { trigger: 'reconnect', attempt: 8, tickOrigin: 'timer' },
  ])
})
