/*
 * Tests what the user is told about work the queue has done in the background, from the choice of
 * a text to the buttons on a toast. The first tests call the text functions directly. The others
 * open a whole workspace, push events as the main process would, and read the resulting toasts,
 * which stand newest first. That list is shared by the module, so tests that need a clean start in
 * between dismiss all toasts. The last test leaves the toasts and checks the listeners and counts
 * of the queue itself.
 */
import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { dismissAllToasts, useAppToast } from '#renderer/core/toasts.ts'
import { MERGE_GROUPS, type OpType } from '#shared/types/op-kinds.ts'
import type { SendFailure } from '#shared/types/op-queue.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { listenToSentDrafts } from '../../draft-coordination.ts'
import { useMail } from '../../mail-facade.ts'
import { describeDrainGroup, describeDrainGroupSuccess, feedbackTier } from './drain-texts.ts'
import { useOfflineStatus } from './queue-events.ts'
import { selectSendFailureAction, selectSendFailureToast } from './send-failure-text.ts'

const { toasts } = useAppToast()
/**
 * Puts tone, duration in milliseconds and text in one string, such as "info 4000 A star could not
 * be changed.", so one comparison covers all three and the order.
 */
const describeToasts = () => toasts.value.map(({ tone, duration, text }) => `${tone} ${duration} ${text}`)

/**
 * The spaces around the message are deliberate: the texts expected below show it trimmed. Fields
 * in `given` replace the defaults, as they are spread last.
 */
const failedSend = (given: Partial<SendFailure> = {}): SendFailure => ({
  opId: 'op',
  emailId: null,
  subject: 'Plans',
  errorClass: 'reject',
  message: ' Mailbox full ',
  canResendFromOwnAddress: false,
  canPostToGroupConversation: false,
  attachmentsUnsupportedForGroupReply: false,
  ...given,
})

// Walks through the keys of `MERGE_GROUPS`, so a new type of change without texts fails here.
test('every outcome of every change has a message', () => {
  for (const opType of Object.keys(MERGE_GROUPS) as OpType[]) {
    expect(i18n.global.te(`mail.outbox.opType.${opType}`), opType).toBe(true)
    // Only tier 2 is checked, because the toasts report the success of a group for that tier
    // alone.
    if (feedbackTier(opType) === 2) expect(describeDrainGroupSuccess(opType, 3)).toMatch(/^3 /)
    // Without a message, `describeDrainGroup` returns the message key, which has no "3 " in it, so
    // the pattern also catches a missing text.
    for (const errorClass of ['gone', 'auth', 'conflict', 'invalid', 'rate', 'reject'] as const)
      expect(describeDrainGroup(opType, errorClass, 3)).toMatch(/\b3 /)
  }
})

const translate = (key: string, values = {}) => i18n.global.t(key, values)
const SENDER = { code: 'unauthorized_from_identity' }
const RECIPIENT = { code: 'unresolved_recipient' }
/**
 * Covers a name with two candidates, a blank name and a name whose candidate is a repeat. The
 * blank one must vanish from "al, bo", and b@x must be suggested only once.
 */
const GUESSES = [
  { value: 'al', candidates: ['a@x', 'b@x'] },
  { value: ' ' },
  { value: 'bo', candidates: ['b@x'] },
]

