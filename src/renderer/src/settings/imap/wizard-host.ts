// Connects the wizard for IMAP accounts with the settings dialog: it decides when a new flow begins, makes the calls,
// and reports their results to the flow.

import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { ImapAgentCardTarget, ImapAwarenessTarget } from '#renderer/core/shell-requests.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { forgetAuthFailures } from '#renderer/mail/forget-auth-failures.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import { useImapAgentCardStore } from '../../agent/imap-agent-card.ts'
import { useAgentHelp } from './agent-help.ts'
import { reportAttempt } from './attempt-report.ts'
import { createImapConnectFlow, type ImapConnectFlow } from './connect-flow.ts'
import type { ImapConnectFields } from './connect-flow-types.ts'
import { usePresetCatalogue } from './preset-catalogue.ts'
import type { ImapWizardMoment } from './wizard-view.ts'

/** What the wizard needs of the dialog. */
export type WizardSurroundings = Readonly<{
  accounts: Readonly<Ref<readonly Account[]>>
  /**
   * Must have updated `accounts` when it resolves, because the reconnect searches that list right
   * afterwards.
   */
  loadAccounts: () => Promise<void>
  /**
   * Asked after a wait for the catalogue, during which the user may have closed the dialog.
   */
  isDialogOpen: () => boolean
  closeDialog: () => void
  /** Opens the chat in which the agent helps with the set-up. */
  openAgentChat: (projectId: string) => void
}>

type EntryPoint = 'awareness_toast' | 'awareness_card'

const log = getLogger('Settings')

/**
 * Turns a stored account into form values, without a password, which the user has to type. A
 * missing or blank user name becomes the address. Without `imapSmtpCustom` the server keys are
 * left out altogether instead of being set to undefined.
 */
const fieldsFromImapAccount = ({
  email,
  imapUsername,
  imapSmtpCustom,
}: Account): Partial<ImapConnectFields> => ({
  email,
  username: imapUsername?.trim() || email,
  ...(imapSmtpCustom && {
    imapHost: imapSmtpCustom.imap.host,
    imapPort: imapSmtpCustom.imap.port,
    imapTls: imapSmtpCustom.imap.tls,
    smtpHost: imapSmtpCustom.smtp.host,
    smtpPort: imapSmtpCustom.smtp.port,
    smtpTls: imapSmtpCustom.smtp.tls,
  }),
})

/**
 * Keeps two things apart: the flow, which holds the form and its step, and the run, which counts
 * the openings of the wizard. An entry ends the previous run, then shows a new flow or hands its
 * wish to the attempt that is still running. Work that waits remembers its run or its flow and
 * compares it afterwards, so a late answer cannot change a form that was opened since.
 */
