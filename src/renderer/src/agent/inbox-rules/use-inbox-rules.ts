// The mailbox rules that the agent proposes in a conversation: the data of the card, and the actions of its buttons.

import { computed, type MaybeRefOrGetter, proxyRefs, toValue } from 'vue'
import { omitUndefined } from '#shared/read-fields.ts'
import type { AgentMessage } from '../session/types.ts'
import { createdRules, declinedRules, inboxRulesAgentContext, type LedgerRule } from './ledger.ts'
import { createInboxRules, requestMailboxPermission } from './mailbox-calls.ts'
import { type InboxRuleRow, inboxRulesDraftKey, latestInboxRulesProposal } from './proposal.ts'
import { type MailboxRequests, useRuleCreation } from './rule-creation.ts'
import { inboxRuleKey } from './rule-key.ts'
import { useInboxRulesLedger } from './use-ledger.ts'

/**
 * `create` and `reauthorize` can be replaced, for example in tests; by default they are the real
 * mailbox calls.
 */
export type InboxRulesOptions = Partial<MailboxRequests> &
  Readonly<{
    /** The conversation's project. Nothing is stored or created while there is none. */
    scope: MaybeRefOrGetter<string | null>
    messages: MaybeRefOrGetter<readonly Pick<AgentMessage, 'role' | 'content'>[]>
    /** Whether the agent is answering. */
    streaming: MaybeRefOrGetter<boolean>
  }>

export type PendingRule = Readonly<{
  key: string
  row: InboxRuleRow
  /**
   * The user's stored choice or, without one, true unless the rule needs an acknowledgement.
   */
  ticked: boolean
  /** The previous proposal did not contain the rule. */
  isNew: boolean
  /**
   * "invalid" comes from the latest rejection in this view, the other two from the ledger, so they
   * also show in a view that is opened later.
   */
  problem: 'invalid' | 'permission_denied' | 'failed' | null
}>

export type InboxRules = ReturnType<typeof useInboxRules>

