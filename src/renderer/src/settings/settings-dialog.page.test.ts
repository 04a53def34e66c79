/*
 * Runs the settings dialog inside the real main shell, with the main process replaced by a bridge
 * whose answers are fixed here. `showSettings` has to run before `requestSettings`, because it
 * installs the bridge and mounts the shell that shows the dialog. The object it returns lets a
 * test play the part of the main process or the shell: it pushes new account lists, refuses a
 * save, closes overlays or switches the screen below. What the page sent to the bridge is read
 * from the recorded calls in `added` and `grants`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, nextTick } from 'vue'
import MainShell from '#renderer/app/shell/main-shell.vue'
import { SCREENS, type Screens } from '#renderer/app/shell/screens.ts'
import { type ShellHost, useShellHost } from '#renderer/core/shell-host.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import type { CreditSummary, PublicSession } from '#shared/types/session.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'

/**
 * A locator looks its element up anew at each use, so this one can be created before a dialog
 * exists and stays valid after the dialog closes and opens again.
 */
const dialog = page.getByRole('dialog', { name: 'Settings' })
/**
 * Without `exact`, a short name such as "Clear" would also match a longer label that contains it.
 */
const button = (name: string) => dialog.getByRole('button', { name, exact: true })

/**
 * Mounts the shell and returns the controls for one test. `untilBrowserOpens` holds back the
 * answer to a request for access; by default it is already resolved, so the answer comes at once.
 */
const showSettings = (untilBrowserOpens = Promise.resolve()) => {
  const added = recordCalls<unknown[]>()
  const grants = recordCalls<unknown[]>()
  // Each mailbox lacks a different permission, so "Allow calendar" belongs to the Gmail row and
  // "Allow contacts" to the Outlook row, and each name finds a single button.
  const accounts = [
    { ...exampleAccount('gmail', []), hasCalendarScope: false },
    { ...exampleAccount('outlook', []), hasContactsScope: false },
  ]
  // Stays pending until `refuseSignature` settles it, so a test decides how long the save of a
  // signature lasts.
  const refused = Promise.withResolvers<IpcResult<never>>()
  const credits = { displayState: 'amount', displayAmount: 1240 } as CreditSummary
  const { push } = openPageBridge({
    auth: { getSession: () => ({ userName: 'Ada Lindholm', email: 'ada@mail.test' }) as PublicSession },
    userCenter: { getCredits: () => credits },
    calendar: {
      async startConnect(...grant) {
        // The call is recorded before the wait, so a second request made while the first is still
        // pending would be counted too.
        const answer = grants.answer(...grant)
        await untilBrowserOpens
        return answer
      },
    },
    mail: {
      listAccounts: () => ({ success: true, data: accounts }),
      addAccount: added.answer,
      removeAccount: () => ({ success: true, data: true }),
      createSignature: () => refused.promise,
      // Two scheduled messages each for the Outlook mailbox and for the office mailbox shared with
      // it, and none for Gmail.
      listScheduled: ({ accountId }) => ({
        success: true,
        data: [accounts[1]?.id, 'outlook-office'].includes(accountId)
          ? [{} as ScheduledEmail, {} as ScheduledEmail]
          : [],
      }),
      // A save that has failed for good stays in the queue, too.
      listFailedDraftIds: account => ({
        success: true,
        data: recordOf(account).accountId === 'outlook-office' ? ['failed'] : [],
      }),
      // For the removal of the Outlook mailbox, two drafts count: "waiting", and "failed", which
      // is also in the list of failed drafts but must count once. "saved" is confirmed, "read" is
      // no draft, and "other" belongs to Gmail. Of the two sends only "unsent" is still waiting,
      // as "refused" is dead.
      opsListOutbox: () => ({
        success: true,
        data: [
          { accountId: 'outlook-office', emailId: 'failed', opType: 'draft-upsert', status: 'dead' },
          { accountId: accounts[1]?.id, emailId: 'waiting', opType: 'draft-upsert', status: 'queued' },
          { accountId: accounts[1]?.id, emailId: 'saved', opType: 'draft-upsert', status: 'confirmed' },
          { accountId: accounts[1]?.id, emailId: 'read', opType: 'mark-read', status: 'queued' },
          { accountId: accounts[0]?.id, emailId: 'other', opType: 'draft-upsert', status: 'queued' },
          { accountId: accounts[1]?.id, emailId: 'unsent', opType: 'send', status: 'queued' },
          { accountId: accounts[1]?.id, emailId: 'refused', opType: 'send', status: 'dead' },
        ] as OutboxEntry[],
      }),
    },
  })
  // The bridge is a global value, so it is removed after the test and cannot reach the next one.
  // `void` drops the boolean that `deleteProperty` returns.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  // The settings screen is the real one, while the mail screen is replaced by a stub. The entry is
  // optional in its type, hence the check.
  const { settings } = SCREENS
  if (!settings) throw new Error('The frame has no settings')
  let frame: ShellHost | undefined
  // The stub is rendered inside the shell, which is where `useShellHost` is called to get hold of
  // the host. `frame` stays undefined until the stub has been set up, so the functions below allow
  // for that.
  const mail = defineComponent(() => {
    frame = useShellHost()
    return () => 'Mail'
  })
  showComponent(MainShell, { screens: { mail: async () => ({ default: mail }), settings } satisfies Screens })
  return {
    added,
    grants,
    refuseSignature: () => refused.resolve({ success: false, error: { message: 'refused' } }),
    // Only asks the shell to close its overlays; no notification is created.
    openNotification: () => frame?.closeOverlays(),
    showBrainBelow: () => {
      if (frame) frame.activeMode.value = 'brain'
    },
    openMessage: () => push('app', 'onOpenEmailModal', { emailId: 'letter', accountId: 'gmail-a' }),
    shareMailbox: () => {
      const office = { id: 'outlook-office', email: 'office@mail.test', displayEmail: 'office@mail.test' }
      const sharedBy = { isShared: true, sharedOwnerEmail: 'outlook@mail.test' }
      const shared = { ...exampleAccount('outlook', []), ...office, ...sharedBy }
      // Its owner has the same address at another provider.
      const other = { ...exampleAccount('gmail', []), id: 'gmail-team', displayEmail: 'team@mail.test' }
      push('mail', 'onAccountsUpdated', { accounts: [...accounts, shared, { ...other, ...sharedBy }] })
    },
    addImapMailbox: () => {
      push('mail', 'onAccountsUpdated', { accounts: [...accounts, exampleAccount('imap', [])] })
    },
    // A push carries the whole list, so this one leaves only the Gmail account: the Outlook
    // account goes, and so do shared mailboxes that were pushed before.
    dropLastMailbox: () => push('mail', 'onAccountsUpdated', { accounts: accounts.slice(0, -1) }),
  }
}

