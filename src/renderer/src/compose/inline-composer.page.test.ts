import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, reactive, shallowRef } from 'vue'
import { setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { keepOpenNames } from '#renderer/mail/open-names.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { ComposeDraftSnapshot, ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import type { SignaturesPayload } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from './composer-context.ts'
import InlineComposer from './inline-composer.vue'
import { NO_SIGNATURE, useSignatures } from './store/signature-store.ts'
import { composerIsUnedited } from './unedited-rule.ts'

/**
 * While this account is the sender, the tests of the From menu wait for the text "Sent with". Once
 * OUTLOOK has taken over, they expect the marker data-vdv-sig to be gone from the body.
 */
const GMAIL = { ...exampleAccount('gmail', []), promoSignatureEnabled: true }
const OUTLOOK = exampleAccount('outlook', [])
const SIGNATURE = 'Ada Lovelace, Engines'
const OWN = { address: GMAIL.email, displayName: 'Ada', source: 'primary', verified: true } as const
/**
 * The spread keeps verified at true. A verified alias counts as able to send, so a reply to a
 * message that went to this address may start from it.
 */
const STUDIO = { ...OWN, address: 'studio@mail.test', displayName: 'Studio', source: 'alias' } as const

/**
 * No sender is given here; the replies below are expected to go to Ben, who comes from
 * exampleEmail. The account's own address stands in the To row so that a reply to all has
 * something to leave out: of the two people there, only Cy remains.
 */
const ORIGIN: EmailRow = exampleEmail('origin', '2026-03-12T10:24:00Z', {
  accountId: GMAIL.id,
  to: [GMAIL.email, 'Cy <cy@mail.test>'],
  cc: ['di@mail.test'],
  messageId: '<origin@mail.test>',
  htmlBody: '<p>The panel has agreed.</p>',
})

/**
 * One signature that is the default everywhere, because the map of defaults per account is empty.
 * Tests that need an account without a signature enter NO_SIGNATURE in that map under the
 * account's email address, not under its id.
 */
const signatures: SignaturesPayload = {
  signatures: [
    {
      id: 's',
      name: 'Work',
      content: `<p>${SIGNATURE}</p>`,
      source: null,
      isDefault: true,
      appliedAccounts: [],
      isDefaultFor: [],
      createdAt: '',
      updatedAt: '',
    },
  ],
  defaultSignatureId: 's',
  defaultSignaturePerAccount: {},
}

/**
 * A locator looks its element up anew at each use, so this one constant still works after a
 * composer has been closed and another one opened.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })

type Host = Readonly<{
  /**
   * Holds back the list of signatures until it resolves. Left out, the list comes at once.
   */
  signaturesArrive?: Promise<void>
  /**
   * Answers both sending and scheduling, and is asked again for each call. Without it a send
   * succeeds as queued, while scheduling fails with "No answer".
   */
  answerSend?: () => IpcResult<never> | Promise<IpcResult<never>>
}>

/**
 * Opens one composer for a new message with both accounts, unless the given inputs say otherwise.
 * The arrays that it returns are the ones that the callbacks fill, so a test can read them again
 * after each step without asking for them anew.
 */
const showComposer = async (given: Partial<ComposerInputs>, { signaturesArrive, answerSend }: Host = {}) => {
  const sends = recordCalls<[message: ComposeEmailData]>()
  const schedules = recordCalls<[message: ComposeEmailData]>()
  openPageBridge({
    mail: {
      async listSignatures() {
        await signaturesArrive
        return { success: true, data: signatures }
      },
      // The message is recorded before the answer is chosen, so a refused send counts in sends as
      // well.
      send(message) {
        sends.answer(message)
        return (
          answerSend?.() ?? {
            success: true,
            data: { messageId: '', platform: 'gmail', queued: true, opId: 'op' },
          }
        )
      },
      scheduleSend(message) {
        schedules.answer(message)
        return answerSend?.() ?? { success: false, error: { message: 'No answer' } }
      },
      // The server has scheduled every message, whatever it has answered.
      listScheduled: () => ({
        success: true,
        data: schedules.calls.map(
          ([message]) => ({ ...message, scheduledAt: message.scheduledTime }) as unknown as ScheduledEmail,
        ),
      }),
      // Contacts are never found, neither locally nor remotely. A typed name without an address
      // therefore stays unresolved, which the tests of open names rely on.
      searchContacts: () => ({ success: true, data: [] }),
      searchContactsRemote: () => ({ success: true, data: [] }),
    },
  })
  const events: string[] = []
  const record = (name: string) => () => void events.push(name)
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  // The render function below reads these inputs, so a test that assigns to one of them changes
  // the props of the composer that is already open.
  const inputs = reactive<ComposerInputs>({ mode: 'new', accounts: [GMAIL, OUTLOOK], ...given })
  const isOpen = shallowRef(true)
  showComponent(() =>
    isOpen.value
      ? h('div', { style: 'display: flex; block-size: 560px; inline-size: 700px' }, [
          h(InlineComposer, {
            ...inputs,
            ref: composer,
            onDirty: record('dirty'),
            onAutosave: record('autosave'),
            onSent: record('sent'),
            onScheduled: record('scheduled'),
            onClose: record('close'),
            'onSender-change': (accountId: string) => void events.push(`sender-change ${accountId}`),
            'onBaseline-ready': record('baseline-ready'),
            'onInline-inheritance-done': record('inline-inheritance-done'),
          }),
        ])
      : null,
  )
  await nextTick()
  await nextTick()
  return {
    inputs,
    events,
    sends: sends.calls,
    schedules: schedules.calls,
    // A function and not a value, because the component's ref is filled on mounting and emptied on
    // closing. Asking a closed composer fails with a clear message instead of an error about null.
    api: () => {
      if (!composer.value) throw new Error('The composer is closed')
      return composer.value
    },
    // Closing unmounts the component, and open() mounts a fresh one with whatever the inputs hold
    // by then. The events array goes on across both, so a test that cares only about the second
    // composer has to empty it.
    close: () => {
      isOpen.value = false
    },
    open: () => {
      isOpen.value = true
    },
  }
}

