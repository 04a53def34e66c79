/*
 * Drives the IMAP wizard host through its public methods and checks what the form, the dialog, the
 * toasts and the agent's card get from it. A test opens its own host with `openHost`, and `fillIn`
 * takes the form to the point where an attempt can start. `startAttempt` then begins one with a
 * planned answer that is held back. The function it returns releases the answer and waits for the
 * end, so a test can close, reopen or sign out while the attempt is still running.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { json } from '#local-backend/answers.ts'
import { setupFailure } from '#local-backend/mail/imap/setup-failures.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { Account } from '#shared/types/account.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useImapAgentCardStore } from '../../agent/imap-agent-card.ts'
import { type ImapWizardHost, useImapWizardHost } from './wizard-host.ts'

const CATALOGUE = 'GET /api/vu-zodar/mailbox/imap-smtp/presets'
const CONNECT = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts'
const DISCOVER = 'POST /api/vu-zodar/mailbox/imap-smtp/discover'
const LOGIN = {
  email: 'ann@firm.test',
  password: 'correct horse',
  imapHost: 'imap.firm.test',
  smtpHost: 'smtp.firm.test',
}
const FAILED = setupFailure(401, 'auth_failed', 'Refused', { server: 'imap' })

/**
 * Builds a host with a plain object in place of the settings dialog, so a test can read whether
 * the dialog was closed and which chat was opened.
 */
const openHost = async () => {
  const world = await openQuietMailbox(0)
  const main = openStores(world)
  const stored = new Map<string, string>()
  // A map stands in for the browser's session storage. It is made anew here, so nothing kept by
  // one test reaches the next.
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
  // The host creates watchers and computed values outside a component, so it needs a scope that
  // stops them after the test.
  const scope = effectScope()
  afterUse(() => scope.stop())
  const accounts = ref<readonly Account[]>([])
  const dialog = { isOpen: true, openedChat: '' }
  const createHost = () =>
    useImapWizardHost({
      accounts,
      loadAccounts: async () => {
        accounts.value = await useMail().listAccounts()
      },
      isDialogOpen: () => dialog.isOpen,
      closeDialog: () => {
        dialog.isOpen = false
      },
      openAgentChat: projectId => {
        dialog.openedChat = projectId
      },
    })
  const host = scope.run(createHost) as ImapWizardHost
  const cards = useImapAgentCardStore()
  return {
    ...world,
    main,
    host,
    dialog,
    accounts,
    step: () => host.view.value.snapshot.step,
    cardOutcomes: () => [cards.resultNonce, cards.lastResult?.callId, cards.lastResult?.outcome],
    /** Fills in everything from the list of providers, or from the preparations, up to the attempt. */
    fillIn(): void {
      // A form that was opened for a reconnect or a known provider already has its profile, and
      // choosing again would replace it.
      if (!host.view.value.profile) host.selectProvider('custom')
      for (const { id } of host.view.value.profile?.prepItems ?? []) host.setPrep(id, true)
      host.continueFromPrepare()
      host.updateFields(LOGIN)
    },
  }
}

type World = Awaited<ReturnType<typeof openHost>>

/** Starts an attempt whose answer waits for the test. */
const startAttempt = ({ backend, host }: World, answer = FAILED) => {
  // The promise keeps the answer back until the returned function runs. Until then the flow stays
  // in the step `checking`.
  const held = Promise.withResolvers<void>()
  backend.faults.plan(CONNECT, { heldUntil: held.promise, answer })
  const ended = host.connect()
  return async () => {
    held.resolve()
    await ended
  }
}

const connectedAnswer = () =>
  json({ account: { id: `imap-${LOGIN.email}`, email: LOGIN.email, profile: 'custom' } })

test('an attempt continues after its form was closed, and its success is not reported', async () => {
  const world = await openHost()
  const { host, main, step } = world
  host.openImapSmtpForm()
  world.fillIn()
  const endAttempt = startAttempt(world, connectedAnswer())
  // The flow does not close during an attempt, so the host only remembers the wish. Opening again
  // changes nothing either, because an add request is ignored while checking. The wish therefore
  // still holds when the attempt ends, and the form disappears then.
  host.closeImapSmtpForm()
  host.openImapSmtpForm()
  expect([step(), host.showImapSmtpForm.value]).toEqual(['checking', true])
  await endAttempt()
  expect(host.showImapSmtpForm.value).toBe(false)
  expect(main.toastTexts()).toEqual([])
  // The account was connected although its form had been closed, so its old sign-in failures must
  // be forgotten all the same.
  expect(main.callsOf('clearAuthFailures')).toEqual([`imap-${LOGIN.email}`])
})

test('an attempt that ends after the sign-out shows nothing', async () => {
  const world = await openHost()
  world.host.openImapSmtpForm()
  world.fillIn()
  const endAttempt = startAttempt(world, connectedAnswer())
  // The sign-out makes the host's user check fail, so `connect` runs neither its success nor its
  // failure branch.
  world.main.signOut()
  await endAttempt()
  expect(world.main.toastTexts()).toEqual([])
})

