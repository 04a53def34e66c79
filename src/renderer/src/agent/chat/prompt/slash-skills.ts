// What the menu behind "/" offers: the skills of the library, the user's own, and the composer's commands.

import { computed, toRef } from 'vue'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { resolveLocalizedField } from '../../localized-field.ts'
import { type CustomSkill, type SkillPreset, useVelmoraSkills } from '../../skills-store.ts'
import type { SkillCommand, SlashCommand } from './composer-state.ts'

export const useSlashCommands = () => {
  const skills = useVelmoraSkills()

  return {
    /** In the language of the UI. */
    commands: computed((): readonly SlashCommand[] => {
      const own = skills.railCustomSkills.filter(({ enabled }) => enabled)
      return [
        ...skills.presets.map(toPresetCommand),
        ...own.filter(({ emailSurface }) => emailSurface).map(toOwnCommand),
        ...own.filter(({ emailSurface }) => !emailSurface).map(toOwnCommand),
        {
          action: 'command',
          name: 'new',
          label: i18n.global.t('agent.composer.slash.new'),
          sub: i18n.global.t('agent.composer.slash.newHint'),
        },
      ]
    }),
    isLoading: toRef(skills, 'loading'),

    /** Each time the menu opens. */
    loadSlashSkills: skills.loadMissing,
  }
}

const toCommand = ({ id, label, labelI18n, prompt }: SkillPreset | CustomSkill) =>
  ({
    action: 'skill',
    name: id,
    slug: id,
    label: resolveLocalizedField(label, labelI18n, uiLocale()),
    prompt,
  }) as const

const toPresetCommand = (skill: SkillPreset): SkillCommand => ({
  ...toCommand(skill),
  sub: resolveLocalizedField(skill.sub, skill.subI18n, uiLocale()),
  preset: true,
  group: 'email',
})

const toOwnCommand = (skill: CustomSkill): SkillCommand => ({
  ...toCommand(skill),
  sub: skill.sub || i18n.global.t('agent.composer.slash.ownSkill'),
  preset: false,
  group: skill.emailSurface ? 'email' : 'other',
})