/**
 * Turns a snapshot into the inputs for the same message as a stored draft: the body comes back as
 * the HTML of the origin mail and the people as its rows. Attachments are not carried over, so
 * this suits only snapshots without files.
 */
const reopened = (draft: ComposeDraftSnapshot): Partial<ComposerInputs> => ({
  mode: 'draft',
  currentDraftId: 'draft',
  originMail: exampleEmail('draft', '2026-03-12T11:00:00Z', {
    ...{ accountId: draft.accountId, from: GMAIL.email, subject: draft.subject, htmlBody: draft.body },
    ...{ to: draft.to, cc: draft.cc, bcc: draft.bcc },
  }),
})

/**
 * The content is in html, and text stays empty. There is no isEdited flag here; the test of a
 * draft that was edited before adds it.
 */
const AGENT_DRAFT = {
  to: ['cy@mail.test'],
  cc: [],
  bcc: [],
  subject: 'Re: Panel',
  html: '<p>Yes</p>',
  text: '',
}

/**
 * What the snapshot must hold. A row that is left out is not compared, as with the copies of the
 * reply to all. The number of quotes tells how often the sentence of the origin mail occurs in the
 * body.
 */
type Filled = Readonly<{ to: readonly string[]; cc?: readonly string[]; quotes: number }>

test.each<[string, Partial<ComposerInputs>, Filled]>([
  ['a new message', { mode: 'new' }, { to: [], quotes: 0 }],
  [
    'a message from a link',
    { mode: 'new', prefillTo: ['cy@mail.test'], prefillCc: ['di@mail.test'] },
    { to: ['cy@mail.test'], cc: ['di@mail.test'], quotes: 0 },
  ],
  [
    'a message from a link that names only a copy',
    { mode: 'new', prefillTo: [], prefillCc: ['di@mail.test'] },
    { to: [], cc: ['di@mail.test'], quotes: 0 },
  ],
  ['a reply', { mode: 'reply', originMail: ORIGIN }, { to: ['Ben <ben@mail.test>'], quotes: 1 }],
  [
    'a reply to all',
    { mode: 'replyAll', originMail: ORIGIN },
    { to: ['Ben <ben@mail.test>', 'Cy <cy@mail.test>'], quotes: 1 },
  ],
  ['a forward', { mode: 'forward', originMail: ORIGIN }, { to: [], quotes: 1 }],
  [
    "an agent's draft",
    { mode: 'draft', initialDraft: AGENT_DRAFT, quoteMode: 'reply', originMail: ORIGIN },
    { to: AGENT_DRAFT.to, quotes: 1 },
  ],
])(
  '%s opens filled and signed, and does not count as edited; the same holds for its draft',
  async (_, inputs, filled) => {
    // The number of quotes is split off because a snapshot has no such field, and the remaining
    // rows can then be matched against it as they are.
    const { quotes, ...people } = filled
    const first = await showComposer(inputs)
    await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
    // From here on, delays run on a clock that the test moves. The second composer is opened under
    // it, so the 60 seconds below cover any save that it might have planned, without a real wait.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    const draft = first.api().snapshot()
    expect(draft).toMatchObject(people)
    expect(draft.body.match(/The panel has agreed/g)?.length ?? 0).toBe(quotes)
    // Splitting at a text that occurs n times gives n + 1 pieces, so a length of 2 means exactly
    // once. Zero would be a missing signature and 3 pieces a doubled one.
    expect(draft.body.split(SIGNATURE)).toHaveLength(2)
    expect(draft.body.split('data-vdv-sig')).toHaveLength(2)
    // Taking a snapshot must not change the message: a second one right after it is the same.
    expect(first.api().snapshot()).toEqual(draft)
    first.close()
    await nextTick()

    const second = await showComposer(reopened(draft))
    // These two fields differ by nature, since a reply comes back in draft mode with the draft
    // itself as its origin. The rest has to survive the round trip unchanged.
    const { mode: _mode, originMessageId: _origin, ...kept } = second.api().snapshot()
    // toEqual treats a property that is undefined like one that is absent, so this takes both
    // fields out of the comparison.
    expect(kept).toEqual({ ...draft, mode: undefined, originMessageId: undefined })
    vi.advanceTimersByTime(60_000)
    const edits = [...first.events, ...second.events].filter(name => name === 'dirty' || name === 'autosave')
    expect(edits).toEqual([])
    // The whole list in its order, so a sender-change or a second baseline would fail here too.
    expect(second.events).toEqual(['baseline-ready', 'inline-inheritance-done'])
  },
)

test('a signature that comes late stays away from a message that has been edited', async () => {
  // The test itself decides when the signatures come: only after "Hi" has been typed.
  const arrival = Promise.withResolvers<void>()
  const { api, events } = await showComposer({}, { signaturesArrive: arrival.promise })
  await editor.click()
  await userEvent.keyboard('Hi')
  arrival.resolve()
  // Waits until the list has been loaded. Checked any earlier, the signature would be absent
  // merely because it had not arrived yet.
  await useSignatures().ensureLoaded()
  await nextTick()
  expect(api().snapshot().body).not.toContain(SIGNATURE)
  expect(events).toContain('dirty')
})

