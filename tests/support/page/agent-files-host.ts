// Reads and downloads files of the agent in the running application's window, without a card to click.

import { createPinia, setActivePinia } from 'pinia'
import { downloadAgentFile } from '#renderer/agent/files/download-file.ts'
import { fetchAgentFileBytes } from '#renderer/agent/files/fetch-file.ts'
import { initI18n } from '#renderer/core/i18n/i18n.ts'
import { useAppToast } from '#renderer/core/toasts.ts'

setActivePinia(createPinia())

Object.assign(window, {
  agentFilesHost: {
    isReady: initI18n(),
    fetchAgentFileBytes,
    downloadAgentFile,
    toastTexts: () => useAppToast().toasts.value.map(({ text }) => text),
  },
})
