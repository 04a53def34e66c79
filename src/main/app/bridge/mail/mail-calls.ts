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

/** Runs a handler's work once the mailbox is open, because a window can ask before that. */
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
      // The composer shows this message, and the database has only an English one.
      const folder = appFacts.userDataFolder
      throw new Error(t('main.launcher.folderNotWritable', { folder }), { cause: error })
    }
  })

/** Does the same for a table of handlers. `describe` describes a failed request for the log. */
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

/** Throws unless the argument is a text that is not empty. */
export const requireText = (value: unknown): string => {
  if (typeof value !== 'string' || value === '') throw new Error('invalid_args')
  return value
}

export const readUpload = (file: FileUpload) => {
  const fileBytes = file?.fileBytes instanceof ArrayBuffer ? new Uint8Array(file.fileBytes) : file?.fileBytes
  if (!(fileBytes instanceof Uint8Array)) throw new Error('invalid_args')
  return { filename: textOf(file.filename), mimeType: textOf(file.mimeType), fileBytes }
}

/** Finds the account by its id. The address comes from the registry, and never from a window. */
export const requireAccount = (
  mailService: MailService,
  accountId: unknown,
): Readonly<{ accountId: string; accountEmail: string }> => {
  const id = requireText(accountId)
  const accountEmail = mailService.getAccountEmail(id)
  if (accountEmail === null) throw new Error('account_not_registered')
  return { accountId: id, accountEmail }
}
