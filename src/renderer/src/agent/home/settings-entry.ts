// Opens the agent's settings over the home, either with its own buttons or because another screen wants to show a skill.

import { nextTick, ref, type ShallowRef, watch } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

type SettingsDialog = Readonly<{
  /** Runs the step once it loses no unsaved changes. */
  leave: (step: () => void) => void
  revealSkill: (rowKey: string) => void
}>

export const useSettingsEntry = ({
  dialog,
  isActive,
}: Readonly<{ dialog: Readonly<ShallowRef<SettingsDialog | null>>; isActive: () => boolean }>) => {
  const shell = useNativeAgentShellStore()
  const settingsMode = ref<'categories' | 'skills' | null>(null)

  const showSkill = async (rowKey: string): Promise<void> => {
    settingsMode.value = 'skills'
    track('agent_skills_settings_opened', { source: 'skill_install' })
    await nextTick()
    dialog.value?.revealSkill(rowKey)
  }

  const handleRequest = async (rowKey: string): Promise<void> => {
    shell.pendingSkillsManager = null
    // When the dialog becomes visible again, it first withdraws its earlier questions.
    await nextTick()
    if (settingsMode.value === 'categories') dialog.value?.leave(() => void showSkill(rowKey))
    else await showSkill(rowKey)
  }
  watch(
    () => (isActive() ? shell.pendingSkillsManager : null),
    rowKey => {
      if (rowKey !== null) void handleRequest(rowKey)
    },
    { immediate: true },
  )

  return { settingsMode }
}