test('an untouched message takes its signature as another device has changed it, and a begun one keeps its own until the sender changes', async () => {
  const { api } = await showComposer({})
  const signatures = useSignatures()
  const change = (content: string) => {
    // Replaces the array and the objects in it and keeps their ids, so the composer sees the same
    // signature with other content.
    signatures.signatures = signatures.signatures.map(signature => ({ ...signature, content }))
    return nextTick()
  }
  // The change has to come after the loading, or the arriving list would overwrite it.
  await signatures.ensureLoaded()
  await change('New number')
  await expect.poll(() => api().snapshot().body).toContain('New number')
  await editor.click()
  await userEvent.keyboard('Hi')
  await change('Newest number')
  // Neither "New number" nor "Newest number" contains the other, so this shows that the begun
  // message has kept the earlier text.
  expect(api().snapshot().body).toContain('New number')
  // The account that is picked next has no signature. The old text must then go, although the
  // message has been edited by now.
  signatures.defaultSignaturePerAccount = { [OUTLOOK.email]: NO_SIGNATURE }
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  await expect.poll(() => api().snapshot().body).not.toContain('New number')
})

test("an agent's draft that was edited before leaves without the signature of its former sender", async () => {
  // The stored HTML already has the signature in an element of its own. That tells it apart from
  // the written "Yes", which must outlast the change of sender.
  const html = `<p>Yes</p><div id="vedovud-signature"><p>${SIGNATURE}</p></div>`
  const { api } = await showComposer({
    mode: 'draft',
    initialDraft: { ...AGENT_DRAFT, html, isEdited: true },
  })
  const signatures = useSignatures()
  await signatures.ensureLoaded()
  signatures.defaultSignaturePerAccount = { [OUTLOOK.email]: NO_SIGNATURE }
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  await expect.poll(() => api().snapshot().body).not.toContain(SIGNATURE)
  expect(api().snapshot().body).toContain('Yes')
})

test('a message is saved after each pause, and also while it is written without one', async () => {
  const { events } = await showComposer({})
  await editor.click()
  // Each stroke puts off the pending save, so clearTimeout has to be replaced together with
  // setTimeout. The real one would not know the timers of the simulated clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const countSaves = () => events.filter(name => name === 'autosave').length
  // One stroke at the start of each second, and then that second passes. The command inserts the
  // text at the caret synchronously, so typing and clock stay in step.
  const write = (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      document.execCommand('insertText', false, 'and ')
      vi.advanceTimersByTime(1000)
    }
  }
  // Strokes at seconds 0 to 8 bring the clock to 9 without a save, so a gap of one second does not
  // count as a pause. The tenth stroke takes the clock to 10, where the save comes although the
  // writing has not stopped.
  write(9)
  expect(countSaves()).toBe(0)
  write(1)
  expect(countSaves()).toBe(1)
  // Five more strokes take the clock to 15, short of another ten seconds. The silence after them
  // brings one further save, 2 in total, and a whole minute of it brings no more.
  write(5)
  vi.advanceTimersByTime(60_000)
  expect(countSaves()).toBe(2)
})

test('a click below a new message puts the caret above the signature', async () => {
  const { api } = await showComposer({})
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  // The host box is 560 pixels high and the message has little text, so this point lies in the
  // empty room under the signature.
  await editor.click({ position: { x: 200, y: 300 } })
  await userEvent.keyboard('Hello')
  expect(api().snapshot().body).toMatch(new RegExp(`Hello.*${SIGNATURE}`))
})

test('a draft that is saved while an input method still writes has all letters of its subject', async () => {
  const { api } = await showComposer({ prefillSubject: '회' })
  const subject = page.getByRole('textbox', { name: 'Subject' }).element() as HTMLInputElement
  // Begins a composition that never ends. Vue's v-model does not take over input while a
  // composition runs, so a snapshot that relied on the bound value alone would still have the one
  // letter it began with.
  subject.dispatchEvent(new CompositionEvent('compositionstart'))
  subject.value = '회의'
  subject.dispatchEvent(new InputEvent('input', { isComposing: true, bubbles: true }))
  expect(api().snapshot().subject).toBe('회의')
})

/**
 * The field for text that has not become a chip yet. The exact name keeps it apart from other
 * fields whose names merely contain "To".
 */
const typed = page.getByRole('combobox', { name: 'To', exact: true })

test.each([
  ['once', '{Enter}'],
  ['twice', '{Enter}{Enter}'],
])(
  'pressed %s, Control and Enter send one message, also to an address that is no chip yet',
  async (_, keys) => {
    const pressSend = () => userEvent.keyboard(`{Control>}${keys}{/Control}`)
    const { sends, events } = await showComposer({ prefillBody: '<p>Hello</p>' })
    // Without a recipient the keys send nothing, and this failed attempt must not block the next
    // one.
    await pressSend()
    expect(sends).toEqual([])
    await typed.fill('Cy <cy@mail.test>')
    await pressSend()
    await expect.poll(() => events).toContain('sent')
    // Pressed again after the message has left. toMatchObject also compares the length of an
    // array, so the single entry below proves that neither this nor the doubled Enter sent a
    // second message.
    await pressSend()
    expect(sends).toMatchObject([
      [{ to: ['Cy <cy@mail.test>'], accountId: GMAIL.id, deliveryMode: 'mailbox' }],
    ])
  },
)

test('a message of a subject alone can be sent', async () => {
  // This account alone, as GMAIL would add the text of its promo signature. With NO_SIGNATURE as
  // its default too, the body is really empty.
  const accounts = [OUTLOOK]
  const { api, sends } = await showComposer({ accounts, prefillTo: ['cy@mail.test'] })
  const signatures = useSignatures()
  await signatures.ensureLoaded()
  signatures.defaultSignaturePerAccount = { [OUTLOOK.email]: NO_SIGNATURE }
  await expect.poll(() => editor.element().textContent.trim()).toBe('')
  // Neither subject nor text: the recipient alone is not enough. After the subject has been filled
  // in, the same call goes through.
  await api().send()
  expect(sends).toEqual([])
  await page.getByRole('textbox', { name: 'Subject' }).fill('Running late')
  // While the assistant is asked for the text, the message waits for that.
  api().openAiWrite('shortcut')
  const panel = page.getByRole('region', { name: 'Write with the assistant' })
  await expect.element(panel.getByRole('textbox')).toHaveFocus()
  await api().send()
  expect(sends).toEqual([])
  // A click into the text closes the assistant's panel, and with it ends the waiting that held the
  // last send back.
  await editor.click()
  await expect.element(panel).not.toBeInTheDocument()
  await api().send()
  expect(sends).toMatchObject([[{ subject: 'Running late' }]])
})

