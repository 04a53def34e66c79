/*
 * Drives the mail screen in a real browser with clicks, keys, window sizes and events, and checks
 * what the user then sees, hears or has focused. Apart from the last test, which calls one
 * function directly, each test opens the page bridge with its own answers before it mounts the
 * workspace, because the screen sends its requests through that bridge. Tests that need an account
 * then load it through the email store, and put a message, a reply or a folder into that store to
 * reach a state without the clicks that lead to it. What outlasts a test, such as the window size,
 * preferences or the shortcut dispatcher, is put back when the test finishes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type ComponentPublicInstance, effectScope, h, provide, ref, Teleport } from 'vue'
import { createAgentDock } from '#renderer/agent/agent-dock.ts'
import AppDialog from '#renderer/components/app-dialog.vue'
import { useAiShortcuts } from '#renderer/compose/store/ai-shortcuts-store.ts'
import { usePromoSignature } from '#renderer/compose/store/promo-signature-store.ts'
import { useSignatures } from '#renderer/compose/store/signature-store.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { AGENT_DOCK_KEY } from '#renderer/core/ports/agent-dock.ts'
import { MAIL_TODO_PORT_KEY, type MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { applyConfirmed, appPreferences } from '#renderer/core/preferences/preferences.ts'
import { provideShellHost } from '#renderer/core/shell-host.ts'
import { SCHEDULED_FOLDER_ID, SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount, exampleFolder } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import { keepEarlyTyping } from './drafts/early-typing.ts'
import MailWorkspace from './mail-workspace.vue'

const resizeWindow = (width: number) => page.viewport(width, 800)
const click = (name: string | RegExp) => page.getByRole('button', { name }).click()

/**
 * Polls, since the columns follow a click or a new width with a delay. The folders count by
 * visibility, including the CSS visibility property, as their element can stay in the page while
 * hidden; the assistant counts by its presence. The result lists the folders first, so callers
 * have to name them in that order.
 */
const expectColumns = (...open: readonly ('folders' | 'assistant')[]) =>
  expect
    .poll(() => [
      ...(document.querySelector('.sidebar')?.checkVisibility({ visibilityProperty: true })
        ? ['folders']
        : []),
      ...(document.querySelector('aside') ? ['assistant'] : []),
    ])
    .toEqual(open)

const showWorkspace = () =>
  showComponent({
    // The shell host is provided by a parent, because what a component provides reaches its
    // descendants.
    setup() {
      provideShellHost()
      return () => h(MailWorkspace)
    },
  })

test('a narrow window shows the folders or the assistant, and brings back only what it has closed itself', async () => {
  // The size of the window outlasts the test, so it is read before the first change and restored
  // at the end.
  const [width, height] = [innerWidth, innerHeight]
  onTestFinished(() => page.viewport(width, height))
  await resizeWindow(1200)
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [] }) } })
  showComponent({
    setup() {
      provideShellHost()
      // The dock draws a bare aside element, which is what expectColumns looks for.
      provide(AGENT_DOCK_KEY, createAgentDock({ render: () => h('aside') }))
      return () => h(MailWorkspace)
    },
  })

  // At 1200 pixels there is room for one of the two: opening the assistant closes the folders, and
  // showing the folders closes the assistant.
  await click('Assistant')
  await expectColumns('assistant')
  await click('Show folders')
  await expectColumns('folders')
  // The window had closed the assistant, not the user, so it returns at 1500 pixels. Back at 1200
  // the folders give way, and they return as soon as the user closes the assistant.
  await resizeWindow(1500)
  await expectColumns('folders', 'assistant')
  await resizeWindow(1200)
  await expectColumns('assistant')
  await click('Assistant')
  await expectColumns('folders')

  // This time the user hides the folders. Neither the wider window nor closing the assistant may
  // bring them back, so in the end no column is open.
  await click('Hide folders')
  await click('Assistant')
  await resizeWindow(1500)
  await click('Assistant')
  await expectColumns()
})

