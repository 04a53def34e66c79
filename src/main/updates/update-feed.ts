// Tells the updater where to find new versions, and which headers to send with its requests.

import { randomUUID } from 'node:crypto'
import { HttpHeaders, socketHeaders } from '#main/foundation/http/headers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { FeedProvider, UpdateFile } from '#platform/updater/updater-types.ts'
import type { UpdateContext } from './update-context.ts'

const PROBE_TIMEOUT_MS = 15_000

const log = getLogger('main')

/** Gives the files new addresses for each token, so that a cache on the way cannot repeat an old error. */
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

/** Sets the address and the session together: the user may have signed in at another endpoint since the last check. */
export const refreshFeed = (updates: UpdateContext): void => {
  const { environment, state, updater } = updates
  updater.setFeed(new CacheBustingGenericProvider(environment.getUpdateURL(), () => state.cacheBustToken))
  updater.requestHeaders = buildHeaders(updates)
}

/**
 * Finds out whether the user works on this product: only then may they leave the build's channel. Counts as no if that
 * cannot be found out.
 */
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

/** Reads the newest available version. Does not ask the updater, which could begin a download. */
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