test('the form returns by itself after the pause of a busy server, with an empty password', async () => {
  const world = await openHost()
  const { host, step } = world
  host.openImapSmtpForm()
  world.fillIn()
  // 0.05 seconds make a pause of 50 ms, short enough for the real timer to end it while the test
  // polls.
  const busy = setupFailure(429, 'connect_rate_limited', 'Busy', { retry_after_seconds: 0.05 })
  await startAttempt(world, busy)()
  expect(step()).toBe('paused_after_repeated_failure')
  await expect.poll(step).toBe('credentials')
  expect(host.view.value.snapshot.fields).toMatchObject({ email: LOGIN.email, password: '' })
})

/** Returns an IMAP account as this device has kept it. The backend's list also names its servers. */
const knowByName = async ({ main }: World): Promise<Account> => {
  // This must run before the interception below, as it takes a real sample account to build on.
  const [known] = await useMail().listAccounts()
  if (!known) throw new Error('The sample has mailboxes')
  const account = { ...known, id: 'imap-ann@firm.test', email: LOGIN.email, platform: 'imap' }
  const server = { port: 993, tls: 'implicit' } as const
  main.intercept('listAccounts', () => {
    const imapSmtpCustom = {
      imap: { ...server, host: LOGIN.imapHost },
      smtp: { ...server, host: LOGIN.smtpHost },
    }
    return {
      success: true,
      data: [{ ...account, imapSmtpProfile: 'custom', imapUsername: 'ann', imapSmtpCustom }],
    }
  })
  // The returned account lacks `imapSmtpProfile`, which is what makes the host load the list
  // before it shows the fields.
  return account
}

test('for an account whose servers this device does not know, they are loaded before the password is requested', async () => {
  const world = await openHost()
  const { host, accounts } = world
  host.openImapSmtpForm(await knowByName(world))
  expect(host.view.value.isWaiting).toBe(true)
  await expect.poll(() => host.view.value.isWaiting).toBe(false)
  expect(accounts.value).toHaveLength(1)
  expect(host.view.value.snapshot).toMatchObject({
    step: 'prepare',
    isReconnect: true,
    fields: { email: LOGIN.email, username: 'ann', imapHost: LOGIN.imapHost, smtpHost: LOGIN.smtpHost },
  })
})

// Covers both sides of the comparison between the current run and the run that was closed. In the
// first half a reconnect begins a new run after the closing, so the old attempt must leave the
// form open. In the second half the closing comes last, so the end of the attempt must hide it.
test('an attempt that ends after its form was closed does not close a form that was opened since', async () => {
  const world = await openHost()
  const { host, step } = world
  const account = await knowByName(world)
  host.openImapSmtpForm()
  world.fillIn()
  const endAttempt = startAttempt(world)
  host.closeImapSmtpForm()
  const held = Promise.withResolvers<void>()
  // Holding the accounts back lets the old attempt end while the reconnect is still loading, which
  // is the order under test.
  world.backend.faults.plan('GET /api/vu-zodar/mailbox/accounts', { heldUntil: held.promise })
  host.openImapSmtpForm(account)
  await endAttempt()
  held.resolve()
  await expect.poll(step).toBe('prepare')
  expect([host.showImapSmtpForm.value, host.view.value.snapshot.isReconnect]).toEqual([true, true])

  world.fillIn()
  const endSecondAttempt = startAttempt(world)
  // This account has its profile, so nothing is loaded and the request reaches the flow during the
  // attempt.
  host.openImapSmtpForm({ ...account, imapSmtpProfile: 'custom' })
  host.closeImapSmtpForm()
  await endSecondAttempt()
  expect(host.showImapSmtpForm.value).toBe(false)
})

