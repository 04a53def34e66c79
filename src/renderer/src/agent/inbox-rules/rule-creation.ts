// Handles the buttons of the card: the server creates the rules or applies them to existing mail, and the ledger records the
// outcome.

import { tryOnScopeDispose } from '@vueuse/core'
import { type ComputedRef, ref, shallowRef, watch } from 'vue'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  InboxRulesReauth,
} from '#shared/types/email-rules.ts'
import type { InboxRulesBatch, LedgerRow, LedgerRule } from './ledger.ts'
import type { InboxRulesProposal } from './proposal.ts'
import type { ConversationLedger } from './use-ledger.ts'

export type MailboxRequests = Readonly<{
  /** Rejects when the answer cannot be read. */
  create: (request: InboxRulesCreateParams) => Promise<InboxRulesCreateOutcome>
  /** Returns whether the provider's page for the missing permission was opened. */
  reauthorize: (reauth: InboxRulesReauth) => Promise<boolean>
}>

/**
 * The proposal and its anchor can change while a request is running, so `submit` reads them, and
 * the scope, once at the press. An empty scope makes it do nothing.
 */
type Surroundings = MailboxRequests &
  Readonly<{
    draft: ComputedRef<InboxRulesProposal | null>
    /** Identifies the proposal. */
    anchor: ComputedRef<string | null>
    currentScope: () => string
    recordBatch: ConversationLedger['recordBatch']
  }>

type PressKind = InboxRulesBatch['kind']
/**
 * The `id` pairs a rule with its result but is unique only within one proposal. The ledger
 * therefore keeps `key` and drops the `id`.
 */
type SentRule = LedgerRule & Readonly<{ id: string }>
type Press = Readonly<{
  kind: PressKind
  rules: readonly SentRule[]
  skipped?: readonly LedgerRule[]
  applyToExisting: boolean
}>

/**
 * The names busy and unavailable are also kinds of outcome, so `errorOf` can look them up
 * directly. The values are translation keys, not finished texts.
 */
const ERRORS = {
  busy: 'emailbrain.inboxRules.errorBusy',
  unavailable: 'emailbrain.inboxRules.errorUnavailable',
  account: 'emailbrain.inboxRules.errorAccount',
  rejected: 'emailbrain.inboxRules.errorRejected',
  unknown: 'emailbrain.inboxRules.errorUnknown',
  reauth: 'emailbrain.inboxRules.errorReauth',
} as const

/** Codes for accounts that do not support such rules at all. */
const ACCOUNT_CODES: readonly string[] = ['UNSUPPORTED_PROVIDER', 'ACCOUNT_NOT_FOUND', 'SHARED_MAILBOX']

const log = getLogger('InboxRules')

/**
 * Holds the state of the card's requests and offers the two actions that change it. `submit` sends
 * one press and records the answer in the ledger, and `grantPermission` follows up on a missing
 * permission from that answer. Problems are shown only for the proposal they belong to.
 */
