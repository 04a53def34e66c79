import { listenToMain } from './bridge.ts'
import type { UserScope } from './user-scope.ts'

/**
 * For whatever asks the user before it drops what they have written: so does the end of the application, or of a window
 * beside the main one. Ends with the calling scope.
 */
export const askBeforeQuit = (wouldLoseWords: () => boolean): void => {
  listenToMain(main => main.app?.registerQuitDraftFlush(() => !wouldLoseWords()))
}

/** For uploads that can outlast their screens. Call it while a store is set up; it answers how to add one. */
export const askBeforeQuitCutsUploads = ({
  onSignOut,
}: Pick<UserScope, 'onSignOut'>): ((upload: Promise<unknown>) => void) => {
  const uploads = new Set<Promise<unknown>>()
  onSignOut(() => uploads.clear())
  askBeforeQuit(() => uploads.size > 0)
  return upload => {
    uploads.add(upload)
    void upload.finally(() => uploads.delete(upload))
  }
}
