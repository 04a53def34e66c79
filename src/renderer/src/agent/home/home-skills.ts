// The skills above the text field of the home. A skill of the library runs at once. One of the user's own skills is only
// selected, so that the user can add a request.

import { computed, nextTick, type Ref, ref } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import type { AgentPromptComposer } from '../chat/prompt/composer-state.ts'
import { resolveLocalizedField } from '../localized-field.ts'
import type { SkillIconKind } from '../skill-icon-kind.ts'
import { useVelmoraSkills } from '../skills-store.ts'
import type { HomeSubmitPayload } from './home-prompt.ts'

export type HomeSkill = Readonly<{
  id: string
  label: string
  /** A description of the skill. */
  hint: string
  icon: SkillIconKind
  prompt: string
  runsAtOnce: boolean
}>

type Host = Readonly<{
  composer: Readonly<Ref<AgentPromptComposer | null>>
  /** Removes the subject of the prompt, which has nothing to do with the skill. */
  forgetContext: () => void
  submit: (payload: HomeSubmitPayload) => void
}>

export const useHomeSkills = ({ composer, forgetContext, submit }: Host) => {
  const skills = useVelmoraSkills()
  whenServersAnswerAgain(() => void skills.loadMissing())
  const isApplying = ref(false)

  const homeSkills = computed((): readonly HomeSkill[] => {
    const locale = uiLocale()
    const presets = skills.visiblePresets.map(({ subI18n, ...skill }) => ({
      ...skill,
      sub: resolveLocalizedField(skill.sub, subI18n, locale),
      runsAtOnce: true,
    }))
    const own = skills.railCustomSkills.map(skill => ({ ...skill, runsAtOnce: false }))
    return [...presets, ...own].map(({ id, label: name, labelI18n, sub, icon, prompt, runsAtOnce }) => {
      const label = resolveLocalizedField(name, labelI18n, locale)
      return { id, label, hint: sub || label, icon, prompt, runsAtOnce }
    })
  })

  const applyHomeSkill = async ({ id: slug, label: displayName, ...skill }: HomeSkill): Promise<void> => {
    isApplying.value = true
    const bodyMd = (skill.prompt || (await skills.getSkillPrompt(slug))).trim()
    isApplying.value = false
    if (!bodyMd || !composer.value) return
    if (skill.runsAtOnce) {
      featureFunnel.start('skill_run', { surface: 'agent_home' })
      submit({
        text: '',
        displayText: i18n.global.t('agent.home.runSkill', { skill: displayName }),
        images: [],
        files: [],
        skill: { slug, displayName, bodyMd },
        dezarudDestination: null,
      })
      return
    }
    await nextTick()
    forgetContext()
    composer.value?.setSkill({ slug, displayName, bodyMd, icon: skill.icon })
    composer.value?.focus()
  }

  return { homeSkills, isApplying, applyHomeSkill }
}