test('the buttons for the selection stay above the list when the window becomes too narrow for wide folders', async () => {
  const [width, height] = [innerWidth, innerHeight]
  onTestFinished(() => page.viewport(width, height))
  // Stored before the workspace is mounted, so that the folders start out wide.
  localStorage.setItem('vedovud.mail.sidebarWidth', '360')
  onTestFinished(() => localStorage.removeItem('vedovud.mail.sidebarWidth'))
  await resizeWindow(1500)
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [] }) } })
  showWorkspace()
  const leftOf = (selector: string) =>
    document.querySelector(selector)?.getBoundingClientRect().left ?? Number.NaN
  // The distance from the start of the list to the element after the start of the toolbar, which
  // has to stay the same while both move.
  const readDistance = () => leftOf('.toolbar-start + *') - leftOf('.list')
  const distance = readDistance()
  const listStart = leftOf('.list')
  await resizeWindow(900)
  // Waits until the list has moved. Without this, the next check could pass on the old layout,
  // before the narrower window has had an effect.
  await expect.poll(() => leftOf('.list')).toBeLessThan(listStart)
  await expect.poll(readDistance).toBe(distance)
})

test('text that is typed while the first composer loads runs no shortcut but is written there, and shortcuts work afterwards', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // Installing the dispatcher returns the function that removes it, and so does registering a
  // command; both are handed on to run after the test.
  onTestFinished(installShortcutDispatcher())
  const openHelp = vi.fn()
  const help = { id: CommandId.AppOpenShortcutsHelp, category: 'global', titleKey: 'common.ok' } as const
  // Registers the help command with a spy, so that the test can tell whether the question mark ran
  // a shortcut or was kept as text.
  onTestFinished(registerCommand({ ...help, run: openHelp }))
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [] }) } })
  showWorkspace()

  await click('New mail')
  // Typed without waiting for the composer. The question mark is the key of the help command, as
  // the end of the test shows, so it would open the help if the early keys were not held back.
  await userEvent.keyboard('u? ')
  await expect.element(page.getByRole('combobox', { name: 'To', exact: true })).toHaveValue('u? ')
  expect(openHelp).not.toHaveBeenCalled()
  await click('Save draft and close')
  // With the composer closed, the same key has to reach the dispatcher again. This catches a
  // capture of early keys that never ends.
  await userEvent.keyboard('?')
  expect(openHelp).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('button', { name: 'New mail' })).toHaveFocus()
})

test('a message that is started from a dialog has the focus once the dialog has closed', async () => {
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [] }) } })
  const isOpen = ref(false)
  // Requests the message and closes the dialog in one go, so the composer takes the focus while
  // the closing dialog may also want to move it.
  const begin = () => {
    useEmailStore().pendingCompose = { mode: 'new', prefillTo: ['ben@x.test'] }
    isOpen.value = false
  }
  showComponent({
    setup() {
      provideShellHost()
      return () => [
        h(MailWorkspace),
        isOpen.value &&
          h(AppDialog, { title: 'Ben' }, () => h('button', { onClick: begin }, 'Begin a message')),
      ]
    },
  })
  const recipients = page.getByRole('combobox', { name: 'To', exact: true })
  // The first composer of a window appears later.
  await click('New mail')
  await expect.element(recipients).toHaveFocus()
  await click('Save draft and close')
  // The focus has left the recipients here, so the last check cannot pass on the focus from the
  // first composer.
  await expect.element(page.getByRole('button', { name: 'New mail' })).toHaveFocus()

  isOpen.value = true
  await click('Begin a message')
  await expect.element(recipients).toHaveFocus()
})

test('the key that sends and archives also does both while people are suggested for a recipient', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  // Both requests are recorded in one list, so the final comparison also proves that the message
  // is sent before the original is archived.
  const changes: unknown[] = []
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [account] }),
      send({ cc }) {
        changes.push({ cc })
        return { success: true, data: { messageId: '', platform: 'gmail', queued: true, opId: 'op' } }
      },
      archive({ emailId }) {
        changes.push({ archived: emailId })
        return { success: true, data: { opIds: [] } }
      },
    },
  })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  const origin = exampleEmail('m1', 0, { accountId: account.id, from: 'ann@x.test' })
  // Opens a reply to m1, the message whose id the archive request has to carry.
  store.pendingReply = { mode: 'reply', origin }
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Gladly.')
  await click('Cc')
  // The address is typed but not completed with a comma or Enter. It still has to arrive in the Cc
  // of the sent message.
  await userEvent.keyboard('ben@x.test')
  // Makes sure that the suggestions are open before the key is pressed; they are what could keep
  // the shortcut from the composer.
  await expect.element(page.getByText('No contacts match “ben@x.test”')).toBeVisible()
  await userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  await expect.poll(() => changes).toEqual([{ cc: ['ben@x.test'] }, { archived: 'm1' }])
})

