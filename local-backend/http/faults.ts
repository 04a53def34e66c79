import type { Answer, BodyFault } from '../answers.ts'
import { type Endpoint, matcherOf } from './endpoints.ts'
import type { ReceivedRequest } from './request.ts'

export type Fault = BodyFault &
  Readonly<{
    /** Before anything else happens. */
    delayMs?: number
    /** The request waits until this settles. With a promise that never does, it hangs. */
    heldUntil?: Promise<unknown>
    /** Instead of the server's own: the request changes nothing then. */
    answer?: Answer
    /** Cuts the connection: before the request had an effect, or after it had but before the answer. */
    drop?: 'before-effect' | 'after-effect'
    /** As if a cache on the way had kept it: from then on it meets every request for the same address and query. */
    isCached?: boolean
  }>

type PlannedFault = {
  matches: ReturnType<typeof matcherOf>
  fault: Fault
  left: number
  cachedFor?: string
}

/** What a test lets go wrong. Several faults of one endpoint happen in the order in which they were planned. */
export class Faults {
  #planned: PlannedFault[] = []

  /** For the next request, or for the next `times`. Returns its remover. */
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
