// Finds the slides that a helper of the agent is writing, page by page.

import { textOf } from '#shared/outside-values.ts'
import { deckDirName, deckFromWritePaths } from '../../decks/deck-paths.ts'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'

export type TaskCanvas = Readonly<{
  deck: string | null
  /** The paths of the slides in the project. */
  slides: readonly string[]
  holds(path: string): boolean
}>

/** `reportedDeck` is the deck that the sandbox has named. */
export const readTaskCanvas = (
  history: readonly SubagentActivityEntry[],
  reportedDeck: string | undefined,
): TaskCanvas => {
  const paths = history.map(({ detail }) => textOf(detail?.path)).filter(Boolean)
  const deck = reportedDeck ?? deckFromWritePaths(paths)?.deck ?? null
  const holds = (path: string): boolean => deck !== null && deckDirName(path) === deck
  // Other decks are left out: the helper may only have looked at them.
  return { deck, slides: deckFromWritePaths(paths.filter(holds))?.slides ?? [], holds }
}
