/*
 * Mounts the whole frame in a browser and checks how its screens, dialogs, menus and shortcuts get
 * along. Most tests pass small screens as loaders, which the frame calls when it needs them, and
 * then act through clicks, keys, requests to the shell or events pushed over a page bridge. A test
 * with its own bridge opens it before mounting, so that the frame's first calls already reach it.
 * Bridge, key contexts and commands live outside the component, which is why tests remove them at
 * their end.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defineComponent, h, nextTick, ref } from 'vue'
import AppDialog from '#renderer/components/app-dialog.vue'
import OverlayLayer from '#renderer/components/overlay-layer.vue'
import { registerDismiss } from '#renderer/core/dismiss-command.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { type ContextKey, popContext, pushContext } from '#renderer/core/keymap/contexts.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { type ShellHost, useShellHost } from '#renderer/core/shell-host.ts'
import { requestSettings, requestWorkspace } from '#renderer/core/shell-requests.ts'
import { useSearchStore } from '#renderer/mail/search/search-store.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { FeedbackResult, FeedbackSubmission } from '#shared/types/feedback.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAgentFileModalStore } from '../../agent/agent-file-modal-store.ts'
import MainShell from './main-shell.vue'
import type { Screens } from './screens.ts'

/**
 * Without `exact`, "Mail" would also match the button "Search mail and people".
 */
const entry = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Draws nothing, for tests in which the settings play no part.
 */
const settings = async () => ({ default: { inheritAttrs: false, render: () => null } })

/** Creates a screen with nothing but a field to write in. */
const fieldScreen = (label: string, onSetup = () => {}) => ({
  default: defineComponent({
    props: { active: Boolean },
    // `onSetup` runs each time the screen is mounted, and inside setup, so it may call composables
    // such as `useShellHost`.
    setup() {
      onSetup()
      return () => h('input', { 'aria-label': label })
    },
  }),
})

test('typed text survives a switch to another mode, but not the closing of its screen', async () => {
  showComponent(MainShell, {
    screens: {
      mail: async () => fieldScreen('Letter'),
      brain: async () => fieldScreen('Rule'),
      settings,
    } satisfies Screens,
  })
  const [letter, rule] = [page.getByLabelText('Letter'), page.getByLabelText('Rule')]
  await letter.fill('Dear Ada')
  await letter.click()
  await entry('Doduz Adevu').click()
  await expect.element(letter).not.toBeVisible()
  // This key is pressed while the letter is hidden. The letter must still read "Dear Ada" at the
  // end, without an "x".
  await userEvent.keyboard('x')
  await rule.fill('Always be short')
  await entry('Calendar').click()
  await expect.element(page.getByRole('heading', { name: 'Calendar' })).toBeVisible()
  requestWorkspace('brain')
  // Leaving this screen has unmounted it, so it comes back with an empty field. The mail screen is
  // merely hidden and keeps its text.
  await expect.element(rule).toHaveValue('')
  await entry('Mail').click()
  await expect.element(letter).toHaveValue('Dear Ada')
  await expect.element(letter).toBeVisible()
})

test('a screen and the settings open also when their scripts could not be loaded at first', async () => {
  // The first call rejects as a failed import does, and the next one delivers the screen. The test
  // passes only if the frame calls the loader a second time.
  const failOnce = (label: string) => {
    let tries = 0
    return async () => {
      if (++tries === 1) throw new TypeError('Failed to fetch dynamically imported module')
      return fieldScreen(label)
    }
  }
  showComponent(MainShell, { screens: { brain: failOnce('Rule'), settings: failOnce('Theme') } })
  requestWorkspace('brain')
  requestSettings('general')
  await expect.element(page.getByLabelText('Rule')).toBeVisible()
  await expect.element(page.getByLabelText('Theme')).toBeInTheDocument()
})

test('the search receives every letter that is typed while it opens for the first time', async () => {
  showComponent(MainShell, { screens: { settings } })
  await entry('Search mail and people').click()
  // Types without waiting for the field. A letter that arrives before the field can take it must
  // not be lost.
  await userEvent.keyboard('lantern')
  await expect.element(page.getByRole('textbox', { name: 'Search mail and people' })).toHaveValue('lantern')
})

