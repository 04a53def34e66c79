/*
 * Passes the start and the cancelling of a mail translation on to the translation service, and
 * answers with what it returns.
 */
import type { MailTranslationService } from '#main/ai/mail-translation.ts'
import { textOf } from '#shared/outside-values.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type TranslationServices = Readonly<{ mailTranslation: MailTranslationService }>

export const translationHandlers = ({ mailTranslation }: TranslationServices) =>
  ({
    translateStart: (_window, request) => answer(() => mailTranslation.start(request)),
    // Without a request, `cancel` still runs, with what textOf makes of undefined.
    translateCancel: (_window, request) => answer(() => mailTranslation.cancel(textOf(request?.reqId))),
  }) satisfies Partial<HandlersOf<'mail'>>
