// What the menu behind "/" offers: the skills of the library, the user's own, and the composer's commands.

import { useEventBus } from '@vueuse/core'
import { computed, readonly, ref, shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { SkillCommand, SlashCommand } from './composer-state.ts'

const skillChanges = useEventBus<void>('agentSkillChanges')

/** The user has got another skill. */
export const announceSkillChange = (): void => skillChanges.emit()

export const useSlashCommands = () => {
  const skills = shallowRef<readonly SkillCommand[]>([])
  const isLoading = ref(false)
  let isCurrent = false
  skillChanges.on(() => {
    isCurrent = false
  })

  return {
    /** In the language of the UI. */
    commands: computed((): readonly SlashCommand[] => [
      ...skills.value.map(inUiLanguage),
      {
        action: 'command',
        name: 'new',
        label: i18n.global.t('agent.composer.slash.new'),
        sub: i18n.global.t('agent.composer.slash.newHint'),
      },
    ]),
    isLoading: readonly(isLoading),

    /** Each time the menu opens. What could not be read is read again then. */
    async loadSlashSkills(): Promise<void> {
      if (isLoading.value || isCurrent) return
      isLoading.value = true
      isCurrent = true
      const [library, own] = await Promise.all([
        callMain(main => main.nativeAgent?.homeLibrarySkills()),
        callMain(main => main.nativeAgent?.homeSkills()),
      ])
      isLoading.value = false
      const presets = library.success ? library.data : []
      // A library that cannot be read comes as an empty one.
      if (presets.length === 0 || !own.success) isCurrent = false
      if (!library.success && !own.success) return
      skills.value = listSkills(presets, own.success ? own.data : [])
    },
  }
}

const listSkills = (
  presets: readonly NativeAgentSkill[],
  own: readonly NativeAgentSkill[],
): readonly SkillCommand[] => {
  const presetSlugs = new Set(presets.map(({ slug }) => slug))
  const offered = own.filter(({ enabled, slug }) => enabled && !presetSlugs.has(slug))
  return [
    ...presets,
    ...offered.filter(({ emailSurface }) => emailSurface),
    ...offered.filter(({ emailSurface }) => !emailSurface),
  ].map(toCommand)
}

const toCommand = (skill: NativeAgentSkill): SkillCommand => {
  const { slug, label, labelI18n, sub, subI18n, preset, emailSurface, prompt, ownerDorovId } = skill
  return {
    action: 'skill',
    name: slug,
    slug,
    label,
    labelI18n,
    sub: sub ?? '',
    subI18n,
    preset,
    group: preset || emailSurface ? 'email' : 'other',
    prompt: prompt ?? '',
    ownerDorovId,
  }
}

const inUiLanguage = (skill: SkillCommand): SkillCommand => {
  const { label, labelI18n, sub, subI18n, preset } = skill
  const locale = uiLocale()
  return {
    ...skill,
    label: labelI18n?.[locale] ?? label,
    sub: subI18n?.[locale] ?? (sub || (preset ? '' : i18n.global.t('agent.composer.slash.ownSkill'))),
  }
}