type Push = ReturnType<typeof openPageBridge>['push']

// Each row has the title, the heading of the screen that must show in the end, and the step that
// asks for it. The last row calls the frame itself, as a screen does.
test.for([
  [
    'the event of a clicked notice',
    'Calendar',
    (push: Push) => push('inbox', 'onAction', { kind: 'openCalendarEvent', eventId: 'standup' }),
  ],
  ['the screen that a toast leads to', 'Doduz Adevu', () => requestWorkspace('brain')],
  ['a message that the mail screen opens', 'Mail', (_: Push, frame?: ShellHost) => frame?.closeOverlays()],
] as const)(
  '%s shows also from below the settings, the search, an open message and a file of the agent',
  async ([, screen, ask]) => {
    const { push } = openPageBridge({})
    onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
    const openSettings = defineComponent({
      props: { open: Boolean },
      setup: props => () => (props.open ? h('p', 'Your mailboxes') : null),
    })
    // Set by the mail screen's setup, because `useShellHost` has to be called within the frame. It
    // is undefined until that screen has loaded.
    let frame: ShellHost | undefined
    const mail = defineComponent(() => {
      frame = useShellHost()
      return () => h('h1', 'Mail')
    })
    const screens = {
      mail: async () => ({ default: mail }),
      settings: async () => ({ default: openSettings }),
    }
    showComponent(MainShell, { screens })
    // A sync time counts as mail that is there, so `useFirstScreen` need not wait for its
    // ten-second limit although the list is empty.
    useEmailStore().$patch({ lastSyncTime: '2026-03-04T05:06:07Z' })
    requestSettings('general')
    await expect.element(page.getByText('Your mailboxes')).toBeVisible()
    useSearchStore().openOverlay()
    const searchField = page.getByRole('textbox', { name: 'Search mail and people' })
    push('app', 'onOpenEmailModal', { emailId: 'letter', accountId: 'gmail-a' })
    const message = page.getByTestId('email-reader-modal-surface')
    useAgentFileModalStore().open({ name: 'notes.md', content: '# Plan' })
    const file = page.getByRole('dialog', { name: 'notes.md' })
    const covers = [page.getByText('Your mailboxes'), searchField, message, file]
    // All four have to be open at the same time, or their absence afterwards would prove nothing.
    for (const cover of covers) await expect.element(cover).toBeVisible()
    ask(push, frame)
    for (const cover of covers) await expect.element(cover).not.toBeInTheDocument()
    await expect.element(page.getByRole('heading', { name: screen })).toBeVisible()
  },
)

test('requests that wait for the mail screen are released once, after that screen listens', async () => {
  // Both sides write to one list, so the final comparison shows the order as well as the number of
  // calls.
  const steps: string[] = []
  openPageBridge({
    inbox: {
      ready: () => {
        steps.push('released')
        return { success: true, data: true }
      },
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  // The promise's executor runs at once and puts the real function here. Until the test calls it,
  // the mail screen stays in loading.
  let finishLoading = () => {}
  const loading = new Promise<void>(resolve => {
    finishLoading = resolve
  })
  showComponent(MainShell, {
    screens: {
      mail: async () => {
        await loading
        return fieldScreen('Letter', () => steps.push('listening'))
      },
      settings,
    } satisfies Screens,
  })
  // Leaving and coming back during the load must neither release the requests early nor release
  // them twice.
  await entry('Calendar').click()
  await entry('Mail').click()
  expect(steps).toEqual([])
  finishLoading()
  await expect.poll(() => steps).toEqual(['listening', 'released'])
})

test('hidden screens load only after the first mail is shown, even if the page is idle before', async () => {
  const loaded: string[] = []
  // Records the moment at which the frame asks for a screen, not the one at which it shows.
  const load = (name: string, onSetup?: () => void) => async () => {
    loaded.push(name)
    return fieldScreen(name, onSetup)
  }
  // Does nothing until the mail screen is set up, which replaces it with a function that changes
  // the store.
  let showMail = () => {}
  const followList = () => {
    const store = useEmailStore()
    showMail = () => store.$patch({ lastSyncTime: '2026-03-04T05:06:07Z' })
  }
  // After ten seconds the screens load in any case, and a busy machine may need those.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const screens = { mail: load('mail', followList), calendar: load('calendar'), settings: load('settings') }
  showComponent(MainShell, { screens })
  await expect.element(page.getByLabelText('mail')).toBeVisible()
  // `requestIdleCallback` is not among the faked timers, so these are real idle moments. Three of
  // them give a frame that waits for idleness alone enough time to load too early.
  for (let moment = 0; moment < 3; moment++)
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: 1000 }))
  expect(loaded).toEqual(['mail'])
  showMail()
  // Sorted, because the order in which the hidden screens load does not matter.
  await expect.poll(() => loaded.toSorted()).toEqual(['calendar', 'mail', 'settings'])
})

