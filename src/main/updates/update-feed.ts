// Where new versions are found, and what the maker's server hears of this installation when it is asked.

import { randomUUID } from 'node:crypto'
import { HttpHeaders, socketHeaders } from '#main/foundation/http/headers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { FeedProvider, UpdateFile } from '#platform/updater/updater-types.ts'
import type { UpdateContext } from './update-context.ts'

const PROBE_TIMEOUT_MS = 15_000

const log = getLogger('main')

/** Another address for each token, so that a cache between us and the server cannot repeat an old error. */
export class CacheBustingGenericProvider implements FeedProvider {
  readonly url: string
  readonly #readToken: () => string | undefined

  constructor(url: string, readToken: () => string | undefined) {
    this.url = url
    this.#readToken = readToken
  }

  resolveFiles(files: readonly UpdateFile[]): readonly UpdateFile[] {
    const token = this.#readToken()
    return token ? files.map(file => ({ ...file, url: applyCacheBust(file.url, token) })) : files
  }
}

const applyCacheBust = (address: string, token: string): string => {
  const url = new URL(address)
  url.searchParams.set('cb', token)
  return url.href
}

/** Address and session belong together: the user may have signed in at another endpoint since the last check. */
export const refreshFeed = (updates: UpdateContext): void => {
  const { environment, state, updater } = updates
  updater.setFeed(new CacheBustingGenericProvider(environment.getUpdateURL(), () => state.cacheBustToken))
  updater.requestHeaders = buildHeaders(updates)
}

/** Only the maker's own people may leave the build's channel. A failed look-up moves nobody. */
export const resolveDogfoodGate = async ({ isDogfood, state }: UpdateContext): Promise<void> => {
  const isActive = await isDogfood().catch(() => false)
  if (isActive !== state.isDogfood) log.info('[Updater] Dogfood gate changed', { active: isActive })
  state.isDogfood = isActive
}

export const channelOf = ({ config, environment, state }: UpdateContext): string =>
  (state.isDogfood && config.getUpdateChannel()) || environment.channelName

const buildHeaders = (updates: UpdateContext): Readonly<Record<string, string>> => {
  const { auth, clock, config, environment } = updates
  const sessionId = auth.getSessionId()
  const identity = {
    clientId: config.clientId || 'unknown',
    requestId: randomUUID(),
    timestampS: Math.floor(clock.now() / 1000),
  }
  return {
    ...socketHeaders(identity),
    [HttpHeaders.CHANNEL]: channelOf(updates),
    [HttpHeaders.BUILD_TIME]: String(environment.buildTime),
    ...(sessionId && { Cookie: `session_id=${sessionId}` }),
  }
}

/** The newest version there is. Asks for nothing else, so that no download can begin by the way. */
export const probeFeedVersion = async (updates: UpdateContext): Promise<string | undefined> => {
  const { environment, sendRequest } = updates
  const address = `${environment.getUpdateURL().replace(/\/+$/, '')}/${environment.channelName}.yml`
  try {
    const response = await sendRequest(address, {
      headers: buildHeaders(updates),
      signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
    })
    const text = await response.text()
    return response.status === 200 ? /^version:\s*['"]?([\w.+-]+)/m.exec(text)?.[1] : undefined
  } catch (error) {
    log.warn('[Updater] Feed probe failed', { reason: error })
    return undefined
  }
}
