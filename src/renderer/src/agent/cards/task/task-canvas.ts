// The slides that a helper of the agent writes, page by page.

import { textOf } from '#shared/outside-values.ts'
import { deckDirName, deckFromWritePaths } from '../../decks/deck-paths.ts'
import type { SubagentActivityEntry } from '../../session/subagent-activity-store.ts'

export type TaskCanvas = Readonly<{
  deck: string | null
  /** Their paths in the project. */
  slides: readonly string[]
  holds(path: string): boolean
}>

/** `toldDeck` is the one that the sandbox has named. */
export const readTaskCanvas = (
  history: readonly SubagentActivityEntry[],
  toldDeck: string | undefined,
): TaskCanvas => {
  const paths = history.map(({ detail }) => textOf(detail?.path)).filter(Boolean)
  const deck = toldDeck ?? deckFromWritePaths(paths)?.deck ?? null
  const holds = (path: string): boolean => deck !== null && deckDirName(path) === deck
  // The helper may have looked at another deck since.
  return { deck, slides: deckFromWritePaths(paths.filter(holds))?.slides ?? [], holds }
}
