// Receives links of the application's own schemes. The system starts the application with the link as an argument; if
// it is already running, that start hands the link over.

import type { Log } from '#shared/types/log.ts'

export type LinkListener = (link: string, origin: Readonly<{ startedTheApplication: boolean }>) => void

export type Links = Readonly<{
  /** Reads the links from the arguments of a start. */
  receive(words: readonly string[], origin: Readonly<{ startedTheApplication: boolean }>): void
  /** Sets the listener. Links that came earlier have waited for it, and each is delivered once. */
  onLink(listener: LinkListener): void
}>

/** The limit for a link, more than any system passes to a program in one argument. */
const MAXIMUM_LENGTH = 128 * 1024

export const openLinks = (schemes: readonly string[], log: Log): Links => {
  const waiting: Parameters<LinkListener>[] = []
  let deliver: LinkListener = (...link) => void waiting.push(link)
  return {
    receive: (words, origin) => {
      for (const link of words.filter(word => isLink(word, schemes))) {
        // A link can contain the code of a sign-in, so only its length is logged.
        if (link.length > MAXIMUM_LENGTH || /[\0-\x1f\x7f]/.test(link))
          log.warn('[Links] A link that is too long or holds line breaks was refused', {
            length: link.length,
          })
        else deliver(link, origin)
      }
    },
    onLink: listener => {
      deliver = listener
      for (const link of waiting.splice(0)) listener(...link)
    },
  }
}

/** Whether an argument is a link. Links must not be logged. */
const isLink = (word: string, schemes: readonly string[]): boolean =>
  schemes.some(scheme => word.toLowerCase().startsWith(`${scheme}:`))
