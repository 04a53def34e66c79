/*
 * Follows a request for more rights from the handler to the browser and back. A mailbox first
 * loses two permissions, the handler opens consent pages that are collected instead of shown, and
 * one page is then answered so that the mailbox regains them.
 */
import { expect, test } from 'vitest'
import { missingPermissions } from '#local-backend/mail/accounts.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { answerConsent } from '#tests/support/bind-mailbox.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { calendarHandlers } from './calendar-handlers.ts'

test('the browser asks for what a mailbox lacks, and the mailbox then has it', async () => {
  const { api, auth, backend, environment, mail } = await openMailApi()
  const { accountId } = mail.of('outlook')
  backend.store.of(missingPermissions).set(accountId, ['calendar', 'contacts'])
  const readPermissions = async () => {
    const account = (await api.listAccounts()).find(({ id }) => id === accountId)
    return [account?.hasCalendarScope, account?.hasContactsScope]
  }
  expect(await readPermissions()).toEqual([false, false])

  const pages: URL[] = []
  const { startConnect } = calendarHandlers({
    auth,
    emailApi: api,
    environment: { ...environment, deepLinkScheme: 'vedovud' },
    shell: { openAddress: async address => void pages.push(new URL(address)) },
  })
  // Takes unknown, because the handler accepts a bare platform name as well as an object.
  const start = (request: unknown) =>
    startConnect({} as PlatformWindow, request as Parameters<typeof startConnect>[1])
  // Without scopes the usual ones of the platform are asked for; given scopes replace them.
  for (const [request, scopes] of [
    ['google', 'gmail,calendar'],
    [{ platform: 'outlook', missingScopes: [] }, 'email,calendar'],
    [{ platform: 'outlook', scopes: 'email,contacts' }, 'email,contacts'],
  ] as const) {
    expect(await start(request)).toEqual({ success: true, data: true })
    expect(pages.at(-1)?.searchParams.get('scopes')).toBe(scopes)
  }
  for (const request of ['imap', { platform: 'imap' }])
    expect(await start(request)).toMatchObject({ error: { message: 'unknown platform:imap' } })
  // Three pages for five requests: both imap requests were refused before the browser was opened.
  expect(pages.map(({ pathname }) => pathname)).toEqual([
    '/api/oauth/google/incremental',
    '/api/oauth/microsoft/incremental',
    '/api/oauth/microsoft/incremental',
  ])

  // The second page is the Outlook one with the usual scopes.
  await answerConsent(String(pages[1]), 'Allow')
  expect(await readPermissions()).toEqual([true, true])
  expect(mail.all).toHaveLength(3)
})
