// Delays all connections until the first screen is shown: the code that opens them takes long to load, and the window
// would wait for it.

let start: Promise<void> | undefined

/** Holds every new connection until the promise settles. */
export const holdNetwork = (moment: Promise<void>): void => {
  start = moment.finally(() => {
    start = undefined
  })
}

/** Undefined when connections are not held. */
export const networkStart = (): Promise<void> | undefined => start
