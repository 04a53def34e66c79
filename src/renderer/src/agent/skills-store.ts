// The skills that the user can choose for the agent: those of the library, and the user's own.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import { resolveLocalizedField } from './localized-field.ts'
import { resolveIcon, type SkillIconKind } from './skill-icon-kind.ts'

type Skill = Pick<NativeAgentSkill, 'label' | 'labelI18n' | 'ownerDorovId'> &
  Readonly<{
    /** The slug of the skill. */
    id: string
    /** A description of the skill. May be empty. */
    sub: string
    icon: SkillIconKind
    /** The instructions. May be empty, in which case `getSkillPrompt` loads them. */
    prompt: string
  }>

/** A skill of the library. */
export type SkillPreset = Skill & Pick<NativeAgentSkill, 'subI18n'>

export type CustomSkill = Skill &
  Pick<NativeAgentSkill, 'enabled' | 'schedule'> &
  Readonly<{
    autoExecute: boolean
    /** Whether the skill works on mail. */
    emailSurface: boolean
  }>

/** Loads the lists when a component first needs them. */
export const useVelmoraSkills = () => {
  const store = useSkillsStore()
  store.loadOnce()
  return store
}

/** Makes the store ignore older answers. Call this after every change of a skill, and again after reverting one. */
export const bumpSkillsWriteEpoch = (): void => useSkillsStore().bumpWriteEpoch()

/** Returns the translated name of a skill, which the user need not have added. */
export const localizedSkillNameBySlug = (slug: string, displayName: string, locale: string): string => {
  const preset = useSkillsStore().presets.find(({ id }) => id === slug)
  return resolveLocalizedField(displayName, preset?.labelI18n ?? null, locale)
}

const createLists = () => ({
  presets: [] as readonly SkillPreset[],
  customSkills: [] as readonly CustomSkill[],
  loading: false,
  customSkillsLoaded: false,
  customSkillsLoadFailed: false,
})

const useSkillsStore = defineStore('agentSkills', () => {
  const user = useUserScope()
  const state = user.state(createLists)
  let writeEpoch = 0
  let hasLoad = false
  user.onSignOut(() => {
    writeEpoch++
    hasLoad = false
  })

  const refresh = async (): Promise<void> => {
    hasLoad = true
    const epoch = writeEpoch
    const isSameUser = user.fence()
    const isLatest = user.fenceLatest('load')
    state.loading = true
    state.customSkillsLoadFailed = false
    const [library, own] = await Promise.all([
      callMain(main => main.nativeAgent?.homeLibrarySkills()),
      callMain(main => main.nativeAgent?.homeSkills()),
    ])
    if (!isSameUser()) return
    state.loading = false
    if (epoch !== writeEpoch) return
    // If the library cannot be read, the answer is an empty list.
    if (library.success && library.data.length > 0) state.presets = library.data.map(toPreset)
    if (own.success) {
      state.customSkills = own.data.map(toCustomSkill)
      state.customSkillsLoaded = true
    } else if (isLatest()) state.customSkillsLoadFailed = true
  }

  return {
    ...toRefs(state),
    /** The skills that the home shows. */
    visiblePresets: computed(() => state.presets),
    railCustomSkills: computed(() => {
      const presetIds = new Set(state.presets.map(({ id }) => id))
      return state.customSkills.filter(({ id }) => !presetIds.has(id))
    }),
    refresh,
    loadOnce: (): void => void (hasLoad || refresh()),
    /** Loads the lists again if one of them is missing. */
    async loadMissing(): Promise<void> {
      const isWhole = state.presets.length > 0 && state.customSkillsLoaded && !state.customSkillsLoadFailed
      if (!isWhole && !state.loading) await refresh()
    },
    bumpWriteEpoch: (): void => void writeEpoch++,

    /** Returns the complete instructions of a skill, or an empty text if they cannot be loaded. */
    async getSkillPrompt(slug: string): Promise<string> {
      const ownerOf = (skills: readonly Skill[]) => skills.find(({ id }) => id === slug)?.ownerDorovId
      const ownerDorovId = ownerOf(state.presets) || ownerOf(state.customSkills) || null
      const answer = await callMain(main => main.nativeAgent?.homeSkillBody({ slug, ownerDorovId }))
      return answer.success ? answer.data : ''
    },
  }
})

const toSkill = ({ slug, label, labelI18n, sub, icon, prompt, ownerDorovId }: NativeAgentSkill): Skill => ({
  id: slug,
  label,
  labelI18n,
  sub: sub ?? '',
  icon: resolveIcon(slug, icon, label),
  prompt: prompt ?? '',
  ownerDorovId,
})

const toPreset = (skill: NativeAgentSkill): SkillPreset => ({ ...toSkill(skill), subI18n: skill.subI18n })

const toCustomSkill = (skill: NativeAgentSkill): CustomSkill => ({
  ...toSkill(skill),
  enabled: skill.enabled,
  autoExecute: skill.autoExecute === true,
  schedule: skill.schedule,
  emailSurface: skill.emailSurface === true,
})
