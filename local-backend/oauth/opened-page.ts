// Shared by consent pages that the application opens in a browser. That browser may be signed out, or signed
// in as somebody else.

import { z } from 'zod'
import type { Answer } from '../answers.ts'
import { htmlPage } from '../http/html-page.ts'
import type { UserStore } from '../store/user-store.ts'
import type { Caller } from '../users.ts'
import { userToken } from './user-token.ts'

export const OpenedPage = z.object({
  /** Only the application's own scheme is allowed, because this becomes a link on a page of the backend. */
  redirect_url: z.url({ protocol: /^vedovud$/ }),
  /** Missing when the application could not find out. */
  encrypted_dorov_id: z.string().optional(),
})

type Asked = z.infer<typeof OpenedPage>

export const refusalPage = (status: number, text: string): Answer => ({
  ...htmlPage('Not connected', text, []),
  status,
})

/** Answers only a user with sample data, because no real service can be connected. */
export const answerSampleUser = (
  caller: Caller,
  { encrypted_dorov_id: token }: Asked,
  answer: (store: UserStore) => Answer,
): Answer => {
  const store = caller.reachableUsers().find(user => user.of(userToken).value === token)
  if (!store) return refusalPage(401, 'This page does not know who you are. Open it from Vedovud again.')
  if (!store.sample) return refusalPage(403, 'This is a local backend. Only IMAP mailboxes work here.')
  return answer(store)
}

/** Builds the link that leads back to the application. */
export const returnLink = (asked: Asked, provider: string, isAllowed: boolean): string => {
  const link = new URL(asked.redirect_url)
  link.searchParams.set('provider', provider)
  if (isAllowed) link.searchParams.set('success', 'true')
  else link.searchParams.set('oauth_cancelled', '1')
  return link.href
}
