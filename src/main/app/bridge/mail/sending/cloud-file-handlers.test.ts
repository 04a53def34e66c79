/*
 * Runs cloud file calls along the whole path: from the page's API through a memory host and the
 * registrar to the handlers, and on to a local backend. The tests change the backend's state or
 * the session id, then look at the answers and at the addresses that would have been opened. Those
 * addresses are collected in `pages`, so no browser is needed to follow the consent.
 */
import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import { json } from '#local-backend/answers.ts'
import { googleDriveGrant } from '#local-backend/mail/cloud-drives.ts'
import { createCloudFilesService } from '#main/mail-api/cloud-files/cloud-files-service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { answerConsent } from '#tests/support/bind-mailbox.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { answerPageCalls } from '../../registrar.ts'
import { cloudFileHandlers } from './cloud-file-handlers.ts'

/**
 * Builds a separate backend, session and list of pages on each call, so the tests share no state.
 */
const openWorld = async () => {
  const { api, auth, backend, environment } = await openMailApi()
  // The id sits in an object because getSessionId reads it anew on each call. A test can thus
  // switch the user while a request is still running.
  const session = { id: auth.getSessionId() as string | null }
  const pages: string[] = []
  const services = {
    cloudFiles: createCloudFilesService({ auth, environment }),
    auth: { getSessionId: () => session.id },
    emailApi: api,
    environment: { ...environment, deepLinkScheme: 'vedovud' as const },
    shell: { openAddress: async (address: string) => void pages.push(address) },
  }
  const silent = () => {}
  const log = { debug: silent, info: silent, warn: silent, error: silent }
  const calls = answerPageCalls({ cloudFiles: cloudFileHandlers(services) }, {}, log)
  // An empty object can serve as the window, because the cloud file handlers ignore that argument.
  const { host } = createMemoryHost(async (channel, args) => calls.call({} as PlatformWindow, channel, args))
  return { backend, pages, session, cloudFiles: createPageApi(host).cloudFiles }
}

test('a list whose consent has expired says so, and works again after the consent page', async () => {
  const { backend, cloudFiles, pages } = await openWorld()
  // The expiry is set in the backend's own store, so the error below has to travel through the
  // service and the bridge to reach the page.
  backend.store.of(googleDriveGrant).hasExpired = true
  expect(await cloudFiles.listGoogleDrive({})).toEqual({
    success: false,
    error: { message: 'Google no longer lets Vedovud read this drive', code: 'gdrive_reauth_required' },
  })
  // Success here means only that the consent page was opened. The grant stays expired until that
  // page is answered.
  expect(await cloudFiles.startGoogleDriveReauth()).toEqual({ success: true, data: true })
  expect(new URL(pages[0] ?? '').searchParams.get('scopes')).toBe('gmail,drive_readonly,drive')
  // A refusal must leave the list failing. Renewing it takes a second start, whose address is
  // therefore `pages[1]`.
  await answerConsent(pages[0] ?? '', 'Deny')
  expect(await cloudFiles.listGoogleDrive({})).toMatchObject({ success: false })
  await cloudFiles.startGoogleDriveReauth()
  // Consent ends in a redirect to the app's own scheme, the deepLinkScheme set in openWorld.
  expect((await answerConsent(pages[1] ?? '', 'Allow')).href).toMatch(/^vedovud:\/\/oauth\/redirect\?url=/)
  expect(await cloudFiles.listGoogleDrive({})).toMatchObject({ success: true })
})

test('no consent page opens without the token of the user who is signed in', async () => {
  const { backend, cloudFiles, pages, session } = await openWorld()
  const tools = 'GET /api/personalization/get_installed_custom_tools'
  // First case: the backend answers this request without a token, so the start has to fail.
  backend.faults.plan(tools, { answer: json({ status: 0 }) })
  expect(await cloudFiles.startGoogleDriveReauth()).toMatchObject({ success: false })
  const held = Promise.withResolvers<void>()
  // Second case: the answer is held back so that the session can change while the start is
  // waiting. The order matters: if the answer were released before the id changed, the call could
  // finish for the first user.
  backend.faults.plan(tools, { heldUntil: held.promise })
  const late = cloudFiles.startGoogleDriveReauth()
  session.id = 'of the next user'
  held.resolve()
  expect(await late).toMatchObject({ success: false })
  // Checked after both attempts, so neither of them may have opened a page.
  expect(pages).toEqual([])
})
