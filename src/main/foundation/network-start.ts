// The first screen comes before the network: what opens connections takes long to load, and the window would wait for it.

let start: Promise<void> | undefined

/** Holds every new connection until `moment` settles. */
export const holdNetwork = (moment: Promise<void>): void => {
  start = moment.finally(() => {
    start = undefined
  })
}

/** Undefined when nothing is held. */
export const networkStart = (): Promise<void> | undefined => start
