// Chooses the message that the user sees when a conversation with the agent fails.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { refusalText } from '#shared/agent/refusal-text.ts'
import { AgentServerError } from '../api-envelope.ts'
import { QevError, type QevErrorReason } from '../sandbox/qev-error.ts'

/**
 * The interface translates errorKey and fills in errorParams, so both must match a text that
 * exists there.
 */
type ShownError = Readonly<{ errorKey: string; errorParams?: Readonly<Record<string, string>> }>

const NOT_SIGNED_IN = -5
const QUOTA_EXCEEDED = -7

/**
 * The Record type makes the compiler demand an entry for each QevErrorReason, so a new reason
 * cannot be left without a message.
 */
const SESSION_ERRORS: Readonly<Record<QevErrorReason, string>> = {
  agent_offline: 'selectedAgentOffline',
  gateway_setup_required: 'ostrevelSetup',
  local_update_required: 'localComputerUpdate',
  timeout: 'timeout',
  tls: 'tls',
  auth: 'auth',
  proxy_auth: 'proxyAuth',
  network: 'network',
  server: 'server',
  rejected: 'askRejected',
  closed: 'generic',
  unknown: 'generic',
}

/**
 * These codes arrive as free text, unlike the reasons above, so errorKeyOfCode has to expect words
 * that are not listed.
 */
const FRAME_ERRORS: Readonly<Record<string, string>> = {
  vedovud_gateway_setup_required: 'ostrevelSetup',
  vedovud_agent_offline: 'selectedAgentOffline',
  vedovud_local_update_required: 'localComputerUpdate',
  vedovud_agent_tools_unavailable: 'localToolsUnavailable',
  vedovud_agent_execution_failed: 'selectedAgentFailed',
}

const keyOf = (name: string): string => `agent.chat.error.${name}`

/** Returns the key for an error that the agent itself reports. */
export const errorKeyOfCode = (code: string | undefined): string =>
  keyOf((code !== undefined && Object.hasOwn(FRAME_ERRORS, code) && FRAME_ERRORS[code]) || 'agent')

/** Describes why a start has failed. `host` is the address of the agent. */
export const describeForUser = (error: unknown, host: string): ShownError => {
  if (error instanceof AgentServerError) return describeRefusal(error)
  if (error instanceof QevError) {
    const errorKey = keyOf(SESSION_ERRORS[error.reason])
    // The tls message names the host, so this reason alone carries a parameter.
    return error.reason === 'tls' ? { errorKey, errorParams: { host } } : { errorKey }
  }
  return { errorKey: keyOf(error instanceof VURaziError ? nameOfRequestError(error) : 'generic') }
}

const describeRefusal = ({ status, serverMessage }: AgentServerError): ShownError => {
  // Decided before the server's text is read, so -5 with 'not logged in' gives auth and does not
  // show that text.
  if (status === NOT_SIGNED_IN) return { errorKey: keyOf('auth') }
  const otherwise = status === QUOTA_EXCEEDED ? 'quotaExceeded' : 'requestFailed'
  // The fallback goes in as a bare name, but the returned key is already complete and must not
  // pass through keyOf again. With -7 and no text the result is quotaExceeded, while 'Buy more.'
  // comes back as serverReason with the text as a parameter.
  const { key, params } = refusalText(serverMessage, otherwise)
  return params ? { errorKey: key, errorParams: params } : { errorKey: key }
}

/**
 * A missing status becomes 0, which fails the comparisons below and ends as requestFailed. For
 * example, 403 gives auth, 503 gives server and 404 gives requestFailed.
 */
const nameOfRequestError = ({ errorCode, status = 0 }: VURaziError): string => {
  switch (errorCode) {
    case 'ConnectionTimeout':
      return 'timeout'
    case 'NetworkError':
      return 'network'
    case 'NetworkOffline':
      return 'offline'
    case 'HttpStatusError':
      if (status === 401 || status === 403) return 'auth'
      if (status === 429) return 'rateLimited'
      return status >= 500 ? 'server' : 'requestFailed'
  }
}
