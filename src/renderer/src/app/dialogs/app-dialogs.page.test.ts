/*
 * Tests the dialogs and notices that belong to the whole app: the list of shortcuts, the crash
 * notice, the report form and the offer to connect an account. Most tests mount AppDialogs in a
 * small component that creates the feedback form in its setup and passes it on. Key bindings,
 * contexts and the bridge are shared by the whole page, so tests set them up first and undo much
 * of it when they finish. The keyboard tests need both the default bindings and the installed
 * dispatcher before the first key is pressed.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import AnchoredPopover from '#renderer/components/anchored-popover.vue'
import { useDismissCommand } from '#renderer/core/dismiss-command.ts'
import { setDefaultBindings, setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommands, type ShortcutCommand } from '#renderer/core/keymap/commands.ts'
import { popContext, pushContext } from '#renderer/core/keymap/contexts.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { provideShellHost } from '#renderer/core/shell-host.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { CrashNotice } from '#shared/types/crash-notice.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppDialogs from './app-dialogs.vue'
import { useFeedbackForm } from './feedback-request.ts'
import ImapAwarenessToast from './imap-awareness-toast.vue'

const help = page.getByRole('dialog', { name: 'Keyboard shortcuts' })

test('the list of shortcuts shows the commands that are available now, with the user’s own keys', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // The user's keys outlive the mounted component, so they are cleared for the tests that follow.
  onTestFinished(() => setUserOverrides([]))
  // The dispatcher is installed right here. What runs at the end of the test is the function it
  // returns.
  onTestFinished(installShortcutDispatcher())
  const command = (
    id: CommandId,
    category: ShortcutCommand['category'],
    titleKey: string,
  ): ShortcutCommand => ({ id, category, titleKey, run() {} })
  // The titles are borrowed from existing texts. The archive command will lose its key below, and
  // the last command is hidden, so neither may appear in the list.
  const remove = registerCommands([
    command(CommandId.NavGoInbox, 'nav', 'mail.folders.inbox'),
    command(CommandId.MailReply, 'mail', 'mail.detail.reply'),
    command(CommandId.MailArchive, 'mail', 'common.copy'),
    { ...command(CommandId.ThreadExpand, 'thread', 'common.expand'), hidden: true },
  ])
  showComponent({
    setup: () => {
      const feedback = useFeedbackForm()
      return () => h(AppDialogs, { feedback })
    },
  })
  // One command gets another key, and the empty combination takes the key away from the other.
  setUserOverrides([
    { commandId: CommandId.MailReply, combo: 'mod+shift+y' },
    { commandId: CommandId.MailArchive, combo: '' },
  ])
  await userEvent.keyboard('?')
  await expect.element(help).toBeVisible()
  const rows = () => [...help.element().querySelectorAll('h3, .row')].map(({ textContent }) => textContent)
  // The new key replaces the default one for "Reply", while "Inbox" keeps its default sequence of
  // two keys. The entry under "Everywhere" is not among the commands registered above.
  expect(rows()).toMatchInlineSnapshot(`
    [
      "Everywhere",
      "Keyboard shortcuts?",
      "Mail",
      "ReplyCtrl⇧Y",
      "Moving around",
      "InboxGthenI",
    ]
  `)
  // The list is open while the commands go away, so it must update itself. The heading
  // "Everywhere" and its one entry remain.
  remove()
  await expect.poll(rows).toHaveLength(2)
  // A request for the settings must close the list, so that it does not cover them.
  requestSettings('accounts')
  await expect.element(help).not.toBeInTheDocument()
})

test('each Escape closes one layer, and gives the focus back to the one below', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const isPopoverOpen = ref(false)
  const isComposerOpen = ref(true)
  // Marks the composer as open for the key bindings. The dismiss handler below removes this
  // context again.
  pushContext('compose.open')
  showComponent({
    setup: () => {
      const feedback = useFeedbackForm()
      const { setComposerDismiss } = provideShellHost()
      useDismissCommand(() => true)
      // Hides the composer and removes its context together, so that the bindings do not treat it
      // as open afterwards.
      setComposerDismiss(() => {
        isComposerOpen.value = false
        popContext('compose.open')
      })
      return () => [
        isComposerOpen.value && h('button', 'Composer'),
        h(AppDialogs, { feedback }),
        isPopoverOpen.value &&
          h(
            AnchoredPopover,
            { anchor: new DOMRect(9, 9, 9, 9), onClose: () => (isPopoverOpen.value = false) },
            () => h('button', 'In the popover'),
          ),
      ]
    },
  })
  // The composer gets the focus first, so that there is a place to return to when the layers above
  // have closed.
  const composer = page.getByRole('button', { name: 'Composer' })
  ;(composer.element() as HTMLElement).focus()
  await userEvent.keyboard('?')
  await expect.element(help).toHaveFocus()
  // Three layers are now open: the popover over the list of shortcuts over the composer.
  isPopoverOpen.value = true
  await expect.element(page.getByRole('button', { name: 'In the popover' })).toHaveFocus()

  // From here each key press may close just one layer. The checks of the focus in between prove
  // that a press did not also close the next layer.
  await userEvent.keyboard('{Escape}')
  await expect.element(help).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(help).not.toBeInTheDocument()
  await expect.element(composer).toHaveFocus()
  // No dialog is left, so this press reaches the handler given to setComposerDismiss.
  await userEvent.keyboard('{Escape}')
  await expect.element(composer).not.toBeInTheDocument()
})

test('a crash is shown once, after the window has loaded again', async () => {
  const notices: CrashNotice[] = [{ reason: 'crashed', exitCode: 5, crashCount: 1, atMs: 1 }]
  // Reading the notice also removes it, so the second read returns null.
  openPageBridge({ crash: { consumePendingNotice: () => notices.pop() ?? null } })
  // The bridge is a global value. Without this, later tests would find the methods of this one.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  // Used as the key of AppDialogs. A new key makes Vue discard the component and mount a fresh
  // one, which imitates a window that loads again.
  const visit = ref(1)
  showComponent({
    setup: () => {
      const feedback = useFeedbackForm()
      return () => h(AppDialogs, { feedback, key: visit.value })
    },
  })
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  visit.value++
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('the report form opens after its screenshot of the window was taken, and a second click takes no screenshot of the form', async () => {
  // Collects the open requests, so that the test decides when a screenshot is ready and can count
  // how many were taken.
  const taken: PromiseWithResolvers<string>[] = []
  openPageBridge({
    feedback: {
      captureScreenshot() {
        // Runs at the moment of the screenshot, when the form must not be visible yet.
        expect(page.getByRole('dialog').elements()).toEqual([])
        const picture = Promise.withResolvers<string>()
        taken.push(picture)
        return picture.promise
      },
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  showComponent({
    setup: () => {
      const feedback = useFeedbackForm()
      return () => [h('button', { onClick: feedback.open }, 'Report'), h(AppDialogs, { feedback })]
    },
  })
  // Both clicks call open while the first screenshot is still pending.
  await page.getByRole('button', { name: 'Report' }).dblClick()
  await expect.poll(() => taken).toHaveLength(1)
  taken[0]?.resolve('')
  await expect.element(page.getByRole('dialog', { name: 'Feedback' })).toBeVisible()
  // Checked again after the form has opened, because a delayed second request could have come in
  // by then.
  expect(taken).toHaveLength(1)
})

test('the offer to connect an account reports once that it was seen, and what the user chose', async () => {
  const heard: string[] = []
  const profile = ref('hanmail')
  showComponent({
    setup: () => () =>
      h(ImapAwarenessToast, {
        profile: profile.value,
        displayName: 'Hanmail',
        onShown: () => heard.push('shown'),
        onConnect: () => heard.push('connect'),
        onDismiss: () => heard.push('dismiss'),
      }),
  })
  const card = page.getByRole('complementary', { name: 'Connect your Hanmail mailbox' })
  expect(card.element().querySelector('.provider-logo')).not.toBeNull()
  profile.value = 'custom'
  // The custom profile has no logo. The change also renders the card again, which must not report
  // a second "shown".
  await expect.poll(() => card.element().querySelector('.provider-logo')).toBeNull()
  await page.getByTestId('imap-awareness-toast-connect').click()
  await page.getByTestId('imap-awareness-toast-dismiss').click()
  await page.getByTestId('imap-awareness-toast-close').click()
  // Both the dismiss button and the close button report "dismiss". The card stays on the page
  // after each choice, because removing it is left to the parent.
  expect(heard).toEqual(['shown', 'connect', 'dismiss', 'dismiss'])
})
