// Reads the requests of the sign-in screen, and chooses the way of signing in.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  type LoginRequest,
  type LoginResult,
  SIGN_IN_PROVIDERS,
  type SignInProvider,
} from '#shared/types/session.ts'
import type { AuthContext } from '../auth-context.ts'
import { extractJsonBody } from '../json-answer.ts'
import { startLogin, startLoginViaSelect, startLoginWithSso } from './browser-sign-in.ts'
import { outlineOfFailure } from './log-outlines.ts'

const ENTRY_MODE_TIMEOUT_MS = 5000
const log = getLogger('main')

/** Undefined for a request that the screen cannot have meant. */
export const parseLoginRequest = (request: unknown): LoginRequest | undefined => {
  if (request === undefined || request === null) return {}
  const wanted = typeof request === 'string' ? { provider: request } : request
  if (!isRecord(wanted)) return undefined
  const { provider, email } = wanted
  if (provider !== undefined && !isSignInProvider(provider)) return undefined
  return { ...(provider && { provider }), ...(typeof email === 'string' && { email }) }
}

const isSignInProvider = (value: unknown): value is SignInProvider =>
  SIGN_IN_PROVIDERS.some(provider => provider === value)

export const startRequestedLogin = (
  context: AuthContext,
  { provider, email }: LoginRequest,
): Promise<LoginResult> => {
  if (provider === 'sso') return startLoginWithSso(context, email ?? '')
  // The screen has read the entry mode when it opened, so the stored value is up to date.
  const isUpToThePage = !provider && !email && isSelectStored(context)
  if (provider === 'web_select' || isUpToThePage) return startLoginViaSelect(context)
  return startLogin(context, provider ?? 'azure')
}

/** Returns whether the screen offers one button for the backend's page, or one for each provider. */
export const resolveLoginEntryMode = async (context: AuthContext): Promise<'select' | 'legacy'> => {
  const { environment, config } = context
  const client = new VURaziClient({ timeout: ENTRY_MODE_TIMEOUT_MS })
  try {
    await client.get(environment.getUserInfoURL())
  } catch (error) {
    log.warn('[LoginEntry] The backend could not be asked', outlineOfFailure(error))
  }
  // The network of a hotel answers with its own page until the guest has signed in there.
  const answer = client.ok && extractJsonBody(client)
  if (answer) {
    const isSelect = isRecord(answer.data) && answer.data.gk_vedovud_login_select === true
    config.setLoginEntrySelect(environment.environmentName, isSelect)
    return noteMode(isSelect, 'server')
  }
  if (client.status) log.warn('[LoginEntry] The backend gave no answer', { status: client.status })
  return noteMode(isSelectStored(context), 'cache')
}

const isSelectStored = ({ environment, config }: AuthContext): boolean =>
  config.getLoginEntrySelect(environment.environmentName)

const noteMode = (isSelect: boolean, source: 'server' | 'cache') => {
  const mode = isSelect ? 'select' : 'legacy'
  log.info('[LoginEntry] Resolved', { mode, source })
  return mode
}
