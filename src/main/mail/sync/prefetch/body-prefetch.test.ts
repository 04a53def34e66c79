/*
 * Drives the real prefetch worker through its background fetches of message bodies, with a real
 * store, a hand-moved clock and a scripted server. A helper builds one worker per test and records
 * each request, usage event and log line. A test stores messages without bodies, sets what the
 * server does, wakes the worker and moves the clock; it then checks which bodies are still absent
 * and when requests were made. The server script can be swapped mid-test, so a failure and the
 * recovery from it run against the same worker state. Expected times count from the creation of
 * the worker and include the delay between a wake and its drain.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { VURaziError } from '#main/foundation/http/errors.ts'
import {
  registerTerminalAuthFailure,
  resetAuthFailureState,
} from '#main/mail-api/direct/auth-failure-gate.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { ThreadParams } from '#main/mail-api/reading/read-thread.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openStore } from '#tests/support/open-mail-store.ts'
import { RateLimitGate } from '../rate-limit-gate.ts'
import { BodyPrefetchWorker } from './body-prefetch.ts'
import type { BodyPrefetchOptions } from './prefetch-context.ts'

/**
 * Scripts fill in just the fields that matter to a test; the id is required because an answer is
 * matched to stored messages by it.
 */
type Member = Partial<EmailRow> & Readonly<{ id: string }>
/**
 * A script sees the request and the members added for that thread. It may answer at once, later,
 * or reject, which stands for a failed request.
 */
type Server = (
  asked: ThreadParams,
  members: readonly Member[],
) => readonly Member[] | Promise<readonly Member[]>

/**
 * The part before the hyphen becomes the platform of the account, so gmail-ada is stored as gmail.
 * A new id must keep this form.
 */
const [ADA, BEN] = ['gmail-ada', 'outlook-ben']
const SECOND = 1000
const MINUTE = 60_000
/**
 * Must equal the worker's default delay between a wake and its drain, since the expected times are
 * built on it.
 */
const WAKE_DELAY = 2000

const offline = new VURaziError('NetworkOffline', 'offline', { code: 'ENETDOWN' })
const timeout = new VURaziError('ConnectionTimeout', 'too slow', { code: 'ETIMEDOUT' })
const refusal = (fields: Partial<MailApiError>) => new MailApiError({ ...fields, message: 'refused' })
const answerAll: Server = (_, members) => members
const failWith =
  (error: Error): Server =>
  () =>
    Promise.reject(error)