test('a message waits for the person whose name is still being typed', async () => {
  const { api, sends } = await showComposer({ prefillBody: '<p>Hello</p>', prefillTo: ['cy@mail.test'] })
  // The comma ends the name as it would end an address, but no contact is found for it, so "Ada"
  // stays in the field as an open name.
  await typed.fill('Ada,')
  // Neither a saved draft nor a review may lose that person.
  api().flushPendingForClose()
  await api().checkMessage()
  await api().send()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('No single address was found for Ada. Complete it by hand.')
  await expect.element(typed).toHaveFocus()
  expect(sends).toEqual([])
  // Replacing the name by an address withdraws the error at once, before the next attempt to send.
  await typed.fill('ada@mail.test')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await api().send()
  expect(sends).toMatchObject([[{ to: ['cy@mail.test', 'ada@mail.test'] }]])
})

test('the keys that send do so from the text, and not from the panel of the assistant', async () => {
  const { api, sends } = await showComposer({ prefillBody: '<p>Hello</p>', prefillTo: ['cy@mail.test'] })
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  api().openAiWrite('shortcut')
  const promptField = page.getByRole('region', { name: 'Write with the assistant' }).getByRole('textbox')
  await expect.element(promptField).toHaveFocus()
  // The combination for "Send and archive". Where the focus is decides whether it sends: in the
  // panel it does nothing, in the text it hands over one message.
  const press = () => userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  await press()
  // A send would have closed the panel.
  expect([promptField.query(), sends]).toEqual([expect.any(HTMLTextAreaElement), []])
  editor.element().focus()
  await press()
  await expect.poll(() => sends).toHaveLength(1)
})

// test.for passes each row as a single argument, unlike test.each, so the callback takes the row
// apart itself. The number tells how many messages Ctrl+J may send: only "mod+j" matches it, while
// the empty choice and the bare letter do not.
test.for([
  ['no keys', '', 0],
  ['a letter', 'j', 0],
  ['other keys', 'mod+j', 1],
] as const)('once the user has chosen %s for sending, Ctrl+Enter does not send', async ([, combo, count]) => {
  setUserOverrides([{ commandId: CommandId.ComposeSend, combo }])
  // Registered right after the change, so the user's keys are reset even if an expectation fails.
  // They would otherwise carry over into the next test.
  onTestFinished(() => setUserOverrides([]))
  const { sends } = await showComposer({ prefillBody: '<p>a</p>', prefillTo: ['cy@mail.test'] })
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  editor.element().focus()
  await userEvent.keyboard('j{Control>}{Enter}{/Control}')
  // The letter has to land in the text in each case. Even when "j" was chosen as the key for
  // sending, a bare letter goes on being typed.
  expect([editor.element().textContent?.includes('j'), sends]).toEqual([true, []])
  await userEvent.keyboard('{Control>}j{/Control}')
  await expect.poll(() => sends).toHaveLength(count)
})

test('Ctrl+Shift+Enter does not send once the user has taken it from "Send and archive"', async () => {
  setUserOverrides([{ commandId: CommandId.ComposeSendAndArchive, combo: '' }])
  onTestFinished(() => setUserOverrides([]))
  const { sends } = await showComposer({ prefillBody: '<p>a</p>', prefillTo: ['cy@mail.test'] })
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  editor.element().focus()
  // With its own command gone, this combination must not pass for plain Ctrl+Enter, which still
  // sends just below.
  await userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  expect(sends).toEqual([])
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.poll(() => sends).toHaveLength(1)
})

test('a message is not sent by key while its translation covers it', async () => {
  const { api, sends } = await showComposer({ prefillBody: '<p>Hello</p>', prefillTo: ['cy@mail.test'] })
  // The message has a recipient and text and could be sent, so only the open translation holds the
  // keys back.
  api().openTranslatePreview()
  const preview = page.getByRole('dialog', { name: 'Translation' })
  await expect.element(preview).toHaveFocus()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(sends).toEqual([])
})

test.for([
  ['outlook_group_reply', OUTLOOK.email],
  // The group can refuse the sender, and the reply can then be posted instead.
  ['mailbox', STUDIO.address],
] as const)(
  'a reply to a group (%s) still has the pictures of the quoted post, and names those that no post can hold',
  async ([deliveryMode, preferredFromAddress]) => {
    // The origin mail names neither address of this account, so the default sender decides. With
    // the account's own address preferred, the reply is posted to the group; with the alias
    // preferred, it goes by mail.
    const sendAs = [{ ...OWN, address: OUTLOOK.email }, STUDIO]
    const { api, sends } = await showComposer({
      mode: 'reply',
      accounts: [{ ...OUTLOOK, sendAs, preferredFromAddress }],
      originMail: {
        ...ORIGIN,
        ...{ accountId: OUTLOOK.id, groupId: 'group', threadId: 'thread' },
        htmlBody: '<p>Agreed <img src="cid:logo"></p>',
        attachments: [
          {
            id: 'part',
            filename: 'logo.png',
            mimeType: 'image/png',
            size: 10,
            contentId: '<logo>',
            isInlineFromApi: true,
          },
        ],
      },
    })
    // The picture is found by its content id: "cid:logo" in the quote belongs to the file whose id
    // is "<logo>", written there with angle brackets.
    expect(api().snapshot().attachments).toHaveLength(1)
    await api().send()
    const attachments = [{ filename: 'logo.png', originAttachmentId: 'part', isLeftOutOfPost: true }]
    expect(sends).toMatchObject([[{ deliveryMode, attachments }]])
  },
)

