/*
 * Tests how the composer checks a message before it leaves, with the real composer and toolbar
 * over a simulated bridge. A review stays open until the test answers it, so a test can press a
 * button, take the review, change something in between, and then answer. Sends, cancellations and
 * tracked steps are recorded, and the tests compare them with what the dialog shows. The signature
 * store and the preference outlive a single composer, so the preference is put back after each
 * test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, reactive, shallowRef } from 'vue'
import { setDogfoodPref } from '#renderer/core/preferences/dogfood-preferences.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { parseSendCheckDraft, type SendCheckInput } from '#shared/send-check/draft.ts'
import type { SendCheckFinding, SendCheckResult } from '#shared/send-check/result.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import type { SignaturesPayload } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailComposeToolbar from '../compose-toolbar.vue'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'
import type { SendCheckDraftReference } from '../saved-draft-reference.ts'
import { useSignatures } from '../store/signature-store.ts'

const ACCOUNT = exampleAccount('gmail', [])
/**
 * A draft that the server holds: it has a message id and no local file.
 */
const REFERENCE: SendCheckDraftReference = { fromAccount: ACCOUNT.email, messageId: 'saved', draftId: null }

const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const dialog = page.getByRole('dialog', { name: 'Check before sending' })
/**
 * Names match by part unless they are exact, and "Send" is also part of "Send later" and "Send
 * anyway".
 */
const sendButton = page.getByRole('button', { name: 'Send', exact: true })
const checkButton = page.getByRole('button', { name: 'Check', exact: true })
const button = (name: string) => dialog.getByRole('button', { name, exact: true })

/**
 * Wraps findings as a successful answer of the bridge. With no arguments it is the answer for a
 * message in which nothing was found.
 */
const found = (...findings: readonly SendCheckFinding[]): IpcResult<SendCheckResult> => ({
  success: true,
  data: { findings, model: 'zara-latest', durationMs: 4 },
})
const CLEAN = found()
const NO_SUBJECT = found({ kind: 'reminder', category: 'subject_missing', severity: 'warning' })

/**
 * Mounts the composer beside its toolbar and returns the means to steer and observe both. `given`
 * overrides the composer's inputs; `mail` overrides handlers of the bridge, because it is spread
 * last.
 */
