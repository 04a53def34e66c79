// Offers to connect an account at an IMAP provider. Somebody who signs in with an address of such a provider probably
// has mail there, and may not know that it can be connected.

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { type ImapAwarenessTarget, requestSettings } from '#renderer/core/shell-requests.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import {
  type ImapAwarenessEntry,
  imapAwarenessProfileOf,
  isImapAwarenessToastDue,
} from '#shared/mail/imap-awareness.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { ImapSmtpPreset } from '#shared/types/imap-setup.ts'

/**
 * These are functions, not values, so that the computed values and watchers below read the current
 * state and run again when it changes.
 */
type Roster = Readonly<{
  accounts: () => readonly Account[]
  isLoaded: () => boolean
  /** Whether the list came from the server, not from this device. */
  isServerConfirmed: () => boolean
  /** Whether something else needs the user's attention. */
  isToastSuppressed?: () => boolean
}>

/**
 * Exists only for an address that belongs to a known profile. For other addresses `signIn` stays
 * null and nothing is offered.
 */
type SignIn = Readonly<{ email: string; profile: ImapProfile }>

/** The storage key under which developers can set an address that replaces the one of the sign-in. */
const ADDRESS_OVERRIDE_KEY = 'vedovud.dev.signInAddress'

const log = getLogger('ImapAwareness')

/**
 * An account on another platform does not count, even with the same address: the mail at the IMAP
 * provider would still not be connected. Either of the two addresses of an account may match.
 */
export const hasImapAwarenessMatchingAccount = (accounts: readonly Account[], signInEmail: string): boolean =>
  accounts.some(
    ({ platform, email, displayEmail }) =>
      platform === 'imap' && (sameEmail(email, signInEmail) || sameEmail(displayEmail, signInEmail)),
  )

/**
 * `load` fills `signIn`, `preset` and `entry`, and `target` is derived from them and the roster.
 * The card shows the target until the verdict is 'connected'. The toast also needs `isToastOpen`,
 * which the first watcher sets when an offer is due. The second watcher records a connection. Call
 * it inside an effect scope, which ends the watchers.
 */
