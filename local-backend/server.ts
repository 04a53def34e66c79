// Starts the local backend: its HTTP servers and sockets, its routes and the stores of its users.

import { createServer } from 'node:http'
import { agentSocket } from './agent/agent-socket.ts'
import { signedFileRoutes } from './agent/signed-files.ts'
import { dictationSocket } from './ai/dictation.ts'
import { Faults } from './http/faults.ts'
import { loadRoutes } from './http/load-routes.ts'
import { listen, listenSideBySide, stopListening } from './http/ports.ts'
import type { LoginEndpoint, ReceivedRequest } from './http/request.ts'
import { RequestLog } from './http/request-log.ts'
import { createListener } from './http/serve.ts'
import { serveSockets } from './http/sockets.ts'
import type { Route, TrackedEvent } from './router.ts'
import type { UserStore } from './store/user-store.ts'
import { Users, type UsersOptions } from './users.ts'

// Applications send up to 64 KB of headers. The rest is room for the request line.
const MAX_HEADER_BYTES = 72 * 1024

export type BackendOptions = UsersOptions &
  Readonly<{
    /** The first of two neighbouring ports. 0 takes any free pair. */
    port: number
    /**
     * Whether `requests` and `trackedEvents` are recorded. Only for tests, because request bodies contain
     * passwords and mail.
     */
    keepsLog?: boolean
  }>

export type LocalBackend = Readonly<{
  /** The port of the login endpoint "default". "enterprise" has the next one. */
  port: number
  origins: Readonly<Record<LoginEndpoint, string>>
  /**
   * The environment variables that lead an application to this backend, also for what it asks of public
   * services.
   */
  variables: Readonly<{
    VEDOVUD_PLATFORM_PORT: string
    VEDOVUD_PLACE_SEARCH_URL: string
    VEDOVUD_HOLIDAYS_URL: string
    VEDOVUD_MAP_TILES_URL: string
  }>
  users: Users
  /** The store of the sample user. */
  store: UserStore
  requests: RequestLog
  /** Every usage event that arrived, in order, duplicates included. */
  trackedEvents: readonly TrackedEvent[]
  faults: Faults
  close(): Promise<void>
}>

/** Starts the backend with both of its login endpoints. */
export const startLocalBackend = async (options: BackendOptions): Promise<LocalBackend> => {
  const routes = await loadRoutes()
  const users = new Users(options)
  const faults = new Faults()
  const requests = new RequestLog()
  const trackedEvents: TrackedEvent[] = []
  const onRequest = (request: ReceivedRequest) => {
    if (options.keepsLog) requests.add(request)
  }
  const onTracked = (events: readonly TrackedEvent[]) => {
    if (options.keepsLog) trackedEvents.push(...events)
  }

  let fileOrigin = ''
  const served = { users, faults, onRequest, onTracked, fileOrigin: () => fileOrigin }
  const serverOf = (loginEndpoint: LoginEndpoint, ownRoutes: readonly Route[] = routes) =>
    createServer(
      { maxHeaderSize: MAX_HEADER_BYTES },
      createListener({ ...served, routes: ownRoutes }, loginEndpoint),
    )
  const standard = serverOf('default')
  const enterprise = serverOf('enterprise')
  const files = serverOf('default', signedFileRoutes)
  const sockets = [agentSocket, dictationSocket]
  const closeSockets = serveSockets({ default: standard, enterprise }, sockets, { users, onRequest })
  const port = await listenSideBySide(standard, enterprise, options.port).catch((error: unknown) => {
    users.close()
    throw error
  })
  fileOrigin = `http://127.0.0.1:${await listen(files, 0)}`

  const origins = { default: `http://127.0.0.1:${port}`, enterprise: `http://127.0.0.1:${port + 1}` }
  return {
    port,
    origins,
    variables: {
      VEDOVUD_PLATFORM_PORT: String(port),
      VEDOVUD_PLACE_SEARCH_URL: `${origins.default}/places`,
      VEDOVUD_HOLIDAYS_URL: `${origins.default}/holidays`,
      VEDOVUD_MAP_TILES_URL: `${origins.default}/map-tiles`,
    },
    users,
    store: users.sample,
    requests,
    trackedEvents,
    faults,
    close: async () => {
      closeSockets()
      await Promise.all([...[standard, enterprise, files].map(stopListening), users.finishSends()])
      users.close()
    },
  }
}
