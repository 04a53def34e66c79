// Runs the reads that change the list's window one after another, because each starts from the rows that the one
// before has left.

type Read = () => Promise<void>

type Entry = Readonly<{ read: Read; done: PromiseWithResolvers<void> }>

/** A read must not reject. Each call settles when its read has run or has been dropped. */
export const createWindowLane = (reload: Read, onBusyChange: (isBusy: boolean) => void) => {
  // The first entry is the running one.
  let queue: Entry[] = []

  const drain = async (entries: Entry[]): Promise<void> => {
    onBusyChange(true)
    for (let entry = entries[0]; entry; entry = entries[0]) {
      await entry.read()
      entries.shift()
      entry.done.resolve()
    }
    if (entries === queue) onBusyChange(false)
  }

  const add = (read: Read): Promise<void> => {
    const done = Promise.withResolvers<void>()
    if (queue.push({ read, done }) === 1) void drain(queue)
    return done.promise
  }

  const findWaitingReload = () => queue.slice(1).find(({ read }) => read === reload)

  /** Joins a reload that still waits. A running one may have read too early. */
  const addReload = (): Promise<void> => findWaitingReload()?.done.promise ?? add(reload)

  return {
    add,
    addReload,

    /**
     * Adds a move of the window. It brings fresh rows, so it replaces a waiting reload, unless it leaves the window
     * as it was.
     */
    async addMove(move: () => Promise<boolean>): Promise<void> {
      const entries = queue
      const dropped = findWaitingReload()
      if (dropped) entries.splice(entries.indexOf(dropped), 1)
      let hasMoved = false
      await add(async () => {
        hasMoved = await move()
      })
      dropped?.done.resolve(hasMoved || entries !== queue ? undefined : addReload())
    },

    /** Drops all reads, so that the next list does not wait for a slow read of this one. */
    reset(): void {
      for (const { done } of queue.splice(0)) done.resolve()
      queue = []
      onBusyChange(false)
    },
  }
}
