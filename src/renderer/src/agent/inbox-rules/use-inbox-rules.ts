// The rules for the user's own mailbox that the agent proposes in a conversation: what the card shows of them, and what
// its buttons do.

import { useEventBus } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, proxyRefs, ref, shallowRef, toValue, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  InboxRulesReauth,
} from '#shared/types/email-rules.ts'
import type { AgentMessage } from '../session/types.ts'
import {
  createdRules,
  declinedRules,
  type InboxRulesBatch,
  type InboxRulesLedger,
  inboxRulesAgentContext,
  type LedgerRow,
  type LedgerRule,
} from './ledger.ts'
import { createInboxRules, requestMailboxPermission } from './mailbox-calls.ts'
import {
  carriesProposal,
  type InboxRuleRow,
  inboxRulesAnchor,
  inboxRulesDraftKey,
  latestInboxRulesProposal,
} from './proposal.ts'
import { inboxRuleKey } from './rule-key.ts'
import { readInboxRulesLedger, writeInboxRulesLedger } from './stored-ledger.ts'

export type InboxRulesOptions = Readonly<{
  /** The conversation's project. Before there is one, nothing is stored or created. */
  scope: MaybeRefOrGetter<string | null>
  messages: MaybeRefOrGetter<readonly Pick<AgentMessage, 'role' | 'content'>[]>
  /** The agent is answering. */
  streaming: MaybeRefOrGetter<boolean>
  /** Rejects when the answer cannot be read. */
  create?: (request: InboxRulesCreateParams) => Promise<InboxRulesCreateOutcome>
  /** Answers whether the provider's page for the missing permission was opened. */
  reauthorize?: (reauth: InboxRulesReauth) => Promise<boolean>
}>

export type PendingRule = Readonly<{
  key: string
  row: InboxRuleRow
  ticked: boolean
  /** The proposal before did not have it. */
  isNew: boolean
  problem: 'invalid' | 'permission_denied' | 'failed' | null
}>

type PressKind = InboxRulesBatch['kind']
type SentRule = LedgerRule & Readonly<{ id: string }>
type Press = Readonly<{
  kind: PressKind
  rules: readonly SentRule[]
  skipped?: readonly LedgerRule[]
  applyToExisting: boolean
}>

const ERRORS = {
  busy: 'emailbrain.inboxRules.errorBusy',
  unavailable: 'emailbrain.inboxRules.errorUnavailable',
  account: 'emailbrain.inboxRules.errorAccount',
  rejected: 'emailbrain.inboxRules.errorRejected',
  unknown: 'emailbrain.inboxRules.errorUnknown',
  reauth: 'emailbrain.inboxRules.errorReauth',
} as const

/** These say that the mailbox cannot have such rules at all. */
const ACCOUNT_CODES: readonly string[] = ['UNSUPPORTED_PROVIDER', 'ACCOUNT_NOT_FOUND', 'SHARED_MAILBOX']

const log = getLogger('InboxRules')

export type InboxRules = ReturnType<typeof useInboxRules>