test.each<[Partial<SendFailure>, RegExp, RegExp?]>([
  [{ subject: '' }, /^“\(No subject\)” was not sent$/],
  [{ code: 'quota' }, /^\u2068Mailbox full\u2069$/],
  [{ code: 'quota', unresolvedRecipients: GUESSES }, /^\u2068Mailbox full\u2069$/],
  [{ code: 'quota', message: ' ' }, /^“Plans” was not sent$/],
  [{ code: 'http_404', message: 'sendEmail: HTTP 404' }, /^“Plans” was not sent$/],
  [
    { ...SENDER, fromIdentitySource: 'group', attachmentsUnsupportedForGroupReply: true },
    /as this group/,
    /attachments/,
  ],
  [{ ...SENDER, fromIdentitySource: 'shared' }, /shared mailbox/],
  [SENDER, /Verify the sender/],
  [{ code: 'needs_reauth' }, /^“Plans” was not sent$/, /password/],
  [{ code: 'attachment_unavailable' }, /^“Plans” was not sent$/, /Attach it again/],
  [{ keptIn: 'me@x' }, /no longer connected.+Drafts of me@x/, /^\u2068Plans\u2069$/],
  [{ keptIn: 'me@x', code: 'send_outcome_unknown' }, /may have been sent/, /Drafts of me@x/],
  [{ code: 'send_outcome_unknown' }, /may have been sent/],
  [{ code: 'send_outcome_unknown', unresolvedRecipients: GUESSES }, /^“Plans” did not reach al, bo\.$/],
  [{ code: 'http_5xx', message: 'sendEmail HTTP 503' }, /may have been sent/],
  [{ code: 'group_reply_outcome_unknown' }, /may have been posted/],
  [{ code: 'group_reply_attachments_unsupported' }, /^“Plans” was not sent$/, /with attachments/],
  [{ ...RECIPIENT, unresolvedRecipients: GUESSES }, /for al, bo\.$/, /mean a@x, b@x\?$/],
  [{ ...RECIPIENT, unresolvedRecipients: [{ value: 'al' }] }, /for al\.$/],
  [{ ...RECIPIENT, unresolvedRecipients: [{ value: ' ', candidates: ['a@x'] }] }, /for a recipient/],
])('a send that failed with %j is explained', (given, text, subtext = /^$/) => {
  // The account matters to the wording: an unknown outcome reads "may have been sent" here, but
  // "may have arrived" for the IMAP account in the next table.
  const toast = selectSendFailureToast(failedSend(given), translate, 'gmail-ada')
  expect(toast.text).toMatch(text)
  expect(toast.subtext ?? '').toMatch(subtext)
})

// The fourth column is the action offered. For an unknown outcome it is null, unless unresolved
// recipients are named, in which case the Sent folder can be opened.
test.each<[Partial<SendFailure>, RegExp, RegExp, 'open_sent' | null]>([
  [{ code: 'send_outcome_unknown' }, /^“Plans” may have arrived\. .+ask a recipient/, /^$/, null],
  [
    { code: 'send_outcome_unknown', unresolvedRecipients: GUESSES },
    /did not reach al, bo/,
    /^$/,
    'open_sent',
  ],
  [{ code: 'attachment_too_large' }, /^“Plans” was not sent$/, /20 files, 20 MB/, null],
  [{ code: 'invalid_request' }, /^“Plans” was not sent$/, /recipients/, null],
  [{ code: 'provider_rejected' }, /^“Plans” was not sent$/, /refused the message\.$/, null],
  [
    { code: 'provider_rejected', message: 'The message is larger than the mail server takes' },
    /^“Plans” was not sent$/,
    /larger/,
    null,
  ],
])('from an IMAP mailbox, a send that failed with %j is explained', (given, text, subtext, action) => {
  const failure = failedSend(given)
  const toast = selectSendFailureToast(failure, translate, 'imap-ada')
  // Comparing both texts in one array shows both of them when either is wrong.
  expect([toast.text, toast.subtext ?? '']).toEqual([
    expect.stringMatching(text),
    expect.stringMatching(subtext),
  ])
  expect(selectSendFailureAction(failure, 'imap-ada')).toBe(action)
})

