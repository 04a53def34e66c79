// Handles the feedback form: takes a picture of the window, describes the accounts without addresses and names, and
// sends the feedback to the makers.

import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { FeedbackParams } from '#main/diagnostics/upload/feedback.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { type Session, userIdOf } from '#main/session/auth-context.ts'
import type { UserInfoService } from '#main/session/profile/user-profile.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { messageOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { FeedbackMailContext, FeedbackResult } from '#shared/types/feedback.ts'
import { isDogfoodUser } from '../gates.ts'
import type { HandlersOf } from '../registrar.ts'

export type FeedbackServices = Readonly<{
  /**
   * A function, because the open windows are looked up anew for each picture.
   */
  windows: () => readonly PlatformWindow[]
  auth: Readonly<{ getSession(): Session | null }>
  userInfo: Pick<UserInfoService, 'getUserCenterInfo' | 'refresh'>
  mailService: Pick<
    MailService,
    'listKnownAccounts' | 'opsQueueSummary' | 'getCacheDir' | 'checkpointActiveCache'
  >
  environment: Readonly<{ userDataPath: string }>
  submitFeedback: (params: FeedbackParams, tokenProvider: TokenProvider) => Promise<FeedbackResult>
}>

/**
 * The folder and the user go together: a submission has both or neither.
 */
type Database = Required<Pick<FeedbackParams, 'cacheRootDir' | 'activeUserId'>>

const PICTURE = { largestWidth: 1280, quality: 80 }
/** Replaces what the page may have sent: a page must not decide which folder is read. */
const NO_DATABASE = { cacheRootDir: undefined, activeUserId: undefined }

const log = getLogger('main')

export const feedbackHandlers = (services: FeedbackServices) => {
  const { windows, auth, mailService, submitFeedback } = services
  return {
    async captureScreenshot() {
      try {
        const open = windows()
        // Without a focused window the first open one is used.
        const window = open.find(one => one.isFocused()) ?? open[0]
        if (!window || window.isClosed()) return null
        // The page gets the picture as base64 text. No window, a closed window and a failed
        // capture all give null.
        return Buffer.from(await window.capturePage(PICTURE)).toString('base64')
      } catch (error) {
        log.warn('[Bridge] captureScreenshot failed', { reason: error })
        return null
      }
    },

    async getMailContext() {
      try {
        return await describeMail(mailService)
      } catch (error) {
        log.warn(`[Bridge] ${channelOf('feedback', 'getMailContext')} failed`, { reason: error })
        return null
      }
    },

    async submit(_window, submission) {
      const session = auth.getSession()
      // Checked first, so nothing is looked up or packed for somebody who is signed out.
      if (!session) return { success: false, error: 'not_logged_in' }
      // Creating the bundle can take minutes. Its content must never be sent for the next user.
      const ofThisUser = {
        // Compares the session objects themselves. Once getSession returns another object, even
        // for the same user, the id is withheld and null is returned.
        getSessionId: () => (auth.getSession() === session ? session.sessionId : null),
      }
      try {
        // Awaited inside the try, so a failed checkpoint becomes a failure result and nothing is
        // submitted. Without logs, the user is not even looked up.
        const database = submission.includeLogs ? await settleDatabase(services, session) : NO_DATABASE
        // The database fields must be spread last. Even when they are undefined they overwrite
        // fields of the same name in the submission.
        return await submitFeedback({ ...submission, ...database }, ofThisUser)
      } catch (error) {
        log.error(`[Bridge] ${channelOf('feedback', 'submit')} failed`, error)
        return { success: false, error: messageOf(error) }
      }
    },
  } satisfies HandlersOf<'feedback'>
}

/**
 * Builds the summary from counts, hashes and sizes. The cache fields are left out entirely when
 * there is no folder or no database file.
 */
const describeMail = async (mailService: FeedbackServices['mailService']): Promise<FeedbackMailContext> => {
  const accounts = mailService.listKnownAccounts()
  // Accounts with an empty platform are counted as unknown: two of gmail and one without a
  // platform give { gmail: 2, unknown: 1 }.
  const byProvider = Object.entries(Object.groupBy(accounts, ({ platform }) => platform || 'unknown'))
  const cacheDir = mailService.getCacheDir()
  // A file that cannot be read gives null and only drops the size. An empty file still counts,
  // with a size of 0, because the test below is on the stat result.
  const database = cacheDir && (await stat(join(cacheDir, 'offline-mail.db')).catch(() => null))
  return {
    accountCount: accounts.length,
    providers: Object.fromEntries(byProvider.map(([name, ofIt = []]) => [name, ofIt.length])),
    anonAccountIds: accounts.map(({ id }) => shortHash(id) ?? ''),
    opsQueue: mailService.opsQueueSummary(),
    ...(cacheDir && { cacheDir: hideAddress(cacheDir) }),
    ...(database && { cacheDbBytes: database.size }),
  }
}

/** Replaces the name of a folder that contains the user's address. */
const hideAddress = (folder: string): string => {
  const name = basename(folder)
  return name.includes('@') ? join(dirname(folder), shortHash(name) ?? '') : folder
}

/** The database is included only for people who work on this product. */
const settleDatabase = async (
  { userInfo, mailService, environment }: FeedbackServices,
  session: Session,
): Promise<Database | typeof NO_DATABASE> => {
  // Asked before the checkpoint, so the cache of other users is left alone. A failed look-up
  // counts as no.
  if (!(await isDogfoodUser(userInfo))) return NO_DATABASE
  // Must finish before the upload is given the folder. An error here is left to submit, which then
  // sends nothing.
  await mailService.checkpointActiveCache()
  return { cacheRootDir: join(environment.userDataPath, 'cache'), activeUserId: userIdOf(session) }
}
