// A consent whose page the application opens itself. It completes the permissions of a mailbox, lets the application read
// the user's Google Drive again, or, as the older way to do so, adds a mailbox.

import { z } from 'zod'
import type { Answer } from '../../answers.ts'
import { htmlPage } from '../../http/html-page.ts'
import { googleDriveGrant } from '../../mail/cloud-drives.ts'
import {
  CONSENT_LIFE_MS,
  connectMailbox,
  consentPage,
  consents,
  incompleteAddresses,
  type OauthProvider,
  offeredAddresses,
} from '../../oauth/consents.ts'
import { userToken } from '../../oauth/user-token.ts'
import { type RouteRequest, route } from '../../router.ts'
import type { Caller } from '../../users.ts'

const MAIL_SCOPES = { google: 'gmail', microsoft: 'email' } as const

const DRIVE_WISH = { title: 'Connect Google Drive', text: 'read and attach the files of your sample drive' }

const Asked = z.object({
  scopes: z.string().transform(scopes => scopes.split(',')),
  /** It becomes a link on a page of this backend. */
  redirect_url: z.url({ protocol: /^vedovud$/ }),
  encrypted_dorov_id: z.string(),
  login_hint: z.string().optional(),
})

const refusalPage = (status: number, text: string): Answer => ({
  ...htmlPage('Not connected', text, []),
  status,
})

const askConsent = (request: RouteRequest, caller: Caller, provider: OauthProvider): Answer => {
  const asked = request.readQuery(Asked)
  const store = caller.reachableUsers().find(user => user.of(userToken).value === asked.encrypted_dorov_id)
  if (!store) return refusalPage(401, 'This page does not know who you are. Open it from Vedovud again.')
  if (!store.sample) return refusalPage(403, 'This is a local backend. Only IMAP mailboxes work here.')
  if (!asked.scopes.includes(MAIL_SCOPES[provider]))
    return refusalPage(400, 'This backend cannot grant that.')

  const isForDrive = provider === 'google' && asked.scopes.includes('drive')
  const isForNewMailbox = new URL(asked.redirect_url).searchParams.get('flow') === 'mail_bind'
  const addresses = () => {
    if (isForDrive) return [store.user.email]
    const incomplete = isForNewMailbox ? [] : incompleteAddresses(store, provider)
    return incomplete.length > 0 ? incomplete : offeredAddresses(store, provider, asked.login_hint)
  }
  const consent = {
    provider,
    addresses: addresses(),
    wish: isForDrive ? DRIVE_WISH : undefined,
    expiresAt: Date.now() + CONSENT_LIFE_MS,
    decide(address: string | undefined): string {
      if (address && isForDrive) store.of(googleDriveGrant).hasExpired = false
      else if (address) connectMailbox(store, provider, address)
      const link = new URL(asked.redirect_url)
      link.searchParams.set('provider', provider)
      if (address) link.searchParams.set('success', 'true')
      else link.searchParams.set('oauth_cancelled', '1')
      return link.href
    },
  }
  return consentPage(store.of(consents).ask(consent), consent)
}

export default [
  route('GET /api/oauth/google/incremental', (request, caller) => askConsent(request, caller, 'google')),
  route('GET /api/oauth/microsoft/incremental', (request, caller) =>
    askConsent(request, caller, 'microsoft'),
  ),
]
