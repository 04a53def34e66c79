import type { MailTranslationService } from '#main/ai/mail-translation.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { textOf } from '#shared/outside-values.ts'
import { answer } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'

export type TranslationServices = Readonly<{ mailTranslation: MailTranslationService }>

/** After these events, nobody waits for the page's requests any more. */
const PAGE_ENDINGS = ['closed', 'crashed', 'reloading'] as const

export const translationHandlers = ({ mailTranslation }: TranslationServices) => {
  const runsOfWindows = new WeakMap<PlatformWindow, Set<string>>()

  /** Cancels the runs of a page that is gone, which has no time to do that itself. */
  const followWindow = (window: PlatformWindow): Set<string> => {
    const runs = new Set<string>()
    const cancelRuns = () => {
      for (const reqId of runs) mailTranslation.cancel(reqId)
      runs.clear()
    }
    for (const ending of PAGE_ENDINGS) window.on(ending, cancelRuns)
    runsOfWindows.set(window, runs)
    return runs
  }

  return {
    translateStart: (window, request) =>
      answer(() => {
        mailTranslation.start(request)
        const runs = runsOfWindows.get(window) ?? followWindow(window)
        runs.add(request.reqId)
      }),
    translateCancel: (_window, request) => answer(() => mailTranslation.cancel(textOf(request?.reqId))),
  } satisfies Partial<HandlersOf<'mail'>>
}
