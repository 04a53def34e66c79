// What the user has done with the proposals of a conversation, as each open view of it knows it.

import { useEventBus } from '@vueuse/core'
import { type ShallowRef, shallowReadonly, shallowRef, watch } from 'vue'
import type { InboxRulesBatch, InboxRulesLedger } from './ledger.ts'
import { carriesProposal, inboxRulesAnchor } from './proposal.ts'
import { readInboxRulesLedger, writeInboxRulesLedger } from './stored-ledger.ts'

export type ConversationLedger = Readonly<{
  ledger: Readonly<ShallowRef<InboxRulesLedger>>
  /** Also for a conversation that the view no longer shows. */
  recordBatch(scope: string, batch: InboxRulesBatch): void
  tick(key: string, isTicked: boolean): void
  /** What presses have done with the proposal of a message, oldest first. */
  receiptsFor(messageId: string, content: string): readonly InboxRulesBatch[]
}>

/** `currentScope` answers the conversation's project, and nothing before there is one. */
export const useInboxRulesLedger = (currentScope: () => string): ConversationLedger => {
  const ledger = shallowRef(readInboxRulesLedger(currentScope()))

  // A view that was closed during a press still records the answer, and the next view of the conversation shows it.
  const changes = useEventBus<Readonly<{ scope: string; ledger: InboxRulesLedger }>>('inboxRulesLedger')
  changes.on(changed => {
    if (changed.scope === currentScope()) ledger.value = changed.ledger
  })

  const store = (scope: string, changed: InboxRulesLedger): void => {
    writeInboxRulesLedger(scope, changed)
    changes.emit({ scope, ledger: changed })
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
  const readLatest = (scope: string): InboxRulesLedger => {
    const stored = readInboxRulesLedger(scope)
    const isBehind = scope === currentScope() && stored.batches.length < ledger.value.batches.length
    return isBehind ? ledger.value : stored
  }

  /** By the message. The conversation asks for each message on every redraw. */
  const knownAnchors = new Map<string, Readonly<{ content: string; anchor: string | null }>>()
  const anchorOf = (messageId: string, content: string): string | null => {
    const known = knownAnchors.get(messageId)
    if (known?.content === content) return known.anchor
    const anchor = carriesProposal(content) ? inboxRulesAnchor(content) : null
    knownAnchors.set(messageId, { content, anchor: anchor })
    return anchor
  }

  return {
    ledger: shallowReadonly(ledger),
    recordBatch(scope, batch) {
      const { batches, ticks } = readLatest(scope)
      store(scope, { batches: [...batches, batch], ticks })
    },
    tick(key, isTicked) {
      const { batches } = readLatest(currentScope())
      store(currentScope(), { batches, ticks: { ...ledger.value.ticks, [key]: isTicked } })
    },
    receiptsFor(messageId, content) {
      const { batches } = ledger.value
      if (batches.length === 0) return []
      const anchor = anchorOf(messageId, content)
      return anchor === null ? [] : batches.filter(batch => batch.anchor === anchor)
    },
  }
}
