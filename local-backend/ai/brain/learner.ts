// Learns the user's habits from how they edit a draft: its greeting, its closing and its length.

import { textOfHtml } from '../../html-text.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { scriptedText } from '../scripted-text.ts'
import { editItems, itemsOf, persona, WRITING_RULES } from './persona.ts'

/**
 * Both texts are HTML. The time doubles as the identity of the edit, so it must stay the same when
 * the edit is reported again.
 */
export type DraftEdit = Readonly<{ occurredAt: string; draft: string; sent: string }>

/** A habit of the user. A newer one replaces the one with the same id. */
type Habit = Readonly<{ id: string; value: string }>

const GREETING = /^(hi|hello|hey|dear|good (?:morning|afternoon|evening))\b/i
/**
 * Longer phrases stand before their own beginnings: with "best" first, "Best regards" would be
 * learned as "Best".
 */
const CLOSING =
  /^(best regards|kind regards|warm regards|regards|all the best|best wishes|best|many thanks|thank you|thanks|cheers|sincerely|warmly|love|see you)\b/i
const SHORTENED = 0.7
const ACTIVITY_MAX = 20

const learnedEdits = keptRecords<string>('learned-edit')

export const learnFromEdit = (store: UserStore, { occurredAt, draft, sent }: DraftEdit) => {
  const known = store.of(learnedEdits)
  // An edit that is reported twice changes the persona once.
  if (known.get(occurredAt)) return skipped('already_learned')
  const rows = itemsOf(
    store
      .of(persona)
      .get()
      .sections.find(({ id }) => id === WRITING_RULES.id),
  )
  // Drops a habit only if both id and value are already stored. A new value under a known id
  // stays, to replace the old row.
  const habits = findHabits(linesOf(draft), linesOf(sent)).filter(
    ({ id, value }) => !rows.some(row => row.id === id && row.value === value),
  )
  return store.transaction(() => {
    // Marked before the check for habits, so an edit that teaches nothing is not examined again
    // either.
    known.set(occurredAt, occurredAt)
    if (habits.length === 0) return skipped('nothing_new')
    // Removing the rows with the same ids first keeps each id unique. A new closing replaces the
    // old closing and leaves the greeting alone.
    editItems(store, WRITING_RULES, items => [
      ...items.filter(({ id }) => !habits.some(habit => habit.id === id)),
      ...habits.map(habit => ({ ...habit, source: 'auto', enabled: true })),
    ])
    const changes = habits.map(({ value }) => value)
    // Two habits become, for example, "Begin with “Hi”. Keep it short."
    const summary = scriptedText(`${changes.join('. ')}.`)
    recordActivity(store, summary)
    return {
      learned: true,
      section_updates_applied: habits.length,
      summary_md: summary,
      what_changed: changes,
      skip_reason: null,
    }
  })
}

const skipped = (reason: string) => ({
  learned: false,
  section_updates_applied: 0,
  summary_md: null,
  what_changed: [],
  skip_reason: reason,
})

/**
 * Without blank lines and indentation, index 0 is the first line with text, which the greeting
 * check and the anchored patterns rely on.
 */
const linesOf = (html: string): readonly string[] =>
  textOfHtml(html)
    .split('\n')
    .map(line => line.trim())
    .filter(line => line !== '')

/**
 * Compares the two texts and returns at most one habit of each kind. A draft that begins "Hello
 * Ann" and is sent as "Hi Ann" gives “Hi”; sent unchanged, it gives nothing. With a draft of 100
 * characters, 60 sent count as shortened and 80 do not.
 */
const findHabits = (draft: readonly string[], sent: readonly string[]): readonly Habit[] => {
  const greeting = sent[0]?.match(GREETING)?.[1]
  const usedClosings = closingsIn(draft)
  const closing = closingsIn(sent).find(words => !usedClosings.some(used => isSame(used, words)))
  const lengthOf = (lines: readonly string[]) => lines.join(' ').length
  return [
    greeting && !isSame(greeting, draft[0]?.match(GREETING)?.[1])
      ? { id: 'greeting', value: `Begin with “${greeting}”` }
      : [],
    closing ? { id: 'closing', value: `Close with “${closing}”` } : [],
    lengthOf(sent) < SHORTENED * lengthOf(draft) ? { id: 'length', value: 'Keep it short' } : [],
  ].flat()
}

/** Finds closings in any line but the first: a name, a signature or the answered mail can follow. */
const closingsIn = (lines: readonly string[]): readonly string[] =>
  lines.slice(1).flatMap(line => CLOSING.exec(line)?.[1] ?? [])

/**
 * The empty default makes a greeting count as new when the draft had none.
 */
const isSame = (one: string, other = ''): boolean => one.toLowerCase() === other.toLowerCase()

const recordActivity = (store: UserStore, summary: string): void => {
  // Read again here because editItems has just stored new sections. A copy from before that call
  // would write the old ones back.
  const state = store.of(persona)
  const { activity, ...rest } = state.get()
  const entry = {
    at: new Date().toISOString(),
    account: store.user.email,
    summary_md: summary,
    changed_dimensions: [WRITING_RULES.id],
    added_evidence_count: 1,
    agent_version: null,
  }
  // The newest entry goes first, so the cut at ACTIVITY_MAX drops the oldest.
  state.set({ ...rest, activity: [entry, ...activity].slice(0, ACTIVITY_MAX) })
}
