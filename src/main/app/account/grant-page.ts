import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { holdSession } from '#main/session/hold-session.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Shell } from '#platform/system/shell.ts'
import { launchIncrementalOauth, oauthReturnAddress } from './incremental-oauth.ts'

export type GrantServices = Readonly<{
  auth: TokenProvider
  emailApi: Pick<EmailApiService, 'getEncryptedDorovId'>
  environment: Pick<EnvProvider, 'getURL' | 'deepLinkScheme'>
  shell: Pick<Shell, 'openAddress'>
}>

type Grant = Readonly<{
  provider: 'google' | 'microsoft'
  /** Separated by commas. */
  scopes: string
  /** This and the next two fields are for the log, together with the scopes. */
  logTag: string
  action: string
  logContext?: Readonly<Record<string, string>>
}>

const log = getLogger('main')

/** Opens the page on which the user gives the application further permissions for a Google or Microsoft account. */
export const openGrantPage = async (
  { auth, emailApi, environment, shell }: GrantServices,
  { provider, scopes, logTag, action, logContext }: Grant,
): Promise<void> => {
  const requireSameSession = holdSession(auth)
  // The address contains the token of the user who has asked.
  const openExternal = async (address: string): Promise<void> => {
    requireSameSession()
    await shell.openAddress(address)
  }
  try {
    await launchIncrementalOauth(
      { emailApi, openExternal, logger: log },
      {
        baseUrl: environment.getURL(`/api/oauth/${provider}/incremental`),
        params: { scopes, redirect_url: oauthReturnAddress(environment) },
        logTag,
        action,
        logContext: { ...logContext, scopes },
      },
    )
  } catch (error) {
    log.warn(`${logTag} ${action} failed`, { reason: safeMessageOf(error) })
    throw error
  }
}