const TEAM = { id: 'group', displayName: 'Team', email: 'team@mail.test', unreadCount: 0 }
/**
 * The To and Cc rows come from ORIGIN and do not name the group. It is known only by groupId,
 * which has to match the id of an entry in the account's groups.
 */
const GROUP_POST = { ...ORIGIN, accountId: OUTLOOK.id, groupId: TEAM.id, threadId: 'thread' }

test('a reply to a group goes by mail once somebody is added, and still reaches the group', async () => {
  const accounts = [{ ...OUTLOOK, groups: [TEAM] }]
  const { api, sends } = await showComposer({ mode: 'replyAll', accounts, originMail: GROUP_POST })
  await typed.fill('Eve <eve@mail.test>')
  await expect.element(page.getByText(TEAM.email)).toBeVisible()
  await api().send()
  const to = expect.arrayContaining(['Eve <eve@mail.test>'])
  // The group joins the copies behind Di, who was there already. The To row is matched only in
  // part, because it also keeps the people of the reply to all.
  expect(sends).toMatchObject([[{ deliveryMode: 'mailbox', to, cc: ['di@mail.test', TEAM.email] }]])
})

test('a reply to a group from an alias names the group until the user takes it out', async () => {
  const sendAs = [{ ...OWN, address: OUTLOOK.email }, STUDIO]
  const accounts = [{ ...OUTLOOK, groups: [TEAM], sendAs }]
  const { api, sends } = await showComposer({ mode: 'reply', accounts, originMail: GROUP_POST })
  await page.getByRole('button', { name: /^From:/ }).click()
  await page.getByTitle(`Studio <${STUDIO.address}>`).click()
  await expect.element(page.getByText(TEAM.email)).toBeVisible()
  // The group was added after the other recipients, so the last remove button is the one on its
  // chip.
  await page.getByRole('button', { name: 'Remove recipient' }).last().click()
  await expect.element(page.getByText(TEAM.email)).not.toBeInTheDocument()
  // Writing is what makes such a reply name the group. After the user has taken it out, writing
  // must not bring it back, so the copies stay empty.
  await userEvent.type(editor, 'Yes')
  await api().send()
  expect(sends).toMatchObject([[{ deliveryMode: 'mailbox', fromAddress: STUDIO.address, cc: [] }]])
})

test('a reply to a group names the group once the user writes, also when the default sender is an alias', async () => {
  const sendAs = [{ ...OWN, address: OUTLOOK.email }, STUDIO]
  const accounts = [{ ...OUTLOOK, groups: [TEAM], sendAs, preferredFromAddress: STUDIO.address }]
  const { api, sends, events } = await showComposer({ mode: 'reply', accounts, originMail: GROUP_POST })
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  // The group is not named yet. Adding it on opening would count as an edit of a message that
  // nobody has touched.
  expect([api().snapshot().cc, events]).toEqual([[], []])
  await userEvent.type(editor, 'Yes')
  await expect.element(page.getByText(TEAM.email)).toBeVisible()
  await api().send()
  expect(sends).toMatchObject([[{ deliveryMode: 'mailbox', fromAddress: STUDIO.address, cc: [TEAM.email] }]])
})

test('a reply to a group from an alias stays as it was opened when a picture of its quote is uploaded', async () => {
  const sendAs = [{ ...OWN, address: OUTLOOK.email }, STUDIO]
  const accounts = [{ ...OUTLOOK, groups: [TEAM], sendAs, preferredFromAddress: STUDIO.address }]
  const originMail = { ...GROUP_POST, htmlBody: '<p>Agreed <img src="data:image/png,logo"></p>' }
  const { api, events } = await showComposer({ mode: 'reply', accounts, originMail })
  // The upload of the picture reports the message as changed without any typing. Waiting for that
  // shows that the mere report does not add the group; only the user's writing does.
  await expect.poll(() => events).toContain('dirty')
  expect(api().snapshot().cc).toEqual([])
})