test('a screen reader announces that a draft is not saved, but not every successful save', async () => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  // A save that stays pending until the test rejects it, which keeps “Saving…” on the screen long
  // enough to be examined.
  const save = Promise.withResolvers<never>()
  openPageBridge({
    mail: { listAccounts: () => ({ success: true, data: [account] }), upsertDraft: () => save.promise },
  })
  showWorkspace()
  await useEmailStore().loadAccounts()
  await click('New mail')
  await page.getByRole('textbox', { name: 'Subject' }).fill('Plan')
  const saving = page.getByText('Saving…', { exact: true })
  await expect.element(saving).toBeVisible()
  // Screen readers announce changes inside live regions. Neither the text nor an element around it
  // may be one, or each save would be read out.
  expect(saving.element().closest('[role="status"], [role="alert"], [aria-live]')).toBeNull()
  save.reject(new Error('disk full'))
  await expect.element(page.getByRole('alert').filter({ hasText: 'Not saved' })).toBeVisible()
})

test('a message that is being written can be deleted, but neither archived, snoozed nor moved out of Drafts', async () => {
  // Preferences are shared by the tests in this page, so snoozing is switched on for this test and
  // off again afterwards.
  applyConfirmed({ snoozeEffective: true })
  onTestFinished(() => applyConfirmed({ snoozeEffective: false }))
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [account] }) } })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await click('New mail')
  // As its first save does.
  store.markSelected(exampleEmail('draft', 0, { accountId: account.id, isDraft: true }))
  // Checked first: an enabled Delete shows that the toolbar acts on the draft, so the disabled
  // buttons below are not just the result of an empty selection.
  await expect.element(button('Delete')).toBeEnabled()
  for (const name of ['Archive', 'Snooze', 'Move']) await expect.element(button(name)).toBeDisabled()
})

test('the form for a meeting stays open when another window requests a new message', async () => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [account] }) } })
  // Supplies the suggestion for a meeting and a form that reports written text, which the
  // workspace must not throw away.
  const port: MailTodoPort = {
    findScheduleSuggestion: () => ({ todo: { id: 'todo' }, scheduleCalendar: {} }),
    ensureTodosLoaded() {},
    quickActionModal: {
      methods: { hasWritten: () => true },
      // The form is drawn into the body, outside the reader that owns it. It can therefore stay
      // visible while that reader is hidden, and its button emits the event that closes it.
      render: (modal: ComponentPublicInstance) =>
        h(Teleport, { to: 'body' }, h('button', { onClick: () => modal.$emit('close') }, 'Done')),
    },
  }
  showComponent({
    setup() {
      provideShellHost()
      provide(MAIL_TODO_PORT_KEY, port)
      return () => h(MailWorkspace)
    },
  })
  const store = useEmailStore()
  await store.loadAccounts()
  store.detail = exampleEmail('m1', 0, { accountId: account.id })
  await click('Add to calendar')
  // Requests a message in the way another window does, through the store, while the form is open.
  store.pendingCompose = { mode: 'new', prefillTo: ['ben@x.test'] }
  await expect.element(page.getByRole('textbox', { name: 'Subject' })).toBeVisible()
  // The reader is hidden but still mounted, because removing it would take the form along. Once
  // the form is closed nothing needs the reader, and it leaves the page.
  expect(page.getByTestId('mail-detail').element().checkVisibility()).toBe(false)
  await click('Done')
  await expect.element(page.getByTestId('mail-detail')).not.toBeInTheDocument()
})

test('the space bar pages through the text of an invitation, also below a description of the meeting', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [account] }) } })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  // The description of the meeting and the text of the message are shown in a frame each. The 200
  // paragraphs make the text far taller than the window, so that there is something to page
  // through.
  store.detail = exampleEmail('m1', 0, {
    accountId: account.id,
    htmlBody: '<p>Agenda</p>'.repeat(200),
    calendarInvitation: {
      uid: 'u',
      method: 'REQUEST',
      summary: 'Design review',
      startTime: '2026-03-12T10:00:00Z',
      endTime: '2026-03-12T11:00:00Z',
      timezone: 'UTC',
      isAllDay: false,
      location: null,
      conferenceUrl: null,
      organizer: null,
      attendees: [],
      description: 'Bring the samples',
      descriptionHtml: null,
      recurrence: 'none',
      recurrenceRule: null,
      sequence: 0,
      status: 'CONFIRMED',
      userResponseStatus: null,
      occurrenceResponseStatus: null,
      eventId: null,
      responder: null,
      originalStartTime: null,
      originalEndTime: null,
    },
  })
  // Gives the scrolling element of the second frame, the text below the description. While the
  // number of frames is not two it gives undefined, and the polls go on.
  const findText = () => {
    const frames = [...document.querySelectorAll<HTMLIFrameElement>('.body-frame')]
    return frames.length === 2 ? frames[1]?.contentDocument?.scrollingElement : undefined
  }
  // The frame has to have its full content first: a space pressed earlier would find nothing to
  // scroll.
  await expect.poll(() => findText()?.scrollHeight).toBeGreaterThan(2000)
  // Nothing is focused beforehand, so the key has to find the text by itself, and has to choose it
  // over the description.
  await userEvent.keyboard(' ')
  await expect.poll(() => findText()?.scrollTop).toBeGreaterThan(0)
})