/** One for each view of a conversation. */
export const useInboxRules = ({
  scope,
  messages,
  streaming,
  create = createInboxRules,
  reauthorize = requestMailboxPermission,
}: InboxRulesOptions) => {
  const currentScope = (): string => toValue(scope) ?? ''

  // --- The ledger
  const ledger = shallowRef(readInboxRulesLedger(currentScope()))

  // A view that was closed during a press still records the answer, and the next view of the conversation shows it.
  const changes = useEventBus<Readonly<{ scope: string; ledger: InboxRulesLedger }>>('inboxRulesLedger')
  changes.on(changed => {
    if (changed.scope === currentScope()) ledger.value = changed.ledger
  })

  const storeLedger = (changedScope: string, changed: InboxRulesLedger): void => {
    writeInboxRulesLedger(changedScope, changed)
    changes.emit({ scope: changedScope, ledger: changed })
  }

  // Synchronous: a change right after this one belongs to the new scope.
  watch(
    currentScope,
    newScope => {
      const stored = readInboxRulesLedger(newScope)
      if (stored.batches.length > 0 || ledger.value.batches.length === 0) ledger.value = stored
      else writeInboxRulesLedger(newScope, ledger.value)
    },
    { flush: 'sync' },
  )

  /** As it is stored, since another view may have changed it. With a full storage only this view has all of it. */
  const latestLedger = (wantedScope: string): InboxRulesLedger => {
    const stored = readInboxRulesLedger(wantedScope)
    const isBehind = wantedScope === currentScope() && stored.batches.length < ledger.value.batches.length
    return isBehind ? ledger.value : stored
  }

  const recordBatch = (pressedScope: string, batch: InboxRulesBatch): void => {
    const { batches, ticks } = latestLedger(pressedScope)
    storeLedger(pressedScope, { batches: [...batches, batch], ticks })
  }

  // --- The proposal
  const found = computed(() => latestInboxRulesProposal(toValue(messages), toValue(streaming)))
  const draft = computed(() => found.value?.draft ?? null)
  const addedKeys = computed(() => found.value?.changes)
  const anchor = computed(() => inboxRulesDraftKey(draft.value))

  // --- The press
  const applyToExisting = ref(false)
  const busy = ref<PressKind | null>(null)
  const reauth = shallowRef<InboxRulesReauth | null>(null)
  const reauthBlocked = ref<string | null>(null)
  const error = ref<string | null>(null)
  const errorFor = ref<PressKind>('create')
  const invalidKey = ref<string | null>(null)
  const lastAnswerAt = ref<number | null>(null)

  const clearProblems = (): void => {
    reauth.value = null
    reauthBlocked.value = null
    error.value = null
    invalidKey.value = null
  }
  watch(anchor, () => {
    applyToExisting.value = false
    clearProblems()
  })

  const submit = async ({ kind, rules, skipped = [], applyToExisting: isApplied }: Press): Promise<void> => {
    const [proposal, pressedAnchor, pressedScope] = [draft.value, anchor.value, currentScope()]
    if (busy.value || !proposal || !pressedAnchor || !pressedScope || rules.length === 0) return
    busy.value = kind
    errorFor.value = kind
    clearProblems()
    const isShown = (): boolean => anchor.value === pressedAnchor
    const { account, provider } = proposal
    try {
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
        recordBatch(pressedScope, { anchor: pressedAnchor, at, kind, account, provider, rows, skipped })
        applyToExisting.value = false
        if (!isShown()) return
        reauth.value = outcome.reauth ?? null
        reauthBlocked.value = outcome.reauthBlocked ?? null
      } else if (isShown()) {
        error.value = errorOf(outcome)
        if (outcome.kind === 'rejected')
          invalidKey.value = rules.find(({ id }) => id === outcome.ruleId)?.key ?? null
      }
    } catch (failure) {
      log.warn(`[InboxRules] no readable answer kind:${kind} error:${errorNameOf(failure)}`)
      if (isShown()) error.value = ERRORS.unknown
    } finally {
      busy.value = null
    }
  }

  // --- What follows from both
  const isOfMailbox = ({ account }: Readonly<{ account: string }>): boolean =>
    account.toLowerCase() === draft.value?.account.toLowerCase()
  const created = computed(() => createdRules(ledger.value).filter(isOfMailbox).toReversed())
  const allDeclined = computed(() => declinedRules(ledger.value).filter(isOfMailbox))

  const problems = computed(() => {
    const rows = ledger.value.batches.flatMap(batch => batch.rows)
    return new Map(rows.map(({ key, status }) => [key, status]))
  })
  const problemOf = (key: string): PendingRule['problem'] => {
    if (key === invalidKey.value) return 'invalid'
    const status = problems.value.get(key)
    return status === 'permission_denied' || status === 'failed' ? status : null
  }

  const pending = computed((): readonly PendingRule[] => {
    const proposal = draft.value
    if (!proposal) return []
    // Of two rules that do the same, only the first is shown.
    const known = new Set(
      [...created.value, ...allDeclined.value.filter(rule => rule.anchor === anchor.value)].map(
        ({ key }) => key,
      ),
    )
    return proposal.rules.flatMap(row => {
      const key = inboxRuleKey(proposal, row)
      if (known.has(key)) return []
      known.add(key)
      return {
        key,
        row,
        ticked: ledger.value.ticks[key] ?? !row.needsAck,
        isNew: addedKeys.value?.includes(key) ?? false,
        problem: problemOf(key),
      }
    })
  })
  const ticked = computed(() => pending.value.filter(rule => rule.ticked))
  const declined = computed(() => {
    const pendingKeys = new Set(pending.value.map(({ key }) => key))
    return allDeclined.value.filter(({ key }) => !pendingKeys.has(key))
  })

  const matchTotal = computed(() =>
    ticked.value.reduce((sum, { row }) => sum + (row.inboxCount ?? row.matchCount ?? 0), 0),
  )
  const canBackfill = computed(() => draft.value?.provider === 'gmail' && matchTotal.value > 0)
  const notBackfilled = computed(() =>
    draft.value?.provider === 'gmail'
      ? created.value.filter(({ backfill, inboxCount }) => !backfill?.ok && inboxCount !== 0)
      : [],
  )

  const lastBatch = computed(
    () => ledger.value.batches.findLast(batch => batch.anchor === anchor.value) ?? null,
  )
  const freshBatch = computed(() => (lastBatch.value?.at === lastAnswerAt.value ? lastBatch.value : null))
  const justCreated = computed((): ReadonlySet<string> => {
    const rows = lastBatch.value?.kind === 'create' ? lastBatch.value.rows : []
    const keys = new Set(rows.filter(({ status }) => status === 'created').map(({ key }) => key))
    return keys.size < created.value.length ? keys : new Set()
  })

  // --- Receipts
  /** By the message. The conversation asks for each message on every redraw. */
  const knownAnchors = new Map<string, Readonly<{ content: string; anchor: string | null }>>()
  const anchorOf = (messageId: string, content: string): string | null => {
    const known = knownAnchors.get(messageId)
    if (known?.content === content) return known.anchor
    const messageAnchor = carriesProposal(content) ? inboxRulesAnchor(content) : null
    knownAnchors.set(messageId, { content, anchor: messageAnchor })
    return messageAnchor
  }

  return proxyRefs({
    draft,
    lastBatch,
    /** The answer to a press in this view. */
    freshBatch,
    stale: computed(() => found.value?.stale ?? false),
    pending,
    ticked,
    created,
    declined,
    justCreated,
    /** The messages in the inbox that the ticked rules match. */
    matchTotal,
    canBackfill,
    notBackfilled,
    applyToExisting: computed(() => applyToExisting.value),
    busy: computed(() => busy.value),
    reauth: computed(() => reauth.value),
    reauthBlocked: computed(() => reauthBlocked.value),
    /** The key of a message. */
    error: computed(() => error.value),
    errorFor: computed(() => errorFor.value),

    setApplyToExisting(isApplied: boolean): void {
      applyToExisting.value = isApplied
    },

    toggle(key: string, isTicked: boolean): void {
      const { batches } = latestLedger(currentScope())
      const { ticks } = ledger.value
      storeLedger(currentScope(), { batches, ticks: { ...ticks, [key]: isTicked } })
    },

    createTicked: (): Promise<void> =>
      submit({
        kind: 'create',
        rules: ticked.value.map(rule => ({ ...toLedgerRule(rule), id: rule.row.id })),
        skipped: pending.value.filter(rule => !rule.ticked).map(toLedgerRule),
        applyToExisting: canBackfill.value && applyToExisting.value,
      }),

    async createDeclined(key: string): Promise<void> {
      const rule = allDeclined.value.find(declinedRule => declinedRule.key === key)
      if (!rule) return
      const { account: _account, anchor: _anchor, ...wanted } = rule
      await submit({ kind: 'create', rules: [{ ...wanted, id: 'd1' }], applyToExisting: false })
    },

    applyCreatedToExisting: (): Promise<void> =>
      submit({
        kind: 'backfill',
        rules: notBackfilled.value.map(({ key, conditions, actions, matchCount, name }, index) =>
          omitUndefined({ id: `c${index + 1}`, key, conditions, actions, matchCount, name }),
        ),
        applyToExisting: true,
      }),

    async grantPermission(): Promise<void> {
      if (!reauth.value) return
      const askedAnchor = anchor.value
      error.value = null
      const isOpened = await reauthorize(reauth.value).catch(() => false)
      if (!isOpened && anchor.value === askedAnchor) error.value = ERRORS.reauth
    },

    /** What presses have done with the proposal of a message, oldest first. */
    receiptsFor(messageId: string, content: string): readonly InboxRulesBatch[] {
      const { batches } = ledger.value
      if (batches.length === 0) return []
      const messageAnchor = anchorOf(messageId, content)
      return messageAnchor === null ? [] : batches.filter(batch => batch.anchor === messageAnchor)
    },

    agentContext: (): string | null => inboxRulesAgentContext(ledger.value),
  })
}

const toLedgerRule = ({ key, row }: PendingRule): LedgerRule => {
  const { conditions, actions, matchCount, name, inboxCount } = row
  return omitUndefined({ key, conditions, actions, matchCount, name, inboxCount })
}

/** A rule without an answer is left out. */
const toLedgerRows = (
  rules: readonly SentRule[],
  { results }: Extract<InboxRulesCreateOutcome, { kind: 'done' }>,
): readonly LedgerRow[] =>
  rules.flatMap(({ id, ...rule }) => {
    const result = results.find(answered => answered.id === id)
    if (!result) return []
    const { status, backfill } = result
    const isTried = backfill !== undefined && !backfill.unsupported
    return [
      {
        ...rule,
        status,
        ...(isTried && { backfill: { ok: backfill.ok, processed: backfill.processed ?? 0 } }),
      },
    ]
  })

const errorOf = (outcome: Exclude<InboxRulesCreateOutcome, { kind: 'done' }>): string => {
  if (outcome.kind !== 'rejected') return ERRORS[outcome.kind]
  return ACCOUNT_CODES.includes(outcome.code) ? ERRORS.account : ERRORS.rejected
}