test('the tone of a failure depends on the change, and a success is reported only once', async () => {
  const { main } = await openWorkspace()
  // The group of type "send" must not produce a toast of its own, as failed sends are reported one
  // by one from `sendFailures`.
  main.push('onOpsDrainErrors', {
    accountId: 'a',
    groups: [
      { opType: 'archive', errorClass: 'reject', count: 3 },
      { opType: 'move', errorClass: 'gone', count: 1 },
      { opType: 'star', errorClass: 'reject', count: 1 },
      { opType: 'send', errorClass: 'reject', count: 1 },
    ],
    sendFailures: [failedSend()],
  })
  // The failed send stands on top because the groups are reported before it. The star is "info"
  // for its low tier, the move because the message is gone, and the archive is a warning.
  expect(describeToasts()).toEqual([
    'error 0 “Plans” was not sent',
    'info 4000 A star could not be changed.',
    'info 4000 A message is no longer on the server.',
    'warn 6000 3 messages could not be archived.',
  ])

  dismissAllToasts()
  // Of the four groups only "not-spam" is reported: a star and a draft are not of tier 2, and the
  // click that archives has already shown a toast.
  main.push('onOpsDrainSuccess', {
    accountId: 'a',
    groups: (['archive', 'star', 'draft-upsert', 'not-spam'] as const).map(opType => ({ opType, count: 2 })),
    sendSuccesses: [failedSend(), { ...failedSend(), subject: 'Files', missingFiles: ['plan.txt', ''] }],
  })
  // Two merged clicks stay below the minimum of three, so only the second event shows a toast.
  for (const mergedCount of [2, 3])
    main.push('onOpsReductionMerged', { accountId: 'a', emailId: 'e', opType: 'star', mergedCount })
  expect(describeToasts()).toEqual([
    'info 2500 3 quick changes were combined into one.',
    'warn 0 “Files” was sent',
    'success 4000 “Plans” was sent',
    'info 4000 2 messages marked as not spam',
  ])
  // The empty file name must be replaced by a readable one.
  expect(toasts.value[1]?.subtext).toMatch(/^plan.txt, Unnamed file: .+ not be attached/)
  main.signOut()
  expect(describeToasts()).toEqual([])
})

test('the toast about an unsent message closes once it is sent after all, from its row or from the corrected draft', async () => {
  const { main } = await openWorkspace()
  const fail = (...sendFailures: readonly SendFailure[]) =>
    main.push('onOpsDrainErrors', { accountId: 'a', groups: [], sendFailures })
  // "Plans" has no message id and can be recognised only by its operation, while "Offer" also has
  // the id of its draft.
  const [plans, offer] = [failedSend(), failedSend({ opId: 'first', emailId: 'draft', subject: 'Offer' })]
  fail(plans, offer)
  // The second failure of the same operation replaces its first toast, which is why "Plans" is
  // listed once and has moved above "Offer".
  fail(plans)
  expect(main.toastTexts()).toEqual(['“Plans” was not sent', '“Offer” was not sent'])
  // Correcting the draft gives it a new id, and the toast must become reachable under that id as
  // well.
  main.push('onDraftIdRewired', { accountId: 'a', oldId: 'draft', newId: 'mended', draftId: 'd' })
  // "Offer" is sent by another operation and under the new id, so only the link made by the event
  // above can close its toast.
  const sendSuccesses = [plans, { ...offer, opId: 'second', emailId: 'mended' }]
  main.push('onOpsDrainSuccess', { accountId: 'a', groups: [], sendSuccesses })
  expect(main.toastTexts()).toEqual(['“Offer” was sent', '“Plans” was sent'])
})

test('successes of several accounts are reported in one toast while that is shown', async () => {
  const { main } = await openWorkspace()
  const succeed = (accountId: string, opType: OpType, count: number) =>
    main.push('onOpsDrainSuccess', { accountId, groups: [{ opType, count }], sendSuccesses: [] })
  // The counts 1 and 3 of two accounts add up to 4 in the toast that is already shown. It keeps
  // its place below the one about the folder, which has another type.
  succeed('a', 'not-spam', 1)
  succeed('a', 'mark-folder-read', 1)
  succeed('b', 'not-spam', 3)
  const folderRead = describeDrainGroupSuccess('mark-folder-read', 1)
  expect(main.toastTexts()).toEqual([folderRead, '4 messages marked as not spam'])
  // Once the toast is gone, the sum starts again: the next report says 2, not 6.
  dismissAllToasts()
  succeed('b', 'not-spam', 2)
  expect(main.toastTexts()).toEqual(['2 messages marked as not spam'])
})

