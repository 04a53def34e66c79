import { envProvider } from '../env-provider.ts'
import { resolveUserTimeZone } from '../time-zone.ts'

/** The headers by which the backend recognises this application. Sockets and the updater use them too. */
export const HttpHeaders = {
  APP_ID: 'VX-App-Id',
  BUILD_TIME: 'VX-Build-Time',
  CHANNEL: 'VX-Channel',
  CLIENT_CAPABILITIES: 'VX-Client-Capabilities',
  CLIENT_ID: 'VX-Client-Id',
  REQUEST_ID: 'VX-Request-Id',
  ROUTE_IDENTIFIER: 'x-route-identifier',
  TIMESTAMP: 'VX-Timestamp',
  TIMEZONE: 'VX-Timezone',
  VERSION: 'VX-Version',
} as const

/** The value of `ROUTE_IDENTIFIER`, by which the gateway chooses the route of a request. */
export const CLOUDFLARE_ROUTE_IDENTIFIER = 'vedovud-desktop'
const CLIENT_CAPABILITIES = 'native-pass'

export type RequestIdentity = Readonly<{ clientId: string; requestId: string; timestampS: number }>

/** The headers of a socket. All other requests have these and more. */
export const socketHeaders = ({ clientId, requestId, timestampS }: RequestIdentity) => ({
  'User-Agent': envProvider.getUserAgent(),
  [HttpHeaders.APP_ID]: envProvider.appId,
  [HttpHeaders.CLIENT_ID]: clientId,
  [HttpHeaders.VERSION]: envProvider.appVersion,
  [HttpHeaders.CHANNEL]: envProvider.channelName,
  [HttpHeaders.REQUEST_ID]: requestId,
  [HttpHeaders.TIMESTAMP]: String(timestampS),
  [HttpHeaders.ROUTE_IDENTIFIER]: CLOUDFLARE_ROUTE_IDENTIFIER,
})

export const standardHeaders = (identity: RequestIdentity) => {
  const timeZone = resolveUserTimeZone()
  return {
    ...socketHeaders(identity),
    [HttpHeaders.CLIENT_CAPABILITIES]: CLIENT_CAPABILITIES,
    ...(timeZone && { [HttpHeaders.TIMEZONE]: timeZone }),
  }
}
