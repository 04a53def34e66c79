import type { BindRequest } from '#main/mail-api/accounts/oauth-bind.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { mintBindPkce } from '#main/session/bind/bind-flow.ts'
import { linkOnPage } from './sign-in-page.ts'

/** Begins to add a Gmail account, unless `request` says otherwise. */
export const startBind = async (api: EmailApiService, request: Partial<BindRequest> = {}) => {
  const { verifier, challenge } = mintBindPkce()
  const started = await api.startOauthBind({
    provider: 'google',
    scopes: 'gmail,calendar,contacts_readonly',
    codeChallenge: challenge,
    platform: 'desktop',
    clientSource: 'vedovud_desktop',
    ...request,
  })
  return { ...started, flowRef: started.flowRef ?? '', verifier }
}

/** Clicks on a consent page, and returns the link that leads back to the application. */
export const answerConsent = async (address: string, choice: 'Allow' | 'Deny'): Promise<URL> => {
  const lastPage = new URL(await linkOnPage(address, choice), address)
  return new URL(await linkOnPage(lastPage.href, 'Open Vedovud'))
}