test('the rail shows that the agent has answered, also while no screen of the agent is open', async () => {
  // The bridge reads this variable at each call, so a change to it shows in the next answer.
  let unreadTotal = 0
  const { push } = openPageBridge({
    nativeAgent: {
      recentsListCache: () => ({
        success: true,
        data: { items: [], total: 0, unreadTotal, hasMore: false },
      }),
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  showComponent(MainShell, { screens: { settings } })
  const mark = page.getByTitle('New from your agent')
  await expect.element(entry('Mail')).toBeVisible()
  await expect.element(mark).not.toBeInTheDocument()
  unreadTotal = 1
  // The code that listens may still be loading, and then reads by itself.
  push('nativeAgent', 'onRecentsUpdated', undefined)
  await expect.element(mark).toBeVisible()
})

test('the next user sees neither the name nor the mode of the previous one, also when that name arrives late', async () => {
  // Keeps the `resolve` of each request for a session, so that the test decides when and in which
  // order the answers arrive.
  const answers: ((session: PublicSession) => void)[] = []
  const signOut = Promise.withResolvers<void>()
  openPageBridge({
    auth: {
      getSession: () =>
        new Promise<PublicSession>(resolve => {
          answers.push(resolve)
        }),
      // Tells the test that the sign-out has begun, and then leaves it pending for good, so that
      // the state in between can be examined.
      logout: () => {
        signOut.resolve()
        // The backend takes its time.
        return new Promise<never>(() => {})
      },
    },
    userCenter: { getInfo: () => null },
    inbox: { ready: recordCalls<[]>().answer },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const user = ref('first')
  // A new key makes Vue drop the frame and mount another, as for a change of user.
  showComponent({ setup: () => () => h(MainShell, { key: user.value }) })
  await entry('Calendar').click()
  await entry('Account').click()
  await entry('Sign out').click()
  await signOut.promise
  // During the sign-out the rail lies within an inert element and takes no clicks or focus.
  expect(entry('Calendar').element().closest('[inert]')).not.toBeNull()

  // Takes the open requests of the first frame out of the list, so that what is added from here on
  // belongs to the next one.
  const lateAnswers = answers.splice(0)
  user.value = 'next'
  // The new frame has to ask before it can be answered.
  await expect.poll(() => answers).not.toHaveLength(0)
  for (const answer of answers) answer({ userName: 'Bo', email: '' } as PublicSession)
  // The old answers come last on purpose: a frame that took them in would now replace "Bo" with
  // "Ada".
  for (const answer of lateAnswers) answer({ userName: 'Ada', email: '' } as PublicSession)
  await expect.element(entry('Bo')).toBeVisible()
  await expect.element(entry('Mail')).toHaveAttribute('aria-current', 'page')
  expect(document.body.textContent).not.toContain('Ada')
})

test('keys that are typed during a sign-out change no mail', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  // Installing returns the function that uninstalls, which is handed on to run after the test.
  // `registerCommand` below is used in the same way.
  onTestFinished(installShortcutDispatcher())
  const archive = vi.fn()
  onTestFinished(
    registerCommand({ id: CommandId.MailArchive, category: 'mail', titleKey: 'common.ok', run: archive }),
  )
  const signOut = Promise.withResolvers<void>()
  openPageBridge({
    auth: {
      logout: () => {
        signOut.resolve()
        return new Promise<never>(() => {})
      },
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  showComponent(MainShell, { screens: { settings } })
  await expect.element(entry('Account')).toBeVisible()
  // Shows first that the key does archive while the user is signed in. Without this, the unchanged
  // count at the end could also come from a shortcut that never worked.
  await userEvent.keyboard('e')
  expect(archive).toHaveBeenCalledOnce()
  await entry('Account').click()
  await entry('Sign out').click()
  await signOut.promise
  await userEvent.keyboard('e')
  expect(archive).toHaveBeenCalledOnce()
})

test('opening the settings closes an open menu, which would cover them', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  showComponent(MainShell, { screens: { settings } })
  await entry('Account').click()
  await expect.element(entry('Sign out')).toBeVisible()
  // `{Control>}` holds the key down until `{/Control}`, so the comma is pressed together with it.
  await userEvent.keyboard('{Control>},{/Control}')
  await expect.element(entry('Sign out')).not.toBeInTheDocument()
})

test('a menu closes when another screen opens, which it would cover', async () => {
  // The menu is open from the start and disappears only if its layer calls `onClose`, so the test
  // notices whether the frame has asked it to close.
  const menuScreen = defineComponent(() => {
    const isOpen = ref(true)
    const close = () => {
      isOpen.value = false
    }
    return () => h('div', isOpen.value ? [h(OverlayLayer, { onClose: close }, () => 'Move to folder')] : [])
  })
  showComponent(MainShell, { screens: { mail: async () => ({ default: menuScreen }), settings } })
  const menu = page.getByText('Move to folder')
  await expect.element(menu).toBeVisible()
  requestWorkspace('calendar')
  await expect.element(menu).not.toBeInTheDocument()
})

test('a dialog with typed text is hidden while another screen shows, and keeps the text; an empty one closes', async () => {
  let frame: ShellHost | undefined
  const isOpen = ref(true)
  const close = () => {
    isOpen.value = false
  }
  const mail = defineComponent(() => {
    frame = useShellHost()
    const field = () => h('input', { 'aria-label': 'Name' })
    return () =>
      h('h1', ['Mail', isOpen.value && h(AppDialog, { title: 'New template', onClose: close }, field)])
  })
  showComponent(MainShell, { screens: { mail: async () => ({ default: mail }), settings } })
  const name = page.getByLabelText('Name')
  await expect.element(name).toBeVisible()
  // Nothing has been typed yet, so closing the overlays ends the dialog.
  frame?.closeOverlays()
  await expect.element(name).not.toBeInTheDocument()

  isOpen.value = true
  await name.fill('Offer')
  // The same call must now leave the dialog open, because its field holds text.
  frame?.closeOverlays()
  requestWorkspace('brain')
  // Hidden but still mounted, or the text would be gone on the return.
  await expect.element(name).not.toBeVisible()
  await entry('Mail').click()
  await expect.element(name).toBeVisible()
  frame?.closeOverlays()
  // Gives Vue the time to remove the dialog. Otherwise the check could pass before a wrong closing
  // takes effect.
  await nextTick()
  await expect.element(name).toHaveValue('Offer')
})

const askForReport = async () => {
  await entry('Account').click()
  await entry('Send feedback').click()
}

test('a half-written report is hidden while another screen shows, and comes back with its own screenshot', async () => {
  // Each capture takes the next entry, so the text of a screenshot tells which request for a
  // report it belongs to.
  const screens = ['shows the mail', 'shows the calendar', 'shows the assistant']
  const submit = recordCalls<[report: FeedbackSubmission]>()
  openPageBridge({
    feedback: { captureScreenshot: async () => screens.shift() ?? null, submit: submit.answer },
  })
  showComponent(MainShell, { screens: { settings } })
  const report = page.getByLabelText('What has happened?')
  await askForReport()
  await expect.element(report).toBeVisible()
  requestWorkspace('calendar')
  await expect.element(report).not.toBeVisible()
  // The first report was empty and is given up, so this one starts anew and takes the second
  // screenshot, "shows the calendar".
  await askForReport()
  await report.fill('The week jumps')
  requestWorkspace('brain')
  await expect.element(report).not.toBeVisible()
  await entry('Calendar').click()
  await expect.element(report).toHaveValue('The week jumps')
  await expect.element(report).toBeVisible()

  requestWorkspace('brain')
  await expect.element(report).not.toBeVisible()
  // Asked for on another screen, the half-written report returns with its text instead of a new
  // one.
  await askForReport()
  await expect.element(report).toBeVisible()
  await expect.element(report).toHaveValue('The week jumps')
  await entry('Send').click()
  // The screenshot has to match the text, which was written about the calendar, and not the screen
  // from which the report was sent.
  await expect.poll(() => submit.calls.map(([sent]) => sent.screenshotBase64)).toEqual(['shows the calendar'])
})

test('the thanks for a report disappear when another report or another screen opens', async () => {
  // Held back so that the user can change the screen between sending and the answer.
  const answer = Promise.withResolvers<FeedbackResult>()
  openPageBridge({ feedback: { submit: () => answer.promise } })
  showComponent(MainShell, { screens: { settings } })
  const report = page.getByLabelText('What has happened?')
  const thanks = page.getByText('Thank you')
  await askForReport()
  await report.fill('The list jumps')
  await entry('Send').click()
  requestWorkspace('brain')
  answer.resolve({ success: true, logs: 'attached' })
  await expect.element(thanks).toBeInTheDocument()
  // The thanks belong to the screen on which the report was sent, so they wait there unseen until
  // the next report replaces them.
  await expect.element(thanks).not.toBeVisible()
  await askForReport()
  await expect.element(report).toHaveValue('')

  await report.fill('It jumps again')
  // The shared answer has long been resolved, so the thanks come without a further step.
  await entry('Send').click()
  await expect.element(thanks).toBeVisible()
  requestWorkspace('mail')
  await expect.element(thanks).not.toBeInTheDocument()
})

test('Escape closes the topmost layer, and the composer only while it is visible', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const closed: string[] = []
  // Opens a layer as far as the shortcuts can tell: a context that is active and a way to dismiss
  // it. Dismissing also removes the context, so the next Escape reaches the layer below.
  const open = (name: Parameters<typeof registerDismiss>[0], context: ContextKey) => {
    pushContext(context)
    const empty = registerDismiss(name, () => {
      closed.push(name)
      popContext(context)
    })
    onTestFinished(empty)
  }
  const composerScreen = fieldScreen('Letter', () => {
    const { setComposerDismiss } = useShellHost()
    setComposerDismiss(() => closed.push('composer'))
  })
  showComponent(MainShell, { screens: { mail: async () => composerScreen, settings } satisfies Screens })
  await page.getByLabelText('Letter').click()
  // These two contexts stay active through the first presses. Four presses close three layers, and
  // the fourth must not reach the composer while `aiWrite.open` is set.
  for (const context of ['compose.open', 'aiWrite.open'] as const) pushContext(context)
  open('search', 'search.open')
  open('settings', 'settings.open')
  open('commandPalette', 'commandPalette.open')
  const pressEscape = () => userEvent.keyboard('{Escape}')
  for (let press = 0; press < 4; press++) await pressEscape()
  expect(closed).toEqual(['commandPalette', 'settings', 'search'])

  // From here on the composer could be closed, but the calendar hides it, so Escape has to leave
  // it alone.
  popContext('aiWrite.open')
  await entry('Calendar').click()
  await pressEscape()
  expect(closed).toHaveLength(3)
  await entry('Mail').click()
  // The open menu takes the first Escape, and only the second one gets to the composer.
  await entry('Account').click()
  await pressEscape()
  expect(closed).toHaveLength(3)
  await pressEscape()
  expect(closed[3]).toBe('composer')
  // The composer's dismissal above only records the call, so its context has to be removed by
  // hand.
  popContext('compose.open')
})
