/*
 * Loads the bytes of an agent's file and reports each failure as one error type with a reason. The
 * plain loader makes a single attempt. The other one builds on it: after a failure it looks the
 * file up in its project and tries once more, but only if the project gives a different address.
 */
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { toWebAddress } from '#shared/bridge/own-schemes.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AgentFileRecord } from '../session/types.ts'
import { readRosterFile } from './roster.ts'

export class AgentFileFetchError extends Error {
  readonly reason: 'no_url' | 'network' | 'http'
  /** Zero if there was no answer. */
  readonly status: number
  /** A new address has failed as well. */
  afterRefresh = false

  constructor(reason: AgentFileFetchError['reason'], message: string, status = 0) {
    super(`fetchFileBytes: ${message}`)
    this.name = 'AgentFileFetchError'
    this.reason = reason
    this.status = status
  }
}

export type AgentFileSource = Readonly<{
  downloadUrl: string
  name: string
  path?: string | undefined
  projectId?: string | undefined
}>

export const fetchFileBytes = async (
  downloadUrl: string,
  signal: AbortSignal | null = null,
): Promise<Uint8Array<ArrayBuffer>> => {
  const address = toAgentFileProxyUrl(downloadUrl)
  if (!address) throw new AgentFileFetchError('no_url', 'empty url')
  // Serves both the request and the reading of the body, since a connection can still break after
  // a good status.
  const failForNetwork = (error: unknown): never => {
    throw new AgentFileFetchError('network', `network ${messageOf(error)}`)
  }
  // An aborted request also ends as a "network" error. That is why the caller below checks the
  // signal and not the error.
  const answer = await fetch(toWebAddress(address), { signal }).catch(failForNetwork)
  if (!answer.ok) throw new AgentFileFetchError('http', `status:${answer.status}`, answer.status)
  return answer.bytes().catch(failForNetwork)
}

/** Loads a file. If its address has expired, it uses a new one from the project. */
export const fetchAgentFileBytes = async (
  file: AgentFileSource,
  signal: AbortSignal | null = null,
): Promise<Readonly<{ bytes: Uint8Array<ArrayBuffer>; urlRefreshed: boolean }>> => {
  try {
    return { bytes: await fetchFileBytes(file.downloadUrl, signal), urlRefreshed: false }
  } catch (error) {
    // The caller has given up, so no new address is looked up.
    if (signal?.aborted) throw error
    const freshUrl = (await findAgain(file))?.downloadUrl
    // The same address would only fail again. The first error is kept, with `afterRefresh` still
    // false.
    if (!freshUrl || freshUrl === file.downloadUrl) throw error
    return { bytes: await fetchFileBytes(freshUrl, signal).catch(markRefreshed), urlRefreshed: true }
  }
}

/**
 * Without a project or a name there is nothing to look up, and the first error stands.
 */
const findAgain = async ({ projectId, ...file }: AgentFileSource): Promise<AgentFileRecord | undefined> =>
  projectId && file.name ? readRosterFile(projectId, file) : undefined

/**
 * Marks the error and throws it on, so a caller can tell that a new address did not help either.
 */
const markRefreshed = (error: unknown): never => {
  if (error instanceof AgentFileFetchError) error.afterRefresh = true
  throw error
}
