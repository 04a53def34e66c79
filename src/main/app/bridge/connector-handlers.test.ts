/*
 * Tests how a connector's address is built and when it is opened, with a fake shell that collects
 * the pages. The session id and the token reader are variables that the test replaces between
 * calls, to play a failing token request and a change of user.
 */
import { expect, test } from 'vitest'
import { createNativeAgentConnectorsService } from '#main/agent/connectors.ts'
import { dataOf } from '#tests/support/mailbox/open-mail-calls.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { connectorHandlers } from './connector-handlers.ts'

test('a connector opens in the browser with the user in its address, or without when nobody can say who that is', async () => {
  let sessionId = 'one'
  // The plus sign is deliberate: unescaped in a query it would be read back as a space, so finding
  // 'to+ken' again shows that the token was encoded.
  let readToken = async () => 'to+ken'
  const auth = { getSessionId: () => sessionId }
  const environment = {
    getURL: (path: string) => `https://www.viriroro.example${path}`,
    deepLinkScheme: 'vedovud' as const,
  }
  const pages: string[] = []
  const { connectorsOpenOAuth } = connectorHandlers({
    auth,
    environment,
    emailApi: { getEncryptedDorovId: () => readToken() },
    shell: { openAddress: async address => void pages.push(address) },
    nativeAgentConnectorsService: createNativeAgentConnectorsService({ auth, environment }),
  })
  const open = (oauthUrl: string) => connectorsOpenOAuth(WINDOW, { oauthUrl })
  expect(await open('')).toMatchObject({ error: { message: 'missing oauthUrl' } })
  // An address of another origin is refused, and no page is added for it.
  expect(await open('https://elsewhere.example/api/oauth/notes')).toMatchObject({ success: false })
  // The address already has a `redirect_url`, which must be replaced, while `a=1` must stay.
  await dataOf(open('/api/oauth/notes?a=1&redirect_url=elsewhere'))
  readToken = () => Promise.reject(new Error('offline'))
  await dataOf(open('/api/oauth/notes'))
  const queries = pages.map(page => Object.fromEntries(new URL(page).searchParams))
  const redirect_url = `vedovud://oauth/redirect?url=${encodeURIComponent(environment.getURL('/api/ai_inbox/mailbox_list'))}`
  // The second page has no token, because reading it failed, but it was opened all the same.
  expect(queries).toEqual([{ a: '1', redirect_url, encrypted_dorov_id: 'to+ken' }, { redirect_url }])

  // The session changes while the token is being read, which is the moment that the handler must
  // notice.
  readToken = async () => {
    sessionId = 'two'
    return 'of the last user'
  }
  expect(await open('/api/oauth/notes')).toMatchObject({ success: false })
  // Still the two pages from before, so the call with the changed session opened nothing.
  expect(pages).toHaveLength(2)
})
