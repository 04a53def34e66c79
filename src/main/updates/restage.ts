// While a version lies ready, a newer one downloads behind it. To restage is to put that one in its place.

import { offeredVersion } from './shown-status.ts'
import type { UpdateContext } from './update-context.ts'

/** The version that was staged before is ready as it was. */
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
