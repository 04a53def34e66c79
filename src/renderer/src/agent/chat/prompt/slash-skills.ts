// What the menu behind "/" offers: the skills of the library, the user's own, and the composer's commands.

import { computed, shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { SkillCommand, SlashCommand } from './composer-state.ts'

export const useSlashCommands = () => {
  const skills = shallowRef<readonly SkillCommand[]>([])
  let [isLoading, isLoaded] = [false, false]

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

    /** Each time the menu opens. What could not be read is read again then. */
    async loadSlashSkills(): Promise<void> {
      if (isLoaded || isLoading) return
      isLoading = true
      const [library, own] = await Promise.all([
        callMain(main => main.nativeAgent?.homeLibrarySkills()),
        callMain(main => main.nativeAgent?.homeSkills()),
      ])
      isLoading = false
      if (!library.success && !own.success) return
      const presets = library.success ? library.data : []
      // A library that cannot be read comes as an empty one.
      isLoaded = presets.length > 0 && own.success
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
