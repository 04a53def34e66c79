// What the rail offers when a new version only waits for the user, and what a click does.

import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { openWebPage } from '#renderer/core/open-link.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast } from '#renderer/core/toasts.ts'
import type { DownloadPageEntry } from '#shared/bridge/update.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { useUpdateStatus } from '../frame/update-status.ts'

export type UpdateOffer = Readonly<{
  /** What the update needs: a restart, an administrator, or an installation by hand. */
  mode: 'ready' | 'auth' | 'reinstall'
  /** The user has cancelled the system's question for an administrator. */
  isDeclined: boolean
}>

type Entry = Exclude<DownloadPageEntry, 'menu_row'>

/** Returns what the user can do about an update, if anything. */
const findOffer = (status: UpdateStatus | undefined): UpdateOffer | undefined => {
  if (!status || status.readOnlyVolume) return undefined
  if (status.downloaded) return { mode: 'ready', isDeclined: false }
  const { authRequired, available, downloading, installing } = status
  if (!authRequired || !available || downloading || installing) return undefined
  return { mode: status.reinstallRequired ? 'reinstall' : 'auth', isDeclined: status.authDeclined }
}

/** What the window remembers of the popup, for all users of this device. */
const useUpdatePrompt = defineStore('updatePrompt', () => ({
  /** The version whose popup the user has closed. A newer one asks again. */
  closedFor: ref<string>(),
  isReported: ref(false),
}))

export const useUpdateOffer = () => {
  const { track } = useTracking()
  const prompt = useUpdatePrompt()
  const status = useUpdateStatus()
  const offer = computed(() => findOffer(status.value))
  const version = computed(() => status.value?.version)
  const reportedVersion = computed(() => version.value || 'unknown')
  const isClosed = computed(() => prompt.closedFor === reportedVersion.value)
  const isPopupVisible = computed(() => !!offer.value && !offer.value.isDeclined && !isClosed.value)

  const report = (event: string, properties: Readonly<Record<string, string | undefined>> = {}) =>
    track(event, { version: reportedVersion.value, ...properties })
  const closePopup = () => {
    prompt.closedFor = reportedVersion.value
  }
  const openDownloadPage = (entry: Entry) => void openWebPage(main => main.update?.openDownloadPage(entry))
  const download = (entry: Entry) => {
    report('update_auth_prompt_accepted', { entry })
    void callMain(main => main.update?.download())
  }

  watch(
    isPopupVisible,
    isVisible => {
      if (!isVisible || prompt.isReported) return
      prompt.isReported = true
      report('update_prompt_shown', { mode: offer.value?.mode })
    },
    { immediate: true },
  )

  // Nothing else would show the failure, as the version stays on offer. Synchronous, because both statuses can come at
  // once.
  watch(
    status,
    (present, before) => {
      const logKey = 'update.row.updateFailed'
      if (before?.installing && !present?.installing && present?.error)
        showToast({ tone: 'error', text: i18n.global.t(logKey), logKey })
    },
    { flush: 'sync' },
  )

  return {
    offer,
    version,
    isPopupVisible,
    /** The popup is closed, and a click brings it back. */
    isBubbleEnabled: computed(() => !!offer.value && isClosed.value),

    onPopupInstall() {
      const mode = offer.value?.mode
      if (mode === 'auth') return download('popup')
      if (mode === 'reinstall') {
        openDownloadPage('popup')
        return closePopup()
      }
      report('update_prompt_restart_clicked')
      void callMain(main => main.update?.install())
    },
    onPopupClose() {
      report('update_prompt_dismissed', { mode: offer.value?.mode })
      closePopup()
    },
    onBadgeClick() {
      if (offer.value?.isDeclined)
        return offer.value.mode === 'reinstall' ? openDownloadPage('badge') : download('badge')
      if (!isClosed.value) return
      prompt.closedFor = undefined
      report('update_prompt_reopened')
    },
  }
}