/** Runs the real store in this thread, so that the test clock never overtakes a call. A script plays the server. */
const openPrefetch = (options: Partial<BodyPrefetchOptions> = {}) => {
  const { mail, insert, values } = openStore()
  const clock = manualClock()
  const startedAt = clock.now()
  const gate = new RateLimitGate(clock)
  const members = new Map<string, Member[]>()
  const fetches: (ThreadParams & Readonly<{ atMs: number }>)[] = []
  const events: Readonly<Record<string, unknown>>[] = []
  const logLines: string[] = []
  const note: LogWriter = (...words) => void logLines.push(toLogLine(...words))
  // Read anew at each request, so serve() takes effect from the next fetch on, even in the middle
  // of a drain.
  let server = answerAll
  let added = 0

  const worker = new BodyPrefetchWorker({
    storage: {
      // The store answers synchronously and the worker expects promises, hence the async wrappers.
      // They look the method up on mail at each call, which lets a test replace it with a spy
      // after the worker has been built.
      pickNextPrefetchCandidate: async (...args) => mail.pickNextPrefetchCandidate(...args),
      listThreadMemberIds: async (...args) => mail.listThreadMemberIds(...args),
      upsertBodyForPrefetch: async (...args) => mail.upsertBodyForPrefetch(...args),
    },
    emailApi: {
      async getThreadMessages(asked) {
        // Noted before the server answers, so requests that fail or hang are counted too.
        fetches.push({ ...asked, atMs: clock.now() - startedAt })
        const messages = await server(asked, members.get(asked.threadId) ?? [])
        return {
          messages: messages as EmailRow[],
          threadId: asked.threadId,
          authoritativeRawMembership: false,
        }
      },
    },
    clock,
    rateLimitGate: gate,
    track: (name, properties) => events.push({ name, ...properties }),
    logger: { debug: note, info: note, warn: note, error: note },
    ...options,
  })
  // The record of refused logins belongs to its module and not to the worker, so without this
  // reset a blocked account would leak into the next test.
  afterUse(resetAuthFailureState)

  return {
    worker,
    clock,
    gate,
    fetches,
    events,
    logLines,
    mail,
    insert,
    serve(script: Server): void {
      server = script
    },
    /** Stores messages without bodies. Each is older than the one before, so they are picked in this order. */
    add(accountId: string, threadId: string, ...ids: readonly string[]): void {
      // The account is created with its first message. The known accounts are passed along with
      // the new one, so the list handed over is the full one.
      if (!values('SELECT 1 FROM accounts WHERE id = ?', accountId).length)
        mail.setAccounts([
          ...mail.getAccounts(),
          { id: accountId, email: `${accountId}@mail.test`, platform: accountId.split('-')[0] },
        ])
      // Without ids the thread holds a single message that bears the id of the thread.
      for (const id of ids.length > 0 ? ids : [threadId]) {
        // The counter runs across all threads and accounts: the first message is dated 1 s before
        // the start, the second 2 s. A message added late in a test is therefore the oldest and
        // stands last in the pick order.
        const date = new Date(startedAt - ++added * SECOND).toISOString()
        mail.setEmail({ id, accountId, threadId, date, subject: id }, ['INBOX'])
        // The body goes to the server's copy alone; the stored row gets it when a fetch succeeds.
        members.set(threadId, [...(members.get(threadId) ?? []), { id, htmlBody: `<p>${id}</p>` }])
      }
    },
    // Wakes the worker first, which restarts a pending delay. Tests that call clock.advance
    // instead check that the worker goes on by its own timers.
    async run(ms = MINUTE): Promise<void> {
      worker.wake()
      await clock.advance(ms)
    },
    fetchedThreads: () => fetches.map(({ threadId }) => threadId),
    // Sorted by id and not by date, so expected lists must be in alphabetical order.
    bodiless: () => values('SELECT id FROM emails WHERE has_full_body = 0 ORDER BY id'),
  }
}

test('a conversation is fetched once for all its members, and an invitation is announced once and kept', async () => {
  const invited: string[] = []
  const previewed: string[] = []
  const { add, serve, run, fetches, bodiless, mail } = openPrefetch({
    onCalendarInviteDetected: accountId => invited.push(accountId),
    onPreviewsAdded: accountId => previewed.push(accountId),
  })
  add(ADA, 'plain')
  add('imap-cy', 'meeting', 'imap:new', 'imap:old')
  add('imap-cy', 'later')
  const calendarInvitation = { uid: 'u' } as EmailRow['calendarInvitation']
  serve(({ threadId }, members) =>
    threadId === 'meeting' ? members.map(member => ({ ...member, calendarInvitation })) : members,
  )
  await run()
  // The IMAP request names its members, while the Gmail one leaves them undefined. The second
  // fetch starts 500 ms after the first, which is the default pause between conversations.
  expect(fetches).toMatchObject([
    { threadId: 'plain', memberIds: undefined, source: 'body_prefetch', atMs: WAKE_DELAY },
    { threadId: 'meeting', memberIds: ['imap:new', 'imap:old'], atMs: WAKE_DELAY + 500 },
    { threadId: 'later' },
  ])
  expect(bodiless()).toEqual([])
  // Both members of the meeting carry the invitation, and two conversations of the account gain
  // bodies, yet each callback runs once. Previews are collected per account and announced when the
  // drain ends.
  expect([invited, previewed]).toEqual([['imap-cy'], ['imap-cy']])
  expect(mail.getEmail('imap:old')).toMatchObject({ htmlBody: '<p>imap:old</p>', calendarInvitation })
})

test('each account keeps to its budget, and goes on by itself when the window has moved', async () => {
  const { add, run, fetches, bodiless } = openPrefetch({ accountBudgetPerWindow: 2, throttleMs: 0 })
  for (const thread of ['a1', 'a2', 'a3', 'a4', 'a5']) add(ADA, thread)
  add(BEN, 'b1')
  await run(5 * MINUTE)
  // After two fetches at 2 s the account is spent, so the older b1 gets its turn. The window of 60
  // s frees the budget at 62 s, and the wake delay puts the next fetches at 64 s. The same sum
  // gives 64 + 60 + 2 = 126 s for a5.
  expect(fetches.map(({ threadId, atMs }) => `${threadId} ${atMs / SECOND}`)).toEqual([
    ...['a1 2', 'a2 2', 'b1 2'],
    ...['a3 64', 'a4 64', 'a5 126'],
  ])
  expect(bodiless()).toEqual([])
})