export const useImapWizardHost = (dialog: WizardSurroundings) => {
  const user = useUserScope()
  // Results that arrive after the user has changed are dropped by this check.
  const isSameUser = user.fence()
  const cards = useImapAgentCardStore()
  const catalogue = usePresetCatalogue()

  // Replaced by `showFlow`, so code that waits must keep its own reference to the flow it began
  // with.
  let flow = createImapConnectFlow()
  // Tells two flows apart in the position given to the agent help, where their generations might
  // be equal.
  let flowNumber = 0
  /** The number of the wizard's current run. Each time the wizard is opened, a new one begins. */
  let run = 0
  /** The run that the user has closed during an attempt. */
  let closingRun: number | null = null
  // A shallow ref reacts only to another object, so a change shows only if the flow hands out a
  // new snapshot for it.
  const snapshot = shallowRef(flow.snapshot)
  const showImapSmtpForm = ref(false)
  /** The servers of the account are not known yet. */
  const isWaiting = ref(false)
  /** The card of the agent that has asked for this run. */
  const cardCallId = ref<string | null>(null)

  // Has to follow each call that may change the flow, because Vue does not observe the flow
  // itself.
  const touch = (): void => {
    snapshot.value = flow.snapshot
  }
  // Asks the flow and not the ref, so the answer is right even before `touch`.
  const isChecking = (): boolean => flow.snapshot.step === 'checking'

  // Clears the card while reading it, so that a later `endRun` does not answer it a second time.
  const takeCard = (): string | null => {
    const callId = cardCallId.value
    cardCallId.value = null
    return callId
  }

  // The new number makes waiting entries of the old run give up. A card that still waits is
  // answered as closed, so a caller with another outcome must take the card first.
  const endRun = (): void => {
    run++
    isWaiting.value = false
    help.cancel()
    const callId = takeCard()
    if (callId) cards.resolve({ callId, outcome: 'closed' })
  }
  const hide = (): void => {
    endRun()
    showImapSmtpForm.value = false
  }
  // If the flow refuses to close, `closingRun` records the wish, and `hideIfClosed` fulfils it
  // when the attempt ends.
  const closeImapSmtpForm = (): void => {
    // A running attempt may still connect the account, so the wizard stays until it has ended.
    const isClosed = flow.requestClose() === 'applied'
    touch()
    if (isClosed) hide()
    else closingRun = run
  }

  // Does not end the previous run. The entries do that first, as otherwise a waiting card would
  // stay attached to the new flow.
  const showFlow = (options: Parameters<typeof createImapConnectFlow>[0] = {}): void => {
    flow = createImapConnectFlow(options)
    flowNumber++
    touch()
    showImapSmtpForm.value = true
  }

  const help = useAgentHelp({
    user,
    catalogue,
    snapshot: () => snapshot.value,
    // Changes with a new flow, a new generation or a hidden form, for instance from `2 1 true` to
    // `2 1 false`, so an answer can be matched to the situation it was asked in.
    position: () => `${flowNumber} ${snapshot.value.generation} ${showImapSmtpForm.value}`,
    hasAccounts: () => dialog.accounts.value.length > 0,
    isForCard: () => cardCallId.value !== null,
    returnToCard(facts) {
      // Taken before the form closes, since closing would report this card as closed instead of
      // failed.
      const callId = takeCard()
      closeImapSmtpForm()
      if (callId) cards.resolve({ callId, outcome: 'failed', facts })
      dialog.closeDialog()
    },
    openChat(projectId) {
      closeImapSmtpForm()
      dialog.openAgentChat(projectId)
    },
  })

  watch(
    () => snapshot.value.rateLimitedUntil,
    (untilMs, _before, onCleanup) => {
      if (untilMs === null) return
      const resume = () => {
        flow.resumeAfterRateLimit(untilMs)
        touch()
      }
      // The cleanup belongs to one deadline: when that changes or the watcher stops, the old timer
      // is dropped. A deadline 50 ms ahead gives a delay of 50.
      onCleanup(user.setTimeout(resume, untilMs - Date.now()))
    },
  )

  // An empty list counts as failed too, so it is also requested again here, but only while the
  // form is visible.
  whenServersAnswerAgain(
    () => showImapSmtpForm.value && catalogue.hasFailed.value && void catalogue.ensureLoaded(),
  )

  // Entries

  /** Reads an account again with its servers, which this device does not keep. */
  const findWithServers = async (account: Account): Promise<Account> => {
    try {
      await useMail().refreshAccounts()
    } catch (error) {
      // A failed refresh is not fatal: the list is loaded anyway, and if it lacks the account, the
      // one passed in is used.
      log.warn(`[Settings] refreshAccounts failed reason:${messageOf(error)}`)
    }
    await dialog.loadAccounts()
    return dialog.accounts.value.find(({ id }) => id === account.id) ?? account
  }

  const openForReconnect = async (account: Account): Promise<void> => {
    endRun()
    // Must be read after `endRun`, which has just raised the number.
    const ownRun = run
    showImapSmtpForm.value = true
    isWaiting.value = !account.imapSmtpProfile && !isChecking()
    const known = account.imapSmtpProfile ? account : await findWithServers(account)
    // Another opening or a closing during the load has raised `run`, and this older request must
    // not replace its form.
    if (ownRun !== run || !isSameUser()) return
    isWaiting.value = false
    const profile = known.imapSmtpProfile ?? 'custom'
    const fields = fieldsFromImapAccount(known)
    // Checked again after the wait, because an attempt that was running at the start may have
    // ended by now. If one still runs, its flow must stay to receive the result, so it only gets
    // the request.
    if (isChecking()) {
      flow.requestReconnect(profile, fields)
      touch()
    } else showFlow({ isReconnect: true, initialProfile: profile, initialFields: fields })
    mailTelemetry.imapConnectFlowOpened({ profile, is_reconnect: true })
    void catalogue.ensureLoaded()
  }

  const openForAdd = (): void => {
    // A new flow would cut the running attempt off from the form, so the visible one stays.
    if (isChecking()) return
    endRun()
    showFlow()
    mailTelemetry.imapConnectFlowOpened({ is_reconnect: false })
    void catalogue.ensureLoaded()
  }

  const openImapSmtpFormForProfile = (
    { profile, email }: ImapAwarenessTarget,
    entryPoint: EntryPoint,
  ): void => {
    if (isChecking()) return
    endRun()
    showFlow({ initialProfile: profile, initialFields: { email } })
    mailTelemetry.imapConnectFlowOpened({ profile, is_reconnect: false, entry_point: entryPoint })
    void catalogue.ensureLoaded()
  }

  const openImapSmtpFormForAgentCard = async ({ callId, prefill }: ImapAgentCardTarget): Promise<void> => {
    // The running attempt belongs to another request, so this card gets its answer at once instead
    // of waiting for it.
    if (isChecking()) {
      cards.resolve({ callId, outcome: 'closed' })
      return
    }
    closeImapSmtpForm()
    const ownRun = run
    // Set after the closing above, which would otherwise answer the new card in place of the old
    // one.
    cardCallId.value = callId
    // Awaited here, unlike in the other entries, because the catalogue decides which profile the
    // form starts with.
    await catalogue.ensureLoaded()
    // Whatever began another run has already answered this card in `endRun`.
    if (ownRun !== run || !isSameUser()) return
    if (!dialog.isDialogOpen()) {
      endRun()
      return
    }
    // A profile without a password preset in the catalogue starts as `custom`.
    const profile = catalogue.findPreset(prefill.profile)?.profile ?? 'custom'
    const { email = '' } = prefill
    showFlow({ initialProfile: profile, initialFields: { email }, emailFromAgent: true })
    mailTelemetry.imapConnectFlowOpened({ profile, is_reconnect: false, entry_point: 'agent_card' })
  }

  // Calls

  const discover = async (): Promise<void> => {
    const askedFlow = flow
    const domain = askedFlow.beginDiscovery()
    touch()
    if (!domain) return
    // Stays null when the lookup fails. The flow is still told, so that it learns that the lookup
    // has ended.
    let found = null
    try {
      found = await useMail().discoverImapSmtp(askedFlow.snapshot.fields.email.trim())
    } catch (error) {
      // The user types the servers then.
      log.info(`[Settings] discoverImapSmtp found nothing reason:${messageOf(error)}`)
    }
    // The answer belongs to the address in the old flow, and a new one may hold another address.
    if (flow !== askedFlow) return
    askedFlow.applyDiscovery(domain, found && catalogue.connectableDiscovery(found))
    touch()
  }

  /** Hides the wizard after the attempt that has kept it open, if the user has closed it meanwhile. */
  const hideIfClosed = (): void => {
    // If run 1 was closed and a reconnect has begun run 2, the numbers differ and the form stays.
    if (run === closingRun) hide()
  }

  const connect = async (): Promise<void> => {
    const triedFlow = flow
    const begun = triedFlow.beginConnect()
    // Needed before the return as well, because a refused start can leave an error in the
    // snapshot.
    touch()
    if (!begun.ok) return
    const { generation, profile, fields, custom } = begun
    const { email, username, password } = fields
    // Remembered now, since a reconnect that opens during the attempt takes the card away.
    const callId = cardCallId.value
    const report = reportAttempt(begun, snapshot.value)

    const succeed = (account: Account): void => {
      const outcome = triedFlow.finishConnectSuccess(generation)
      touch()
      // The account exists now, so the card hears of it even if it was reported as closed
      // meanwhile. The current card is cleared only if it is still this one.
      if (callId) {
        if (cardCallId.value === callId) cardCallId.value = null
        cards.resolve({ callId, outcome: 'connected' })
      }
      void forgetAuthFailures(account.id)
      void dialog.loadAccounts()
      report.succeeded()
      const key = 'settings.accounts.imapConnected'
      // The toast appears only if the flow has accepted the result. Otherwise the user has left
      // this attempt, and at most the form has to be hidden.
      if (outcome === 'applied') user.showToast({ tone: 'success', text: i18n.global.t(key), logKey: key })
      else hideIfClosed()
    }

    const fail = (error: unknown): void => {
      // Errors of other types carry no details that the flow could use, so it gets an empty
      // object.
      const detail = error instanceof MailIpcError ? error : {}
      const isCurrent = triedFlow.finishConnectFailure(generation, detail) === 'applied'
      touch()
      // The pause reason counts only if this failure was applied, as otherwise it would describe
      // another state of the flow.
      report.failed(error, isCurrent ? triedFlow.snapshot.pauseReason : null)
      if (!isCurrent) hideIfClosed()
    }

    try {
      const account = await useMail().connectImapSmtp({
        profile,
        email,
        username,
        password,
        ...(custom && { custom }),
      })
      if (isSameUser()) succeed(account)
    } catch (error) {
      if (isSameUser()) fail(error)
    }
  }

  /** Makes an event handler of the view that calls the flow and then updates the view. */
  const createHandler =
    <Arguments extends readonly unknown[]>(act: (current: ImapConnectFlow, ...args: Arguments) => unknown) =>
    (...args: Arguments): void => {
      // Reads `flow` at the time of the event, so handlers that the view already holds also reach
      // a flow created later.
      act(flow, ...args)
      touch()
    }

  const view = computed(() => {
    // The flow is not reactive, so this is computed again only because the snapshot is read too.
    const profile = flow.getProfile()
    const { discovery, step } = snapshot.value
    // Finds password presets only. For other profiles the title falls back to the brand name, and
    // without a profile it is empty.
    const preset = profile && catalogue.findPreset(profile.profile)
    return {
      snapshot: snapshot.value,
      profile,
      isWaiting: isWaiting.value,
      cards: catalogue.cards(i18n.global.t('settings.accounts.addImap'), step === 'checking'),
      areCardsLoading: catalogue.isLoading.value,
      cardsError: catalogue.hasFailed.value
        ? i18n.global.t('settings.accounts.imapPresetsUnavailable')
        : null,
      providerTitle: preset?.displayName ?? profile?.brandName ?? '',
      presetName: catalogue.findPreset(discovery.result?.profile)?.displayName,
      canAskAgent: help.canAsk(),
      isAgentStarting: help.isStarting.value,
    }
  })

  return {
    showImapSmtpForm,
    /** Opens the form for a new account, or asks for the password of this one again. */
    openImapSmtpForm(account?: Account): void {
      if (account) void openForReconnect(account)
      else openForAdd()
    },
    openImapSmtpFormForProfile,
    openImapSmtpFormForAgentCard: (target: ImapAgentCardTarget): void =>
      void openImapSmtpFormForAgentCard(target),
    /** Called by Escape, and when the dialog closes. The typed password is deleted. */
    closeImapSmtpForm,

    view,
    selectProvider: createHandler((current, profile: ImapProfile) => current.selectProvider(profile)),
    startOver: createHandler(current => current.requestClose()),
    setPrep: createHandler((current, itemId: string, isChecked: boolean) =>
      current.setPrepChecked(itemId, isChecked),
    ),
    continueFromPrepare: createHandler(current => current.continueFromPrepare()),
    backToPrepare: createHandler(current => current.backToPrepare()),
    updateFields: createHandler((current, typed: Partial<ImapConnectFields>) => current.updateFields(typed)),
    switchPreset: createHandler(current => current.switchToDiscoveredPreset()),
    discover,
    connect,
    askAgent: help.ask,
    reportUsage(moment: ImapWizardMoment): void {
      if (moment.name === 'provider_selected') mailTelemetry.imapProviderSelected(moment)
      else if (moment.name === 'preflight_completed') mailTelemetry.imapPreflightCompleted(moment)
      else mailTelemetry.imapSetupHelpOpened(moment)
    },
  }
}

export type ImapWizardHost = ReturnType<typeof useImapWizardHost>
