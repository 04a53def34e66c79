import type { SampleData } from './sample/sample-data.ts'

/**
 * Everything that one running server remembers. Each subject declares what it keeps as a function that makes the
 * first state from the sample data, and asks for it by that function: `store.of(sessions)`. Tests do the same.
 */
export class BackendStore {
  readonly #sample: SampleData
  readonly #states = new Map<unknown, unknown>()

  constructor(sample: SampleData) {
    this.#sample = sample
  }

  of<State extends object>(start: (sample: SampleData) => State): State {
    const kept = this.#states.get(start) as State | undefined
    if (kept) return kept
    const state = start(this.#sample)
    this.#states.set(start, state)
    return state
  }
}