test('a refused message stays as it was, and says why', async () => {
  // Reassigned between the attempts below; answerSend reads it at the time of each call.
  let refusal: IpcError = { message: 'No', code: 'unauthorized_from_identity', fromIdentitySource: 'group' }
  const { api, schedules, events } = await showComposer(
    { prefillBody: '<p>Hello</p>', prefillTo: ['cy@mail.test'] },
    { answerSend: () => ({ success: false, error: refusal }) },
  )
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  const draft = api().snapshot()
  await api().send()
  const error = page.getByRole('alert')
  await expect.poll(() => error.element().textContent).toContain('This group does not let you')

  // One minute ahead is too soon. The composer refuses this itself, so nothing reaches the bridge
  // and schedules stays empty.
  await api().scheduleSend(new Date(Date.now() + 60_000).toISOString())
  await expect.poll(() => error.element().textContent).toContain('This time has passed')
  expect(schedules).toEqual([])
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString()
  await api().scheduleSend(tomorrow)
  await api().scheduleSend(tomorrow)
  // A repeated request for the same message and time carries the same id, which is what lets the
  // two be recognized as one message.
  const [first, second] = schedules.map(([message]) => message.clientSendId)
  expect(first).toBe(second)
  expect(first).toContain(GMAIL.id)
  expect(schedules).toMatchObject([[{ scheduledTime: tomorrow }], [{ scheduledTime: tomorrow }]])

  refusal = { message: 'rate limited', code: 'rate_limited' }
  await api().scheduleSend(tomorrow)
  await expect.poll(() => error.element().textContent).toContain('try again in a few minutes')

  // Answers that count as a plain failure: a status of 503 and a reply that was no object. The
  // user is told that nothing was sent and may try again.
  const outages: readonly IpcError[] = [
    { message: 'scheduleEmail: HTTP 503', code: 'HTTP_503', status: 503 },
    { message: 'scheduleEmail: server returned non-object', status: -1 },
  ]
  for (const outage of outages) {
    refusal = outage
    await api().scheduleSend(tomorrow)
    await expect.poll(() => error.element().textContent).toContain('The message was not sent.')
  }
  expect(api().isMaybeScheduled()).toBe(false)

  // The server may still be sending the first message, so both would leave.
  refusal = { message: 'Timeout after 15000ms', code: 'ETIMEDOUT' }
  // A timeout leaves the outcome open, unlike the failures above. From here on the composer counts
  // the message as maybe scheduled.
  await api().scheduleSend(tomorrow)
  await expect.poll(() => error.element().textContent).toContain('may be scheduled already')
  expect(api().isMaybeScheduled()).toBe(true)
  // The number of requests so far. Another time is then refused without asking the bridge, since a
  // second request could schedule a second copy.
  const asked = schedules.length
  await api().scheduleSend(new Date(Date.now() + 2 * 86_400_000).toISOString())
  await expect.poll(() => error.element().textContent).toContain('may be scheduled already')
  expect(schedules).toHaveLength(asked)
  expect(api().snapshot()).toEqual(draft)
  expect(events).not.toContain('sent')
})

test('nothing can be added to a message while it is being sent', async () => {
  const answer = Promise.withResolvers<IpcResult<never>>()
  const { api, sends } = await showComposer(
    { prefillBody: '<p>Hello</p>', prefillTo: ['cy@mail.test'] },
    { answerSend: () => answer.promise },
  )
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  const draft = api().snapshot()
  // Not awaited here, because the answer is held back until the paste and the drop have been
  // tried. Waiting at this point would never end.
  const sending = api().send()
  await expect.poll(() => sends).toHaveLength(1)

  await editor.click()
  const [text, file] = [new DataTransfer(), new DataTransfer()]
  text.setData('text/plain', 'More')
  file.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' }))
  // An event that is not cancelable ignores preventDefault, and defaultPrevented would stay false
  // whatever the composer did.
  const passing = { bubbles: true, cancelable: true }
  const paste = new ClipboardEvent('paste', { ...passing, clipboardData: text })
  const drop = new DragEvent('drop', { ...passing, dataTransfer: file })
  for (const event of [paste, drop]) editor.element().dispatchEvent(event)
  // Otherwise the browser would insert the text and open the file.
  expect([paste, drop].map(event => event.defaultPrevented)).toEqual([true, true])
  // A refusal keeps the composer open, so its snapshot can be compared with the one taken before
  // sending.
  answer.resolve({ success: false, error: { message: 'No' } })
  await sending
  expect(api().snapshot()).toEqual(draft)
})

test('nothing can be added while the host sends the message, and it can be changed when that has failed', async () => {
  const { api, inputs } = await showComposer({ prefillBody: '<p>Hello</p>', externalSend: true })
  await expect.poll(() => editor.element().textContent).toContain(SIGNATURE)
  await editor.click()
  const draft = api().snapshot()
  // The host reports its own sending through this input. While it is true, the typed text must be
  // dropped and the recipient field disabled.
  inputs.sending = true
  await nextTick()
  await userEvent.keyboard('More')
  expect(api().snapshot()).toEqual(draft)
  await expect.element(typed).toBeDisabled()
  inputs.sending = false
  await nextTick()
  // Typed without another click: the text has to keep the focus through the failed send, so that
  // the user can go on at once.
  await userEvent.keyboard('More')
  expect(api().snapshot().body).toContain('More')
})

