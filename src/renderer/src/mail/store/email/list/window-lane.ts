// The reads that change the list's window run one after another, because each starts from the rows that the one before
// has left.

type Read = () => Promise<void>

type Entry = Readonly<{ read: Read; done: PromiseWithResolvers<void> }>

/** A read must not reject. Each call settles when its read has run or has been dropped. */
export const createWindowLane = (reload: Read, onBusyChange: (isBusy: boolean) => void) => {
  // The first entry runs.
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

  /** Joins a reload that still waits. One that runs may have read too early. */
  const addReload = (): Promise<void> => findWaitingReload()?.done.promise ?? add(reload)

  return {
    add,
    addReload,

    /** A move brings fresh rows, so it takes the place of a waiting reload, unless it leaves the window as it was. */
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

    /** The next list does not wait for a slow read of this one. */
    reset(): void {
      for (const { done } of queue.splice(0)) done.resolve()
      queue = []
      onBusyChange(false)
    },
  }
}
