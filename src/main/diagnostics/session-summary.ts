// Collects the figures of an hour of use for one usage event.

const createEmptyFigures = () => ({
  loop_p99_max_ms: 0,
  loop_max_ms: 0,
  stalls_short: 0,
  stalls_medium: 0,
  stalls_long: 0,
  main_heap_max_mb: 0,
  sys_free_min_mb: -1,
  renderer_long_frames: 0,
  renderer_long_frame_total_ms: 0,
  renderer_long_frame_max_ms: 0,
  renderer_heap_max_mb: 0,
  renderer_list_rows_max: -1,
  renderer_thread_cache_max: -1,
})

type Figures = ReturnType<typeof createEmptyFigures>
type SomeFigures = Readonly<Partial<Figures>>

export class SessionSummary {
  readonly #figures: Record<string, number> & Figures = createEmptyFigures()

  add(amounts: SomeFigures): void {
    for (const [name, amount] of Object.entries(amounts))
      this.#figures[name] = (this.#figures[name] ?? 0) + amount
  }

  /** Keeps the larger of the known and the new value. */
  raise(values: SomeFigures): void {
    for (const [name, value] of Object.entries(values))
      this.#figures[name] = Math.max(this.#figures[name] ?? 0, value)
  }

  noteFreeMemory(freeMb: number): void {
    const { sys_free_min_mb: leastMb } = this.#figures
    this.#figures.sys_free_min_mb = leastMb < 0 ? freeMb : Math.min(leastMb, freeMb)
  }

  /**
   * Adds the figures of one window of time. The ending of a name decides whether the larger value counts or the sum, so
   * a new boundary needs no line here.
   */
  foldBoundaryStats(stats: Readonly<Record<string, number>>): void {
    for (const [name, value] of Object.entries(stats)) {
      if (/_max_(ms|kb)$/.test(name)) this.raise({ [name]: value })
      else this.add({ [name]: value })
    }
  }

  read(): Readonly<Record<string, number>> {
    return this.#figures
  }
}
