import { EventEmitter } from 'node:events'
import { type ChildProcessEnd, readProcessEnd } from './child-processes.ts'
import { type Browser, type BrowserOptions, startBrowser } from './start-browser.ts'

/** A browser that is starting. This takes long and needs nothing of this process, which can go on loading. */
export type BrowserLaunch = Readonly<{
  browser: Promise<Browser>
  /** Whether it marks misspelled words in English only. */
  checksOnlyEnglish: boolean
  onProcessEnded(listener: (end: ChildProcessEnd) => void): () => void
}>

export const launchBrowser = (
  userDataFolder: string,
  options: Omit<BrowserOptions, 'onLine'>,
): BrowserLaunch => {
  const events = new EventEmitter<{ processEnded: [end: ChildProcessEnd] }>()
  const browser = startBrowser(userDataFolder, {
    ...options,
    onLine: line => {
      const end = readProcessEnd(line)
      if (end) events.emit('processEnded', end)
    },
  })
  // A caller that awaits it later still gets the failure.
  browser.catch(() => undefined)
  return {
    browser,
    checksOnlyEnglish: options.spellCheckerLanguages?.join() === 'en-US',
    onProcessEnded(listener) {
      events.on('processEnded', listener)
      return () => void events.off('processEnded', listener)
    },
  }
}