test('a small or zoomed window shows whom a new message is for and “Send”, and takes files on the buttons below it', async () => {
  const [width, height] = [innerWidth, innerHeight]
  onTestFinished(() => page.viewport(width, height))
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [account] }) } })
  showComponent({
    setup() {
      provideShellHost()
      // Ties the height of the workspace to that of the window; otherwise a lower window would not
      // squeeze the composer.
      return () => h('div', { style: 'display: flex; block-size: 100vh' }, h(MailWorkspace))
    },
  })
  await useEmailStore().loadAccounts()
  await click('New mail')
  const send = page.getByRole('button', { name: 'Send', exact: true })
  await expect.element(send).toBeVisible()
  await page.viewport(780, 600)
  // The comma completes the address, which then appears as a recipient of its own.
  await page.getByRole('combobox', { name: 'To' }).fill('tom@mail.test,')
  const recipient = page.getByText('tom@mail.test', { exact: true })
  await expect.element(recipient).toBeInViewport({ ratio: 1 })
  const { scrollWidth, clientWidth } = recipient.element()
  // Content wider than its box would mean that the address is cut off, even though the box itself
  // is fully in view.
  expect(scrollWidth).toBeLessThanOrEqual(clientWidth)

  // The second size is as low as 280 pixels. A ratio of 1 asks for the whole button, not just an
  // edge of it.
  for (const [shownWidth, shownHeight] of [
    [800, 600],
    [600, 280],
  ] as const) {
    await page.viewport(shownWidth, shownHeight)
    await expect.element(send).toBeInViewport({ ratio: 1 })
  }

  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['plan'], 'Plan.txt', { type: 'text/plain' }))
  // The files are dropped on “Send” itself. The event bubbles, so whatever takes files may sit
  // further out, but it has to cover the row of buttons too.
  send.element().dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  await expect.element(page.getByText('Plan.txt')).toBeInTheDocument()
})

test('settings that another device has changed are read when the user returns, and on the next day', async () => {
  // Fakes the date and the intervals but leaves setTimeout real, so that code which waits with it
  // still proceeds. The faked date stands still until the test moves it.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => {
    vi.useRealTimers()
    applyConfirmed({ unifiedCategoriesEnabled: false })
  })
  const signature = { id: 's', isDefault: true, source: null, appliedAccounts: [], isDefaultFor: [] }
  const dates = { createdAt: '', updatedAt: '' }
  // One variable feeds the signature, the campaign line, the prompt and the language, so changing
  // it changes them on the “other device” at once. The categories derive from it as well: off for
  // 'Old number', on for anything else.
  let content = 'Old number'
  let isDown = false
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [] }),
      listSignatures: () => ({
        success: true,
        data: {
          signatures: [{ ...signature, ...dates, name: 'Work', content }],
          defaultSignatureId: null,
          defaultSignaturePerAccount: {},
        },
      }),
      getUnifiedCategorySettings: () => ({
        success: true,
        data: { enabled: content !== 'Old number', categories: [] },
      }),
      getPromoSignatureSettings: () => ({ success: true, data: { campaignLine: content } }),
      updatePromoSignatureSettings: change => ({ success: true, data: change }),
    },
    agentLanguage: {
      get: () => (isDown ? Promise.reject(new Error('down')) : { agentLanguage: content }),
    },
    aiShortcuts: {
      list: () => ({
        success: true,
        data: [
          { id: 'p', name: 'Call', instruction: content, category: 'general', is_active: true, order: 0 },
        ],
      }),
    },
  })
  showWorkspace()
  const [signatures, prompts, language] = [useSignatures(), useAiShortcuts(), useAgentLanguage()]
  const promoSignature = usePromoSignature()
  // The update is answered with the change itself, and the promo signature is on before the user
  // returns.
  await promoSignature.setGlobalEnabled(true)
  // Loads the old values first. Settings that were never loaded would be read fresh anyway and
  // prove nothing about the return.
  await Promise.all([signatures.ensureLoaded(), prompts.ensureLoaded(), language.ensureLoaded()])
  const readSettings = () => [
    signatures.globalDefault?.content,
    promoSignature.campaignLine,
    prompts.shortcuts[0]?.instruction,
    language.agentLanguage,
    appPreferences.unifiedCategoriesEnabled,
  ]
  content = 'New number'
  window.dispatchEvent(new Event('focus'))
  await expect.poll(readSettings).toEqual([content, content, content, content, true])
  // Only the language fails from here on; the other requests still succeed.
  isDown = true
  vi.setSystemTime(Date.now() + 60_000)
  window.dispatchEvent(new Event('focus'))
  // A failed read marks the language as not loaded. The next return, a minute later, has to
  // recover from that and fetch 'Corrected number'.
  await expect.poll(() => language.loaded).toBe(false)
  isDown = false
  content = 'Corrected number'
  vi.setSystemTime(Date.now() + 60_000)
  window.dispatchEvent(new Event('focus'))
  await expect.poll(readSettings).toEqual([content, content, content, content, true])
  content = 'Newest number'
  // Setting the date fires no timers, so the intervals are advanced separately by ten seconds. No
  // focus event is sent here: the change of day alone has to lead to the new values.
  vi.setSystemTime(Date.now() + 86_400_000)
  vi.advanceTimersByTime(10_000)
  await expect.poll(readSettings).toEqual([content, content, content, content, true])
})

