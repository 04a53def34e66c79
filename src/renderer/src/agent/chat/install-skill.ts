// Adds a skill that the agent has delivered to the user's own skills, or saves its file.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, shallowReactive, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ToastTone } from '#renderer/core/toasts.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { ProducedFile } from '../cards/delivered-file.ts'
import { type DownloadedFile, downloadAgentFile, isAgentFileDownloaded } from '../files/download-file.ts'
import { findRosterFile } from '../files/roster.ts'
import { bumpSkillsWriteEpoch, useVelmoraSkills } from '../skills-store.ts'
import type { ChatContext, SkillActions } from './chat-context.ts'

export const createSkillActions = (
  { projectId, inputs, blocks }: Pick<ChatContext, 'projectId' | 'inputs' | 'blocks'>,
  /** Adding a skill opens the skills manager, which would replace a rule that is being edited. */
  isEditingRule: () => boolean,
): SkillActions => {
  const shell = useNativeAgentShellStore()
  const skillInstallStates = shallowReactive(new Map<string, 'installing' | 'installed'>())
  const canInstallSkills = computed(() => !isEditingRule())
  const isSameUser = shell.fence()
  const showNotice = (tone: ToastTone, text: string, logKey: string): void => {
    if (isSameUser()) shell.showToast({ tone, text, logKey })
  }
  let isOpen = true
  tryOnScopeDispose(() => {
    isOpen = false
  })

  /** The deliveries of each skill that existed when the user added it, by the name of its file. */
  const addedDeliveries = new Map<string, readonly string[]>()
  const deliveriesOf = (name: string): readonly string[] =>
    blocks.value.flatMap(block =>
      block.type === 'turn-files' && block.files.some(file => file.name === name) ? [block.key] : [],
    )
  /** Older messages, which are loaded above, contain no newer deliveries. */
  const isDeliveredAgain = (name: string, added: readonly string[]): boolean => {
    const deliveries = deliveriesOf(name)
    return deliveries.length > added.length && deliveries.at(-1) !== added.at(-1)
  }
  // A skill that the agent delivers again has changed, and the new version can be added too.
  watch(blocks, () => {
    for (const [name, added] of addedDeliveries)
      if (skillInstallStates.get(name) === 'installed' && isDeliveredAgain(name, added))
        skillInstallStates.delete(name)
  })

  /** The shell lists the files of the conversation on the agent's own screen, which need not be this one. */
  const targetOf = (file: ProducedFile): DownloadedFile => {
    const isListed = projectId.value !== null && shell.chatProjectId === projectId.value
    const listed = isListed ? findRosterFile(shell.chatFiles, file) : undefined
    return omitUndefined({
      name: file.name,
      path: listed?.path || file.path,
      projectId: projectId.value ?? undefined,
      downloadUrl: listed?.downloadUrl,
    })
  }

  return {
    skillInstallStates,
    canInstallSkills,

    async installSkill(file) {
      const { name } = file
      const { path } = targetOf(file)
      if (!canInstallSkills.value || !path || skillInstallStates.get(name) === 'installing') return
      skillInstallStates.set(name, 'installing')
      addedDeliveries.set(name, deliveriesOf(name))
      const bundle = { projectId: projectId.value ?? '', path }
      const answer = await callMain(main => main.nativeAgent?.skillInstallFromProject(bundle))
      if (!answer.success) {
        const reason = answer.error.code || 'unknown'
        track('agent_skill_card_install_failed', { reason })
        skillInstallStates.delete(name)
        const text = reason === 'gk_off' ? 'agent.skills.installGkOff' : ADD_FAILED
        return showNotice('error', i18n.global.t(text, { name }), ADD_FAILED)
      }
      const { slug, outcome, enabled, warning } = answer.data
      track('agent_skill_card_install_succeeded', { outcome })
      skillInstallStates.set(name, 'installed')
      if (!enabled || warning) showNotice('warn', i18n.global.t(SWITCHED_OFF), SWITCHED_OFF)
      bumpSkillsWriteEpoch()
      void useVelmoraSkills().refresh()
      // The user stays where they are if they have moved on, or if the chat is in a column.
      if (isOpen && inputs.active && !inputs.embedded) shell.openSkillsManagerAfterInstall(`sandbox:${slug}`)
    },

    async downloadSkill(file) {
      const outcome = await downloadAgentFile(targetOf(file), 'card')
      if (outcome === 'no_url') showNotice('error', i18n.global.t(DOWNLOAD_FAILED), DOWNLOAD_FAILED)
    },
    isSkillDownloaded: file => isAgentFileDownloaded(targetOf(file)),
  }
}

const ADD_FAILED = 'agent.skills.addSkillFailed'
const SWITCHED_OFF = 'agent.skills.installedDisabledCap'
const DOWNLOAD_FAILED = 'agent.qev.downloadFailed'
