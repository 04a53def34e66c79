// Fields of the conversation that change while the agent is working: the slides that it makes, and the start of its sandbox.

import { isRecord, textOf } from '#shared/outside-values.ts'
import { finiteNumber, omitUndefined, wireList } from '#shared/read-fields.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import { applyLiveField, extractLiveDeck } from '../decks/live-deck.ts'
import { createProjectFieldDeltaBuffer } from './field-buffer.ts'
import type { Conversation } from './state.ts'
import type { QevBootRecord } from './types.ts'

type ProjectEvent = Extract<AgentEvent, { kind: 'project-event' }>

const BOOT_FIELD = 'session_state.qev_boot'
/** Matches the text of a slide. The agent sends it in many small pieces, and each one would redraw the deck. */
const SLIDE_TEXT = /^session_state\.file_contents\[\d+\]\.content$/

export const createLiveFields = ({ state }: Conversation) => {
  let fields: Parameters<typeof applyLiveField>[0] = {}

  const refreshDeck = (): void => {
    state.liveDeck = extractLiveDeck(fields, state.busy)
  }
  const change = (name: string, value: unknown, mode: 'set' | 'append'): void => {
    fields = applyLiveField(fields, name, value, mode)
    refreshDeck()
  }
  const texts = createProjectFieldDeltaBuffer((name, text) => change(name, text, 'append'))

  return {
    applyProjectEvent({ eventType, payload, replay }: ProjectEvent): void {
      const name = textOf(payload.field_name)
      if (name === BOOT_FIELD) {
        if (!isRecord(payload.field_value)) return
        const boot = toBootRecord(payload.field_value)
        // Reported again, a completed start belongs to an earlier message, unless its beginning is still shown.
        if (!replay || !boot.completed_at_ms || boot.ask_id === state.boot?.ask_id) state.boot = boot
        return
      }
      if (eventType === 'project_field_delta') {
        const delta = textOf(payload.delta)
        if (!name || !delta) return
        if (SLIDE_TEXT.test(name)) texts.push(name, delta)
        else change(name, delta, 'append')
        return
      }
      texts.flushAll()
      if (name) change(name, payload.field_value, 'set')
    },

    /** Called at the end of a turn. */
    settle(): void {
      texts.flushAll()
      refreshDeck()
    },

    reset(): void {
      texts.dispose()
      fields = {}
      state.liveDeck = null
      state.boot = null
    },
  }
}

const toBootRecord = (boot: Readonly<Record<string, unknown>>): QevBootRecord =>
  omitUndefined({
    ask_id: textOf(boot.ask_id),
    mode: textOf(boot.mode),
    phases: wireList(boot.phases)
      .filter(isRecord)
      .map(phase =>
        omitUndefined({
          id: textOf(phase.id),
          status: textOf(phase.status),
          started_at_ms: finiteNumber(phase.started_at_ms),
          ended_at_ms: finiteNumber(phase.ended_at_ms),
        }),
      ),
    completed_at_ms: finiteNumber(boot.completed_at_ms),
  })
