// The steps in which a user connects an IMAP account: provider, preparations there, password, attempt. A provider locks
// an account after a few wrong passwords, so the second one for the same address is the last for now. Calls, timers and
// the view belong to the host, which reports how each attempt has ended.

import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { ImapSmtpCustom } from '#shared/types/account.ts'
import type { ImapSmtpDiscovery } from '#shared/types/imap-setup.ts'
import { classifyImapConnectError, countsTowardAuthPause, failedServerOf } from './connect-errors.ts'
import type {
  ImapConnectAttempt,
  ImapConnectBeginResult,
  ImapConnectFailureDetail,
  ImapConnectFields,
  ImapConnectSnapshot,
  ImapConnectStep,
} from './connect-flow-types.ts'
import { validateImapSmtpCustomEndpoints } from './endpoint-validation.ts'
import { getImapConnectProfile, type ImapConnectProfile } from './provider-profiles.ts'
import {
  DEFAULT_FIELDS,
  fillFromLookup,
  IDLE_DISCOVERY,
  imapConnectEmailDomain,
  localPartOf,
  markEdits,
  NO_MARKS,
  serverSource,
  undoAutofill,
} from './server-autofill.ts'

type Fields = Partial<ImapConnectFields>

type Options = Readonly<{
  isReconnect?: boolean
  initialProfile?: ImapProfile
  initialFields?: Fields
  emailFromAgent?: boolean
}>

/** What the user wants to do next. A running attempt ends first. */
type Action =
  | Readonly<{ kind: 'close' }>
  | Readonly<{ kind: 'selectProvider'; profile: ImapProfile }>
  | Readonly<{ kind: 'reconnect'; profile: ImapProfile; fields: Fields }>

/**
 * The attempt whose result is still awaited. Its key and description are fixed at the start, so a
 * late result is counted and shown for what was sent, even if the form holds something else by
 * then.
 */
type InFlight = Readonly<{ generation: number; failureKey: string | null; attempt: ImapConnectAttempt }>

/**
 * Compared with "at least": the first refusal leads back to the preparations, the second to the
 * pause.
 */
const MOST_AUTH_FAILURES = 2

/** Steps in which the form cannot be changed. */
const CLOSED_STEPS: readonly ImapConnectStep[] = ['checking', 'paused_after_repeated_failure', 'connected']

/**
 * Spread over the state to clear every trace of a problem at once. The failure counts are not
 * among these, so they outlive it.
 */
const NO_PROBLEM = {
  pauseReason: null,
  uiErrorKind: null,
  endpointErrors: [],
  lastFailure: null,
  rateLimitedUntil: null,
} as const satisfies Partial<ImapConnectSnapshot>

/**
 * The keys made here are also the only ids that setPrepChecked accepts.
 */
const uncheckedItems = ({ prepItems }: ImapConnectProfile): Readonly<Record<string, boolean>> =>
  Object.fromEntries(prepItems.map(({ id }) => [id, false]))

const imapConnectFailureKey = (profile: ImapProfile | null, email: string): string | null => {
  const address = bareAddressOf(email)
  return profile && address ? `${profile} ${address}` : null
}

/**
 * Each attempt has a generation number: beginConnect hands it out, and the host gives it back to
 * finishConnectSuccess or finishConnectFailure. Whatever overtakes a running attempt raises the
 * number, so that its result no longer changes the form.
 */