test('a second request for another account opens its sign-in page again', async () => {
  const { added } = showSettings()
  // Each round waits for its own call, so the second request is made only when the first has
  // reached the bridge. The dialog is still open then, and the same request must work again.
  for (const count of [1, 2]) {
    requestSettings('accounts', { addMailbox: { mailProvider: 'google' } })
    await expect.poll(() => added.calls).toHaveLength(count)
  }
  expect(added.calls).toEqual([['google'], ['google']])
  await expect.element(dialog.getByText('1,240 credits')).toBeVisible()
  await button('Close').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Opened without `addMailbox`, the dialog must not repeat the earlier request, so the count
  // stays at two.
  requestSettings('accounts')
  await expect.element(dialog).toBeVisible()
  expect(added.calls).toHaveLength(2)
})

test('Google’s calendar access is requested only after a warning, and Outlook’s access at once', async () => {
  const { grants } = showSettings()
  requestSettings('accounts')
  // No question comes in between here: the click alone leads to the first recorded call.
  await button('Allow contacts').click()
  await expect.poll(() => grants.calls).toHaveLength(1)
  const warning = page.getByRole('alertdialog')
  await button('Allow calendar').click()
  await warning.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(warning).not.toBeInTheDocument()
  // Still the one call for Outlook. Cancelling the warning has sent nothing.
  expect(grants.calls).toHaveLength(1)
  await button('Allow calendar').click()
  await warning.getByRole('button', { name: 'Continue' }).click()
  await expect
    .poll(() => grants.calls)
    .toEqual([
      [{ platform: 'outlook', scopes: 'email,contacts', missingScopes: ['contacts'] }],
      [{ platform: 'google', scopes: 'gmail,calendar', missingScopes: ['calendar'] }],
    ])
  // Neither of the two granted requests may leave a message behind.
  expect(useAppToast().toasts.value).toEqual([])
})

test('a button that opens the browser keeps the focus, and opens it only once', async () => {
  const opened = Promise.withResolvers<void>()
  const { grants } = showSettings(opened.promise)
  requestSettings('accounts')
  const allow = button('Allow contacts')
  await allow.click()
  await expect.element(allow).toHaveAttribute('aria-busy', 'true')
  // Only the two timeout functions are faked, and only once the button is busy. The time after the
  // browser has started can then be skipped instead of waited for.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Pressed while the bridge has not answered yet; the next press comes after the answer. Neither
  // may start another request.
  await userEvent.keyboard('{Enter}')
  opened.resolve()
  // The browser is started, but does not show yet.
  await userEvent.keyboard('{Enter}')
  await vi.advanceTimersByTimeAsync(2000)
  await expect.element(allow).toHaveAttribute('aria-busy', 'false')
  // The focus must have stayed on the button through the whole busy time, which is also what lets
  // the key presses above reach it.
  await expect.element(allow).toHaveFocus()
  expect(grants.calls).toHaveLength(1)
})