test('the buttons of a failed send retry it, which closes its open draft, or open the Sent folder of its account', async () => {
  const { main, shell, store, outlook, settle } = await openWorkspace()
  await settle()
  // Returns the newest toast, so that its buttons can be clicked directly.
  const fail = (given: Partial<SendFailure>, accountId = outlook.accountId) => {
    main.push('onOpsDrainErrors', { accountId, groups: [], sendFailures: [failedSend(given)] })
    return toasts.value[0]
  }

  const left: string[] = []
  // The returned function ends the listening, so the listener does not outlive this test.
  onTestFinished(listenToSentDrafts(emailId => left.push(emailId)))
  const ways = { canResendFromOwnAddress: true, canPostToGroupConversation: true }
  const refused = fail({ ...SENDER, ...ways, emailId: 'draft' })
  // No answer has been set up yet, and the operation counts as no longer waiting: the user gets a
  // warning and the draft is not announced.
  await refused?.action?.onClick()
  expect(describeToasts()[0]).toMatch(/^warn .* no longer waits/)
  // Lets only the post to the group succeed, so the two buttons of one toast cover success and
  // failure.
  main.intercept('recoverSendAsFailure', (_answer, _opId, action) =>
    action === 'post_to_group_conversation'
      ? { success: true, data: true }
      : Promise.reject(new Error('Gone')),
  )
  await refused?.secondaryAction?.onClick()
  await refused?.action?.onClick()
  expect(main.toastTexts().slice(0, 2)).toEqual(['The message could not be sent again.', 'Sending again…'])
  // One entry proves that only the queued attempt announced the draft, and neither the refused nor
  // the failed one did.
  expect(left).toEqual(['draft'])

  let areSettingsOpen = true
  shell.closeOverlays = () => {
    areSettingsOpen = false
  }
  // Mode and filters start away from their defaults, so that the click has something to change.
  shell.activeMode.value = 'calendar'
  Object.assign(store, { activeFilter: 'unread', filterFlagged: true, listSearchTerm: 'bridge' })
  fail({ code: 'send_outcome_unknown' })?.action?.onClick()
  expect([store.activeFilter, store.filterFlagged, store.listSearchTerm]).toEqual(['all', false, ''])
  // The account of this toast does not exist, so the click must leave the active account and
  // folder as they are.
  fail({ code: 'send_outcome_unknown' }, 'outlook-removed')?.action?.onClick()
  expect([areSettingsOpen, shell.activeMode.value, store.activeAccountId, store.activeFolderKey]).toEqual([
    false,
    'mail',
    outlook.accountId,
    'sent',
  ])
  await settle()
})

test('a listener that throws stops no other, and pushed counts win over the first read', async () => {
  const { main } = await openWorkspace()
  // Has to be set up before `useOfflineStatus` is called, so that the first read of the counts is
  // the one held back.
  const firstRead = main.holdNext('opsQueueSummary')
  const queue = useOfflineStatus()
  const states: string[] = []
  // Registered first on purpose: if its error got through, the listener after it would not run.
  queue.onDraftSyncState(() => {
    throw new Error('Broken')
  })
  queue.onDraftSyncState(({ state }) => states.push(state))
  main.push('onDraftSyncState', { accountId: 'a', emailId: 'e', state: 'saved' })
  expect(states).toEqual(['saved'])

  // The order is the point: the read has its answer, then newer counts are pushed, and only then
  // is the old answer delivered. It must not overwrite 2 and 1.
  await firstRead.answered
  main.push('onOpsQueueChanged', { pending: 2, dead: 1 })
  firstRead.release()
  await useMail().opsQueueSummary()
  expect([queue.pendingCount.value, queue.deadCount.value]).toEqual([2, 1])
})
