// Opens the window on the screen where this user last was on this device.

import { until } from '@vueuse/core'
import { type Ref, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { messageOf } from '#shared/outside-values.ts'

/** The modes that are remembered. The others come and go by themselves. */
const REMEMBERED_MODES = ['catch', 'mail', 'calendar', 'brain'] as const satisfies readonly ShellMode[]

const log = getLogger('Shell')

export const useLastMode = (activeMode: Ref<ShellMode>) => {
  const roster = useAccountsStore()

  const readMode = (): ShellMode => {
    const stored = roster.userId && localStorage.getItem(keyOf(roster.userId))
    return REMEMBERED_MODES.find(mode => mode === stored) ?? 'mail'
  }

  const storeMode = (mode: ShellMode): void => {
    if (!roster.userId || !REMEMBERED_MODES.some(remembered => remembered === mode)) return
    try {
      localStorage.setItem(keyOf(roster.userId), mode)
    } catch (error) {
      log.warn(`[Shell] mode not stored reason:${messageOf(error)}`)
    }
  }

  let hasMoved = false
  watch(
    activeMode,
    mode => {
      hasMoved = true
      storeMode(mode)
    },
    { flush: 'sync' },
  )

  const restore = async (): Promise<void> => {
    // If the session cannot be read, the user stays unknown.
    await until(() => roster.userId !== null || roster.accountsInitialized).toBe(true)
    if (!hasMoved) activeMode.value = readMode()
  }

  return { readMode, restored: restore() }
}

const keyOf = (userId: string): string => `vedovud.shell.mode:${userId}`
