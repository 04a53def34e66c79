// Keeps the assistant's open panels in memory while the user reads other messages. Each waits under the key of its
// draft or answer.

import { defineStore } from 'pinia'
import { markRaw } from 'vue'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { AiWriteInteractionEntry, AiWritePanelState } from './panel-state.ts'
import type { AiWriteAdoption } from './session/session-state.ts'

/** So many because each answer opens a panel by itself. */
export const AI_WRITE_PARK_MAX_ENTRIES = 50
export const AI_WRITE_PARK_TTL_MS = 24 * 60 * 60_000

/** What a composer hands over when it closes. */
export type AiWriteParkedState = Readonly<{
  /** The HTML with the panel's place and the proposed text. */
  editorHtml: string
  /** The HTML without those. */
  cleanBody: string
  scrollTop: number
  /**
   * The HTML of a signature that the user has chosen meanwhile. It comes into the message once the panel has nothing to
   * show.
   */
  waitingSignature: string | null
  selection: AiWriteAdoption['selection']
  session: Omit<AiWriteAdoption, 'selection'>
  panel: AiWritePanelState
}>

export type ParkedAiWriteState = AiWriteParkedState &
  Readonly<{
    key: string
    /** The time in milliseconds since the epoch. */
    capturedAt: number
  }>

type DropReason = 'expired' | 'evicted' | 'invalidated'
type DropListener = (reason: DropReason, entry: ParkedAiWriteState) => void

export const aiWriteParkKeyForDraft = (emailId: string): string => `draft:${emailId}`

export const aiWriteParkKeyForReply = (
  mode: Exclude<ComposerMode, 'new' | 'draft'>,
  originId: string,
): string => `${mode}:${originId}`

export const aiWriteParkKeyKind = (key: string): 'draft' | 'reply' =>
  key.startsWith(aiWriteParkKeyForDraft('')) ? 'draft' : 'reply'

export const createAiWriteParkStore = ({
  maxEntries = AI_WRITE_PARK_MAX_ENTRIES,
  ttlMs = AI_WRITE_PARK_TTL_MS,
  now = Date.now,
} = {}) => {
  /** The least recently used entry comes first. */
  const entries = new Map<string, ParkedAiWriteState>()
  let onDrop: DropListener | undefined

  const drop = (key: string, reason: DropReason): boolean => {
    const entry = entries.get(key)
    if (!entry) return false
    entries.delete(key)
    onDrop?.(reason, entry)
    return true
  }
  const keepAsLatest = (entry: ParkedAiWriteState): void => {
    entries.delete(entry.key)
    entries.set(entry.key, entry)
  }
  const peek = (key: string): ParkedAiWriteState | null => {
    const entry = entries.get(key)
    if (!entry) return null
    if (now() - entry.capturedAt >= ttlMs) {
      drop(key, 'expired')
      return null
    }
    keepAsLatest(entry)
    return entry
  }

  return {
    get size(): number {
      return entries.size
    },
    park(key: string, state: AiWriteParkedState): ParkedAiWriteState {
      const entry = { ...state, key, capturedAt: now() }
      keepAsLatest(entry)
      const [oldest = entry] = entries.values()
      if (entries.size > maxEntries) drop(oldest.key, 'evicted')
      return entry
    },
    peek,
    /** Removes the panel, so that it comes back only once. */
    take(key: string): ParkedAiWriteState | null {
      const entry = peek(key)
      entries.delete(key)
      return entry
    },
    invalidate: (key: string): boolean => drop(key, 'invalidated'),
    /** Moves a panel to the new key of its message. */
    rekey(oldKey: string, newKey: string): boolean {
      const entry = entries.get(oldKey)
      if (!entry || oldKey === newKey) return entry !== undefined
      entries.delete(oldKey)
      drop(newKey, 'evicted')
      keepAsLatest({ ...entry, key: newKey })
      return true
    },
    clear: (): void => entries.clear(),
    setDropListener(listener?: DropListener): void {
      onDrop = listener
    },
  }
}

/** The store of this window. */
export const useAiWriteParkStore = defineStore('aiWritePark', () => {
  const aiWriteParkStore = markRaw(createAiWriteParkStore())
  const { track } = useTracking()
  aiWriteParkStore.setDropListener((reason, { key }) =>
    track('ai_write_park_dropped', { reason, key_kind: aiWriteParkKeyKind(key) }),
  )
  useUserScope().onSignOut(aiWriteParkStore.clear)
  return { aiWriteParkStore }
})

/** Forgets the panel of a deleted draft. */
export const forgetAiWriteOfDraft = (emailId: string): void => {
  useAiWriteParkStore().aiWriteParkStore.invalidate(aiWriteParkKeyForDraft(emailId))
}

/** The state for a body that has changed meanwhile: what was said stays, and whatever points into the old text goes. */
export const promptOnlyPanelState = ({
  prompt,
  chatHistory,
  clarifyQuestion,
  v2InteractionHistory,
  v2Completion,
  v2SuggestAgentHandoff,
}: AiWritePanelState): AiWritePanelState => ({
  prompt,
  chatHistory: chatHistory.map(turn => ({ ...turn })),
  clarifyQuestion,
  v2InteractionHistory: structuredClone(v2InteractionHistory).map(discardIfPreviewed),
  v2Completion,
  v2SuggestAgentHandoff,
  v2SuggestedActions: null,
  generatedMetadata: null,
  hasGeneratedContent: false,
  hasEnvelopeOnlyResult: false,
  isReplacementMode: false,
  generatedContainerId: null,
  originalContainerId: null,
  v2Preview: null,
  v2PreviewContainers: [],
})

const discardIfPreviewed = (entry: AiWriteInteractionEntry): AiWriteInteractionEntry =>
  entry.role === 'assistant' && entry.metadata.kind === 'v2_proposal' && entry.metadata.status === 'previewed'
    ? { ...entry, metadata: { ...entry.metadata, status: 'discarded' } }
    : entry
