import type { Faults } from '#local-backend/http/faults.ts'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { afterUse } from './after-use.ts'

export const OUTAGES = ['without a network', 'while a gateway answers for the backend'] as const

/** Puts the backend out of reach. The returned function, or the end of the test, brings it back. */
export const cutOffBackend = (
  { faults }: Readonly<{ faults: Faults }>,
  outage: (typeof OUTAGES)[number],
): (() => void) => {
  if (outage === 'without a network') {
    forceOffline(true)
    afterUse(() => forceOffline(false))
    return () => forceOffline(false)
  }
  const headers = { 'content-type': 'text/html' }
  const page = { answer: { status: 502, headers, body: '<h1>Bad gateway</h1>' } }
  const planned = (['GET', 'POST'] as const).map(method =>
    faults.plan(`${method} /{...path}`, page, Infinity),
  )
  return () => {
    for (const end of planned) end()
  }
}