test("a newsletter's styles stay in its quote, and its addresses reach the wire", async () => {
  // Addresses on this page's own server, which answers all of them.
  const site = `${location.origin}/news`
  // Each part would do visible harm outside the quote: the first rule recolours the buttons and
  // the page, the second hides the composer, and the fixed box covers the window. The addresses
  // sit in style sheets, inline styles and attributes, so each of these places is tried.
  const newsletter = `<html><head><style>body, button { color: rgb(255, 0, 0) } @font-face { font-family: News; src: url(${site}/f.woff2) } td { font-family: News; list-style: url(${site}/dot.png) }</style></head>
    <body><style>.composer { display: none !important }</style>
    <table style="background-image: url(${site}/back.png)"><tr><td background="${site}/paper.png"><img src="${site}/a.png"><li style="background: url('${site}/line.png') !important">News</li></td></tr></table>
    <picture><source srcset="${site}/small.png 1x, ${site}/large.png 9x"><img src="${site}/a.png"></picture><video poster="${site}/film.png"></video>
    <div style="position: fixed; inset: 0">Over it all</div></body></html>`
  // The browser's list of loaded files is full of the page's own ones.
  performance.clearResourceTimings()
  const listLoadedFiles = () =>
    performance.getEntriesByType('resource').flatMap(({ name }) => /\/news\/(.+)/.exec(name)?.[1] ?? [])
  // The files that are loaded once pictures are allowed, in the sorted order of the comparison at
  // the end. large.png is not among them, because on an ordinary screen the browser picks the 1x
  // candidate, small.png.
  const shown = ['a.png', 'back.png', 'dot.png', 'f.woff2', 'film.png', 'line.png', 'paper.png', 'small.png']
  // Reads the first button of the page and the page itself, the two things that the newsletter's
  // first rule would recolour.
  const readStyles = () => {
    const styles = getComputedStyle(document.querySelector('button') ?? document.body)
    return [styles.color, styles.fontFamily, getComputedStyle(document.body).color]
  }
  for (const mode of ['reply', 'forward'] as const) {
    // A composer without a quote gives the styles to compare with. It is closed before the
    // newsletter is opened, so both readings come from a page with one composer.
    const empty = await showComposer({ mode: 'new' })
    const before = readStyles()
    empty.close()
    await nextTick()
    const originMail = { ...ORIGIN, htmlBody: newsletter }
    const { api, close } = await showComposer({ mode, originMail })
    expect(readStyles()).toEqual(before)
    expect(editor.element().checkVisibility()).toBe(true)
    expect(listLoadedFiles()).toEqual([])
    // A box for a file that is missing would take more room than most spacers.
    expect(document.querySelector('.vdv-broken-img')).toBeNull()
    const snapshot = api().snapshot()
    // Holding back the files alters the quote, but that must not count as an edit by the user.
    expect(composerIsUnedited({ ...snapshot, mode, originMail })).toBe(true)
    const { body } = snapshot
    // The address has to begin right after a space, quote, bracket or semicolon, the last as in an
    // escaped quotation mark. It thus stands in the body as an address of its own and not as the
    // tail of some longer one. large.png has to be there too, although it is not shown.
    for (const file of [...shown, 'large.png']) expect(body).toMatch(new RegExp(`[ "'(;]${site}/${file}`))
    close()
    await nextTick()
  }
  // With remote pictures allowed, the same quote loads its files. The preference outlives the
  // composer, so it is set back when the test finishes.
  applyConfirmed({ autoLoadRemoteImages: true })
  onTestFinished(() => applyConfirmed({ autoLoadRemoteImages: false }))
  await showComposer({ mode: 'reply', originMail: { ...ORIGIN, htmlBody: newsletter } })
  await expect.poll(() => listLoadedFiles().toSorted()).toEqual(shown)
})

test('the sender is picked by keyboard, and a new message takes the signature of that account', async () => {
  const alias = {
    address: 'ada@alias.test',
    displayName: 'A. Lovelace',
    source: 'alias',
    verified: true,
  } as const
  // The alias comes last among the senders of both accounts, since the options keep the order of
  // the accounts and of their addresses.
  const outlook = {
    ...OUTLOOK,
    sendAs: [{ ...alias, address: OUTLOOK.email, source: 'primary' }, alias] as const,
  }
  const { api, events } = await showComposer({ accounts: [GMAIL, outlook] })
  await expect.poll(() => editor.element().textContent).toContain('Sent with')
  const trigger = page.getByRole('button', { name: /^From:/ })
  await trigger.click()
  // The menu starts at the current sender, the first one, so a step up wraps round to the last,
  // which is the alias.
  await userEvent.keyboard('{ArrowUp}{Enter}')
  await expect.element(trigger).toHaveTextContent('A. Lovelace <ada@alias.test>')
  expect(api().snapshot()).toMatchObject({ accountId: OUTLOOK.id, fromAddress: 'ada@alias.test' })
  expect(api().snapshot().body).not.toContain('data-vdv-sig')
  expect(events).toContain(`sender-change ${OUTLOOK.id}`)
})

test('after picking another sender with the mouse, the user can continue to write where they were', async () => {
  const { api } = await showComposer({ accounts: [GMAIL, OUTLOOK] })
  await expect.poll(() => editor.element().textContent).toContain('Sent with')
  await userEvent.type(editor, 'one ')
  await page.getByRole('button', { name: /^From:/ }).click()
  await page
    .getByRole('dialog')
    .getByTitle(/outlook@/)
    .click()
  // Goes to whatever has the focus. It lands behind "one " only if the choice of a sender gives
  // both focus and caret back to the text.
  await userEvent.keyboard('two')
  expect(api().snapshot().accountId).toBe(OUTLOOK.id)
  // A browser may keep a space at the end of editable text as a no-break space, so that is turned
  // back before comparing.
  expect(editor.element().textContent.replace('\u00a0', ' ')).toContain('one two')
})

test('a user who returns from an alias to their own address sends from that, also before the draft is saved', async () => {
  // The origin mail went to the alias, so the reply starts from that and the user has to pick the
  // own address deliberately.
  const originMail = { ...ORIGIN, to: [STUDIO.address] }
  const accounts = [{ ...GMAIL, sendAs: [OWN, STUDIO] }]
  const { api, sends } = await showComposer({ mode: 'reply', originMail, accounts })
  const sender = page.getByRole('button', { name: /^From:/ })
  await expect.element(sender).toHaveTextContent('Studio <studio@mail.test>')
  await sender.click()
  await page.getByTitle(`Ada <${GMAIL.email}>`).click()
  await userEvent.type(editor, 'Yes')
  await api().send()
  // The primary address is named outright, although fromAddressForSend leaves it out when there is
  // no draft on the server.
  expect(sends).toMatchObject([[{ fromAddress: GMAIL.email }]])
})

test('a draft whose alias was taken away meanwhile leaves from the address that the composer shows', async () => {
  const originMail = { ...ORIGIN, to: [STUDIO.address] }
  const accounts = [{ ...GMAIL, sendAs: [OWN, STUDIO] }]
  const { inputs, api, sends } = await showComposer({
    ...{ mode: 'reply', originMail, accounts, currentDraftId: 'draft' },
  })
  const sender = page.getByRole('button', { name: /^From:/ })
  await expect.element(sender).toHaveTextContent('Studio <studio@mail.test>')
  // Replaces the accounts while the composer is open. The chosen alias is no longer among the
  // options, so the sender falls back to the account's own address.
  inputs.accounts = [{ ...GMAIL, sendAs: [OWN] }]
  await expect.poll(() => sender.element().textContent).toContain(GMAIL.email)
  await userEvent.type(editor, 'Yes')
  await api().send()
  expect(sends).toMatchObject([[{ fromAddress: GMAIL.email }]])
})

