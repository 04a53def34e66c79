import type { Answer, BodyFault } from '../answers.ts'
import { type Endpoint, matcherOf } from './endpoints.ts'
import type { ReceivedRequest } from './request.ts'

export type Fault = BodyFault &
  Readonly<{
    /** The request is handled this much later. */
    delayMs?: number
    /** The request waits until this settles. A promise that never settles makes it hang. */
    heldUntil?: Promise<unknown>
    /** Sent in place of the route's own answer. The route does not run, so the request changes nothing. */
    answer?: Answer
    /** Cuts the connection without an answer, before or after the route has run. */
    drop?: 'before-effect' | 'after-effect'
    /**
     * Repeats the fault for every later request with the same address and query, as a cache on the way would.
     */
    isCached?: boolean
  }>

type PlannedFault = {
  matches: ReturnType<typeof matcherOf>
  fault: Fault
  left: number
  cachedFor?: string
}

/** The faults that a test has planned. Several faults of one endpoint happen in the planned order. */
export class Faults {
  #planned: PlannedFault[] = []

  /** Lets the next `times` requests to the endpoint fail. Returns a function that cancels this. */
  plan(endpoint: Endpoint, fault: Fault, times = 1): () => void {
    const planned = { matches: matcherOf(endpoint), fault, left: times }
    this.#planned.push(planned)
    return () => {
      this.#planned = this.#planned.filter(other => other !== planned)
    }
  }

  take(request: ReceivedRequest): Fault {
    const address = `${request.path}?${request.query}`
    const planned = this.#planned.find(
      ({ matches, left, cachedFor }) => cachedFor === address || (left > 0 && matches(request)),
    )
    if (!planned) return {}
    planned.left -= 1
    if (planned.fault.isCached) planned.cachedFor = address
    return planned.fault
  }
}