export const useImapAwarenessNudge = ({
  accounts,
  isLoaded,
  isServerConfirmed,
  isToastSuppressed = () => false,
}: Roster) => {
  const user = useUserScope()
  // Taken before the first wait, so that answers arriving after a change of user can be told apart
  // and dropped.
  const isSameUser = user.fence()
  const signIn = shallowRef<SignIn | null>(null)
  const preset = shallowRef<ImapSmtpPreset | null>(null)
  const entry = shallowRef<ImapAwarenessEntry | null>(null)
  const isToastOpen = ref(false)
  let hasLoadFailed = false
  let hasRecordedConnection = false
  let hasRecordedShowing = false

  const isConnected = computed(
    () =>
      signIn.value !== null && isLoaded() && hasImapAwarenessMatchingAccount(accounts(), signIn.value.email),
  )
  // Null until the account list and the preset are there, so nothing is offered on half the facts.
  const target = computed((): ImapAwarenessTarget | null => {
    if (!signIn.value || !preset.value || !isLoaded() || isConnected.value) return null
    return { ...signIn.value, displayName: preset.value.displayName }
  })
  const cardTarget = computed(() => (entry.value?.verdict === 'connected' ? null : target.value))
  // Suppression only hides the toast. `isToastOpen` stays set, so the toast comes back afterwards
  // unless it was closed.
  const toastTarget = computed(() => (isToastOpen.value && !isToastSuppressed() ? target.value : null))

  const load = async (): Promise<void> => {
    hasLoadFailed = false
    const email = await readSignInEmail()
    const profile = imapAwarenessProfileOf(email)
    if (!profile || !isSameUser()) return
    // Set before the requests, so that an existing connection is recognised even if they fail.
    signIn.value = { email, profile }
    try {
      const [presets, stored] = await Promise.all([
        useMail().listImapSmtpPresets(),
        useMail().getImapAwarenessEntry(profile),
      ])
      if (!isSameUser()) return
      entry.value = stored
      // A provider with a sign-in page of its own needs no help with servers and passwords.
      preset.value =
        presets.find(each => each.profile === profile && each.credentialKind !== 'oauth2') ?? null
    } catch (error) {
      hasLoadFailed = true
      log.warn(`[ImapAwareness] load failed reason:${messageOf(error)}`)
    }
  }
  void load()
  // Does nothing after a load that went well, since `load` resets the flag at its start.
  whenServersAnswerAgain(() => hasLoadFailed && void load())

  const closeToast = (): void => {
    isToastOpen.value = false
  }

  // `Date.now()` is not reactive: the due time is checked when one of the other values changes,
  // not when the week is over. The toast also waits for at least one account in the list.
  watch(
    () =>
      target.value !== null &&
      accounts().length > 0 &&
      !isToastSuppressed() &&
      isImapAwarenessToastDue(entry.value ?? undefined, Date.now()),
    isDue => {
      // The toast is not closed here. Counting a showing updates `entry`, which makes the offer no
      // longer due while the toast is still on screen.
      if (!isDue) return
      // A new offer counts as a new showing.
      hasRecordedShowing = false
      isToastOpen.value = true
    },
  )

  // Waits for the list from the server, because the verdict ends the offers for good and a list
  // kept on this device may be out of date.
  watch(
    () => isConnected.value && isServerConfirmed(),
    async hasConnected => {
      const profile = signIn.value?.profile
      if (!hasConnected || !profile || hasRecordedConnection) return
      hasRecordedConnection = true
      closeToast()
      // This is final, also when the account is removed while the window is open.
      entry.value = { shownCount: 0, lastShownAt: null, ...entry.value, verdict: 'connected' }
      // `entry` has been changed already, so if this fails the offer still stays away for as long
      // as this nudge lives.
      const answer = await callMain(main => main.mail?.recordImapAwarenessVerdict(profile, 'connected'))
      if (!answer.success) log.warn(`[ImapAwareness] record connected failed profile:${profile}`)
    },
  )

  /** Counts one of the few times that the offer is shown. False when this time has been counted already. */
  const markShown = (): boolean => {
    const profile = signIn.value?.profile
    if (!profile || hasRecordedShowing) return false
    // Set before the answer arrives, so a second call in the meantime is not counted.
    hasRecordedShowing = true
    void callMain(main => main.mail?.recordImapAwarenessShown(profile)).then(answer => {
      if (!answer.success) log.warn(`[ImapAwareness] markShown failed profile:${profile}`)
      else if (isSameUser()) entry.value = answer.data
    })
    return true
  }

  // `reactive` unwraps the computed values, so callers read `nudge.toastTarget` without `.value`.
  // Taking a target out by destructuring gives a snapshot that no longer changes.
  return reactive({
    cardTarget,
    toastTarget,
    markShown,
    closeToast,

    onToastShown(): void {
      const profile = signIn.value?.profile
      // `markShown` comes first, so a repeated call for the same showing sends no second event.
      if (profile && markShown()) mailTelemetry.imapAwarenessNudgeShown({ profile })
    },
    onToastConnect(): void {
      // Read before `closeToast`, after which it is null. Without a visible toast the click has no
      // effect.
      const imapTarget = toastTarget.value
      if (!imapTarget) return
      mailTelemetry.imapAwarenessNudgeCtaClicked({ profile: imapTarget.profile, surface: 'toast' })
      closeToast()
      requestSettings('accounts', { imapTarget })
    },
    onToastDismiss(): void {
      const profile = signIn.value?.profile
      closeToast()
      if (!profile) return
      mailTelemetry.imapAwarenessNudgeDismissed({ profile })
      void callMain(main => main.mail?.recordImapAwarenessVerdict(profile, 'dismissed'))
    },
  })
}

/**
 * The override goes first and spares the call to the main process. A failed call, a missing
 * session and a session without an address all give an empty text.
 */
const readSignInEmail = async (): Promise<string> => {
  const override = localStorage.getItem(ADDRESS_OVERRIDE_KEY)
  if (override) return override
  const session = await callMainPlain(main => main.auth?.getSession())
  return (session.success && session.data?.email) || ''
}