export const createImapConnectFlow = (options: Options = {}) => {
  const { isReconnect = false, initialProfile = null, initialFields, emailFromAgent = false } = options
  const firstFields: ImapConnectFields = { ...DEFAULT_FIELDS, ...initialFields }

  // Replaced as a whole by set, never changed in place, so a snapshot taken earlier keeps its
  // values. hasDeferredAction is left out because the snapshot getter derives it.
  let state: Omit<ImapConnectSnapshot, 'hasDeferredAction'> = {
    ...NO_PROBLEM,
    step: initialProfile ? 'prepare' : 'provider_select',
    profile: initialProfile,
    isReconnect,
    fields: firstFields,
    prepChecked: initialProfile ? uncheckedItems(getImapConnectProfile(initialProfile)) : {},
    generation: 0,
    authFailureCounts: new Map(),
    discovery: IDLE_DISCOVERY,
    emailFromAgent: emailFromAgent && firstFields.email.trim() !== '',
  }
  // Tells typed fields from those that a lookup filled in, which undoAutofill needs later. Not
  // part of the snapshot.
  let marks = NO_MARKS
  // Holds one action at most: a later request during the same attempt replaces the earlier one.
  let deferred: Action | null = null
  let inFlight: InFlight | null = null

  const set = (changes: Partial<typeof state>): void => {
    state = { ...state, ...changes }
  }
  const setFields = (changes: Fields): void => set({ fields: { ...state.fields, ...changes } })

  const getProfile = (): ImapConnectProfile | null => state.profile && getImapConnectProfile(state.profile)

  // A missing key and an address without failures both count as 0.
  const countOf = (key: string | null): number => (key && state.authFailureCounts.get(key)) || 0
  const failureKey = (): string | null => imapConnectFailureKey(state.profile, state.fields.email)
  const countFailure = (key: string | null): void => {
    // A new map, because earlier snapshots still refer to the old one.
    if (key) set({ authFailureCounts: new Map(state.authFailureCounts).set(key, countOf(key) + 1) })
  }

  /** Pauses after too many wrong passwords, and returns whether it has. Every path to another attempt calls this. */
  const pauseIfCountedOut = (): boolean => {
    // Reads the provider and address from the state, so a caller that changes them must store them
    // first.
    const isCountedOut = countOf(failureKey()) >= MOST_AUTH_FAILURES
    if (isCountedOut) set({ step: 'paused_after_repeated_failure', pauseReason: 'repeated_auth_failure' })
    return isCountedOut
  }

  // Both go together, since the marks describe what this lookup filled in. With the lookup no
  // longer loading, applyDiscovery also drops an answer that arrives late.
  const forgetLookup = (): void => {
    marks = NO_MARKS
    set({ discovery: IDLE_DISCOVERY })
  }

  /** Shows the preparations for a provider. `kept` are the fields that the form keeps. */
  const enterPrepare = (profile: ImapProfile, kept: Fields): void => {
    // Stored before the pause is checked, because the key is made from this provider and address.
    // A reconnect to an address with two failures thus goes straight to the pause.
    set({
      ...NO_PROBLEM,
      profile,
      fields: { ...DEFAULT_FIELDS, ...kept, password: '' },
      prepChecked: uncheckedItems(getImapConnectProfile(profile)),
    })
    if (!pauseIfCountedOut()) set({ step: 'prepare' })
  }

  // Leaves the failure counts and the generation alone: closing and reopening the form gives an
  // address no fresh tries, and no number is handed out twice.
  const startOver = (): void => {
    forgetLookup()
    set({
      ...NO_PROBLEM,
      step: 'provider_select',
      profile: null,
      isReconnect: false,
      fields: DEFAULT_FIELDS,
      prepChecked: {},
      emailFromAgent: false,
    })
  }

  const apply = (action: Action): void => {
    if (action.kind === 'close') {
      startOver()
      return
    }
    // What was looked up for another account says nothing about this one.
    forgetLookup()
    const isForKnownMailbox = action.kind === 'reconnect'
    set({ isReconnect: isForKnownMailbox, emailFromAgent: false })
    // Only a reconnect brings fields along; a newly selected provider starts from the defaults.
    enterPrepare(action.profile, isForKnownMailbox ? action.fields : {})
  }

  // Applies an action at once, or keeps it until the running attempt has ended. Until then the
  // step stays "checking", so no second attempt can start beside the first.
  const defer = (action: Action): 'applied' | 'deferred' => {
    if (state.step === 'checking') {
      deferred = action
      // Makes the running attempt outdated. If it has number 3, the state now has 4, and the
      // result for 3 is ignored, but its arrival lets the waiting action run.
      set({ generation: state.generation + 1 })
      return 'deferred'
    }
    deferred = null
    apply(action)
    return 'applied'
  }

  // Hands out a running attempt once. A second report for the same generation finds nothing and is
  // ignored.
  const takeInFlight = (generation: number): InFlight | null => {
    const settled = inFlight?.generation === generation ? inFlight : null
    if (settled) inFlight = null
    return settled
  }

  const applyDeferred = (): void => {
    const action = deferred
    deferred = null
    if (action) apply(action)
  }

  // Only works out the changes, and leaves storing them to showFailure. The count must already
  // include the failure at hand.
  const findNextStep = (
    detail: ImapConnectFailureDetail,
    failureCount: number,
    nowMs: number,
  ): Partial<typeof state> => {
    const { code, retryAfterMs = 0 } = detail
    const paused = { step: 'paused_after_repeated_failure', uiErrorKind: null } as const
    switch (classifyImapConnectError(code)) {
      case 'rate_limited': {
        // With nowMs 1000 and retryAfterMs 30000 the pause ends at 31000. Without a waiting time
        // the end is null, and resumeAfterRateLimit keeps returning false.
        const rateLimitedUntil = retryAfterMs > 0 ? nowMs + retryAfterMs : null
        return { ...paused, pauseReason: 'rate_limited', rateLimitedUntil }
      }
      case 'auth_failed':
        return failureCount >= MOST_AUTH_FAILURES
          ? { ...paused, pauseReason: 'repeated_auth_failure' }
          : { step: 'prepare_after_auth_failure', uiErrorKind: 'auth_retry' }
      case 'transient':
        return { step: 'credentials', uiErrorKind: 'transient' }
      case 'invalid_request':
      case 'policy_blocked':
        return { step: 'credentials', uiErrorKind: 'invalid_request' }
    }
  }

  const showFailure = (settled: InFlight, detail: ImapConnectFailureDetail, nowMs: number): void => {
    const { code = null, reason = null, providerMessage = null } = detail
    const { attempt, failureKey: key } = settled
    // Counted first, because findNextStep below reads the new count. The other way round, the
    // second wrong password would still be offered a third try.
    if (countsTowardAuthPause(detail)) countFailure(key)
    // The password goes after every kind of failure, so the user enters it again before the next
    // attempt.
    setFields({ password: '' })
    set({
      lastFailure: { code, reason, server: failedServerOf(detail), providerMessage, attempt },
      ...findNextStep(detail, countOf(key), nowMs),
    })
  }

  // Describes an attempt without its password, since the result ends up in lastFailure and so in
  // the snapshot. Server sources are judged by the lookup as it stands at the start of the
  // attempt.
  const describeAttempt = (
    profile: ImapProfile,
    { email, username }: ImapConnectFields,
    custom: ImapSmtpCustom | undefined,
  ): ImapConnectAttempt => ({
    profile,
    email,
    username,
    ...(custom && {
      ...custom,
      imapSource: serverSource('imap', custom.imap, email, state.discovery),
      smtpSource: serverSource('smtp', custom.smtp, email, state.discovery),
    }),
  })

  const isPreparing = (): boolean => state.step === 'prepare' || state.step === 'prepare_after_auth_failure'
  // A provider without preparations counts as confirmed, because "every" is true for an empty
  // list. The profile is checked for the same reason: with no provider the list is empty too.
  const allPrepConfirmed = (): boolean =>
    state.profile !== null && Object.values(state.prepChecked).every(Boolean)

  return {
    get snapshot(): ImapConnectSnapshot {
      return { ...state, hasDeferredAction: deferred !== null }
    },
    getProfile,
    allPrepConfirmed,
    showCredentialFields: (): boolean => state.step === 'credentials' || state.step === 'checking',

    selectProvider: (profile: ImapProfile) => defer({ kind: 'selectProvider', profile }),
    requestClose: () => defer({ kind: 'close' }),
    requestReconnect: (profile: ImapProfile, fields: Fields = {}) =>
      defer({ kind: 'reconnect', profile, fields }),
    /** Starts the flow for a new account, and gives up a running attempt. */
    openForAdd(): void {
      // Unlike requestClose, this does not wait for a running attempt. That attempt stays in
      // inFlight, so a wrong password it reports can still be counted.
      deferred = null
      set({ generation: state.generation + 1 })
      startOver()
    },

    setPrepChecked(itemId: string, isChecked: boolean): void {
      // An unknown id is dropped; stored as unchecked, it would keep allPrepConfirmed false with
      // no box to tick.
      if (isPreparing() && itemId in state.prepChecked)
        set({ prepChecked: { ...state.prepChecked, [itemId]: isChecked } })
    },
    continueFromPrepare(): boolean {
      // The pause check comes last because it changes the step, which must not happen while
      // preparations are still open.
      if (!isPreparing() || !allPrepConfirmed() || pauseIfCountedOut()) return false
      set({ step: 'credentials', uiErrorKind: null, endpointErrors: [] })
      return true
    },
    // The ticks and the other fields stay, so the user can go on at once and only has to enter the
    // password again.
    backToPrepare(): void {
      if (state.step !== 'credentials') return
      setFields({ password: '' })
      set({ step: 'prepare', uiErrorKind: null, endpointErrors: [] })
    },

    updateFields(typed: Fields): void {
      // During a check the form must keep showing what was sent.
      if (CLOSED_STEPS.includes(state.step)) return
      const oldAddress = state.fields.email.trim()
      const address = (typed.email ?? oldAddress).trim()
      if (address !== oldAddress) set({ emailFromAgent: false })
      // The user name follows the address for as long as it is the same.
      const isFollowing =
        typed.email !== undefined &&
        typed.username === undefined &&
        oldAddress !== '' &&
        state.fields.username.trim() === oldAddress
      setFields({ ...typed, ...(isFollowing && { username: address }) })
      marks = markEdits(marks, typed)
      // Only errors of the fields just edited go; the others still need correcting.
      set({ endpointErrors: state.endpointErrors.filter(({ field }) => !(field in typed)) })
      // The notice about a refused password stays while the user types, because it belongs to the
      // preparations that they are working through.
      if (state.uiErrorKind && state.uiErrorKind !== 'auth_retry')
        set({ uiErrorKind: null, lastFailure: null })

      const { domain } = state.discovery
      if (typed.email !== undefined && domain && domain !== imapConnectEmailDomain(address)) {
        const undone = undoAutofill(state.fields, marks)
        marks = undone.marks
        setFields(undone.restored)
        set({ discovery: IDLE_DISCOVERY })
      } else if (
        marks.filledUsername &&
        typed.email !== undefined &&
        state.fields.username === marks.filledUsername
      ) {
        // Within the same domain only the part before the @ has changed. The mark is renewed too,
        // or the next edit would take the user name for a typed one.
        const username = localPartOf(address)
        marks = { ...marks, filledUsername: username }
        setFields({ username })
      }
    },
    clearSecret: (): void => setFields({ password: '' }),

    beginConnect(): ImapConnectBeginResult {
      const profile = getProfile()
      if (state.step === 'checking') return { ok: false, reason: 'already_checking' }
      if (state.step === 'paused_after_repeated_failure') return { ok: false, reason: 'paused' }
      if (state.step !== 'credentials' || !profile) return { ok: false, reason: 'wrong_step' }
      // The address can be edited in this step, so it may now be one that already has two
      // failures.
      if (pauseIfCountedOut()) return { ok: false, reason: 'paused' }

      const email = state.fields.email.trim()
      const username = state.fields.username.trim() || email
      const { password: typed } = state.fields
      // A provider_credential is sent exactly as typed, with any spaces at its ends. Other kinds
      // are trimmed, so one of spaces only counts as missing.
      const password = profile.credentialKind === 'provider_credential' ? typed : typed.trim()
      if (!email || !username || !password) {
        set({ uiErrorKind: 'required_fields' })
        return { ok: false, reason: 'required_fields' }
      }
      const endpoints = profile.showsCustomEndpoints
        ? validateImapSmtpCustomEndpoints(state.fields)
        : undefined
      // Also clears old errors when the servers are right or the provider has none to enter.
      set({ endpointErrors: endpoints?.errors ?? [] })
      if (endpoints && !endpoints.ok) {
        set({ uiErrorKind: 'endpoint' })
        return { ok: false, reason: 'endpoint', endpointErrors: endpoints.errors }
      }

      const custom = endpoints?.value
      const generation = state.generation + 1
      // Must precede the next two lines, which read the state: the form, the failure key and the
      // attempt then share the same trimmed values.
      setFields({ email, username, password })
      const key = failureKey()
      const attempt = describeAttempt(profile.profile, state.fields, custom)
      inFlight = { generation, failureKey: key, attempt }
      set({ step: 'checking', generation, uiErrorKind: null, lastFailure: null })
      return {
        ok: true,
        generation,
        attemptNumber: countOf(key) + 1,
        profile: profile.profile,
        fields: state.fields,
        ...(custom && { custom }),
      }
    },

    finishConnectSuccess(generation: number): 'applied' | 'ignored' {
      const settled = takeInFlight(generation)
      const isCurrent = settled !== null && generation === state.generation
      if (isCurrent) {
        setFields({ password: '' })
        set({ ...NO_PROBLEM, step: 'connected' })
      }
      // Runs for outdated results too, since an action put off during the attempt has been waiting
      // for this call.
      applyDeferred()
      return isCurrent ? 'applied' : 'ignored'
    },

    finishConnectFailure(
      generation: number,
      detail: ImapConnectFailureDetail,
      nowMs = Date.now(),
    ): 'applied' | 'ignored' {
      const settled = takeInFlight(generation)
      const isCurrent = settled !== null && generation === state.generation
      if (isCurrent) showFailure(settled, detail, nowMs)
      else if (settled && deferred?.kind !== 'close' && countsTowardAuthPause(detail))
        countFailure(settled.failureKey)
      applyDeferred()
      return isCurrent ? 'applied' : 'ignored'
    },

    // Goes back to the form once the time is reached, also at that very millisecond. A pause for
    // wrong passwords does not end here.
    resumeAfterRateLimit(nowMs = Date.now()): boolean {
      const { pauseReason, rateLimitedUntil } = state
      if (pauseReason !== 'rate_limited' || rateLimitedUntil === null || nowMs < rateLimitedUntil)
        return false
      set({ step: 'credentials', pauseReason: null, rateLimitedUntil: null, lastFailure: null })
      return true
    },

    /** Called when the address is complete. Returns its domain if its servers should be looked up. */
    beginDiscovery(): string | null {
      // Not checked at each letter: on the way to the right address the mistyped one can appear again.
      if (state.step === 'credentials' && pauseIfCountedOut()) return null
      const isOffered =
        !state.isReconnect && state.step === 'credentials' && getProfile()?.showsCustomEndpoints
      const domain = isOffered ? imapConnectEmailDomain(state.fields.email) : null
      // The domain stays in the state while loading and afterwards, so leaving the field again
      // does not repeat the lookup.
      if (!domain || domain === state.discovery.domain) return null
      set({ discovery: { ...IDLE_DISCOVERY, status: 'loading', domain } })
      return domain
    },
    applyDiscovery(domain: string, result: ImapSmtpDiscovery | null): void {
      // Drops an answer that came too late, such as one for firm.test when the address is now at
      // other.test.
      if (state.discovery.status !== 'loading' || state.discovery.domain !== domain) return
      if (!result) {
        set({ discovery: IDLE_DISCOVERY })
        return
      }
      // A user who looks at the preparations again meanwhile comes back to the same form.
      const isFormKept = state.step === 'credentials' || isPreparing()
      const canFill = result.kind === 'custom' && isFormKept && getProfile()?.showsCustomEndpoints
      if (canFill) {
        const { filled, marks: newMarks } = fillFromLookup(state.fields, marks, result)
        marks = newMarks
        setFields(filled)
        const endpointErrors = state.endpointErrors.filter(({ field }) => !(field in filled))
        set({ endpointErrors })
        // A user who has pressed "Connect" before the answer was asked to correct what is filled in now.
        if (state.uiErrorKind === 'endpoint' && endpointErrors.length === 0) set({ uiErrorKind: null })
      }
      // False if servers were found but none was filled in, so that the text under the form does
      // not claim otherwise.
      const applied = Boolean(canFill) && marks.filled.size > 0
      set({ discovery: { status: 'done', domain, result, applied } })
    },
    switchToDiscoveredPreset(): boolean {
      const { discovery, step, isReconnect: isForKnownMailbox, fields } = state
      const profile = discovery.result?.kind === 'preset' && discovery.result.profile
      if (!profile || step === 'checking' || isForKnownMailbox) return false
      forgetLookup()
      // The server fields go back to their defaults, and the preset's own preparations start
      // unticked.
      enterPrepare(profile, { email: fields.email, username: fields.username })
      return true
    },
  }
}

export type ImapConnectFlow = ReturnType<typeof createImapConnectFlow>
