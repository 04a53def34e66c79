// What all handlers of the `mail` namespace share.

import { t } from '#main/foundation/translations.ts'
import { isUnwritable } from '#main/mail/database/unwritable.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { textOf } from '#shared/outside-values.ts'
import type { FileUpload } from '#shared/types/compose.ts'
import { answer } from '../envelope.ts'
import { logFailedCall } from '../log-failed-call.ts'
import { type KnownWorks, makeHandlers, type WorksOf } from '../make-handlers.ts'

export type MailServices = Readonly<{ emailApi: EmailApiService; mailService: MailService }>

/** Does a handler's work once the mailbox is open: a window can ask before it has even begun to open. */
export const answerMail = <Result>(
  mailService: MailService,
  operation: string,
  work: () => Result,
  details?: string,
) =>
  answer(async () => {
    try {
      await mailService.waitForOpening()
      return await work()
    } catch (error) {
      logFailedCall('mail', operation, error, details)
      if (!isUnwritable(error)) throw error
      // The composer shows it as it is, and the database has only English words for it.
      const folder = appFacts.userDataFolder
      throw new Error(t('main.launcher.folderNotWritable', { folder }), { cause: error })
    }
  })

/** The same for a table of handlers. `describe` tells the log about a failed request. */
export const answerMailCalls = <Works extends WorksOf<'mail'>>(
  mailService: MailService,
  works: KnownWorks<'mail', Works>,
  describe?: (request: never) => string,
) =>
  makeHandlers<'mail', Works>(works, (operation, work, request) =>
    answerMail(mailService, operation, work, describe?.(request as never)),
  )

export const requireBoolean = (value: unknown): boolean => {
  if (typeof value !== 'boolean') throw new Error('invalid_args')
  return value
}

export const requireList = <Item>(value: readonly Item[] | undefined): readonly Item[] => {
  if (!Array.isArray(value)) throw new Error('invalid_args')
  return value
}

/** For an argument that must be text and not empty. */
export const requireText = (value: unknown): string => {
  if (typeof value !== 'string' || value === '') throw new Error('invalid_args')
  return value
}

export const readUpload = (file: FileUpload) => {
  const fileBytes = file?.fileBytes instanceof ArrayBuffer ? new Uint8Array(file.fileBytes) : file?.fileBytes
  if (!(fileBytes instanceof Uint8Array)) throw new Error('invalid_args')
  return { filename: textOf(file.filename), mimeType: textOf(file.mimeType), fileBytes }
}

/** A window names an account by its id only. The address comes from the registry. */
export const requireAccount = (
  mailService: MailService,
  accountId: unknown,
): Readonly<{ accountId: string; accountEmail: string }> => {
  const id = requireText(accountId)
  const accountEmail = mailService.getAccountEmail(id)
  if (accountEmail === null) throw new Error('account_not_registered')
  return { accountId: id, accountEmail }
}
