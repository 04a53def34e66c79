// The activity of the agent's helpers, by the call that has started each of them. After a connection was lost, the sandbox
// repeats some of it.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, type WireRecord, wordOf } from '#shared/read-fields.ts'
import { capStrings } from '../context/cap-strings.ts'
import { cursorIsNewer } from './event-cursor.ts'

/**
 * `readEntry` drops events with a kind or state outside these lists, so a new one must be added
 * here before it can appear.
 */
const KINDS = ['tool', 'term', 'diff', 'text', 'status', 'error', 'deck'] as const
const STATES = ['pending', 'running', 'completed', 'error'] as const

export type SubagentActivityEntry = Readonly<{
  /** The id of the agent's call. */
  callId: string
  childSessionId: string
  kind: (typeof KINDS)[number]
  tool: string | null
  title: string
  state: (typeof STATES)[number]
  agent?: string
  seq?: number
  /**
   * Numbers are counted separately for each step id, or for each kind where there is none.
   */
  stepId?: string
  detail: WireRecord | null
}>

export type SubagentActivity = Readonly<{
  latest: SubagentActivityEntry
  /** The oldest entry comes first. */
  history: readonly SubagentActivityEntry[]
  /**
   * A separate count, because the history drops old entries and also holds other kinds.
   */
  completedSteps: number
  /** In epoch milliseconds. Null while all known activity is repeated. */
  lastLiveAt: number | null
  /**
   * The first name that is not empty stays, even if later entries name another agent or none.
   */
  agentSlug: string
  /** The helper's work has become a separate conversation. */
  promoted: boolean
}>

/** The position in the reported activity of a call: either a cursor, or a number for each step. */
type Progress = { cursor: string; numbers: Map<string, number> }

/** Entries of these kinds repeat the whole text, so only the last one is kept. */
const ROLLING_KINDS: readonly string[] = ['term', 'text', 'status']
const TERMINAL_STATES: readonly string[] = ['completed', 'error']
/** Enough for a deck whose slides are revised several times. Slides whose entries were dropped would be missing. */
const MAXIMUM_HISTORY = 1000
const MAXIMUM_CALLS = 50

/**
 * An event passes through `apply`: `readEntry` checks its shape, `isNew` compares it with the
 * progress of its call, and then it becomes either the call's deck or an entry through
 * `recordActivity`. `recordActivity` can also be called directly, which skips the check for
 * repeats by cursor or number.
 */
export const useSubagentActivityStore = defineStore('subagentActivity', () => {
  const user = useUserScope()
  const state = user.state(() => ({
    byCallId: new Map<string, SubagentActivity>(),
    deckByCallId: new Map<string, string>(),
  }))
  // Kept outside the user's state, so it needs its own clearing at sign-out. Otherwise old numbers
  // would block the next user's entries for the same call id.
  const progressByCallId = new Map<string, Progress>()
  user.onSignOut(() => progressByCallId.clear())

  const clearForCallId = (callId: string): void => {
    // Without its progress, the call starts over: numbers and cursors that were used before are
    // accepted again.
    progressByCallId.delete(callId)
    state.byCallId = without(state.byCallId, callId)
    state.deckByCallId = without(state.deckByCallId, callId)
  }

  // Compares with the whole history, not just the latest entry. Step id and detail are not
  // compared, so a repeat is recognised even if these differ.
  const isRepeated = (entry: SubagentActivityEntry): boolean =>
    state.byCallId
      .get(entry.callId)
      ?.history.some(({ seq, kind, tool, title, state: stepState }) =>
        hasFields({ seq, kind, tool, title, state: stepState }, entry),
      ) ?? false

  // Not a pure test: it also stores the new position, so call it once for each event.
  const isNew = (entry: SubagentActivityEntry, cursor: string, isReplay: boolean): boolean => {
    const { callId, seq, stepId, kind } = entry
    const progress = progressByCallId.get(callId) ?? { cursor: '', numbers: new Map() }
    progressByCallId.set(callId, progress)
    // This must come before the reset below, or an outdated event with number 1 would erase the
    // counts.
    if (cursor && !cursorIsNewer(cursor, progress.cursor)) return false
    // Number 1 means that the helper has started again, so the counts of all its steps are
    // dropped.
    if (seq === 1) progress.numbers.clear()
    // A newer cursor settles the matter: neither the number nor the replay mark is looked at.
    if (cursor) {
      progress.cursor = cursor
      return true
    }
    const step = stepId ?? kind
    // An unknown step counts as 0, so its first number must be at least 1. After 2, another 2 is
    // refused and 3 passes.
    if (seq !== undefined && seq <= (progress.numbers.get(step) ?? 0)) return false
    if (seq !== undefined) progress.numbers.set(step, seq)
    // A replayed entry that the history lacks is still accepted, which fills the gap left by a
    // lost connection.
    return !isReplay || !isRepeated(entry)
  }

  const recordActivity = (entry: SubagentActivityEntry, { stampFreshness = true } = {}): void => {
    const { callId, kind, detail } = entry
    const known = state.byCallId.get(callId)
    // Only the latest entry is compared, so the same content counts again after a different entry.
    // Returning here also leaves `lastLiveAt` unchanged.
    if (known && hasSameContent(known.latest, entry)) return
    const isStepDone = kind === 'tool' && entry.state === 'completed'
    const activity: SubagentActivity = {
      latest: entry,
      history: addToHistory(known?.history ?? [], entry),
      completedSteps: (known?.completedSteps ?? 0) + (isStepDone ? 1 : 0),
      lastLiveAt: stampFreshness ? Date.now() : (known?.lastLiveAt ?? null),
      agentSlug: known?.agentSlug || (entry.agent ?? ''),
      promoted: known?.promoted || detail?.promoted === true,
    }
    // Setting a known key keeps its place in the map, so the order is that of first appearance.
    // Only a new call can exceed the limit, and it is then the last one.
    state.byCallId = new Map(state.byCallId).set(callId, activity)
    if (state.byCallId.size > MAXIMUM_CALLS) clearForCallId(oldestOf(state.byCallId))
  }

  return {
    ...toRefs(state),
    recordActivity,
    clearForCallId,
    getActivity: (callId: string): SubagentActivity | undefined => state.byCallId.get(callId),
    getDeck: (callId: string): string | undefined => state.deckByCallId.get(callId),

    /** Processes an event of the sandbox. Ignores repeated ones. */
    apply(frame: unknown, { replay, cursor }: Readonly<{ replay?: boolean; cursor?: string }> = {}): void {
      const entry = readEntry(frame)
      // `readEntry` has already refused anything but a record. The second check tells TypeScript
      // so for the lines below.
      if (!entry || !isRecord(frame)) return
      const isReplay = replay === true || frame.replay === true
      // Decks pass this check too, so an outdated deck cannot replace a newer one.
      if (!isNew(entry, cursor || textOf(frame.cursor), isReplay)) return
      if (entry.kind !== 'deck') return void recordActivity(entry, { stampFreshness: !isReplay })
      // The title serves as the deck if the detail has none. A deck never reaches
      // `recordActivity`, so it adds no entry and no call.
      const deck = filledText(entry.detail?.deck) ?? entry.title
      if (deck) state.deckByCallId = new Map(state.deckByCallId).set(entry.callId, deck)
    },

    clearAll(): void {
      progressByCallId.clear()
      state.byCallId = new Map()
      state.deckByCallId = new Map()
    },
  }
})

