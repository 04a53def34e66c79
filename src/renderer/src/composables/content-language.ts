// The language in which the assistant is to write, for a component that asks it for something.

import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { whenServersAnswerAgain } from './network-status.ts'

/** Tells the language that the user has chosen, also after a start without a network. */
export const useContentLanguage = (): (() => string) => {
  const language = useAgentLanguage()
  void language.ensureLoaded()
  whenServersAnswerAgain(() => void language.ensureLoaded())
  return () => language.contentLanguage(uiLocale())
}
