/*
 * Replaces the browser and the log with lists, then compares their contents after one launch that
 * gets the user's token and one that does not.
 */
import { expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { launchIncrementalOauth } from './incremental-oauth.ts'

test('the browser opens an address that names the user, or does not open at all', async () => {
  const lines: string[] = []
  const opened: string[] = []
  const launch = (getEncryptedDorovId: () => Promise<string>) =>
    launchIncrementalOauth(
      {
        emailApi: { getEncryptedDorovId },
        // The void operator drops the new length that push returns, as the dependency promises no
        // value.
        openExternal: async address => void opened.push(address),
        logger: {
          info: (...words) => void lines.push(toLogLine(...words)),
          warn: (...words) => void lines.push(toLogLine(...words)),
        },
      },
      {
        baseUrl: 'https://www.viriroro.example/api/oauth/google/incremental',
        params: { scopes: 'gmail,calendar', encrypted_dorov_id: 'forged' },
        logTag: '[Calendar]',
        action: 'connect',
        logContext: { platform: 'google', missing: 'none' },
      },
    )
  // A bare plus in a query would be read as a space, so it has to appear as %2B. The caller's
  // "forged" value loses, because the fetched token is spread last.
  await launch(async () => 'to+ken')
  // The error reaches the caller before the browser is asked, so the list below still has one
  // address.
  await expect(launch(() => Promise.reject(new Error('offline')))).rejects.toThrow('offline')
  expect(opened).toEqual([
    'https://www.viriroro.example/api/oauth/google/incremental?scopes=gmail%2Ccalendar&encrypted_dorov_id=to%2Bken',
  ])
  // Both lines tell whether a token was attached, but neither contains it.
  expect(lines).toEqual([
    '[Calendar] connect opening_browser token_attached:true platform:google missing:none',
    '[Calendar] connect encrypted_dorov_id_fetch_failed token_attached:false reason:offline platform:google missing:none',
  ])
})