test('the budget of an account comes back as fast when the clock is set back', async () => {
  const { clock, add, run, bodiless } = openPrefetch({ accountBudgetPerWindow: 1 })
  add(ADA, 'first')
  add(ADA, 'second')
  await run(MINUTE / 2)
  expect(bodiless()).toEqual(['second'])
  // Only the wall clock is set back; the elapsed time that the budget counts in runs on. Were the
  // budget to use the wall clock, the fetch at 2 s would seem to lie in the future and block the
  // account for an hour more.
  vi.spyOn(clock, 'now').mockReturnValue(clock.now() - 60 * MINUTE)
  await clock.advance(MINUTE)
  expect(bodiless()).toEqual([])
})

test('wakes postpone a run, and any number of them during a run lead to one more', async () => {
  const { add, serve, worker, clock, fetches, logLines } = openPrefetch()
  add(ADA, 'a')
  serve((_, members) => {
    worker.wake()
    worker.wake()
    return members
  })
  worker.start()
  await clock.advance(1500)
  worker.wake()
  await clock.advance(MINUTE)
  // The wake at 1.5 s restarts the delay of 2 s, so the fetch leaves at 3.5 s and not at 2 s.
  expect(fetches).toMatchObject([{ atMs: 3500 }])
  // The two wakes during the fetch set one flag, which leads to a single further drain. That one
  // finds nothing and leaves no timer armed.
  expect(logLines.filter(line => line.includes('Loop start'))).toHaveLength(2)
  expect(clock.armedDelays()).toEqual([])
})

test('a busy database holds back the start and the next pick, with one log line', async () => {
  // Five pending calls are the smallest depth that counts as busy; four let the worker run.
  let depth = 5
  const { add, serve, run, clock, fetchedThreads, logLines } = openPrefetch({ getDbQueueDepth: () => depth })
  add(ADA, 'a')
  add(ADA, 'b')
  serve((_, members) => {
    // Makes the database busy again while the fetch is under way. The body in hand is still
    // written, and the drain ends before its next pick.
    depth = 5
    return members
  })
  await run()
  // The depth is checked again every second for most of a minute, but the parking is logged just
  // the first time.
  expect(logLines).toEqual(['[BodyPrefetch] Parked db_queue_depth:5 retry_ms:1000'])
  for (const expected of [['a'], ['a', 'b']]) {
    depth = 4
    await clock.advance(MINUTE)
    expect(fetchedThreads()).toEqual(expected)
  }
})

test('a refused or blocked account does not stop the others, and is asked again once it is resumed', async () => {
  const { add, serve, run, worker, fetchedThreads, bodiless } = openPrefetch()
  add(ADA, 'a1')
  add(ADA, 'a2')
  add('gmail-blocked', 'blocked')
  add(BEN, 'b')
  registerTerminalAuthFailure('gmail-blocked', 'needs_reauth')
  const deadGrant = refusal({ code: 'needs_reauth', httpStatus: 401 })
  serve(({ accountId }, members) => (accountId === ADA ? Promise.reject(deadGrant) : members))
  await run()
  serve(answerAll)
  await run()
  // The refusal of a1 parks the whole account, so a2 is not tried, and the second run still falls
  // within the 15 minutes of parking. The blocked account is left out of the pick from the start.
  expect(fetchedThreads()).toEqual(['a1', 'b'])
  // Lifts the parking but wakes nothing, hence the run that follows. The account blocked through
  // the gate is not touched by it.
  worker.resumeAccount(ADA)
  await run()
  expect(bodiless()).toEqual(['blocked'])
})

