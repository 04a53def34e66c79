// Decides when a conversation may save a changed rule. The conversation must know the current version of the rule, or saving
// would undo a change that was made elsewhere.

import { type Ref, type WatchHandle, watchEffect } from 'vue'
import { deriveOnce } from '../blocks/derive-once.ts'
import type { AgentMessage } from '../session/types.ts'
import { sameRuleBody } from './rule-definition.ts'
import { parseEmailRuleDraft } from './rule-draft.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

type Message = Pick<AgentMessage, 'role' | 'content'>

/** The current version of a rule. */
export type RuleBaseline = Readonly<{ body: string; when: string; revision?: string | null | undefined }>

export type RuleEditState = Readonly<{
  /** The version that was read but not accepted yet. */
  pending: Ref<RuleBaseline | null>
  target: Readonly<Ref<EmailRuleTarget | null>>
  /** Whether the rule may be saved. */
  ready: Ref<boolean>
  loadingHistory: Readonly<Ref<boolean>>
  messages: Readonly<Ref<readonly Message[]>>
  /** The rule as it was last saved. */
  body: Ref<string | null>
  when: Ref<string | null>
  revision?: Ref<string | null>
  /** The current version contains a change from this conversation. */
  saved: Ref<boolean>
  error: Ref<boolean>
}>

/** An unknown version stays pending, because messages that are written or loaded later can make it known. */
export const watchRuleBaseline = (state: RuleEditState): WatchHandle =>
  watchEffect(() => {
    const [pending, target] = [state.pending.value, state.target.value]
    if (!pending || !target || state.ready.value || state.loadingHistory.value) return
    const { body, when, revision = null } = pending
    if (!isKnownRuleRevision(target, state.messages.value, body, when)) {
      state.error.value = true
      return
    }
    state.body.value = body
    state.when.value = when
    if (state.revision) state.revision.value = revision
    if (!sameRuleBody(target, body, target.body) || when !== target.when) state.saved.value = true
    state.error.value = false
    state.ready.value = true
    state.pending.value = null
  })

const draftOf = deriveOnce(({ role, content }: Message) =>
  role === 'assistant' ? parseEmailRuleDraft(content, true) : null,
)

/** Whether this definition and condition are the ones at the beginning of the conversation, or were proposed in it. */
export const isKnownRuleRevision = (
  target: EmailRuleTarget,
  messages: readonly Message[],
  body: string,
  when: string,
): boolean => {
  const drafts = messages.flatMap(message => draftOf(message) ?? [])
  const isKnownBody = [target, ...drafts].some(known => sameRuleBody(target, body, known.body ?? ''))
  const isKnownTrigger = target.source !== 'email' || [target, ...drafts].some(known => known.when === when)
  return isKnownBody && isKnownTrigger
}
