import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Log } from '#shared/types/log.ts'

type OauthDependencies = Readonly<{
  emailApi: Readonly<{ getEncryptedDorovId(): Promise<string> }>
  openExternal: (address: string) => Promise<void>
  logger: Pick<Log, 'info' | 'warn'>
}>

type OauthRequest = Readonly<{
  baseUrl: string
  params: Readonly<Record<string, string>>
  /** The beginning of the caller's log lines, such as "[Calendar]". */
  logTag: string
  action: string
  logContext?: Readonly<Record<string, string>>
}>

/** Returns the application's link to which a consent page leads at its end. */
export const oauthReturnAddress = (environment: Pick<EnvProvider, 'getURL' | 'deepLinkScheme'>): string => {
  const listAddress = encodeURIComponent(environment.getURL('/api/ai_inbox/mailbox_list'))
  return `${environment.deepLinkScheme}://oauth/redirect?url=${listAddress}`
}

/**
 * Asks the user in the system browser for further permissions. They may not be signed in there, or as somebody else, so
 * the address tells the backend who asks.
 */
export const launchIncrementalOauth = async (
  { emailApi, openExternal, logger }: OauthDependencies,
  { baseUrl, params, logTag, action, logContext = {} }: OauthRequest,
): Promise<void> => {
  const context = Object.entries(logContext).map(([key, value]) => ` ${key}:${value}`)
  const note = (words: string) => `${logTag} ${action} ${words}${context.join('')}`
  let userToken: string
  try {
    userToken = await emailApi.getEncryptedDorovId()
  } catch (error) {
    const reason = safeMessageOf(error)
    logger.warn(note(`encrypted_dorov_id_fetch_failed token_attached:false reason:${reason}`))
    throw error
  }
  const query = new URLSearchParams({ ...params, encrypted_dorov_id: userToken })
  logger.info(note('opening_browser token_attached:true'))
  await openExternal(`${baseUrl}?${query}`)
}