test('the agent gets the result of each account set-up that it has requested', async () => {
  const world = await openHost()
  const { backend, host, dialog, cardOutcomes, step } = world
  // An empty list does not count as loaded, so each opening asks for the catalogue again and needs
  // this answer.
  backend.faults.plan(
    CATALOGUE,
    { answer: json({ presets: [], agent_handoff: true, agent_handoff_free: false }) },
    10,
  )
  const open = async (callId: string) => {
    // The catalogue offers no iCloud preset here, so the wish for `icloud` falls back to `custom`.
    host.openImapSmtpFormForAgentCard({ callId, prefill: { profile: 'icloud', email: LOGIN.email } })
    await expect.poll(() => host.showImapSmtpForm.value).toBe(true)
  }
  await open('closed')
  expect(host.view.value.snapshot).toMatchObject({ profile: 'custom', emailFromAgent: true })
  host.closeImapSmtpForm()
  expect(cardOutcomes()).toEqual([1, 'closed', 'closed'])

  await open('connected')
  world.fillIn()
  const endAttempt = startAttempt(world, connectedAnswer())
  // A second card during an attempt is answered at once as closed. The count rises from 1 to 2,
  // and the first card still waits for its own result.
  host.openImapSmtpFormForAgentCard({ callId: 'too early', prefill: {} })
  expect(cardOutcomes()).toEqual([2, 'too early', 'closed'])
  await endAttempt()
  expect([step(), ...cardOutcomes()]).toEqual(['connected', 3, 'connected', 'connected'])

  await open('failed')
  world.fillIn()
  await startAttempt(world)()
  expect(host.view.value.canAskAgent).toBe(true)
  // With a card waiting, the help goes back to that card instead of opening a chat, and the dialog
  // closes too.
  await host.askAgent('The password was not accepted.')
  expect(cardOutcomes()).toEqual([4, 'failed', 'failed'])
  expect(useImapAgentCardStore().lastResult?.facts).toContain('form showed: The password was not accepted.')
  expect([dialog.isOpen, host.showImapSmtpForm.value]).toEqual([false, false])

  // The dialog is closed since the previous step, so the host answers the card without showing a
  // form.
  host.openImapSmtpFormForAgentCard({ callId: 'dialog gone', prefill: {} })
  await expect.poll(cardOutcomes).toEqual([5, 'dialog gone', 'closed'])
})

// No card has asked for these runs, so the agent's help opens a chat of its own.
test('a free chat with the agent takes over a failed set-up, unless the user has closed the form', async () => {
  const world = await openHost()
  const { backend, host, dialog, main } = world
  const offer = json({ presets: [], agent_handoff: true, agent_handoff_free: true })
  backend.faults.plan(CATALOGUE, { answer: offer }, 10)
  const handoff = 'POST /api/vu-zodar/mailbox/imap-smtp/agent-handoff'
  const failOnce = async () => {
    host.openImapSmtpForm()
    world.fillIn()
    await startAttempt(world)()
    await expect.poll(() => host.view.value.canAskAgent).toBe(true)
  }
  await failOnce()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(handoff, { heldUntil: held.promise, answer: json({ project_id: 'late' }) })
  const asked = host.askAgent('')
  // Closing ends the run and cancels the request for help, so the project that arrives late must
  // not open.
  host.closeImapSmtpForm()
  held.resolve()
  await asked
  expect(dialog.openedChat).toBe('')

  await failOnce()
  // An ordinary failure leaves the offer in place: the next call succeeds, and the toast of the
  // failure is gone by then.
  backend.faults.plan(handoff, { answer: setupFailure(500, 'internal', 'Down') })
  await host.askAgent('')
  expect(main.toastTexts()).toHaveLength(1)
  backend.faults.plan(handoff, { answer: json({ project_id: 'chat' }) })
  await host.askAgent('')
  expect([dialog.openedChat, host.showImapSmtpForm.value, main.toastTexts()]).toEqual(['chat', false, []])

  await failOnce()
  // Unlike the failure with status 500, a used-up limit withdraws the offer.
  backend.faults.plan(handoff, { answer: setupFailure(409, 'agent_handoff_limit', 'Used up') })
  await host.askAgent('')
  expect(main.toastTexts()).toEqual(['The free help chats are used up.'])
  expect(host.view.value.canAskAgent).toBe(false)
})

test('a provider that accepts no password here is used only through the servers that were found', async () => {
  const world = await openHost()
  const { backend, host } = world
  // Plans the answer, runs the lookup and returns the kind that the flow has kept, which may
  // differ from the kind that was sent.
  const lookUp = async (email: string, discovery: object) => {
    host.updateFields({ email })
    backend.faults.plan(DISCOVER, { answer: json({ discovery: { domain: 'any', ...discovery } }) })
    await host.discover()
    return host.view.value.snapshot.discovery.result?.kind
  }
  host.openImapSmtpForm()
  world.fillIn()
  const imap = { host: 'imap.aol.test', port: 993, tls: 'implicit' }
  // `aol` is no password preset, so its result becomes `custom` with a server and `none` without
  // one. `icloud` can be connected here and stays a preset.
  expect([
    await lookUp('ann@aol.test', { kind: 'preset', profile: 'aol', imap }),
    await lookUp('ann@aol2.test', { kind: 'preset', profile: 'aol' }),
    await lookUp('ann@me.test', { kind: 'preset', profile: 'icloud' }),
  ]).toEqual(['custom', 'none', 'preset'])
})

test('a mistyped address is reported as such, and not as a temporary problem', async () => {
  const world = await openHost()
  world.host.openImapSmtpForm()
  world.fillIn()
  world.host.updateFields({ email: 'ann(at)firm.test' })
  // No answer is planned for this attempt, so the error kind results from the address itself.
  await world.host.connect()
  expect(world.host.view.value.snapshot.uiErrorKind).toBe('invalid_request')
})
