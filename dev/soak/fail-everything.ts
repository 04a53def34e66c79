import type { Endpoint } from '#local-backend/http/endpoints.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import type { LocalBackend } from '#local-backend/server.ts'

const EVERYTHING: readonly Endpoint[] = [
  'GET /{...path}',
  'POST /{...path}',
  'PUT /{...path}',
  'PATCH /{...path}',
  'DELETE /{...path}',
]

/** Lets every route fail in the same way. Returns a function that ends this. */
export const failEverything = ({ faults }: LocalBackend, fault: Fault): (() => void) => {
  const removers = EVERYTHING.map(route => faults.plan(route, fault, Infinity))
  return () => {
    for (const remove of removers) remove()
  }
}
