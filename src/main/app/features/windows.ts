import { getLogger } from '#main/foundation/logger.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import type { Core } from './core.ts'

const log = getLogger('main')

/** Opens the main window when the user starts the application again, and closes all windows at the quit. */
export const createWindows = ({ appWindows, config, lifecycle }: Core) => {
  const windows = () => appWindows.all()
  lifecycle.on('activated', () => appWindows.showMain())
  lifecycle.on('sessionEnding', () => {
    log.info('[App] OS session-end confirmed')
    appWindows.prepareEnd()
  })

  return {
    services: { windows, syncWindowBackground: () => appWindows.syncBackground() },
    start: [{ name: 'translations', run: () => initMainI18n(config.getLocale(), log) }],
    quit: [
      { name: 'drafts', run: () => appWindows.flushDrafts() },
      { name: 'windows', run: () => appWindows.closeAll() },
    ],
    /**
     * Waits for the browser to end. The windows disappear early in the quit, but this runs after the services have
     * ended.
     */
    endBrowser: { name: 'browser', run: () => appWindows.end() },
  }
}
