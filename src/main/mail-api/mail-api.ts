import type { DirectRoute } from './direct-route.ts'
import type { RequestGates } from './request-gates.ts'
import type { Transport } from './transport.ts'

/** What the requests of every subject work with. */
export type MailApi = Readonly<{
  transport: Transport
  gates: RequestGates
  direct: DirectRoute
}>