const readEntry = (frame: unknown): SubagentActivityEntry | null => {
  if (!isRecord(frame)) return null
  const callId = filledText(frame.call_id)
  const childSessionId = filledText(frame.child_session_id)
  const kind = wordOf(KINDS, frame.kind)
  const state = wordOf(STATES, frame.state)
  // Both ids, the kind and the state are required. Other fields may be missing or of the wrong
  // type without losing the event.
  if (!callId || !childSessionId || !kind || !state) return null
  return omitUndefined({
    callId,
    childSessionId,
    kind,
    tool: typeof frame.tool === 'string' ? frame.tool : null,
    title: textOf(frame.title),
    state,
    agent: filledText(frame.agent),
    seq: finiteNumber(frame.seq),
    stepId: filledText(frame.step_id),
    detail: isRecord(frame.detail) ? (capStrings(frame.detail) as WireRecord) : null,
  })
}

/**
 * An undefined field must be undefined in the entry as well: an entry without a number does not
 * match one with a number.
 */
const hasFields = (fields: Partial<SubagentActivityEntry>, entry: SubagentActivityEntry): boolean =>
  Object.entries(fields).every(([name, value]) => entry[name as keyof SubagentActivityEntry] === value)

const hasSameContent = (one: SubagentActivityEntry, other: SubagentActivityEntry): boolean => {
  const before = contentOf(one)
  // Relies on `keepUnchanged` returning `before` itself, the same object, when nothing differs.
  return keepUnchanged(before, contentOf(other)) === before
}

/**
 * Leaves out the number and the ids of call and session, so the same content under a new number is
 * still the same. The defaults make a missing agent or step id equal to an empty one.
 */
const contentOf = ({ kind, tool, title, state, agent = '', stepId = '', detail }: SubagentActivityEntry) => ({
  kind,
  tool,
  title,
  state,
  agent,
  stepId,
  detail,
})

const addToHistory = (
  history: readonly SubagentActivityEntry[],
  entry: SubagentActivityEntry,
): readonly SubagentActivityEntry[] => {
  const last = history.at(-1)
  // "W", "We" and "We are" with one step id leave just "We are". The step id is required, because
  // two entries without one may be unrelated.
  const isContinued =
    ROLLING_KINDS.includes(entry.kind) &&
    last?.kind === entry.kind &&
    entry.stepId !== undefined &&
    last.stepId === entry.stepId
  return [...(isContinued ? history.slice(0, -1) : history), entry].slice(-MAXIMUM_HISTORY)
}

/** Prefers calls that have ended. Never returns the last call, which was just updated. */
const oldestOf = (activities: ReadonlyMap<string, SubagentActivity>): string => {
  // With 51 calls, the first 50 are candidates. The map is in order of first appearance, so the
  // first match is the oldest.
  const calls = [...activities].slice(0, -1)
  const ended = calls.find(([, { latest }]) => TERMINAL_STATES.includes(latest.state))
  return (ended ?? calls[0])?.[0] ?? ''
}

/**
 * Builds a new map and leaves the given one untouched. The remaining calls keep their order, which
 * `oldestOf` depends on.
 */
const without = <Value>(map: ReadonlyMap<string, Value>, key: string): Map<string, Value> =>
  new Map([...map].filter(([name]) => name !== key))
