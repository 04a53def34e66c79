/*
 * Plans, applies and undoes the tidying of an inbox through the handlers of a window, against
 * simulated servers and a local backend that sorts the mail. `addTidy` wires the feature to an
 * opened mailbox and collects its progress events, and `openInbox` adds an Outlook inbox with
 * given subjects. A test usually asks for a plan, turns it into selections with `selectAll`,
 * applies them and looks at the folders on the server. Requests are held back by planned faults
 * where a cancellation or sign-out has to fall in the middle of the work.
 */
import { expect, onTestFinished, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { configureOneClickTidyGate } from '#main/ai/tidy/tidy-gate.ts'
import { createTidy } from '#main/app/features/tidy.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'
import type { tidyTable } from '#shared/bridge/tidy.ts'
import type { TidyPlan, TidyProgressEvent } from '#shared/mail/tidy.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { filedEmail } from '#tests/support/mailbox/listed-mail.ts'
import { openImapMailCalls, openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { tidyHandlers } from './tidy-handlers.ts'

/**
 * This key and the next select backend requests, both to count them and to plan faults for them.
 */
const CLASSIFY = 'POST /api/inbox-brain/tidy/classify'
const MOVE = 'POST /api/vu-zodar/emails/move-to-folder-batch'

type Opened = Awaited<ReturnType<typeof openMailCalls>>

/** Adds the calls of a window, which also gets the progress. */
const addTidy = <World extends Opened>(world: World) => {
  // The gate calls `readSetting` for its answer, so changing this variable through `switchOff`
  // works after everything has been wired.
  let isSwitchedOn = true
  configureOneClickTidyGate({ readSetting: () => isSwitchedOn, isDogfood: async () => true })
  // The gate is configured for the whole module and not per mailbox, so it is closed again after
  // each test; otherwise the next test would start with it open.
  onTestFinished(() => configureOneClickTidyGate({ readSetting: () => false, isDogfood: async () => false }))
  const progress: TidyProgressEvent[] = []
  const wired = createTidy(
    {
      auth: world.auth,
      environment: world.environment,
      sendToAllWindows: (_namespace, _name, event) => void progress.push(event as TidyProgressEvent),
    },
    { mailService: world.service },
  )
  const handlers = tidyHandlers({ mailService: world.service, ...wired.services })
  // Gives each handler the shape that a window sees, with one argument. The handler's own first
  // parameter, the window, is passed as undefined.
  const calls = Object.entries(handlers).map(([name, handler]) => [
    name,
    (argument: never) => handler(undefined as never, argument),
  ])
  return {
    ...world,
    progress,
    tidy: Object.fromEntries(calls) as Omit<NamespaceApi<typeof tidyTable>, 'onTidyProgress'>,
    // Runs only the sign-out steps of the tidy feature. The mailbox itself stays open, so a test
    // can still read the servers and call the handlers afterwards.
    signOut: () => {
      for (const { run } of wired.signOut) run()
    },
    switchOff: () => {
      isSwitchedOn = false
    },
  }
}

/**
 * Opens an Outlook account whose inbox has these subjects, the newest first, and with the folders Invoices and Travel.
 */
const openInbox = async (subjects: readonly string[]) => {
  const world = addTidy(await openMailCalls())
  const server = world.mail.of('outlook')
  const { accountId } = server
  const folderId = server.folderId('inbox')
  for (const folderName of ['Invoices', 'Travel'])
    await dataOf(world.call.createFolder({ accountId, folderName }))
  const now = Date.now()
  // Each message is one millisecond older than the one before it, which gives the list a definite
  // order with the first subject as the newest.
  const messages = subjects.map((subject, index) => server.deliver({ subject, date: now - index }))
  await world
    .stores()
    .storage.setEmails(
      messages.map(({ id, threadId, subject, date }) =>
        filedEmail({ accountId, folderId }, id, date, { threadId, subject }),
      ),
    )
  // The request ID 'run' is what a test passes to `tidyCancel` to stop this plan.
  const request = { accountId, folderId, scope: 'year', newFolderNames: [], requestId: 'run' } as const
  // Looks at the server at the time of the call, so the same function serves before and after a
  // move.
  const folderNameOf = (emailId: string) => {
    const place = server.find(emailId)?.folderIds[0]
    return server.folders.find(({ id }) => id === place)?.name
  }
  return { ...world, server, accountId, messages, request, folderNameOf }
}

/**
 * Accepts a plan exactly as proposed: each group becomes a selection with all its messages.
 */
const selectAll = ({ planId, groups }: TidyPlan) => ({
  planId,
  selections: groups.map(({ folderId, emails }) => ({
    folderId,
    emailIds: emails.map(({ emailId }) => emailId),
  })),
})

test('the mail of a real IMAP account and of Gmail is filed at once, and an undo returns all of it', async () => {
  const count = 60
  const world = addTidy(await openImapMailCalls())
  const { tidy, call, accountId, mail, pull, progress, connectOtherClient } = world
  const gmail = mail.of('gmail')
  await dataOf(call.createFolder({ accountId, folderName: 'Travel' }))
  await dataOf(call.createFolder({ accountId, folderName: 'Invoices' }))
  // A second IMAP connection delivers the mail and counts it, so the results do not rest on what
  // the app believes.
  const other = await connectOtherClient()
  const topics = ['Your ferry', 'An invoice', 'About the boathouse', 'Lunch?']
  // The four topics take turns, so each gets 15 of the 60 messages. 'Lunch?' belongs to no folder
  // and has to stay in the inbox.
  const subjects = Array.from({ length: count }, (_, index) => `${topics[index % topics.length]} ${index}`)
  for (const subject of subjects) {
    await other.append('INBOX', `From: ben@mail.test\r\nSubject: ${subject}\r\n\r\nHello`)
    gmail.deliver({
      subject: subject.replace('An invoice', 'Nordkai'),
      from: { name: 'Ben', address: 'ben@mail.test' },
    })
  }
  const accounts = [
    { accountId, folderId: 'INBOX' },
    { accountId: gmail.accountId, folderId: 'INBOX' },
  ]
  // This message already has a label, so it counts as filed.
  gmail.deliver({ folderIds: ['INBOX', 'Label_1'] })
  for (const account of accounts) await pull(account.accountId, account.folderId)
  const countInFolder = async (path: string) => (await other.mailboxOpen(path)).exists
  const countOnServer = async () => [
    await countInFolder('INBOX'),
    gmail.messages.filter(({ folderIds }) => folderIds.includes('INBOX')).length,
  ]
  // Gmail has 61 messages in its inbox, because the one that already has a label is still there.
  expect(await countOnServer()).toEqual([count, count + 1])
  const counts = await Promise.all(accounts.map(account => dataOf(tidy.tidyCounts(account))))
  // The fourth entry is the year. Both accounts report 60, so the labelled Gmail message is not
  // counted as mail to be tidied.
  expect(counts.map(({ counts: [, , , year] }) => year)).toEqual(
    accounts.map(() => ({ scope: 'year', count, capped: false })),
  )

  // Both plans run at the same time, each under its own request ID. The new name has spaces around
  // it, and the plans must show it without them.
  const plans = await Promise.all(
    accounts.map(account =>
      dataOf(
        tidy.tidyPlan({
          ...account,
          scope: 'year',
          newFolderNames: [' Boathouse '],
          requestId: account.accountId,
        }),
      ),
    ),
  )
  const [imapPlan, gmailPlan] = plans as [TidyPlan, TidyPlan]
  const quarter = count / topics.length
  expect(imapPlan.groups.map(({ folderName, isNew, emails }) => [folderName, isNew, emails.length])).toEqual([
    ['Boathouse', true, quarter],
    ['Invoices', undefined, quarter],
    ['Travel', undefined, quarter],
  ])
  // Labels of Gmail cannot be created here.
  expect(gmailPlan).toMatchObject({ rejectedFolderNames: ['Boathouse'], classified: count })
  // Only the 15 Gmail messages whose subject was changed to 'Nordkai' fit an existing label, so
  // there is one group.
  expect(gmailPlan.groups).toMatchObject([{ folderName: 'Clients/Nordkai' }])

  // One message is left out, and another is moved to a different folder than planned.
  const { planId, selections } = selectAll(imapPlan)
  const [boathouse, invoices, travel] = selections.map(({ folderId }) => folderId) as [string, string, string]
  // Of the 15 messages for Boathouse, the first is dropped, the second goes to Invoices and 13
  // remain.
  const [, moved = '', ...others] = selections[0]?.emailIds ?? []
  const chosen = [
    { folderId: boathouse, emailIds: others },
    { folderId: invoices, emailIds: [...(selections[1]?.emailIds ?? []), moved] },
    { folderId: travel, emailIds: selections[2]?.emailIds ?? [] },
  ]
  const results = await Promise.all([
    dataOf(tidy.tidyApply({ planId, selections: chosen, requestId: 'apply' })),
    dataOf(tidy.tidyApply(selectAll(gmailPlan))),
  ])
  // The IMAP account files 13 + 16 + 15 = 44 messages, which is 3 * 15 - 1. Boathouse is the one
  // folder that has to be created; Gmail files its 15 under an existing label.
  expect(results).toMatchObject([
    { moved: 3 * quarter - 1, pending: 0, failed: [], createdFolders: 1 },
    { moved: quarter, pending: 0, failed: [], createdFolders: 0 },
  ])
  expect(results[0].destinations.map(({ folderName, count: filed }) => [folderName, filed])).toEqual([
    ['Invoices', quarter + 1],
    ['Travel', quarter],
    ['Boathouse', quarter - 2],
  ])
  // Progress counts destinations and not messages: three folders, although 44 messages were moved.
  expect(progress.findLast(event => event.requestId === 'apply')).toMatchObject({ done: 3, total: 3 })
  // The IMAP inbox keeps 60 - 44 = 16 messages, the 15 about lunch and the one left out. Gmail
  // keeps 61 - 15 = 46.
  expect(await countOnServer()).toEqual([quarter + 1, count - quarter + 1])
  expect(await countInFolder('Boathouse')).toBe(quarter - 2)

  // The undo is offered in several places, so it can be pressed twice.
  const undos = await Promise.all([planId, planId, gmailPlan.planId].map(id => dataOf(tidy.tidyUndo(id))))
  // The two undos of the same plan run together, and only the first may restore the 44 messages.
  // The second reports zeros and no error.
  expect(undos.map(({ restored, failed, pending }) => [restored, failed, pending])).toEqual([
    [3 * quarter - 1, 0, 0],
    [0, 0, 0],
    [quarter, 0, 0],
  ])
  expect(await countOnServer()).toEqual([count, count + 1])
  // A later undo finds nothing left to restore either.
  expect(await dataOf(tidy.tidyUndo(planId))).toMatchObject({ restored: 0, failed: 0, pending: 0 })
})

test('a plan that is cancelled, or whose user signs out, requests no further batch and is not kept', async () => {
  const { tidy, backend, request, signOut } = await openInbox(
    Array.from({ length: 200 }, (_, index) => `Invoice ${index}`),
  )
  // Starts a plan, stops it while four requests are waiting for their answers, and then releases
  // them. Returns the error code, or true if the plan succeeded, and the number of requests made
  // by this run alone.
  const end = async (stop: () => unknown) => {
    const asked = backend.requests.to(CLASSIFY).length
    const held = Promise.withResolvers<void>()
    // All four requests are held by the same promise, so `stop` surely runs before any of them is
    // answered.
    backend.faults.plan(CLASSIFY, { heldUntil: held.promise }, 4)
    const plan = tidy.tidyPlan(request)
    await waitFor('four batches to be asked for', () => backend.requests.to(CLASSIFY).length === asked + 4)
    await stop()
    held.resolve()
    const answer = await plan
    return [answer.success || answer.error.code, backend.requests.to(CLASSIFY).length - asked]
  }
  // The count is read after the plan has ended, so a fifth request made after the release would
  // show up as 5.
  expect(await end(() => tidy.tidyCancel('run'))).toEqual(['cancelled', 4])
  expect(await end(signOut)).toEqual(['cancelled', 4])

  // The same mailbox can plan again after being stopped twice, so a cancellation leaves nothing
  // behind that would block the next run. This plan is then finished and kept until the sign-out
  // removes it.
  const plan = await dataOf(tidy.tidyPlan(request))
  expect(plan).toMatchObject({ classified: 200, groups: [{ folderName: 'Invoices' }] })
  signOut()
  expect(await tidy.tidyApply(selectAll(plan))).toMatchObject({
    error: { message: 'Unknown or expired tidy plan' },
  })
})

test('nothing more is moved for a user who has signed out', async () => {
  const { tidy, backend, messages, request, folderNameOf, signOut } = await openInbox([
    'Invoice 1',
    'Invoice 2',
    'Ferry',
  ])
  const plan = await dataOf(tidy.tidyPlan(request))
  const held = Promise.withResolvers<void>()
  // Holds the first move at the backend, so the sign-out falls between the move to Invoices and
  // the one to Travel.
  backend.faults.plan(MOVE, { heldUntil: held.promise })
  const applied = dataOf(tidy.tidyApply(selectAll(plan)))
  await waitFor('the first move to be asked for', () => backend.requests.to(MOVE).length === 1)
  signOut()
  held.resolve()
  // The move already under way is completed and counted with its two messages. The ferry message
  // was not sent yet, so it is reported as failed and remains in the inbox.
  expect(await applied).toMatchObject({ moved: 2, failed: [{ reason: 'enqueue_failed' }] })
  expect(messages.map(({ id }) => folderNameOf(id))).toEqual(['Invoices', 'Invoices', 'Inbox'])
})

test('nothing is tidied while the feature is off', async () => {
  const { tidy, backend, request, switchOff } = await openInbox(['Invoice 7'])
  // The inbox is prepared while the feature is on, so the refusals below come from the switch
  // alone.
  switchOff()
  const refused = { error: { message: 'tidy_not_enabled' } }
  expect(await tidy.tidyCounts(request)).toMatchObject(refused)
  expect(await tidy.tidyPlan(request)).toMatchObject(refused)
  // The refusal has to come before any mail is sent to be sorted.
  expect(backend.requests.to(CLASSIFY)).toEqual([])
})

const BROKEN = { answer: refusal(500, 'broken') }

// Each row lists the faults in order, the number of requests expected and the answer. A refusal or
// a used-up quota is not tried again and arrives as a plan with a `blocked` reason. A server error
// is tried once more: after one failure the plan succeeds, after two the call fails without a
// third request.
test.each([
  ['a refusal', [{ answer: refusal(403, 'forbidden') }], 1, { data: { blocked: 'access', groups: [] } }],
  ['a used-up quota', [{ answer: json({ status: 'quota_exceeded' }) }], 1, { data: { blocked: 'quota' } }],
  ['one failure', [BROKEN], 2, { data: { groups: [{ folderName: 'Invoices' }] } }],
  ['two failures', [BROKEN, BROKEN], 2, { error: { message: 'classify HTTP 500' } }],
])('after %s, the plan of one batch ends as it should', async (_, faults, requestCount, expected) => {
  const { tidy, backend, request } = await openInbox(['Invoice 7'])
  // Each fault applies to one request. Once they are used up, the backend answers normally, which
  // lets the second attempt in the third row succeed.
  for (const fault of faults) backend.faults.plan(CLASSIFY, fault)
  expect(await tidy.tidyPlan(request)).toMatchObject(expected)
  expect(backend.requests.to(CLASSIFY)).toHaveLength(requestCount)
})

test('a snoozed message stays, and a name that a system folder has taken meanwhile affects only its own mail', async () => {
  switchSnooze(true)
  const subjects = ['Invoice 1', 'Invoice 2', 'Ferry', 'Boathouse', 'Larch', 'Lunch?']
  const { tidy, call, service, server, accountId, messages, request, folderNameOf } =
    await openInbox(subjects)
  // The plan is made before anything is snoozed or renamed, so the changes below make it out of
  // date and applying it has to notice them.
  const plan = await dataOf(tidy.tidyPlan({ ...request, newFolderNames: ['Boathouse', 'Larch'] }))
  expect(plan.groups.map(({ folderName }) => folderName)).toEqual([
    'Invoices',
    'Boathouse',
    'Larch',
    'Travel',
  ])

  const boathouse = messages[3]?.id
  // One day ahead (86,400,000 ms), so the snooze cannot run out during the test.
  const snoozedUntil = new Date(Date.now() + 86_400_000).toISOString()
  await dataOf(
    call.snoozeThread({
      accountId,
      platform: 'outlook',
      threadId: messages[0]?.threadId ?? '',
      snoozedUntil,
    }),
  )
  // A system folder takes one of the names, and the user creates a folder with the other.
  server.addFolder({ id: 'own', name: 'boathouse', wellKnownName: 'outbox', parentId: null })
  await call.createFolder({ accountId, folderName: 'LARCH' })
  // Brings the app's list of folders up to date, so that applying the plan meets both names as
  // already taken.
  await service.refreshAccountsFromServer({ force: true })

  const result = await dataOf(tidy.tidyApply(selectAll(plan)))
  // The three are 'Invoice 2', 'Ferry' and 'Larch'. The last goes to the user's own LARCH folder,
  // which is why no folder is created.
  expect(result).toMatchObject({ moved: 3, pending: 0, createdFolders: 0 })
  // Only the Boathouse message is reported as failed. The snoozed one is neither moved nor listed
  // here.
  expect(result.failed.map(({ emailId, reason }) => [emailId, reason])).toEqual([
    [boathouse, 'reserved_folder_name'],
  ])
  // In the order of the subjects: the snoozed invoice, the Boathouse message and the lunch message
  // are still in the inbox.
  expect(messages.map(({ id }) => folderNameOf(id))).toEqual([
    'Inbox',
    'Invoices',
    'Travel',
    'Inbox',
    'LARCH',
    'Inbox',
  ])
})