test('a message that was scheduled on another device is listed when the user returns', async () => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  let counted = 0
  // Counts the requests. The list stays empty, since the test is about whether it is asked for
  // again.
  const listScheduled = () => {
    counted++
    return { success: true, data: [] } as const
  }
  openPageBridge({ mail: { listAccounts: () => ({ success: true, data: [account] }), listScheduled } })
  showWorkspace()
  await useEmailStore().loadAccounts()
  // Waits for the request that the screen makes by itself, so that the count taken next has
  // something to be compared with.
  await expect.poll(() => counted).toBeGreaterThan(0)
  const before = counted
  window.dispatchEvent(new Event('focus'))
  await expect.poll(() => counted).toBeGreaterThan(before)
})

test.each([
  ['Snoozed', SNOOZED_FOLDER_ID],
  ['Scheduled', SCHEDULED_FOLDER_ID],
])('refreshing the list under %s leaves the open message open', async (_, folderId) => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  let listed = 0
  // Answers for both folders alike: each request is counted and then fails as it does without a
  // network, which brings up the “Try again” button.
  const failToList = () => {
    listed++
    return { success: false, error: { message: 'ENOTFOUND' } } as const
  }
  const listAccounts = () => ({ success: true, data: [account] }) as const
  openPageBridge({ mail: { listAccounts, listSnoozedEmails: failToList, listScheduled: failToList } })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  store.$patch({ activeFolderKey: null, activeFolderId: folderId })
  await expect.poll(() => listed).toBeGreaterThan(0)
  // Selects the message after the first failure, so what follows tests the refreshes by the
  // buttons.
  store.markSelected(exampleEmail('later', 0, { accountId: account.id }))
  for (const button of ['Check for new mail', 'Try again']) {
    const before = listed
    await click(button)
    // The count has to rise before the selection is checked; otherwise the check could run before
    // the refresh has begun.
    await expect.poll(() => listed).toBeGreaterThan(before)
    expect(store.selectedEmailId).toBe('later')
  }
})

test('the filter counts unread mail as the sidebar does while a change waits', async () => {
  const label = exampleFolder('Label_1', { unreadCount: 5 })
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' }), label])
  // The label has 5 unread messages on record, but a waiting change leaves 3 of them unread for
  // the user.
  const overrides = [{ accountId: account.id, folderId: label.id, unread: 3 }]
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [account] }),
      folderStats: () => ({ success: true, data: { unread: 5, flagged: 0 } }),
      maskedFolderUnread: () => ({ success: true, data: { revision: 1, overrides } }),
    },
  })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  store.$patch({ activeFolderKey: null, activeFolderId: label.id })
  // The store keeps the 5 from the folder statistics. Once that number has arrived, the 3 in the
  // menu can come only from the override, not from statistics that are still missing.
  await expect.poll(() => store.folderUnread).toBe(5)
  await click('Filter')
  await expect.element(page.getByRole('menuitemradio', { name: 'Unread 3' })).toBeVisible()
})