export const useRuleCreation = (surroundings: Surroundings) => {
  const { draft, anchor, currentScope, recordBatch, create, reauthorize } = surroundings
  const applyToExisting = ref(false)
  // The running press, if there is one. Both kinds share it, so rules cannot be created while
  // others are being applied to existing mail.
  const busy = ref<PressKind | null>(null)
  const reauth = shallowRef<InboxRulesReauth | null>(null)
  const reauthBlocked = ref<string | null>(null)
  /** The key of the message on the card. */
  const error = ref<string | null>(null)
  // The kind of the latest press. It is not cleared with the problems, so `error` can be
  // attributed to the right button.
  const errorFor = ref<PressKind>('create')
  const invalidKey = ref<string | null>(null)
  const lastAnswerAt = ref<number | null>(null)

  const brain = useEmailBrainStore()
  // A running request is not cancelled when the card goes away. This flag lets its answer find out
  // that nobody can see the card any more.
  let hasLeftScreen = false
  tryOnScopeDispose(() => {
    hasLeftScreen = true
  })

  const clearProblems = (): void => {
    reauth.value = null
    reauthBlocked.value = null
    error.value = null
    invalidKey.value = null
  }
  // Problems and the choice about existing mail belong to one proposal. `busy` is left alone,
  // because a request for the previous proposal may still be running.
  watch(anchor, () => {
    applyToExisting.value = false
    clearProblems()
  })

  return {
    applyToExisting,
    busy,
    reauth,
    reauthBlocked,
    error,
    errorFor,
    invalidKey,
    lastAnswerAt,

    async submit({ kind, rules, skipped = [], applyToExisting: isApplied }: Press): Promise<void> {
      // Taken before the first `await`, so that the answer is recorded for the proposal and
      // conversation of the press even if the user has moved on.
      const [proposal, pressedAnchor, pressedScope] = [draft.value, anchor.value, currentScope()]
      if (busy.value || !proposal || !pressedAnchor || !pressedScope || rules.length === 0) return
      busy.value = kind
      errorFor.value = kind
      clearProblems()
      // Prepared at the press, while the card is still there, and used by `fail` only if the card
      // cannot show the message itself.
      const tellFailure = brain.prepareFailure()
      const isShown = (): boolean => anchor.value === pressedAnchor && !hasLeftScreen
      const fail = (logKey: string): void => {
        if (isShown()) error.value = logKey
        // The card has closed, or shows another proposal now.
        else tellFailure(logKey)
      }
      const { account, provider } = proposal
      try {
        // Only these three fields of a rule are sent. Its key, name and counts stay here and are
        // joined with the results afterwards.
        const outcome = await create({
          account,
          provider,
          rules: rules.map(({ id, conditions, actions }) => ({ id, conditions, actions })),
          applyToExisting: isApplied,
          ...(kind === 'backfill' && { existingOnly: true }),
        })
        if (outcome.kind === 'done') {
          const at = Date.now()
          lastAnswerAt.value = at
          const rows = toLedgerRows(rules, outcome)
          // Recorded before the check of `isShown`, because the server has already acted.
          // Otherwise rules created after a change of conversation would be missing from the
          // ledger.
          recordBatch(pressedScope, { anchor: pressedAnchor, at, kind, account, provider, rows, skipped })
          applyToExisting.value = false
          if (!isShown()) return
          reauth.value = outcome.reauth ?? null
          reauthBlocked.value = outcome.reauthBlocked ?? null
        } else {
          fail(errorOf(outcome))
          // The server names the refused rule by its id, which is translated to the key. It stays
          // null if the id matches no rule that was sent.
          if (outcome.kind === 'rejected' && isShown())
            invalidKey.value = rules.find(({ id }) => id === outcome.ruleId)?.key ?? null
        }
      } catch (failure) {
        // Without a readable answer it is open whether the server has created anything, so nothing
        // is recorded. The log gets the kind and the name of the error, but no rules or addresses.
        log.warn(`[InboxRules] no readable answer kind:${kind} error:${errorNameOf(failure)}`)
        fail(ERRORS.unknown)
      } finally {
        // Also runs after the early return above. Without it, one failed press would block all
        // later ones.
        busy.value = null
      }
    },

    async grantPermission(): Promise<void> {
      if (!reauth.value) return
      const askedAnchor = anchor.value
      error.value = null
      // A rejection counts as a page that did not open. The message is then shown only if the card
      // still has the proposal for which permission was asked.
      const isOpened = await reauthorize(reauth.value).catch(() => false)
      if (!isOpened && anchor.value === askedAnchor) error.value = ERRORS.reauth
    },
  }
}

/** Leaves out rules for which the server has sent no result. */
const toLedgerRows = (
  rules: readonly SentRule[],
  { results }: Extract<InboxRulesCreateOutcome, { kind: 'done' }>,
): readonly LedgerRow[] =>
  rules.flatMap(({ id, ...rule }) => {
    const result = results.find(answered => answered.id === id)
    if (!result) return []
    const { status, backfill } = result
    // Applying a rule to existing mail can be unsupported. That is recorded as not tried, so
    // `summarizeBatch` does not count it among the failures.
    const isTried = backfill !== undefined && !backfill.unsupported
    return [
      {
        ...rule,
        status,
        ...(isTried && { backfill: { ok: backfill.ok, processed: backfill.processed ?? 0 } }),
      },
    ]
  })

/**
 * Only a rejection has a code to examine. For the other outcomes the kind itself is the key, so a
 * new kind without an entry in `ERRORS` would not pass the type check.
 */
const errorOf = (outcome: Exclude<InboxRulesCreateOutcome, { kind: 'done' }>): string => {
  if (outcome.kind !== 'rejected') return ERRORS[outcome.kind]
  return ACCOUNT_CODES.includes(outcome.code) ? ERRORS.account : ERRORS.rejected
}