const openComposer = async (
  given: Partial<ComposerInputs> = {},
  mail: Parameters<typeof openPageBridge>[0]['mail'] = {},
) => {
  const sends = recordCalls<[message: ComposeEmailData]>()
  const cancels = recordCalls<[requestId: string]>()
  const events = recordCalls<[name: string, properties?: object]>()
  // A review that has been asked for, together with the function that ends its waiting.
  type Review = Readonly<{ input: SendCheckInput; answer: (result: IpcResult<SendCheckResult>) => void }>
  const reviews: Review[] = []
  const { wouldQuitLoseWords } = openPageBridge({
    tracking: { event: events.answer },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({}), setDogfoodPref: () => true },
    sendCheck: {
      review(_, input) {
        // The promise is handed out unresolved, which keeps the check running for as long as the
        // test needs.
        const { promise, resolve } = Promise.withResolvers<IpcResult<SendCheckResult>>()
        reviews.push({ input, answer: resolve })
        return promise
      },
      cancel: cancels.answer,
    },
    mail: {
      // Records the message and reports it as queued.
      send(message) {
        sends.answer(message)
        return { success: true, data: { messageId: '', platform: 'gmail', queued: true, opId: 'op' } }
      },
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
      ...mail,
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  // Stands in for the page around the composer: it carries `canSend` over to the toolbar, and
  // closing it unmounts the composer.
  const bar = reactive({ isOpen: true, canSend: false })
  const handoffs: Readonly<{ context: string }>[] = []
  showComponent(() =>
    h('div', { style: 'display: flex; flex-direction: column; block-size: 560px; inline-size: 800px' }, [
      bar.isOpen &&
        h(InlineComposer, {
          mode: 'new',
          accounts: [ACCOUNT],
          prefillTo: ['ben@mail.test'],
          prefillBody: '<p>Fine</p>',
          ...given,
          ref: composer,
          onCanSendChange: (canSend: boolean) => {
            bar.canSend = canSend
          },
          'onContinue-in-agent': (handoff: Readonly<{ context: string }>) => void handoffs.push(handoff),
        }),
      h(MailComposeToolbar, {
        checking: composer.value?.sendCheckBusy ?? false,
        canSend: bar.canSend,
        // The toolbar reaches the composer through its ref, which is empty before mounting and
        // after closing.
        onSend: () => composer.value?.send(),
        onCheck: () => composer.value?.checkMessage(),
      }),
    ]),
  )
  // The button is only enabled once the user is known.
  await expect.element(checkButton).toBeEnabled()
  // The recorded arrays are live, so a test can poll them.
  return {
    sends: sends.calls,
    cancels: cancels.calls,
    reviews,
    handoffs,
    wouldQuitLoseWords,
    // Throws instead of returning undefined, so a test that uses a closed composer fails at that
    // point.
    composer: () => {
      if (!composer.value) throw new Error('The composer is closed')
      return composer.value
    },
    close: () => {
      bar.isOpen = false
    },
    // Waits until exactly one review is open and removes it, so that the next call waits for a new
    // one. Two open reviews make the wait fail.
    takeReview: async (): Promise<Review> => {
      await expect.poll(() => reviews.length).toBe(1)
      return reviews.pop() as Review
    },
    // Empties the log as it reads: each call gives the steps since the last one. The common prefix
    // is cut off, and events without it are dropped.
    takeSteps: () =>
      events.calls.splice(0).flatMap(([name]) => name.match(/^compose_send_check_(.*)/)?.[1] ?? []),
  }
}

/**
 * Focuses the editor first, because the keys go to whatever has the focus.
 */
const type = async (text: string) => {
  editor.element().focus()
  await userEvent.keyboard(text)
}

beforeEach(async () => {
  await page.viewport(900, 700)
  // Vitest runs the returned function after the test, even a failed one. Timers could otherwise
  // stay faked, and the check could stay switched off for the next test.
  return async () => {
    vi.useRealTimers()
    await setDogfoodPref('vedovud-send-check-enabled', true)
  }
})

test('a clean message leaves once, also after a double press, and shows no dialog', async () => {
  const { takeReview, composer, sends, takeSteps } = await openComposer()
  // Two presses may start one review at most; the recorded steps below confirm it with a single
  // "started".
  await sendButton.dblClick()
  const { input, answer } = await takeReview()
  expect(input).toMatchObject({ mode: 'new', from: ACCOUNT.email, to: ['ben@mail.test'], body: 'Fine' })
  await expect.element(page.getByRole('button', { name: 'Checking…' })).toBeVisible()
  await expect.element(dialog).not.toBeInTheDocument()
  // A request to schedule during the check must neither begin a second review nor let the message
  // leave twice.
  await composer().scheduleSend(new Date(Date.now() + 3_600_000).toISOString())
  // The first flag tells that a check runs, the second that a send waits for it.
  expect([composer().sendCheckBusy, composer().isSendUnderReview]).toEqual([true, true])
  answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
  expect(takeSteps()).toEqual(['started', 'succeeded'])
  expect(composer().sendCheckBusy).toBe(false)
})

test('the application asks before it quits while a sent message is still being checked', async () => {
  const { takeReview, sends, wouldQuitLoseWords } = await openComposer()
  // Asked before, during and after the check: only the waiting message holds up quitting.
  expect(await wouldQuitLoseWords()).toBe(false)
  await sendButton.click()
  const { answer } = await takeReview()
  expect(await wouldQuitLoseWords()).toBe(true)
  answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
  expect(await wouldQuitLoseWords()).toBe(false)
})

test('an answer to a mail that went to hundreds is reviewed, without being cut itself', async () => {
  // With the sender of the original this makes 301 recipients.
  const crowd = Array.from({ length: 300 }, (_, index) => `Person ${index} <p${index}@mail.test>`)
  const originMail = exampleEmail('crowd', 0, { from: 'ben@mail.test', to: crowd })
  const { takeReview, sends } = await openComposer({ mode: 'replyAll', originMail })
  await type('Fine')
  await sendButton.click()
  const { input, answer } = await takeReview()
  // The review takes 200 recipients: Ben and the first 199 of the crowd. The input must pass the
  // parser in spite of its length.
  expect(parseSendCheckDraft(input)).toMatchObject({ to: ['ben@mail.test', ...crowd.slice(0, 199)] })
  answer(CLEAN)
  // The limit applies to the review alone; the message itself keeps all 301.
  await expect.poll(() => sends[0]?.[0].to).toHaveLength(301)
})

test('what was found leads to the place to fix, and the user can send all the same', async () => {
  const { takeReview, sends, takeSteps } = await openComposer()
  await sendButton.click()
  ;(await takeReview()).answer(NO_SUBJECT)
  // The focus starts on the choice that sends nothing, so a hasty Enter does no harm.
  await expect.element(button('Keep editing')).toHaveFocus()
  await button('Edit the subject').click()
  await expect.element(page.getByRole('textbox', { name: 'Subject' })).toHaveFocus()
  // Following a finding counts as an action and then closes the dialog. Reading the steps also
  // clears them for the next part.
  expect([sends.length, takeSteps()]).toEqual([0, ['started', 'succeeded', 'action', 'dismissed']])

  await sendButton.click()
  ;(await takeReview()).answer(NO_SUBJECT)
  await expect.element(button('Keep editing')).toHaveFocus()
  // Escape keeps the message and gives the focus back to the button that began the check.
  await userEvent.keyboard('{Escape}')
  await expect.element(sendButton).toHaveFocus()
  await sendButton.click()
  ;(await takeReview()).answer(NO_SUBJECT)
  await button('Send anyway').click()
  await expect.poll(() => sends.length).toBe(1)
  // Sending in spite of a finding is recorded as a step of its own.
  expect(takeSteps().at(-1)).toBe('override')
})

test('a message that changes while it is checked, or behind its dialog, does not leave before the next check', async () => {
  const { takeReview, sends, takeSteps } = await openComposer()
  await sendButton.click()
  const first = await takeReview()
  // The review has already been given the old text, so its clean answer no longer covers the
  // message.
  await type('!')
  first.answer(CLEAN)
  await expect.element(dialog.getByText(/The message has changed since/)).toBeVisible()
  await button('Check again').click()
  const second = await takeReview()
  // Checking again must read the editor anew instead of repeating the first input.
  expect(second.input.body).toContain('!')
  second.answer(NO_SUBJECT)
  await expect.element(button('Send anyway')).toBeVisible()
  // Changes the editor directly, as the dialog is open and holds the focus.
  editor.element().append('Later')
  // Consent given to the old text does not carry over to the new one: the press leads to another
  // warning, not to a send.
  await button('Send anyway').click()
  await expect.element(dialog.getByText(/The message has changed since/)).toBeVisible()
  // One stale step for the change during the check and one for the change behind the dialog.
  expect([sends.length, takeSteps().filter(step => step === 'stale').length]).toEqual([0, 2])
  await button('Check again').click()
  ;(await takeReview()).answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
})

test('a save during the check is no change, whatever the server makes of the files', async () => {
  // Two files, so that their order can change as well.
  const attachments = ['a.txt', 'b.txt'].map(filename => ({
    ...{ id: filename, filename, mimeType: 'text/plain', size: 3, contentId: null, storageUrl: null },
    isInlineFromApi: false,
  }))
  const originMail = exampleEmail('draft', '2026-03-12T11:00:00Z', {
    ...{ accountId: ACCOUNT.id, isDraft: true, to: ['ben@mail.test'], htmlBody: '<p>Fine</p>', attachments },
  })
  const { takeReview, composer, sends } = await openComposer({ mode: 'draft', originMail })
  await sendButton.click()
  const { input, answer } = await takeReview()
  // A draft that answers no mail has no original to send along.
  expect([input.attachments.length, input.original]).toEqual([2, null])
  // Plays the result of a save: the files return in reverse order with new ids, another type and
  // another size. Their names stay, and the message must still count as the one that was checked.
  composer().applyReconciledAttachments(
    attachments.toReversed().map(file => ({
      ...{ ...file, id: `new ${file.id}`, mimeType: 'application/octet-stream', size: 99, isInline: false },
    })),
  )
  answer(CLEAN)
  // The message leaves without a dialog, which shows that the check was not taken as stale.
  await expect.poll(() => sends.length).toBe(1)
})

test('what the user has written below the signature is checked as text of the message', async () => {
  // The saved signature element also holds a line that the user added beneath the signature
  // proper.
  const originMail = exampleEmail('draft', '2026-03-12T11:00:00Z', {
    ...{ accountId: ACCOUNT.id, isDraft: true, to: ['ben@mail.test'] },
    htmlBody: '<p>Fine</p><div id="vedovud-signature"><div>Ada</div><div>Maps are attached</div></div>',
  })
  const { takeReview, sends } = await openComposer({ mode: 'draft', originMail })
  // The stored signature ends after "Ada". With this to compare, the line about the maps can be
  // told apart as text of the message.
  useSignatures().signatures = [
    {
      ...{ id: 'work', name: 'Work', content: '<div>Ada</div>', source: null, isDefault: false },
      ...{ appliedAccounts: [], isDefaultFor: [], createdAt: '', updatedAt: '' },
    },
  ]
  await sendButton.click()
  const { input, answer } = await takeReview()
  // The added line moves to the body. Left in the signature, its mention of an attachment would
  // not be reviewed as the sender's own words.
  expect(input).toMatchObject({ body: 'Fine\nMaps are attached', signature: 'Ada' })
  answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
})

/**
 * One signature, marked as default by its own flag; the other places for a default are empty.
 */
const SIGNATURES: SignaturesPayload = {
  signatures: [
    {
      ...{ id: 'work', name: 'Work', content: '<div>Kind regards</div>', source: null, isDefault: true },
      ...{ appliedAccounts: [], isDefaultFor: [], createdAt: '', updatedAt: '' },
    },
  ],
  defaultSignatureId: null,
  defaultSignaturePerAccount: {},
}

test('a signature that comes after the press on Send is checked and sent with the message', async () => {
  // Holds back the list of signatures until the test releases it.
  const loading = Promise.withResolvers<IpcResult<SignaturesPayload>>()
  const { takeReview, sends } = await openComposer({}, { listSignatures: () => loading.promise })
  await sendButton.click()
  // Released right after the press and before the review is taken, so the signature still gets
  // into the checked text.
  loading.resolve({ success: true, data: SIGNATURES })
  const { input, answer } = await takeReview()
  answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
  // The review and the sent message must agree: both contain the signature.
  expect([input.signature, sends[0]?.[0].body]).toEqual([
    'Kind regards',
    expect.stringContaining('Kind regards'),
  ])
})

test('a signature that comes during the check is no change, and stands there when the user writes on', async () => {
  const loading = Promise.withResolvers<IpcResult<SignaturesPayload>>()
  const { takeReview } = await openComposer({}, { listSignatures: () => loading.promise })
  await sendButton.click()
  // Taking the review first fixes the checked text without a signature. This order is the
  // difference from the test before.
  const { answer } = await takeReview()
  loading.resolve({ success: true, data: SIGNATURES })
  // Waits until the store has the signatures; otherwise the answer could come first and the test
  // would prove nothing.
  await expect.poll(() => useSignatures().loaded).toBe(true)
  answer(NO_SUBJECT)
  // The finding itself is shown, not the warning that the message has changed.
  await expect.element(button('Edit the subject')).toBeVisible()
  await button('Keep editing').click()
  // The signature enters the editor once the user goes back to writing.
  await expect.element(editor.getByText('Kind regards')).toBeVisible()
})

test('a picture that has not been loaded is not missing, and its label in the editor is no text of the message', async () => {
  // The bytes of the picture stay on their way until the test lets them fail.
  const picture = Promise.withResolvers<IpcResult<{ bytes: Uint8Array }>>()
  const logo = { name: 'logo.png', url: 'https://viriroro.example/api/files/s/0', isInline: true }
  // The source of the picture and the content id of the attachment are the same, `logo@x`. By that
  // match the picture counts as present, whether or not its bytes have come.
  const initialDraft = {
    ...{ to: ['ben@mail.test'], cc: [], bcc: [], subject: 'Logo', text: '' },
    html: '<p>Fine</p><img src="cid:logo@x">',
    attachments: [{ ...logo, contentId: 'logo@x' }],
  }
  const { takeReview, sends } = await openComposer(
    { mode: 'draft', initialDraft },
    { fetchAttachmentBytesFromStorageUrl: () => picture.promise },
  )
  await sendButton.click()
  const { input, answer } = await takeReview()
  // One picture, none missing, and no trace of a file name in the body.
  expect(input).toMatchObject({
    body: 'Fine',
    bodyFacts: { inlineImageCount: 1, missingInlineImageCount: 0 },
  })
  // After the failure the editor shows the file name in place of the picture. That changes the
  // editor's content during the check, yet the message must still leave without a warning.
  picture.resolve({ success: false, error: { message: 'Gone' } })
  await expect.element(editor.getByText('logo.png')).toBeVisible()
  answer(CLEAN)
  await expect.poll(() => sends.length).toBe(1)
})

test('a check that was only asked for shows its answer, and can end with a send', async () => {
  const { takeReview, composer, sends, takeSteps } = await openComposer()
  await checkButton.click()
  await expect.element(dialog.getByText(/Checking…/)).toBeVisible()
  // A check by itself is busy but holds back no send.
  expect([composer().sendCheckBusy, composer().isSendUnderReview]).toEqual([true, false])
  ;(await takeReview()).answer(CLEAN)
  await expect.element(dialog.getByText(/Nothing found/)).toBeVisible()
  expect(sends).toEqual([])
  // The clean answer still covers the message, so this send needs no second review: the steps show
  // a single start. Nothing was overridden either.
  await button('Send').click()
  await expect.poll(() => sends.length).toBe(1)
  expect(takeSteps()).toEqual(['started', 'succeeded'])
})

// Three ways to end a running check from outside. Each must cancel the review once and make its
// later answer harmless.
test.each<[string, (host: Awaited<ReturnType<typeof openComposer>>) => unknown]>([
  ['the check is switched off', () => setDogfoodPref('vedovud-send-check-enabled', false)],
  ['the composer closes', ({ close }) => close()],
  ['the user ends the check', ({ composer }) => composer().cancelSendCheck()],
])('nothing is sent when %s meanwhile, whatever the late answer says', async (_, interrupt) => {
  const host = await openComposer()
  // The promise is kept rather than awaited here, because it stays open while the check runs.
  const sent = host.composer().send()
  const { answer } = await host.takeReview()
  await interrupt(host)
  // The send has to settle through the interruption, before the review has answered.
  await sent
  answer(CLEAN)
  // Gives the late answer a chance to take effect before the result is read.
  await nextTick()
  // The end counts as dismissed, not as succeeded, and no toast reports an error.
  expect([host.sends.length, host.cancels.length, host.takeSteps()]).toEqual([0, 1, ['started', 'dismissed']])
  await expect.element(dialog).not.toBeInTheDocument()
  expect(useAppToast().toasts.value).toEqual([])
})

test('the agent gets the review with the saved draft, and nothing when the draft takes too long', async () => {
  // Collects the functions that complete a save, so the test decides when each draft is ready, or
  // that it comes too late.
  const drafts: ((draft: SendCheckDraftReference) => void)[] = []
  const prepareSendCheckDraft = () =>
    new Promise<SendCheckDraftReference>(resolve => {
      drafts.push(resolve)
    })
  const host = await openComposer({ allowAgentHandoff: true, prepareSendCheckDraft })
  await checkButton.click()
  ;(await host.takeReview()).answer(NO_SUBJECT)
  const handOver = button('Continue in chat')
  await expect.element(handOver).toBeVisible()

  // Only timeouts are faked, and only around the click. The click goes straight to the element, so
  // the time limit starts on the fake clock before that clock jumps ahead.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  ;(handOver.element() as HTMLElement).click()
  vi.advanceTimersByTime(15_000)
  // Polling needs real timeouts again.
  vi.useRealTimers()
  await expect.element(dialog.getByText(/could not be saved/)).toBeVisible()
  // This draft arrives after the time limit and must not be handed over any more.
  drafts.pop()?.(REFERENCE)

  await handOver.click()
  await expect.element(handOver).toBeDisabled()
  await expect.element(dialog.getByText(/Saving the draft…/)).toBeVisible()
  // Leaves the dialog while the second save still runs. Its draft arrives next and belongs to a
  // review that is closed.
  await button('Keep editing').click()
  drafts.pop()?.(REFERENCE)
  await checkButton.click()
  ;(await host.takeReview()).answer(NO_SUBJECT)
  // The new review starts with a usable button, unaffected by the save that was abandoned.
  await expect.element(handOver).toBeEnabled()
  // Neither of the two late drafts has reached the agent.
  expect(host.handoffs).toEqual([])

  await handOver.click()
  drafts.pop()?.(REFERENCE)
  await expect.element(dialog).not.toBeInTheDocument()
  const [handoff] = host.handoffs
  // The second line of the context is the record. It carries the reference, and the finding has
  // gained its title in words.
  expect(JSON.parse(handoff?.context.split('\n')[1] ?? '')).toMatchObject({
    draft_reference: REFERENCE,
    stale_check: false,
    check: { findings: [{ category: 'subject_missing', title: 'The subject is empty' }] },
  })
})