test('a filter by files also applies to the snoozed mail, and can be removed there', async () => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  // The bridge returns this message whatever the filter is, so the filter has to be applied in the
  // window to hide it.
  const emails = [exampleEmail('plan', 0, { accountId: account.id, hasAttachments: false })]
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [account] }),
      listSnoozedEmails: () => ({
        success: true,
        data: { emails, snoozedUntilByThread: {}, total: 1, threads: {} },
      }),
    },
  })
  showWorkspace()
  const store = useEmailStore()
  await store.loadAccounts()
  store.$patch({
    activeFolderKey: null,
    activeFolderId: SNOOZED_FOLDER_ID,
    activeFilter: 'with-attachments',
  })
  // The button carries the name of the active filter, and a click opens the menu with the choices.
  await click('With attachments')
  expect(store.emails).toEqual([])
  await expect.element(page.getByRole('menuitemradio', { name: /Unread/ })).not.toBeInTheDocument()
  // The way back has to exist even with an empty list: choosing all mail shows the message again.
  await page.getByRole('menuitemradio', { name: 'All mail' }).click()
  await expect.poll(() => store.emails.map(({ id }) => id)).toEqual(['plan'])
})

// Each case names what the user does between the failure and the retry, and the label of the
// element that has the focus in the end.
test.each<[string, goOn: () => unknown, focused: string]>([
  ['takes the focus from its line in the list', () => {}, 'Message'],
  ['takes a focus that nobody has', () => (document.activeElement as HTMLElement).blur(), 'Message'],
  ['leaves it to a field in which the user writes', () => page.getByLabelText('Note').click(), 'Note'],
  ['leaves it to a button, with the keys', () => page.getByLabelText('Beside').click(), 'Beside'],
])('a draft that opens by itself after an outage %s', async (_, goOn, focused) => {
  const account = exampleAccount('gmail', [exampleFolder('INBOX', { wellKnownName: 'inbox' })])
  const draft = exampleEmail('plan', 0, { accountId: account.id, from: account.email, isDraft: true })
  const listed = {
    emails: [draft],
    total: 1,
    cached: true,
    refreshing: false,
    initialSyncDone: true,
  } as const
  // While this is true, the list still comes from the cache but reading the message fails. That
  // leaves the line selected with an offer to try again.
  let isDown = true
  openPageBridge({
    mail: {
      listAccounts: () => ({ success: true, data: [account] }),
      listFromCache: () => ({ success: true, data: listed }),
      getPendingDraft: () => ({ success: true, data: null }),
      readEmail: () =>
        isDown ? { success: false, error: { message: 'ENOTFOUND' } } : { success: true, data: draft },
    },
  })
  showComponent({
    setup() {
      provideShellHost()
      // Leaves a part of the height to the field and the button above the workspace, so that both
      // can be clicked.
      const workspace = h('div', { style: 'display: flex; block-size: 90vh' }, h(MailWorkspace))
      const beside = h('button', { 'aria-label': 'Beside' }, 'Beside')
      return () => [h('input', { 'aria-label': 'Note' }), beside, workspace]
    },
  })
  await page.getByText('About plan').click()
  const retry = page.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  // Moves the focus while the draft is still missing, so that the composer meets the new situation
  // when it opens.
  await goOn()
  isDown = false
  // Like an automatic retry, this does not move the focus.
  retry.element().dispatchEvent(new MouseEvent('click'))
  await expect.element(page.getByRole('textbox', { name: 'Subject' })).toBeVisible()
  await expect.element(page.getByLabelText(focused, { exact: true })).toHaveFocus()
  // dispatchEvent returns false when a listener cancels the event. True means that the key stays
  // with the focused element and is not captured for the composer.
  const letter = new KeyboardEvent('keydown', { key: 'a', bubbles: true, cancelable: true })
  expect(document.activeElement?.dispatchEvent(letter)).toBe(true)
})

test('text that is typed in another mode does not go into a composer that has not opened yet', () => {
  let isMailShown = true
  // Outside a component, a scope has to own what is registered here, and stopping it ends that.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(() =>
    keepEarlyTyping(
      () => true,
      () => isMailShown,
    ),
  )
  // Returns false when the key is captured, because capturing cancels it, and true when it goes on
  // to the page.
  const press = () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true }))
  expect(press()).toBe(false)
  // Changes the mode without a second call. The condition is a function, so it has to be asked at
  // the time of the key, not just once at the start.
  isMailShown = false
  expect(press()).toBe(true)
})
