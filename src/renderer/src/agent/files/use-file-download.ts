/*
 * Tracks a download by remembering the requested file object, so the button shows progress only
 * while that same object is the open file.
 */
import { computed, shallowRef } from 'vue'
import {
  type DownloadedFile,
  type DownloadSurface,
  downloadAgentFile,
  isAgentFileDownloaded,
} from './download-file.ts'

/** The state of a button that saves the open file. */
export const useFileDownload = (file: () => DownloadedFile | null, surface: DownloadSurface) => {
  const downloading = shallowRef<DownloadedFile | null>(null)
  const isDownloading = computed(() => downloading.value !== null && downloading.value === file())
  return {
    isDownloading,
    isDownloaded: computed(() => {
      const shown = file()
      return shown !== null && isAgentFileDownloaded(shown)
    }),

    async download(): Promise<void> {
      const wanted = file()
      if (!wanted || isDownloading.value) return
      downloading.value = wanted
      await downloadAgentFile(wanted, surface)
      // The user may have started the download of another file during the wait, and that one must
      // stay marked as running.
      if (downloading.value === wanted) downloading.value = null
    },
  }
}
