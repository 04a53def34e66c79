import { expect, test } from 'vitest'
import type { MailTranslationService } from '#main/ai/mail-translation.ts'
import type { MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { translationHandlers } from './translation-handlers.ts'

test.each(['closed', 'crashed', 'reloading'] as const)(
  'a window whose page is %s ends only its own translations',
  async ending => {
    const cancelled: string[] = []
    const mailTranslation = { start() {}, cancel: (reqId: string) => void cancelled.push(reqId) }
    const { translateStart } = translationHandlers({
      mailTranslation: mailTranslation as unknown as MailTranslationService,
    })
    const [own, other] = [createTestWindow(), createTestWindow()]
    const request = (reqId: string) => ({ reqId }) as MailTranslateRequest
    await translateStart(own.window, request('reader'))
    await translateStart(own.window, request('composer'))
    await translateStart(other.window, request('other'))
    // A crash is emitted with two further arguments, the other endings with none.
    if (ending === 'crashed') own.emit(ending, 'killed', 9)
    else own.emit(ending)
    // 'other' must be missing from the list. The ids come in the order in which they were started,
    // because the handlers keep them in a Set.
    expect(cancelled).toEqual(['reader', 'composer'])
  },
)
