import { type Endpoint, matcherOf } from './endpoints.ts'
import type { ReceivedRequest } from './request.ts'

const WAIT_MS = 60_000

/** Every request that arrived whole, in order, including those that a planned fault let fail. */
export class RequestLog {
  readonly all: ReceivedRequest[] = []
  readonly #waiting = new Set<() => void>()

  add(request: ReceivedRequest): void {
    this.all.push(request)
    for (const check of this.#waiting) check()
  }

  to(endpoint: Endpoint): ReceivedRequest[] {
    const matches = matcherOf(endpoint)
    return this.all.filter(request => matches(request))
  }

  /**
   * Waits until the endpoint has been asked `count` times since the start, and returns the last of these
   * requests.
   */
  async waitFor(endpoint: Endpoint, count = 1, timeoutMs = WAIT_MS): Promise<ReceivedRequest> {
    const { promise, resolve, reject } = Promise.withResolvers<ReceivedRequest>()
    const check = () => {
      const request = this.to(endpoint)[count - 1]
      if (request) resolve(request)
    }
    const giveUp = () => {
      const seen = this.all.map(({ method, path }) => `${method} ${path}`).join(', ')
      reject(
        new Error(
          `Waited ${timeoutMs / 1000} s for request ${count} to ${endpoint}. Seen: ${seen || 'none'}`,
        ),
      )
    }
    const timer = setTimeout(giveUp, timeoutMs)
    this.#waiting.add(check)
    check()
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      this.#waiting.delete(check)
    }
  }
}
