/*
 * Tells a listener the sorted ids of the conversations being worked on, and stays silent while
 * that list is unchanged.
 */
import { type AgentTurn, isGenerating } from './agent-turn.ts'

/** Reports which conversations the agent works on, whenever that changes. */
export class GeneratingSet {
  readonly #tell: (projectIds: readonly string[]) => void
  #told: readonly string[] = []

  constructor(tell: (projectIds: readonly string[]) => void) {
    this.#tell = tell
  }

  update(turns: Iterable<AgentTurn>): void {
    const projectIds = new Set([...turns].filter(isGenerating).map(({ projectId }) => projectId))
    // Sorted so that turns in another order do not count as a change.
    const sorted = [...projectIds].sort()
    if (sorted.length === this.#told.length && sorted.every((id, index) => id === this.#told[index])) return
    this.#told = sorted
    this.#tell(sorted)
  }
}
