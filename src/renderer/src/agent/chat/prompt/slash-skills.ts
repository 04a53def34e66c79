// The menu behind "/", with the skills of the library, the user's own skills, and the composer's commands.

import { computed, type Ref, ref, toRef, watch } from 'vue'
import { whenUserIsBack } from '#renderer/composables/user-back.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { resolveLocalizedField } from '../../localized-field.ts'
import { type CustomSkill, type SkillPreset, useVelmoraSkills } from '../../skills-store.ts'
import type { SkillCommand, SlashCommand } from './composer-state.ts'

export const useSlashMenu = (text: Readonly<Ref<string>>) => {
  const { commands, isLoading, loadSlashSkills } = useSlashCommands()
  const { refresh } = useVelmoraSkills()
  /** The user has pressed Escape. The menu stays closed until the text is empty. */
  const isClosed = ref(false)
  const isOpen = computed(() => !isClosed.value && text.value.startsWith('/') && !text.value.includes('\n'))
  watch(isOpen, opened => opened && loadSlashSkills())
  whenUserIsBack(() => void refresh())
  watch(text, value => {
    if (value === '') isClosed.value = false
  })

  return {
    commands,
    isOpen,
    close(): void {
      isClosed.value = true
    },
    /** Whether the text may name a skill that has not loaded yet. Sending it would send a single odd word. */
    mayNameSkill: (): boolean => isOpen.value && isLoading.value && !/\s/.test(text.value),
  }
}

export const useSlashCommands = () => {
  const skills = useVelmoraSkills()

  return {
    /** The labels are in the language of the UI. */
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

    /** Called each time the menu opens. */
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
