// The language in which the assistant has to write, for a component that asks it for something.

import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { whenServersAnswerAgain } from './network-status.ts'

/** Returns a function that reads the language. It is loaded again after a start without a network. */
export const useContentLanguage = (): (() => string) => {
  const language = useAgentLanguage()
  void language.ensureLoaded()
  whenServersAnswerAgain(() => void language.ensureLoaded())
  return () => language.contentLanguage(uiLocale())
}