test('the question before a removal lists the scheduled and unsent mail, unsaved drafts and shared mailbox that are lost too, and the focus returns to the list', async () => {
  const { dropLastMailbox, shareMailbox } = showSettings()
  requestSettings('accounts')
  // Waits for the first list, so that the pushed list comes after it and is not replaced by it.
  await expect.element(button('Remove outlook@mail.test')).toBeVisible()
  shareMailbox()
  const remove = button('Remove outlook@mail.test')
  await remove.click()
  const question = page.getByRole('dialog', { name: 'Remove this mailbox?' })
  await expect.element(question.getByText('4 scheduled messages will not be sent.')).toBeVisible()
  await expect
    .element(question.getByText('One message is still waiting to be sent, and may not go out.'))
    .toBeVisible()
  await expect
    .element(question.getByText('2 drafts exist only in Vedovud and will be deleted.'))
    .toBeVisible()
  // With the Gmail team mailbox among them, the sentence would name a third address and not match.
  await expect
    .element(question.getByText(/of outlook@mail.test and office@mail.test disappear/))
    .toBeVisible()
  await question.getByRole('button', { name: 'Remove mailbox' }).click()
  // The bridge confirms the removal but pushes no new list, so the row is still there and its
  // button can take the focus back.
  await expect.element(remove).toHaveFocus()
  dropLastMailbox()
  await expect.element(remove).not.toBeInTheDocument()
  // The focused button has gone with its row. The focus must move to something else in the dialog
  // instead of falling back to the page body, and this may take a moment.
  await expect.poll(() => dialog.element().contains(document.activeElement)).toBe(true)
})

test('the question before the removal of an IMAP account says that its drafts exist only here', async () => {
  const { addImapMailbox } = showSettings()
  requestSettings('accounts')
  await expect.element(button('Remove outlook@mail.test')).toBeVisible()
  addImapMailbox()
  const question = page.getByRole('dialog', { name: 'Remove this mailbox?' })
  const warning = question.getByText('Drafts written in Vedovud exist only here and will be deleted.')
  await button('Remove imap@mail.test').click()
  await expect.element(warning).toBeVisible()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await button('Remove outlook@mail.test').click()
  // The question must be open before the next check, since a warning is also absent when there is
  // no question at all.
  await expect.element(question).toBeVisible()
  await expect.element(warning).not.toBeInTheDocument()
})

test('selecting and dragging the text of a name with the mouse does not reorder the accounts', async () => {
  showSettings()
  requestSettings('accounts')
  const name = dialog.getByRole('textbox', { name: 'Sender name' })
  await userEvent.fill(name, 'Ada Lindholm')
  const rows = dialog.getByRole('list', { name: 'Connected mailboxes' }).getByRole('listitem')
  const { left, top, height } = name.element().getBoundingClientRect()
  const next = rows.last().element()
  // The press lands 30 pixels into the field at half its height, and the drag ends 5 pixels above
  // the lower edge of the last row, well outside the field.
  const [x, y, end] = [left + 30, top + height / 2, next.getBoundingClientRect().bottom - 5]

  // The mouse moves so fast that the first move ends outside the field.
  await mouse('move', x, y, { isHeld: false })
  await mouse('press', x, y)
  await mouse('move', x, end - 1)
  await mouse('move', x, end)
  // Depending on which letter the press hits, the selection may lack the first letters, so the
  // beginning or the end of the name is enough.
  await expect.poll(() => getSelection()?.toString()).toMatch(/^Ada|Lindholm$/)
  await mouse('release', x, end)

  // The events are sent by hand, starting at the text field and bubbling up to its row, as they
  // would when a selected text is dragged.
  const drag = { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true, clientY: end }
  name.element().dispatchEvent(new DragEvent('dragstart', drag))
  next.dispatchEvent(new DragEvent('dragover', drag))
  // Gives a wrong reorder the time to be rendered before the order is read.
  await nextTick()
  expect(rows.last().element()).toBe(next)
})

test('a mailbox takes the place that a dragging pointer has reached in one jump', async () => {
  showSettings()
  requestSettings('accounts')
  const rows = dialog.getByRole('list', { name: 'Connected mailboxes' }).getByRole('listitem')
  // `elements()` does not wait, so the rows must be there before they are taken apart.
  await expect.poll(() => rows.elements().length).toBe(2)
  const [first, second] = rows.elements()
  const drag = { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true }
  second?.dispatchEvent(new DragEvent('dragstart', drag))
  // `dispatchEvent` returns false when a handler has called `preventDefault`, which is how a page
  // tells the browser that it accepts the drag here.
  expect(first?.dispatchEvent(new DragEvent('dragenter', drag))).toBe(false)
  // A single `dragenter` without any `dragover` has to be enough: Gmail, Outlook becomes Outlook,
  // Gmail.
  await expect.poll(() => rows.first().element()).toBe(second)
})

