/*
 * Declares the read-only bundle that factories such as `folderPages`, `messageReads` and
 * `messageOpening` take as their first argument.
 */
import type { AccountResolvers } from './account-resolvers.ts'
import type { DirectRoute } from './direct/direct-route.ts'
import type { RequestGates } from './gates/request-gates.ts'
import type { Transport } from './transport/transport.ts'

/** What the requests of every subject share. */
export type MailApi = Readonly<{
  transport: Transport
  gates: RequestGates
  direct: DirectRoute
  resolvers: AccountResolvers
}>
