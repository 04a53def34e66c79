// Replaces a version that is ready to install (staged) by a newer one. The older version stays ready while the newer
// one downloads.

import { offeredVersion } from './shown-status.ts'
import type { UpdateContext } from './update-context.ts'

/** Gives up the newer version. The one that was staged before is ready again. */
export const abandonRestage = (updates: UpdateContext): void => {
  const { state } = updates
  cancelDownload(updates)
  state.isRestaging = false
  Object.assign(state.status, {
    available: true,
    downloading: false,
    downloaded: true,
    progress: 100,
    version: offeredVersion(state),
  })
}

export const cancelDownload = ({ state }: UpdateContext): void => {
  state.download?.cancel()
  state.download = undefined
  state.status.downloading = false
  state.status.progress = 0
  state.progressMilestone = 0
}
