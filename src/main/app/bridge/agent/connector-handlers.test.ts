/*
 * Runs the connector handlers with the real connectors service and checks what leaves the app. The
 * first test collects the pages that would open in the browser and looks at their query. The
 * second lets a local backend refuse a key and compares the answer to the window with the written
 * log.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { createNativeAgentConnectorsService } from '#main/agent/connectors.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { connectorHandlers } from './connector-handlers.ts'

test('a connector opens in the browser with the user in its address, or without if the user is unknown', async () => {
  // The session and the token reader are variables read through closures, so the test can change
  // them while the same handlers stay in use.
  let sessionId = 'one'
  let readToken = async () => 'to+ken'
  const auth = { getSessionId: () => sessionId }
  const environment = {
    getURL: (path: string) => `https://www.viriroro.example${path}`,
    deepLinkScheme: 'vedovud' as const,
  }
  // Stands in for the browser: each opened address is added here.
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
  // An address on another host is refused, and the count at the end shows that no page was opened
  // for it.
  expect(await open('https://elsewhere.example/api/oauth/notes')).toMatchObject({ success: false })
  // The address brings its own redirect_url, which must be replaced and not kept beside the new
  // one.
  await dataOf(open('/api/oauth/notes?a=1&redirect_url=elsewhere'))
  // From here the token cannot be read, but the page still has to open.
  readToken = () => Promise.reject(new Error('offline'))
  await dataOf(open('/api/oauth/notes'))
  // Reading the parameters decodes them, so a plus sign that survives shows that the token was
  // encoded properly.
  const queries = pages.map(page => Object.fromEntries(new URL(page).searchParams))
  const redirect_url = `vedovud://oauth/redirect?url=${encodeURIComponent(environment.getURL('/api/ai_inbox/mailbox_list'))}`
  expect(queries).toEqual([{ a: '1', redirect_url, encrypted_dorov_id: 'to+ken' }, { redirect_url }])

  // The session changes while the token is being read, as when another user signs in. The token
  // then belongs to the previous user and must not reach the browser.
  readToken = async () => {
    sessionId = 'two'
    return 'of the last user'
  }
  expect(await open('/api/oauth/notes')).toMatchObject({ success: false })
  // Still the two pages from before, so the last call opened nothing.
  expect(pages).toHaveLength(2)
})

test('a server that repeats a part of a refused key is quoted to the user, but not in the log', async () => {
  const readLog = captureLog()
  const { api, auth, backend, environment } = await openMailApi({ messagesPerMailbox: 0 })
  const { connectorsConnectLight } = connectorHandlers({
    auth,
    environment: { ...environment, deepLinkScheme: 'vedovud' },
    emailApi: api,
    shell: { openAddress: async () => {} },
    nativeAgentConnectorsService: createNativeAgentConnectorsService({ auth, environment }),
  })
  const message = 'No account has the key sk_live_51H8xQ...'
  // The refusal repeats the beginning of the key, which is what the log must not show.
  backend.faults.plan('POST /api/oauth/{connector}/connect', { answer: json({ detail: message }, 422) })
  const credentials = { api_key: 'sk_live_51H8xQ2eZvKYlo' }
  // The user sees the server's message in full.
  expect(await connectorsConnectLight(WINDOW, { connector: 'stripe', credentials })).toEqual({
    success: false,
    error: { message },
  })
  const log = await readLog()
  // The start of the message has to be there, or the next check would also pass with an empty log.
  expect(log).toContain('No account has the key')
  expect(log).not.toContain('51H8xQ')
})