test.each([
  ['a refused account', refusal({ code: 'needs_reauth' }), 15 * MINUTE],
  ['a refused session', refusal({ httpStatus: 401 }), 5 * MINUTE],
  ['a signed-out answer', refusal({ code: 'session_unauthorized' }), 5 * MINUTE],
  ['a throttled login', refusal({ code: 'provider_throttled' }), 5 * MINUTE],
  ['a rate limit', refusal({ code: 'rate_limited', retryAfterMs: 90_000 }), 90_000],
  ['a bare 429', refusal({ httpStatus: 429 }), 30_000],
])('after %s nothing is asked for a while, however often the worker is woken', async (_, error, restMs) => {
  const { add, serve, run, fetches, bodiless } = openPrefetch()
  add(ADA, 'a')
  serve(failWith(error))
  // The refusal comes at 2 s, so the rest ends at restMs + 2 s. This run stops at restMs - 1 ms,
  // and the wake in the next one leads to a drain at restMs + 1999 ms, 1 ms too early. The last
  // run starts its drain after the end.
  await run(restMs - 1)
  serve(answerAll)
  await run(WAKE_DELAY)
  expect(fetches).toHaveLength(1)
  await run(2 * WAKE_DELAY)
  expect(bodiless()).toEqual([])
})

test('a rate limit of one account keeps no body of the others away, and its own follow when it ends', async () => {
  const { add, serve, run, clock, bodiless } = openPrefetch()
  add(ADA, 'a')
  add(BEN, 'b')
  const limit = refusal({ code: 'rate_limited', retryAfterMs: 90_000 })
  serve(({ accountId }, members) => (accountId === ADA ? Promise.reject(limit) : members))
  await run()
  expect(bodiless()).toEqual(['a'])
  serve(answerAll)
  // No wake here: the limit ends at 92 s, the retry timer fires then, and the drain follows at 94
  // s.
  await clock.advance(MINUTE)
  expect(bodiless()).toEqual([])
})

test.each([
  ['without a network', offline, 1],
  ['with time-outs', timeout, 3],
  ['with a gateway that is down', refusal({ code: 'http_5xx', httpStatus: 503 }), 3],
  ['with a provider that is down', refusal({ code: 'provider_unavailable' }), 3],
])('%s it pauses for 30, 60 and 120 s, ignores wakes and gives no message up', async (_, error, tries) => {
  const { add, serve, run, clock, fetches, bodiless } = openPrefetch()
  for (const thread of ['a', 'b', 'c', 'd']) add(ADA, thread)
  serve(failWith(error))
  await run(10 * SECOND)
  // The wake at 10 s falls into the first pause and must be dropped; otherwise a fetch would show
  // up at 12 s.
  await run(6 * MINUTE)
  // A network failure takes no pause before the next conversation, so the tries of one drain share
  // a time and count as one here.
  const times = [...new Set(fetches.map(({ atMs }) => atMs))]
  // Each gap also holds the wake delay, which is taken off. The drains start at 2, 34, 96, 218 and
  // 340 s, so the first gap gives 34 - 2 - 2 = 30 s.
  const pauses = times.slice(1).map((time, index) => (time - (times[index] ?? 0) - WAKE_DELAY) / SECOND)
  expect(pauses).toEqual([30, 60, 120, 120])
  expect(fetches).toHaveLength(times.length * tries)

  serve(answerAll)
  await clock.advance(2 * MINUTE)
  expect(bodiless()).toEqual([])
  // Three new conversations, because the cases with three tries need as many failures before the
  // drain pauses.
  for (const thread of ['e', 'f', 'g']) add(ADA, thread)
  serve(failWith(error))
  await run(WAKE_DELAY)
  // Back at 30 s and not at 120 s: the answers in between have reset the streak that doubles the
  // pause.
  expect(clock.armedDelays()).toEqual([30 * SECOND])
})

test('two accounts whose own server is down keep no body of the others away', async () => {
  const { add, serve, run, clock, bodiless } = openPrefetch()
  const unreachable = ['i1', 'i2', 'i3', 'i4', 'i5', 'i6']
  // Alternates the accounts, so the failures of both servers are mixed in the pick order and all
  // come before the healthy account.
  for (const [place, thread] of unreachable.entries()) add(place % 2 ? 'imap-dee' : 'imap-cy', thread)
  for (const thread of ['a', 'b']) add(ADA, thread)
  serve(({ accountId }, members) =>
    accountId === ADA ? members : Promise.reject(refusal({ code: 'provider_unavailable' })),
  )
  await run()
  expect(bodiless()).toEqual(unreachable)
  for (let minute = 0; minute < 60; minute++) {
    // Older than every unreachable message and so last in line. It must still arrive within 4 s,
    // which fails if the dead accounts use up the drain.
    add(ADA, `new${minute}`)
    await run(2 * WAKE_DELAY)
    expect(bodiless()).toEqual(unreachable)
    await clock.advance(MINUTE)
  }

  serve(answerAll)
  await clock.advance(2 * MINUTE)
  expect(bodiless()).toEqual([])
})

