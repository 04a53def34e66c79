/*
 * Tests the feedback handlers against stub services that read one mutable world object at every
 * call. A test changes the session, windows or accounts there between calls and sees the handlers
 * follow. Submissions are collected in an array instead of being sent. The user data folder is a
 * real temporary one, because the size of the mail database is read from disk.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { FeedbackParams } from '#main/diagnostics/upload/feedback.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import type { Session } from '#main/session/auth-context.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { Account } from '#shared/types/account.ts'
import type { FeedbackSubmission } from '#shared/types/feedback.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { feedbackHandlers } from './feedback-handlers.ts'

const ADA = { sessionId: 'of Ada', dorovId: '', email: 'ada@x.example' } as Session
const REPORT = { content: 'It is slow.', includeLogs: true } as FeedbackSubmission

const openHandlers = () => {
  const userDataPath = temporaryFolder()
  const world = {
    session: ADA as Session | null,
    isDogfood: true,
    windows: [] as readonly PlatformWindow[],
    accounts: [] as readonly Account[],
    cacheDir: null as string | null,
    checkpoint: async () => {},
  }
  const submitted: [params: FeedbackParams, tokenProvider: TokenProvider][] = []
  // Each stub reads world inside a function. Copying its values here would hide the changes that a
  // test makes later.
  const handlers = feedbackHandlers({
    windows: () => world.windows,
    auth: { getSession: () => world.session },
    userInfo: {
      getUserCenterInfo: async () => null,
      refresh: async () => ({ isDogfood: world.isDogfood }) as UserCenterInfo,
    },
    mailService: {
      listKnownAccounts: () => world.accounts,
      opsQueueSummary: () => ({ pending: 2, dead: 1 }),
      getCacheDir: () => world.cacheDir,
      checkpointActiveCache: () => world.checkpoint(),
    },
    environment: { userDataPath },
    async submitFeedback(...call) {
      submitted.push(call)
      return { success: true, logs: 'attached' }
    },
  })
  const { window } = createTestWindow()
  const send = (report = REPORT) => handlers.submit(window, report)
  return { ...handlers, world, userDataPath, submitted, send }
}

test('the picture shows the window in use', async () => {
  const { world, captureScreenshot } = openHandlers()
  expect(await captureScreenshot()).toBeNull()
  // The picture is plain text, so that the decoded answer tells which window was captured.
  const show = (content: string, isFocused: boolean) => ({
    ...createTestWindow().window,
    isFocused: () => isFocused,
    capturePage: async () => Buffer.from(content),
  })
  const read = async () => Buffer.from((await captureScreenshot()) ?? '', 'base64').toString()
  // No window has the focus, so the first one is taken.
  world.windows = [show('first', false)]
  expect(await read()).toBe('first')
  // The focused window wins although it is second in the list.
  world.windows = [show('first', false), show('in use', true)]
  expect(await read()).toBe('in use')
  // A failed capture gives null, the same answer as having no window.
  const capturePage = () => Promise.reject(new Error('The page has drawn nothing'))
  world.windows = [{ ...show('', true), capturePage }]
  expect(await captureScreenshot()).toBeNull()
})

test('the accounts are described without their addresses', async () => {
  const { world, userDataPath, getMailContext } = openHandlers()
  const opsQueue = { pending: 2, dead: 1 }
  // Without a cache folder, neither its path nor a database size is expected.
  expect(await getMailContext()).toEqual({ accountCount: 0, providers: {}, anonAccountIds: [], opsQueue })

  // The ids contain the address and differ in their index, so the test can check both that the
  // address is hidden and that the accounts stay distinct.
  world.accounts = ['gmail', 'gmail', ''].map(
    (platform, index) => ({ id: `${index}-ada@x.example`, email: 'ada@x.example', platform }) as Account,
  )
  world.cacheDir = join(userDataPath, 'cache', ADA.email)
  mkdirSync(world.cacheDir, { recursive: true })
  // Four characters make the four bytes expected as cacheDbBytes.
  writeFileSync(join(world.cacheDir, 'offline-mail.db'), 'mail')
  const context = await getMailContext()
  expect(context).toMatchObject({ accountCount: 3, providers: { gmail: 2, unknown: 1 }, cacheDbBytes: 4 })
  // A set drops duplicates, so a length of three proves three different hashes.
  expect(new Set(context?.anonAccountIds)).toHaveLength(3)
  expect(context?.cacheDir).toMatch(/cache.[0-9a-f]{12}$/)
  expect(JSON.stringify(context)).not.toContain('x.example')
})

test('only people who work on the product send their database, and nobody who is signed out sends anything', async () => {
  const { world, userDataPath, submitted, send } = openHandlers()
  let checkpoints = 0
  world.checkpoint = async () => void checkpoints++
  await send()
  expect(submitted[0]?.[0]).toEqual({
    ...REPORT,
    cacheRootDir: join(userDataPath, 'cache'),
    activeUserId: ADA.email,
  })
  world.isDogfood = false
  // A page could add these fields to its submission. They have to be replaced before the upload.
  const demands = { cacheRootDir: '/home/eve', activeUserId: 'eve' }
  await send({ ...REPORT, ...demands })
  // The count is still 1 from the first submission, so no checkpoint was made for this one.
  expect([submitted[1]?.[0], checkpoints]).toEqual([REPORT, 1])

  // Somebody else has signed in while the logs were being packed.
  const ofAda = submitted[1]?.[1]
  expect(ofAda?.getSessionId()).toBe('of Ada')
  // This is a new session object, and the token provider of the earlier submission must stop
  // giving out an id.
  world.session = { ...ADA, sessionId: 'of Eve' }
  expect(ofAda?.getSessionId()).toBeNull()

  world.session = null
  expect(await send()).toEqual({ success: false, error: 'not_logged_in' })
  // The checkpoint fails before the upload starts, so its message is returned and the count of
  // submissions below stays at two.
  Object.assign(world, { session: ADA, isDogfood: true, checkpoint: () => Promise.reject(new Error('busy')) })
  expect(await send()).toEqual({ success: false, error: 'busy' })
  expect(submitted).toHaveLength(2)
})