test('a message that is begun before the accounts are known gets its sender and signature with them', async () => {
  const { api, events, inputs } = await showComposer({ accounts: [] })
  await editor.click()
  await userEvent.keyboard('Hi')
  expect(api().snapshot().accountId).toBe('')
  // Empties the array in place. The callbacks go on pushing to this same one, so a new array would
  // miss what comes next.
  events.length = 0
  // OUTLOOK stands first now, and without any hint the first account decides about the sender.
  inputs.accounts = [OUTLOOK, GMAIL]
  await expect
    .poll(() => page.getByRole('button', { name: /^From:/ }).element().textContent)
    .toContain(OUTLOOK.email)
  expect(api().snapshot().accountId).toBe(OUTLOOK.id)
  // Here a message that has been edited does get a signature, below what was written, because it
  // had no sender until now.
  await expect.poll(() => editor.element().textContent).toMatch(new RegExp(`Hi.*${SIGNATURE}`))
  // The host saves what was written into this account.
  await expect.poll(() => events).toContain('autosave')
  // Getting a first sender is not a change from one account to another, so the host is not told of
  // one.
  expect(events).not.toContain(`sender-change ${OUTLOOK.id}`)
})

test('a draft whose HTML body is plain text opens with its links and lines', async () => {
  // Parsed as HTML, the address in angle brackets would be taken for a tag and vanish, and the
  // line break would shrink to a space. Both have to be turned into HTML first.
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: 'See\n<https://x.example/a>' })
  await showComposer({ mode: 'draft', originMail })
  await expect.poll(() => editor.element().innerHTML).toContain('See<br>&lt;https://x.example/a&gt;')
})

test('names without an address wait in the rows of a draft again, and hold it back', async () => {
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, to: ['cy@mail.test'] })
  // The first name contains a comma and must come back as one name, not as two.
  const openNames = { to: ['Okafor, Mira'], cc: [], bcc: ['Ode', 'Bo'] }
  const { inputs, api, events, sends, close, open } = await showComposer({})
  close()
  await nextTick()
  events.length = 0
  useAccountsStore().userId = 'user'
  // The names are put away while no composer is open. The one that opens next picks them up as it
  // mounts, and that alone must not mark the draft as changed.
  keepOpenNames(originMail.id, openNames)
  Object.assign(inputs, { mode: 'draft', originMail })
  open()
  await expect.poll(() => api().snapshot()).toMatchObject({ to: ['cy@mail.test'], openNames })
  await expect.poll(() => events).toContain('baseline-ready')
  await nextTick()
  expect(events).not.toContain('dirty')
  // Cy has a complete address, but the open names in the other rows still hold the whole message
  // back.
  await api().send()
  expect(sends).toEqual([])
})

test('a draft that takes the place of an older copy leaves the focus where it was', async () => {
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: '<p>Newer</p>' })
  // In the last case the focus was outside the composer, which must then not draw it to itself on
  // opening.
  for (const focusedPlace of ['people', 'subject', 'text', 'elsewhere'] as const) {
    const { api, close } = await showComposer({ mode: 'draft', originMail, focusedPlace })
    expect(api().findFocusedPlace()).toBe(focusedPlace)
    close()
    await nextTick()
  }
})

test('a double click removes one file, and not also the next', async () => {
  const attachments = ['1', '2', '3'].map(id => ({
    id,
    filename: `Photo ${id}.jpg`,
    mimeType: 'image/jpeg',
    size: 2048,
    contentId: null,
    isInlineFromApi: false,
  }))
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: '<p>Text</p>', attachments })
  const { api } = await showComposer({ mode: 'draft', originMail })
  // After the first click the next file moves up, so its button can lie under the pointer when the
  // second click comes. Photo 2 has to survive that.
  await page.getByRole('button', { name: 'Remove attachment: Photo 1.jpg' }).dblClick()
  expect(api().snapshot().attachments).toMatchObject([{ id: '2' }, { id: '3' }])
})

test("a draft's files keep the message that holds them, and removing the last one empties the server's list", async () => {
  const file = { id: '', filename: 'Plan.pdf', mimeType: 'application/pdf', size: 2048, contentId: null }
  const origin = { originMessageId: 'imap:1', originAttachmentId: '2' }
  // The photo is marked as phones do it.
  const photo = { ...file, id: '3', filename: 'Photo.jpg', mimeType: 'image/jpeg', isInlineFromApi: true }
  const attachments = [{ ...file, ...origin, isInlineFromApi: false }, photo]
  const originMail = exampleEmail('draft', 0, { accountId: GMAIL.id, htmlBody: '<p>Text</p>', attachments })
  const { api, events } = await showComposer({ mode: 'draft', originMail })
  expect(api().snapshot().attachments).toMatchObject([{ filename: 'Plan.pdf', ...origin }, { id: '3' }])
  for (const { filename } of attachments)
    await page.getByRole('button', { name: `Remove attachment: ${filename}` }).click()
  // An empty list and a missing one mean different things: the empty one says that the draft's
  // files were removed. The new message below, which never had files, must not have the property.
  expect(api().snapshot().attachments).toEqual([])
  expect(events).toContain('dirty')
  expect((await showComposer({ mode: 'new' })).api().snapshot()).not.toHaveProperty('attachments')
})

// The tests that replace the timers do not restore them themselves. Left in place, the simulated
// clock would stall the delays of the next test.
afterEach(() => void vi.useRealTimers())
// Gives each test the same window, large enough for the host box of 700 by 560 pixels, so that
// clicks at fixed positions hit the same place.
beforeEach(() => page.viewport(800, 600))