/** Each view of a conversation creates one. */
export const useInboxRules = ({
  scope,
  messages,
  streaming,
  create = createInboxRules,
  reauthorize = requestMailboxPermission,
}: InboxRulesOptions) => {
  // Without a project the scope is an empty string, for which the ledger is not written.
  const currentScope = (): string => toValue(scope) ?? ''
  const { ledger, recordBatch, tick, receiptsFor } = useInboxRulesLedger(currentScope)

  const found = computed(() => latestInboxRulesProposal(toValue(messages), toValue(streaming)))
  const draft = computed(() => found.value?.draft ?? null)
  const addedKeys = computed(() => found.value?.changes)
  // Identifies the proposal on the card. Batches carry it, which ties results and refusals to the
  // proposal they were made for.
  const anchor = computed(() => inboxRulesDraftKey(draft.value))

  const creation = useRuleCreation({ draft, anchor, currentScope, recordBatch, create, reauthorize })
  const { applyToExisting, submit } = creation

  // Ignores case, as the rule key does. Without a proposal the right side is undefined and nothing
  // matches, so the created and declined lists are empty.
  const isOfMailbox = ({ account }: Readonly<{ account: string }>): boolean =>
    account.toLowerCase() === draft.value?.account.toLowerCase()
  const created = computed(() => createdRules(ledger.value).filter(isOfMailbox).toReversed())
  const allDeclined = computed(() => declinedRules(ledger.value).filter(isOfMailbox))

  // Later batches overwrite earlier ones in the map, so the latest status of a key wins. A rule
  // that failed and was then created no longer has a problem.
  const problems = computed(() => {
    const rows = ledger.value.batches.flatMap(batch => batch.rows)
    return new Map(rows.map(({ key, status }) => [key, status]))
  })
  const problemOf = (key: string): PendingRule['problem'] => {
    if (key === creation.invalidKey.value) return 'invalid'
    const status = problems.value.get(key)
    return status === 'permission_denied' || status === 'failed' ? status : null
  }

  // Created rules are left out whichever proposal they came from, but declined ones only if they
  // were declined on this proposal. So the agent can offer a declined rule again in a new message.
  const pending = computed((): readonly PendingRule[] => {
    const proposal = draft.value
    if (!proposal) return []
    // If two rules have the same effect, only the first one shows.
    const known = new Set(
      [...created.value, ...allDeclined.value.filter(rule => rule.anchor === anchor.value)].map(
        ({ key }) => key,
      ),
    )
    return proposal.rules.flatMap(row => {
      const key = inboxRuleKey(proposal, row)
      if (known.has(key)) return []
      // Adding the key during the pass is what hides a second rule with the same effect, so the
      // order of the proposal decides which one stays.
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
  // A rule declined earlier and now proposed again is in both sources. It is shown as pending
  // only.
  const declined = computed(() => {
    const pendingKeys = new Set(pending.value.map(({ key }) => key))
    return allDeclined.value.filter(({ key }) => !pendingKeys.has(key))
  })

  // An inbox count of 0 is a real value and is not replaced by the match count: 0 in the inbox
  // with 4 matches adds 0.
  const matchTotal = computed(() =>
    ticked.value.reduce((sum, { row }) => sum + (row.inboxCount ?? row.matchCount ?? 0), 0),
  )
  const canBackfill = computed(() => draft.value?.provider === 'gmail' && matchTotal.value > 0)
  // A created rule without an inbox count is kept, since its matches are unknown; only a known 0
  // rules it out. A failed backfill can be repeated.
  const notBackfilled = computed(() =>
    draft.value?.provider === 'gmail'
      ? created.value.filter(({ backfill, inboxCount }) => !backfill?.ok && inboxCount !== 0)
      : [],
  )

  const lastBatch = computed(
    () => ledger.value.batches.findLast(batch => batch.anchor === anchor.value) ?? null,
  )
  // The time of the answer links the batch to this view. A batch that another view recorded has a
  // different time and gives null.
  const freshBatch = computed(() =>
    lastBatch.value?.at === creation.lastAnswerAt.value ? lastBatch.value : null,
  )
  // Leaves out rules that already existed. The set is also empty when it would cover the whole
  // list: 2 new rules among 2 created give none, among 3 they give 2.
  const justCreated = computed((): ReadonlySet<string> => {
    const rows = lastBatch.value?.kind === 'create' ? lastBatch.value.rows : []
    const keys = new Set(rows.filter(({ status }) => status === 'created').map(({ key }) => key))
    return keys.size < created.value.length ? keys : new Set()
  })

  // Callers read the values without `.value`, but must read them from this object, because
  // destructuring takes a snapshot. The refs of the creation are wrapped in computed values, so
  // they change through the methods alone.
  return proxyRefs({
    draft,
    lastBatch,
    /** The result of the latest press, if it was made in this view. */
    freshBatch,
    stale: computed(() => found.value?.stale ?? false),
    pending,
    ticked,
    created,
    declined,
    justCreated,
    /** The number of messages in the inbox that the selected rules match. */
    matchTotal,
    canBackfill,
    notBackfilled,
    applyToExisting: computed(() => applyToExisting.value),
    busy: computed(() => creation.busy.value),
    reauth: computed(() => creation.reauth.value),
    reauthBlocked: computed(() => creation.reauthBlocked.value),
    /** The key of the message on the card. */
    error: computed(() => creation.error.value),
    errorFor: computed(() => creation.errorFor.value),

    setApplyToExisting(isApplied: boolean): void {
      applyToExisting.value = isApplied
    },

    toggle: tick,
    // Sends the ids of the proposal, so that a rejection can name a rule. The unticked rules go
    // along as skipped and thereby become declined. The backfill choice counts only while the
    // ticked rules allow it.
    createTicked: (): Promise<void> =>
      submit({
        kind: 'create',
        rules: ticked.value.map(rule => ({ ...toLedgerRule(rule), id: rule.row.id })),
        skipped: pending.value.filter(rule => !rule.ticked).map(toLedgerRule),
        applyToExisting: canBackfill.value && applyToExisting.value,
      }),

    // Searches every declined rule of the account and does nothing for an unknown key. The old
    // account and anchor are removed because the new batch has its own; one fixed id is enough for
    // a single rule.
    async createDeclined(key: string): Promise<void> {
      const rule = allDeclined.value.find(declinedRule => declinedRule.key === key)
      if (!rule) return
      const { account: _account, anchor: _anchor, ...wanted } = rule
      await submit({ kind: 'create', rules: [{ ...wanted, id: 'd1' }], applyToExisting: false })
    },

    // Numbers the rules anew, as they can come from several proposals whose ids may clash. The
    // kind keeps them from being marked as just created.
    applyCreatedToExisting: (): Promise<void> =>
      submit({
        kind: 'backfill',
        rules: notBackfilled.value.map(({ key, conditions, actions, matchCount, name }, index) =>
          omitUndefined({ id: `c${index + 1}`, key, conditions, actions, matchCount, name }),
        ),
        applyToExisting: true,
      }),

    grantPermission: creation.grantPermission,
    receiptsFor,
    // Covers the whole conversation, including accounts other than the one on the card.
    agentContext: (): string | null => inboxRulesAgentContext(ledger.value),
  })
}

/**
 * Drops the id and the tick default of the row, which matter only to its proposal. The key
 * identifies the rule from here on.
 */
const toLedgerRule = ({ key, row }: PendingRule): LedgerRule => {
  const { conditions, actions, matchCount, name, inboxCount } = row
  return omitUndefined({ key, conditions, actions, matchCount, name, inboxCount })
}