test('a backend that is down keeps no body away that an IMAP server gives', async () => {
  const { add, serve, run, clock, bodiless } = openPrefetch()
  const unreachable = ['a', 'b', 'c']
  for (const thread of unreachable) add(ADA, thread)
  for (const thread of ['i1', 'i2', 'i3', 'i4']) add('imap-cy', thread)
  serve(({ accountId }, members) => (accountId === ADA ? Promise.reject(timeout) : members))
  await run(MINUTE)
  expect(bodiless()).toEqual(unreachable)

  await clock.advance(5 * MINUTE)
  // The server recovers while the account rests, and no wake is given, so the worker has to come
  // back to it by its own timer.
  serve(answerAll)
  await clock.advance(3 * MINUTE)
  expect(bodiless()).toEqual([])
})

// Run with and without a second conversation that succeeds, as the rests must be the same when no
// other answer shows that the server works.
test.each([[['huge', 'small']], [['huge']]])(
  'of %j the one that keeps timing out rests after three tries, then gets one try for each rest',
  async threads => {
    const { add, serve, run, fetches, bodiless } = openPrefetch({ throttleMs: 0 })
    for (const thread of threads) add(ADA, thread)
    serve(({ threadId }, members) => (threadId === 'huge' ? Promise.reject(timeout) : members))
    await run(25 * MINUTE)
    const tries = fetches.filter(({ threadId }) => threadId === 'huge').map(({ atMs }) => atMs / SECOND)
    // The first tries lie 32 s apart, 30 s of rest and 2 s of wake delay. After the third the rest
    // grows to ten minutes, so the gaps become 602 s.
    expect(tries).toEqual([2, 34, 66, 668, 1270])
    expect(bodiless()).toEqual(['huge'])
  },
)

test('after an outage the newest bodies come first again, as soon as the server has answered', async () => {
  const { add, serve, run, clock, fetchedThreads } = openPrefetch()
  const threads = ['a', 'b', 'c', 'd', 'e', 'f']
  for (const thread of threads) add(ADA, thread)
  serve(failWith(timeout))
  await run(10 * SECOND)
  expect(fetchedThreads()).toEqual(['a', 'b', 'c'])
  serve(answerAll)
  await clock.advance(MINUTE)
  // The three that timed out are still held, so d goes first. Its answer frees them, and being
  // newer than e they are fetched before it.
  expect(fetchedThreads().slice(3)).toEqual(['d', 'a', 'b', 'c', 'e', 'f'])
})

// In the outage test a drain pauses after three time-outs; the counts here lie below, at and above
// that number.
test.each([
  [2, ADA, timeout],
  [3, ADA, timeout],
  [7, ADA, timeout],
  [2, 'imap-cy', refusal({ code: 'provider_unavailable' })],
  [3, 'imap-cy', refusal({ code: 'provider_unavailable' })],
  [7, 'imap-cy', refusal({ code: 'provider_unavailable' })],
])(
  '%i conversations of %s that always fail keep no body of the others away',
  async (count, account, error) => {
    const { add, serve, run, fetches, bodiless } = openPrefetch()
    const huge = Array.from({ length: count }, (_, index) => `huge${index}`)
    for (const thread of [...huge, 'small1', 'small2']) add(account, thread)
    serve(({ threadId }, members) => (huge.includes(threadId) ? Promise.reject(error) : members))
    await run(10 * MINUTE)
    expect(bodiless()).toEqual(huge)

    const triesBefore = fetches.length
    await run(60 * MINUTE)
    // With a gap of 602 s between tries, an hour has room for at most six per conversation.
    expect(fetches.length - triesBefore).toBeLessThanOrEqual(6 * count)
    add(account, 'new')
    await run(2 * WAKE_DELAY)
    expect(bodiless()).toEqual(huge)
  },
)

