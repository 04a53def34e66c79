// Consents whose page the application opens in the browser. They complete the permissions of a mailbox or
// renew the access to Google Drive. Older applications also add mailboxes this way.

import { z } from 'zod'
import { connectService } from '../../agent/connectors.ts'
import type { Answer } from '../../answers.ts'
import {
  CONSENT_LIFE_MS,
  connectMailbox,
  consentPage,
  consents,
  incompleteAddresses,
  OAUTH_PROVIDERS,
  type OauthProvider,
  offeredAddresses,
} from '../../oauth/consents.ts'
import { answerSampleUser, OpenedPage, refusalPage, returnLink } from '../../oauth/opened-page.ts'
import { type RouteRequest, route } from '../../router.ts'
import type { Caller } from '../../users.ts'

const MAIL_SCOPES = { google: 'gmail', microsoft: 'email' } as const

const DRIVE_PURPOSE = {
  title: 'Connect Google Drive',
  text: 'read and attach the files of your sample drive',
}

/**
 * The text gmail,drive becomes two scopes. The parts are not trimmed, so a name must follow its
 * comma directly.
 */
const Asked = OpenedPage.extend({
  scopes: z.string().transform(scopes => scopes.split(',')),
  login_hint: z.string().optional(),
})

const askConsent = (request: RouteRequest, caller: Caller, provider: OauthProvider): Answer => {
  const asked = request.readQuery(Asked)
  return answerSampleUser(caller, asked, store => {
    // The mail scope is required even for Drive: a Google request with drive alone is refused.
    if (!asked.scopes.includes(MAIL_SCOPES[provider]))
      return refusalPage(400, 'This backend cannot grant that.')

    const isForDrive = provider === 'google' && asked.scopes.includes('drive')
    // The query of the return address tells what the consent is for: flow=mail_bind there marks
    // the adding of a mailbox.
    const isForNewMailbox = new URL(asked.redirect_url).searchParams.get('flow') === 'mail_bind'
    // Drive offers the user's own address. Otherwise mailboxes with incomplete permissions come
    // first, and the general offer with its hint serves when there are none or when a new mailbox
    // is wanted.
    const addresses = () => {
      if (isForDrive) return [store.user.email]
      const incomplete = isForNewMailbox ? [] : incompleteAddresses(store, provider)
      return incomplete.length > 0 ? incomplete : offeredAddresses(store, provider, asked.login_hint)
    }
    const consent = {
      providerName: OAUTH_PROVIDERS[provider].name,
      addresses: addresses(),
      purpose: isForDrive ? DRIVE_PURPOSE : undefined,
      expiresAt: Date.now() + CONSENT_LIFE_MS,
      // Drive takes precedence: a request for gmail,drive connects Drive and adds no mailbox.
      // Declining connects nothing and still gives a return link.
      decide(address: string | undefined): string {
        if (address && isForDrive) connectService(store, 'google_drive')
        else if (address) connectMailbox(store, provider, address)
        return returnLink(asked, provider, address !== undefined)
      },
    }
    return consentPage(store.of(consents).ask(consent), consent)
  })
}

export default [
  route('GET /api/oauth/google/incremental', (request, caller) => askConsent(request, caller, 'google')),
  route('GET /api/oauth/microsoft/incremental', (request, caller) =>
    askConsent(request, caller, 'microsoft'),
  ),
]
