/*
 * Checks what the agent learns about the user's screen. Every test opens frames with a reactive
 * shell mode and mail view, changes them, and reads the resulting observation as JSON. The
 * observations outlive a single call and are shared between frames, so scopes are stopped after
 * each test. Changes are read back without waiting, which requires them to be recorded at once.
 */
import { afterEach, expect, test } from 'vitest'
import { effectScope, shallowReactive } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import type { Account } from '#shared/types/account.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { type ObservedMailView, observeClientUi, useAgentClientContext } from './ui-observations.ts'

const FOLDERS = {
  primary: [
    { id: 'f1', name: 'Inbox', wellKnownName: 'inbox' },
    { id: 'f2', name: 'Bills' },
  ],
}
const ACCOUNT = {
  id: 'outlook-me@x.example',
  email: 'me@x.example',
  platform: 'outlook',
  folders: FOLDERS,
  groups: [{ id: 'g1', displayName: 'Sales' }],
} as unknown as Account

/**
 * Emptied by `splice` after each test, so that no frame stays registered for the next one.
 */
const scopes: ReturnType<typeof effectScope>[] = []
afterEach(() => {
  for (const scope of scopes.splice(0)) scope.stop()
})

const openFrame = (mode: ShellMode = 'mail') => {
  const shell = shallowReactive({ mode })
  // Typed wider than the first values, so that tests can set the ids to null.
  const view = shallowReactive({
    accounts: [ACCOUNT],
    activeAccountId: ACCOUNT.id as string | null,
    activeFolderKey: 'inbox',
    activeFolderId: null as string | null,
    selectedEmailId: 'm1',
    selectedThreadId: 't1',
    detail: { id: 'm1', subject: 'Railing', accountId: ACCOUNT.id },
    search: null,
  } satisfies ObservedMailView)
  const scope = effectScope()
  scopes.push(scope)
  scope.run(() =>
    useAgentClientContext(
      () => shell.mode,
      () => view,
      key => `<${key}>`,
    ),
  )
  return { shell, view, close: () => scope.stop() }
}

/**
 * The JSON is on the second line of the text. An empty observation has no such line and becomes an
 * empty object.
 */
const observed = (hasCalendarAttachment = false) =>
  JSON.parse(observeClientUi(hasCalendarAttachment).split('\n')[1] ?? '{}')

test('the agent is told about the open mail or the last one, but not about hidden mail beside an event', () => {
  openPageBridge({})
  const { shell, view } = openFrame()
  // The time of the observation differs from run to run, so it is taken out before the exact
  // comparison.
  const { observed_at: _, ...mailView } = observed().last_mail_view
  expect(mailView).toEqual({
    account_scope: 'single_account',
    account_id: ACCOUNT.id,
    account: { id: ACCOUNT.id, email: 'me@x.example', provider: 'outlook' },
    folder: {
      kind: 'provider',
      client_view_id: null,
      key: 'inbox',
      id: 'f1',
      label: '<mail.folders.inbox>',
      provider_name: 'Inbox',
      well_known_name: 'inbox',
    },
    selected_email_id: 'm1',
    selected_thread_id: 't1',
    search_overlay: null,
    opened_email: { id: 'm1', subject: 'Railing', account_id: ACCOUNT.id },
  })

  // `m2` is selected while mail is open and must be remembered. The later change to `m1` happens
  // in another mode and must not count. No opened e-mail is reported, because `detail` still
  // belongs to `m1`.
  view.selectedEmailId = 'm2'
  shell.mode = 'catch'
  view.selectedEmailId = 'm1'
  expect(observed()).toMatchObject({
    active_workspace: 'agent',
    last_mail_view: { selected_email_id: 'm2', opened_email: null },
  })
  expect(observed(true).last_mail_view).toBeNull()
  // In the calendar the mail view is withheld even without an attached event.
  shell.mode = 'calendar'
  expect(observed()).toMatchObject({ active_workspace: 'calendar', last_mail_view: null })
})

// In order: a folder of the account, an id that the account does not have, a group found by its
// prefixed id, and a view with a translated name.
test.for([
  ['f2', { kind: 'provider', id: 'f2', label: 'Bills' }],
  ['gone', { kind: 'unknown', id: 'gone', label: null }],
  ['group-g1', { kind: 'virtual', client_view_id: 'group-g1', id: null, label: 'Sales' }],
  [SNOOZED_FOLDER_ID, { kind: 'virtual', id: null, label: '<mail.folders.snoozed>' }],
] as const)('the folder %s is described as %j', ([activeFolderId, folder]) => {
  openPageBridge({})
  const { view } = openFrame()
  Object.assign(view, { activeFolderKey: null, activeFolderId })
  expect(observed().last_mail_view.folder).toMatchObject(folder)
})

test('the last frame of a window counts, and the next user starts without any observations', () => {
  const { push } = openPageBridge({})
  const first = openFrame()
  const second = openFrame('brain')
  // The second frame has not shown mail yet, so nothing of the first one may remain.
  first.close()
  expect(observed()).toMatchObject({ active_workspace: 'brain', last_mail_view: null })
  // A short visit to mail is enough to be remembered in the next mode.
  second.shell.mode = 'mail'
  second.shell.mode = 'brain'
  expect(observed().last_mail_view).toMatchObject({ selected_email_id: 'm1' })
  // Logging out clears the remembered mail although the frame stays open.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(observed().last_mail_view).toBeNull()
  second.close()
  // Once the last frame is closed, there is no text at all, not even an empty observation.
  expect(observeClientUi(false)).toBe('')
})
