import { listenToMain } from './bridge.ts'

/**
 * For whatever asks the user before it drops what they have written: so does the end of the application, or of a window
 * beside the main one. Ends with the calling scope.
 */
export const askBeforeQuit = (wouldLoseWords: () => boolean): void => {
  listenToMain(main => main.app?.registerQuitDraftFlush(() => !wouldLoseWords()))
}
