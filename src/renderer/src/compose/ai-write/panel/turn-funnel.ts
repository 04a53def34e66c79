// Counts how the turns of the assistant end. Each counts once, no matter what ends it first.

import type { FeatureKey } from '#shared/telemetry/features.ts'

export type AiWriteFeature = Extract<FeatureKey, 'ai_draft_generate' | 'ai_reply_suggestions'>

export type AiWriteOutcome = Readonly<{ ok: true } | { ok: false; reason: 'empty' | 'cancelled' | 'error' }>

/**
 * How a turn that writes a text can end. "envelope" changes only recipients or subject, and "clarify" asks a question.
 */
export type AiWriteV1Terminal = 'content' | 'envelope' | 'clarify' | 'empty' | 'aborted' | 'error'

export type AiWriteFunnelSink = Readonly<{
  start(feature: AiWriteFeature): void
  result(feature: AiWriteFeature, outcome: AiWriteOutcome): void
}>

const FAILURES = { empty: 'empty', aborted: 'cancelled', error: 'error' } as const

export const aiWriteV1Outcome = (terminal: AiWriteV1Terminal): AiWriteOutcome =>
  terminal in FAILURES ? { ok: false, reason: FAILURES[terminal as keyof typeof FAILURES] } : { ok: true }

export const createAiWriteFunnelRounds = (sink: AiWriteFunnelSink) => {
  const rounds = new Map<string, AiWriteFeature>()
  let lastFeature: AiWriteFeature = 'ai_draft_generate'
  return {
    open(reqId: string, feature: AiWriteFeature): void {
      if (rounds.has(reqId)) return
      rounds.set(reqId, feature)
      lastFeature = feature
      sink.start(feature)
    },
    close(reqId: string, outcome: AiWriteOutcome): void {
      const feature = rounds.get(reqId)
      if (feature && rounds.delete(reqId)) sink.result(feature, outcome)
    },
    /** The feature of the turn that was opened last. */
    get lastFeature(): AiWriteFeature {
      return lastFeature
    },
  }
}
