// Reads the files of messages for windows, and saves and opens them.

import { existsSync } from 'node:fs'
import { type AttachmentSources, readAttachment } from '#main/app/files/attachment-bytes.ts'
import type { ImageConverter } from '#main/app/files/image-conversion.ts'
import { fetchImage } from '#main/app/files/image-fetch.ts'
import { type LaunchNeeds, launchFile } from '#main/app/files/launch-file.ts'
import { openAttachmentWith } from '#main/app/files/open-attachment-with.ts'
import { buildMenuApps, supportsOpenWith } from '#main/app/files/open-with.ts'
import { saveAttachment } from '#main/app/files/save-attachment.ts'
import type { StagedFiles } from '#main/app/files/staged-files.ts'
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { isTransientError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import { findGroupPost } from '#main/mail/mailbox/reading/group-posts.ts'
import type { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { FileDialogs } from '#platform/system/file-dialogs.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { LateFailure } from '#shared/types/mail-changes.ts'
import { answer, fail } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'
import { reportIfWindowClosed } from '../late-failure.ts'
import { answerMail, answerMailCalls, type MailServices, readUpload, requireText } from '../mail-calls.ts'

/**
 * Each path that opens a file uses launching. The dialogs are kept apart from it and are added to
 * a copy for the two calls that may ask the user something: saving a file, and opening it with a
 * chosen app.
 */
export type AttachmentServices = MailServices &
  Readonly<{
    attachmentCache: AttachmentDiskCache
    calendarApi: Pick<CalendarApiService, 'downloadAttachment'>
    imageConverter: ImageConverter
    stagedFiles: StagedFiles
    launching: LaunchNeeds
    fileDialogs: FileDialogs
  }>

const log = getLogger('main')

/**
 * Both ways of opening a file outside the app report a late failure under this one key.
 */
const OPEN_FAILED = 'mail.preview.openExternalFailed'

/**
 * Makes the handlers for one set of services. Calls that take an AttachmentRequest go through
 * answerFile, which checks the request with readRequest before the work starts, so the work can
 * rely on its fields. Saving and opening also go through reportFailedFile, since they can outlast
 * their window. The set comingFiles lives in this closure, so all windows served by these handlers
 * share it.
 */
export const attachmentHandlers = (services: AttachmentServices) => {
  const { emailApi, mailService, attachmentCache, imageConverter, stagedFiles, fileDialogs } = services
  const { launching, calendarApi } = services
  /**
   * Reads an uploaded file, and keeps a copy: the logo of a signature is needed for every message, also without a
   * network.
   */
  const readStored = async (storageUrl: string, filename?: string): Promise<Uint8Array> => {
    const { context } = mailService
    // Taken before the first wait. The context object stays the same while its userId can change,
    // so the later comparison needs the value from the start.
    const { userId } = context
    try {
      // The network comes first and the kept copy is only a fallback, so with a working connection
      // the caller gets what the server holds now.
      const bytes = await emailApi.downloadAttachmentFromStorageUrl(storageUrl, filename)
      // A file that is kept already is not written again. The write itself is not awaited, so the
      // bytes are returned without waiting for the disk.
      const isKept = await attachmentCache.entryPathIfExists('', '', storageUrl)
      // After a sign-out during the download, the cache may belong to the next user.
      if (!isKept && userId === context.userId) void attachmentCache.put('', '', storageUrl, bytes)
      return bytes
    } catch (error) {
      // Only an outage may be covered by the kept copy. A MailApiError with status 503 counts as
      // one; with status 404 it counts only if isTransientError says so, and otherwise the error
      // reaches the caller even if a copy exists.
      const isOutage = isTransientError(error) || (error instanceof MailApiError && error.status >= 500)
      const kept = isOutage ? await attachmentCache.get('', '', storageUrl) : null
      if (kept) return kept
      throw error
    }
  }

  // Puts readStored in place of the plain download, so that readAttachment also keeps uploaded
  // files and can fall back on them in an outage.
  const downloads: AttachmentSources['emailApi'] = {
    downloadAttachment: file => emailApi.downloadAttachment(file),
    downloadAttachmentFromStorageUrl: readStored,
  }
  // The two lookups ask mailService at the time of the call, so they follow its current state and
  // not the state at the start.
  const sources = {
    calendarApi,
    emailApi: downloads,
    attachmentCache,
    getAccountPlatform: (accountId: string) => mailService.getAccountPlatform(accountId),
    findGroupPost: (messageId: string, attachmentId: string) =>
      findGroupPost(mailService.context, messageId, attachmentId),
  }
  // The bytes are read before write is called, so a failed download leaves no staged file behind.
  const stage = async (file: AttachmentRequest): Promise<string> =>
    stagedFiles.write(file, await readAttachment(sources, file, 'open_external', 'openAttachment'))

  /**
   * Files that are being downloaded to be saved. Nothing is shown while a large file arrives, and people ask for it
   * again.
   */
  const comingFiles = new Set<string>()

  /** Runs the work on a file. The log contains the id of the message; a cancelled dialog is not an error. */
  const answerFile = <Result>(
    operation: string,
    file: AttachmentRequest,
    work: (file: AttachmentRequest) => Promise<Result>,
  ) =>
    answerMail(mailService, operation, () => work(readRequest(file)), `message_id:${textOf(file?.messageId)}`)

  /**
   * Runs the work on a file and reports a failure, because many people close the window before the file has arrived.
   */
  const reportFailedFile = <Result>(
    failureKey: LateFailure['logKey'],
    { window, file }: Readonly<{ window: PlatformWindow; file: AttachmentRequest }>,
    operation: string,
    work: (file: AttachmentRequest) => Promise<Result>,
  ) =>
    reportIfWindowClosed(mailService, failureKey, {
      window,
      message: { accountId: textOf(file?.accountId), emailId: textOf(file?.messageId) },
      answer: answerFile(operation, file, work),
    })

  return {
    ...answerMailCalls(mailService, {
      fetchAttachmentBytesFromStorageUrl: async (_window, file) => ({
        bytes: await readStored(textOf(file?.storageUrl), textOf(file?.filename)),
      }),
    }),

    fetchAttachmentBytes: (_window, file) =>
      answerFile('fetchAttachmentBytes', file, async wanted => ({
        bytes: await readAttachment(sources, wanted, 'preview', 'fetchAttachmentBytes'),
      })),

    // Answers with the path of the saved file. A null from the work, for a repeated request or a
    // cancelled dialog, becomes a failure with the message "cancelled".
    downloadAttachment: async (window, file) =>
      failWhenCancelled(
        await reportFailedFile(
          'agent.qev.downloadFailed',
          { window, file },
          'downloadAttachment',
          async wanted => {
            // The key is made from the checked request, whose fields readRequest puts in a fixed
            // order, so equal requests give equal text. The flag openAfter is not part of it: two
            // requests that differ only in that flag count as the same download.
            const key = JSON.stringify(wanted)
            if (comingFiles.has(key)) return null
            comingFiles.add(key)
            const reading = readAttachment(sources, wanted, 'download', 'downloadAttachment')
            // The key is removed whether the download succeeds or fails; if it stayed after a
            // failure, the file could not be requested again. It is gone before the save starts,
            // so it covers the download only.
            const bytes = await reading.finally(() => comingFiles.delete(key))
            const needs = { ...launching, fileDialogs }
            // readRequest drops openAfter, so it is read from the original request, which is known
            // to be a record by now. Only an explicit false prevents the opening; a missing value
            // counts as yes.
            const path = await saveAttachment(needs, window, wanted, bytes, file.openAfter !== false)
            return path === null ? null : { path }
          },
        ),
      ),
    openAttachmentExternally: (window, file) =>
      reportFailedFile(OPEN_FAILED, { window, file }, 'openAttachmentExternally', async wanted => {
        // The staged copy must be complete before it is launched, because the other app reads it
        // from that path.
        await launchFile(launching, await stage(wanted))
        return true as const
      }),
    openAttachmentWith: async (window, file) =>
      failWhenCancelled(
        await reportFailedFile(OPEN_FAILED, { window, file }, 'openAttachmentWith', wanted => {
          // These fields are also missing from the checked request. The app is chosen anew only if
          // choose is exactly true.
          const choice = { choose: file.choose === true, appPath: filledText(file.appPath) }
          // The staging is handed over as a function, so the download starts only when
          // openAttachmentWith calls it.
          return openAttachmentWith({ ...launching, fileDialogs }, window, choice, () => stage(wanted))
        }),
      ),
    // Needs no mailbox, so it uses the plain answer. The app bound to the extension of the file
    // name is passed along with the other known apps, and existsSync lets the menu builder check
    // paths on the disk.
    listOpenWithApps: (_window, query) =>
      answer(() => {
        const { platform, config } = launching
        const boundPath = config.getOpenWithAppForExtension(fileExtension(textOf(query?.filename)))
        const apps = buildMenuApps(config.getOpenWithApps(), boundPath, existsSync)
        return { supported: supportsOpenWith(platform), apps }
      }),

    convertImageToJpeg: (_window, picture) =>
      answer(async () => {
        const { fileBytes, filename, mimeType } = readUpload(picture)
        return { jpegBytes: await imageConverter.convert(fileBytes, filename, mimeType) }
      }),
    // The error is logged and thrown again, so that the window still gets a failed result.
    fetchSignatureImage: (_window, picture) =>
      answer(() =>
        fetchImage(picture?.url).catch((error: unknown) => {
          log.warn('[Bridge] mailFetchSignatureImage failed', { reason: error })
          throw error
        }),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}

/** Null means that the user has cancelled the dialog, or that an earlier request has opened it. */
const failWhenCancelled = <Result>(result: IpcResult<Result | null>): IpcResult<Result> => {
  if (!result.success) return result
  // Only null stands for a cancelled action. Other values, also false or an empty text, would pass
  // as a success.
  return result.data === null ? fail(new Error('cancelled')) : { success: true, data: result.data }
}

/** Checks the request. Files of events belong to no message, and neither do uploaded ones, which have no id either. */
const readRequest = (file: unknown): AttachmentRequest => {
  // Throws inside the work of answerFile, so a request that is no object is answered with a
  // failure like any other.
  if (!isRecord(file)) throw new Error('invalid_args')
  const filename = textOf(file.filename)
  // A file of an event is found by the address of the account, the event and the attachment, so
  // these three are required. The ids of account and message may be missing.
  if (isRecord(file.calendarEvent)) {
    const { accountEmail, eventId } = file.calendarEvent
    return {
      accountId: textOf(file.accountId),
      messageId: textOf(file.messageId),
      attachmentId: requireText(file.attachmentId),
      filename,
      calendarEvent: { accountEmail: requireText(accountEmail), eventId: requireText(eventId) },
    }
  }
  const storageUrl = filledText(file.storageUrl)
  // With a storage URL the three ids may be missing, since the URL is enough to find the file.
  // Without one, each of them is required.
  const readId = storageUrl ? textOf : requireText
  return {
    accountId: readId(file.accountId),
    messageId: readId(file.messageId),
    attachmentId: readId(file.attachmentId),
    filename,
    storageUrl,
  }
}
