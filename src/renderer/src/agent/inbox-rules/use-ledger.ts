// Keeps the ledger of a conversation up to date in all of its open views.

import { useEventBus } from '@vueuse/core'
import { type ShallowRef, shallowReadonly, shallowRef, watch } from 'vue'
import type { InboxRulesBatch, InboxRulesLedger } from './ledger.ts'
import { carriesProposal, inboxRulesAnchor } from './proposal.ts'
import { readInboxRulesLedger, writeInboxRulesLedger } from './stored-ledger.ts'

export type ConversationLedger = Readonly<{
  ledger: Readonly<ShallowRef<InboxRulesLedger>>
  /** `scope` can belong to a conversation that the view no longer shows. */
  recordBatch(scope: string, batch: InboxRulesBatch): void
  tick(key: string, isTicked: boolean): void
  /** Returns the outcomes for the proposal of a message. The oldest comes first. */
  receiptsFor(messageId: string, content: string): readonly InboxRulesBatch[]
}>

/** `currentScope` returns the conversation's project, or an empty text while there is none. */
export const useInboxRulesLedger = (currentScope: () => string): ConversationLedger => {
  const ledger = shallowRef(readInboxRulesLedger(currentScope()))

  // A view that was closed during a request still records the answer, so that the next view shows it.
  const changes = useEventBus<Readonly<{ scope: string; ledger: InboxRulesLedger }>>('inboxRulesLedger')
  changes.on(changed => {
    if (changed.scope === currentScope()) ledger.value = changed.ledger
  })

  const store = (scope: string, changed: InboxRulesLedger): void => {
    writeInboxRulesLedger(scope, changed)
    changes.emit({ scope, ledger: changed })
  }

  // Synchronous, because a change right after this one belongs to the new scope.
  watch(
    currentScope,
    newScope => {
      const stored = readInboxRulesLedger(newScope)
      if (stored.batches.length > 0 || ledger.value.batches.length === 0) ledger.value = stored
      else writeInboxRulesLedger(newScope, ledger.value)
    },
    { flush: 'sync' },
  )

  /**
   * Reads the stored ledger, because another view may have changed it. If the storage is full, only this view has all
   * entries.
   */
  const readLatest = (scope: string): InboxRulesLedger => {
    const stored = readInboxRulesLedger(scope)
    const isBehind = scope === currentScope() && stored.batches.length < ledger.value.batches.length
    return isBehind ? ledger.value : stored
  }

  /** Cached by message id, because every redraw asks for each message. */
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