test.each<[string, Server, object]>([
  ['leaves out', (_, members) => members.slice(2), { reason: 'not_in_thread_response', sibling_strikes: 1 }],
  ['no longer has', () => [], { reason: 'empty_thread_response', sibling_strikes: 2 }],
])('members that the server %s are asked for three times in all', async (_, server, event) => {
  const { add, serve, run, fetches, events } = openPrefetch()
  add(ADA, 'thread', 'first', 'second', 'third')
  serve(server)
  await run()
  await run()
  // Siblings collect strikes together with the picked message, so all reach the limit at the third
  // fetch and the second run asks for nothing.
  expect(fetches).toHaveLength(3)
  expect(events[2]).toMatchObject({ name: 'body_prefetch_email_no_progress', blacklisted: true, ...event })
})

test('a message that the server refuses is given up after three tries, and the next one is fetched', async () => {
  const { add, serve, run, fetchedThreads } = openPrefetch()
  add(ADA, 'bad')
  add(ADA, 'good')
  // Unlike the 503 in the outage test, a 500 counts as an answer about this message: it earns a
  // strike and does not pause the worker.
  const broken = refusal({ code: 'http_5xx', httpStatus: 500 })
  serve(({ threadId }, members) => (threadId === 'bad' ? Promise.reject(broken) : members))
  await run()
  expect(fetchedThreads()).toEqual(['bad', 'bad', 'bad', 'good'])
})

test('on a full disk nothing is given up, and the fetches rest until there is space', async () => {
  const { add, mail, run, clock, fetchedThreads, bodiless } = openPrefetch()
  for (const thread of ['a', 'b', 'c']) add(ADA, thread)
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const write = vi.spyOn(mail, 'upsertBodyForPrefetch').mockImplementation(() => {
    throw full
  })
  await run(10 * MINUTE)
  // The disk error pauses the drain without a strike. With pauses of 30, 60 and then 120 s, the
  // first message is fetched seven times in ten minutes, well past the three tries that would give
  // it up.
  expect([...new Set(fetchedThreads())]).toEqual(['a'])
  write.mockRestore()
  await clock.advance(2 * MINUTE)
  expect(bodiless()).toEqual([])
})

test('a draft that the user begins to edit during the fetch keeps its text', async () => {
  const { add, serve, run, mail, events } = openPrefetch()
  add(ADA, 'draft')
  // The edit happens after the message has been picked and before the answer is written, so a
  // check at pick time alone would overwrite it.
  serve((_, members) => {
    mail.updateEmailBody('draft', { htmlBody: 'My new words' })
    mail.setEmailDraftState('draft', 'editing')
    return members
  })
  await run()
  expect(mail.getEmail('draft')?.htmlBody).toBe('My new words')
  expect(events[0]).toMatchObject({ name: 'body_prefetch_email_no_progress', reason: 'protected' })
})

test('a stop waits 2 s for a fetch that hangs, whose late answer is not written', async () => {
  const { add, serve, run, worker, clock, bodiless } = openPrefetch()
  const release = Promise.withResolvers<void>()
  add(ADA, 'a')
  serve((_, members) => release.promise.then(() => members))
  await run()
  // Not awaited yet, because the deadline runs on the test clock and would not pass before the
  // next advance.
  const stopped = worker.stop()
  expect(clock.armedDelays()).toEqual([2000])
  await clock.advance(2000)
  await stopped
  release.resolve()
  // Lets the late answer travel through the worker's pending promises; without it the check could
  // run before a wrong write.
  await nextTurn()
  await run()
  expect(bodiless()).toEqual(['a'])
})

test('a stop does not wait for the pause between two conversations', async () => {
  const { add, run, worker, clock, bodiless } = openPrefetch()
  add(ADA, 'a')
  add(ADA, 'b')
  await run(WAKE_DELAY)
  // Awaited without moving the clock, so the test would hang if the stop waited for the pause of
  // 500 ms.
  await worker.stop()
  expect(bodiless()).toEqual(['b'])
  expect(clock.armedDelays()).toEqual([])
})

test('drains that find nothing share one usage event an hour', async () => {
  const { run, events } = openPrefetch()
  for (let drain = 0; drain < 5; drain++) await run(25 * MINUTE)
  // Drains run at 2 s and then every 25 minutes. The first opens the window, and the fourth, 75
  // minutes later, is the first to find an hour over. The fifth counts towards the next event.
  expect(events).toEqual([{ name: 'body_prefetch_idle_rollup', idle_ticks: 4, window_ms: 75 * MINUTE }])
})
