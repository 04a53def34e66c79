// Creates the services for mail. The mailbox opens when somebody signs in, and closes when they sign out.

import { getLogger } from '#main/foundation/logger.ts'
import { drainDraftWrites } from '#main/mail/mailbox/drafts/draft-requests.ts'
import { createMailService, type MailService } from '#main/mail/mailbox/mail-service.ts'
import { findGroupPost } from '#main/mail/mailbox/reading/group-posts.ts'
import { createNetFetchProbe } from '#main/mail/ops/network/network-probe.ts'
import { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { SignatureCacheStore } from '#main/mail/sync/cache/signature-cache.ts'
import { createCloudFilesService } from '#main/mail-api/cloud-files/cloud-files-service.ts'
import { deleteAllCredentials } from '#main/mail-api/direct/runtime/credential-store.ts'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import type { NotificationService } from '#main/notifications/notification-service.ts'
import { userIdOf } from '#main/session/auth-context.ts'
import type { Power } from '#platform/system/power.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { launchIncrementalOauth } from '../account/incremental-oauth.ts'
import { askToReopenMailbox } from '../lifecycle/lost-mailbox-question.ts'
import type { Step } from '../lifecycle/steps.ts'
import { installBodyContextMenu } from '../menus/body-menu.ts'
import { installInlineAttachmentHandler } from '../schemes/attachment-scheme.ts'
import { buildAddAccountFunnelResult } from '../telemetry/add-account-events.ts'
import { BootTelemetry } from '../telemetry/boot-telemetry.ts'
import type { Core } from './core.ts'
import type { SessionServices } from './session.ts'

const BYTES_PER_MIB = 1024 * 1024

const log = getLogger('main')

/**
 * Nothing is opened while this function runs. It wires the services and returns lists of named
 * steps for start, sign-in, sign-out and quit, and the mailbox opens only when the step from
 * `open` runs.
 */
export const createMail = (
  core: Core,
  { sessionRestored }: SessionServices,
  notificationService: Pick<NotificationService, 'notifySendFailed'>,
) => {
  const { appWindows, auth, config, environment, keychain, launch, sendToAllWindows, userInfo } = core
  const emailApi = createEmailApiService({ auth, environment, keychain })
  const attachmentCache = new AttachmentDiskCache({ baseDir: launch.facts.userDataFolder })
  // Some callbacks below use `reopen` and `appWindows` long after this call. `reopen` is a `const`
  // declared further down, so a callback that reached it while `createMailService` is still
  // running would throw.
  const mailService = createMailService({
    emailApi,
    signatureCache: new SignatureCacheStore(launch.facts.userDataFolder),
    attachmentCache,
    config,
    sendToRenderers: sendToAllWindows,
    // A function rather than a plain object, so the type of the environment is read when the
    // options are asked for and not once at creation.
    getDatabaseOptions: () => ({
      baseDir: launch.facts.userDataFolder,
      logsDir: launch.facts.logsFolder,
      environmentType: environment.environmentType,
    }),
    addingSurroundings: {
      environment,
      openExternal: core.shell.openAddress,
      launchIncrementalOauth,
      buildAddAccountFunnelResult,
    },
    bootProbe: createNetFetchProbe(() => environment.getProbeUrl()),
    onBootTransportStall: BootTelemetry.transportStall,
    isSendByDraftRevisionEnabled: () => userInfo.isSendByDraftRevisionEnabled(),
    notifySendFailed: notice => notificationService.notifySendFailed(notice),
    storeDrafts: reason => appWindows.flushDrafts(reason),
    // Nobody waits for this attempt. The `catch` logs a refusal by the user, which would otherwise
    // be an unhandled rejection.
    onDatabaseLost: userId => void reopen(userId).catch(reportLostDatabase),
    fakesInvitationAnswers: !launch.facts.isPackaged && process.env.VEDOVUD_DEV_FAKE_RSVP === '1',
  })
  // Set once by `closeForQuit` and never reset. `open` and `reopen` read it, so that neither opens
  // a mailbox again after the quit has begun to close it.
  let isQuitting = false

  const open = async (userId: string): Promise<void> => {
    // The session of the last run can be restored after the quit has closed the mailbox.
    if (isQuitting) return log.info('[App] openMailbox skipped reason:quitting')
    // The cache and the direct connections are bound to the user before the mailbox opens.
    // `signOut` undoes all three.
    attachmentCache.openForUser(userId)
    emailApi.startNativeMail(userId, launch.facts.userDataFolder)
    // A first failure is not final: it is logged, and the user is asked whether to try again. The
    // step fails only when `reopen` rejects, which happens when the user declines.
    await mailService.openForUser(userId).catch(error => {
      reportLostDatabase(error)
      return reopen(userId)
    })
  }

  /** Resolves when the mail is available again. Rejects when the user does not want to try again. */
  const reopen = async (userId: string): Promise<void> => {
    // Each failed attempt leads back to the question, so the user can try as often as they like. A
    // refusal ends the loop and reaches the `throw` below it.
    while (await askToReopenMailbox(appWindows.showMessageBox)) {
      const session = auth.getSession()
      // The question can stay on the screen for a long time. If the user has signed out meanwhile,
      // or another one has signed in, there is no mailbox to reopen for `userId`, and the promise
      // resolves without one.
      if (isQuitting || !session || userIdOf(session) !== userId) return
      try {
        // The `await` is needed: without it a rejection would leave the function past the `catch`,
        // and the user would not be asked again.
        return await mailService.reopenForUser(userId)
      } catch (error) {
        reportLostDatabase(error)
      }
    }
    throw new Error('The mailbox stays closed')
  }

  // Ending the direct mail connections can hang on a request. The mailbox is closed at the same time: if it stayed open
  // meanwhile, it would use the next user's session.
  const signOut = async (): Promise<void> => {
    // Both calls start here, before either is awaited, so a slow logout does not hold back the
    // closing of the mailbox.
    const endings = [emailApi.logoutNativeMail(), mailService.close()]
    // Waits for both endings even if one fails, so the cache is closed only after both are over.
    // The `Promise.all` below then adds no waiting; it passes a failure on to the caller of the
    // step.
    await Promise.allSettled(endings)
    attachmentCache.close()
    await Promise.all(endings)
  }

  // Removes credentials that remain although nobody is signed in. It has to wait for the restored
  // session: before that, `getSession` may be empty for a user who is still signed in, and their
  // credentials would be deleted.
  const deleteLeftCredentials = async (): Promise<void> => {
    await sessionRestored()
    if (!auth.getSession()) await deleteAllCredentials(launch.facts.userDataFolder, keychain)
  }

  const closeForQuit = (): Promise<void> => {
    // Set before the closing starts, so that an `open` that arrives while the mailbox closes is
    // skipped.
    isQuitting = true
    return mailService.closeForQuit()
  }

  const followFocus = (isFocused: boolean): void => {
    // The user may return from a consent page whose link was lost.
    if (isFocused) mailService.pokeBindStatusPoll()
    // The poll above also runs without an open mailbox. The scheduler and the refresh of the
    // accounts need one.
    if (!mailService.isOpen()) return
    mailService.setSchedulerMode(isFocused ? 'active' : 'background')
    if (isFocused) void mailService.refreshAccountsFromServer({ reason: 'window-focus' })
  }

  // Shared by the menu of the mail body and the handler for inline attachments. The lookups ask
  // `mailService` at each call, so they follow the accounts of whoever is signed in.
  const attachmentSources = {
    attachmentCache,
    emailApi,
    getAccountPlatform: (accountId: string) => mailService.getAccountPlatform(accountId),
    findGroupPost: (messageId: string, attachmentId: string) =>
      findGroupPost(mailService.context, messageId, attachmentId),
  }

  const installBodyMenu = (window: PlatformWindow): void =>
    installBodyContextMenu(window, { ...attachmentSources, fileDialogs: core.fileDialogs })

  // The listeners belong to one window, so they are attached again for each main window that
  // opens.
  appWindows.events.on('mainOpened', window => {
    window.on('focusChanged', followFocus)
    installBodyMenu(window)
  })
  appWindows.events.on('mainShown', () => mailService.pokeBindStatusPoll())
  // Needs no `catch` for the waiting itself, because `sessionRestored` never rejects.
  void sessionRestored().then(() => mailService.markSessionRestoreComplete())

  // In `quit`, held changes are listed before the closing of the mailbox, because they must be
  // flushed while it is still open.
  return {
    services: {
      emailApi,
      mailService,
      attachmentCache,
      cloudFiles: createCloudFilesService({ auth, environment }),
    },
    installBodyMenu,
    schemes: installInlineAttachmentHandler(attachmentSources),
    drainDraftWrites: (timeoutMs: number) => drainDraftWrites(mailService.context, timeoutMs),
    gauges: () => readGauges(mailService),
    followSleep: (power: Pick<Power, 'on'>) => power.on('resume', () => mailService.catchUpWithServers()),
    start: [{ name: 'mail logins', run: deleteLeftCredentials }],
    /** Steps in `followedBy` need the user's database. */
    open: (userId: string, followedBy: readonly Step[]) => [
      { name: 'mailbox', run: () => open(userId), followedBy },
    ],
    signOut: [{ name: 'mailbox', run: signOut }],
    quit: [
      { name: 'held changes', run: () => mailService.flushHeldOps() },
      { name: 'mailbox', run: closeForQuit },
    ],
  }
}

const reportLostDatabase = (error: unknown): void => log.error('[App] The mailbox could not be opened', error)

const readGauges = (mailService: MailService) => {
  // A negative size is reported as -1. Without that case, -1 byte would round to zero and look
  // like an empty database. Otherwise the size is in whole MiB: 5,242,880 bytes give 5, and
  // 500,000 bytes give 0.
  const sizeBytes = mailService.getDbSizeBytes()
  return {
    db_size_mb: sizeBytes < 0 ? -1 : Math.round(sizeBytes / BYTES_PER_MIB),
    op_queue_depth: mailService.getOpsQueueDepth(),
    accounts: mailService.getAccountCount(),
    online: mailService.isOnline(),
  }
}