test('settings that are requested while a message covers the window open in front of that message', async () => {
  const { openMessage } = showSettings()
  openMessage()
  await expect.element(page.getByTestId('email-reader-modal-surface')).toBeVisible()
  requestSettings('accounts')
  // This click is part of the check, because a button covered by the message could not receive it.
  await button('General').click()
  await expect.element(dialog.getByRole('heading', { name: 'General', level: 1 })).toBeVisible()
})

test('a question or a form closes with the settings', async () => {
  const { openNotification } = showSettings()
  // Each entry holds the page, the button to press there and what that button opens. The last one
  // opens a form within the page, so it is recognized by a field.
  const questions = [
    ['accounts', 'Allow calendar', page.getByRole('alertdialog')],
    ['accounts', 'Remove gmail@mail.test', page.getByRole('dialog', { name: 'Remove this mailbox?' })],
    ['general', 'Clear', page.getByRole('alertdialog')],
    ['signatures', 'New signature', page.getByRole('dialog', { name: 'New signature' })],
    ['ai', 'Add a prompt', page.getByRole('textbox', { name: 'Instruction' })],
  ] as const
  for (const [tab, name, question] of questions) {
    requestSettings(tab)
    await button(name).click()
    await expect.element(question).toBeVisible()
    openNotification()
    await expect.element(dialog).not.toBeInTheDocument()
    await expect.element(question).not.toBeInTheDocument()
    // Opening the same page again shows whether the question was really dropped or only hidden
    // along with the dialog.
    requestSettings(tab)
    await expect.element(dialog).toBeVisible()
    await expect.element(question).not.toBeInTheDocument()
  }
})

test('a form stays open during a save when a notification is clicked, and keeps its text if the save is refused', async () => {
  const { openNotification, refuseSignature } = showSettings()
  requestSettings('signatures')
  await button('New signature').click()
  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('At home')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  openNotification()
  // The save is still pending here. Had the request to close taken effect, the form would be gone
  // before the refusal arrives.
  await nextTick()
  refuseSignature()
  const form = page.getByRole('dialog', { name: 'New signature' })
  await expect.element(form.getByRole('alert')).toBeVisible()
  await expect.element(name).toHaveValue('At home')
  // With no save pending any more, the same request now closes the dialog.
  openNotification()
  await expect.element(dialog).not.toBeInTheDocument()
})

test('a question in the settings stays open when another screen opens below them', async () => {
  const { showBrainBelow } = showSettings()
  requestSettings('accounts')
  await button('Remove gmail@mail.test').click()
  const question = page.getByRole('dialog', { name: 'Remove this mailbox?' })
  await expect.element(question).toBeVisible()
  showBrainBelow()
  // The heading lies below the dialog, so only its presence is checked, not that it can be seen.
  await expect.element(page.getByRole('heading', { name: 'Doduz Adevu' })).toBeInTheDocument()
  await expect.element(question).toBeVisible()
})

test('a requested setting gets the focus once, also on a page that opens again', async () => {
  showSettings()
  requestSettings('accounts')
  // The dialog is open on another page first, so the request for a setting has to work on a page
  // that is yet to be mounted.
  await expect.element(dialog).toBeVisible()
  requestSettings('general', { focus: 'aiWriteOpen' })
  const asked = dialog.getByRole('switch', { name: 'By itself on a reply' })
  await expect.element(asked).toHaveFocus()
  await expect.element(asked).toBeInViewport()
  await button('Accounts').click()
  await button('General').click()
  // The page is mounted anew each time it shows. Waiting for the switch makes sure that it had its
  // chance to take the focus again before the next line looks.
  await expect.element(asked).toBeInTheDocument()
  await expect.element(button('General')).toHaveFocus()
})

test('a request for another page moves the focus to the button of that page', async () => {
  showSettings()
  requestSettings('ai')
  await button('Add a prompt').click()
  // The focus is in a field that disappears with its page, so it needs a new place when the next
  // page is requested.
  await expect.element(page.getByRole('textbox', { name: 'Name', exact: true })).toHaveFocus()
  requestSettings('shortcuts')
  await expect.element(dialog.getByRole('heading', { name: 'Shortcuts', level: 1 })).toBeVisible()
  await expect.element(button('Shortcuts')).toHaveFocus()
})
