// The skills that the user can give to the agent: those of the library, and their own.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import { resolveLocalizedField } from './localized-field.ts'
import { resolveIcon, type SkillIconKind } from './skill-icon-kind.ts'

type Skill = Pick<NativeAgentSkill, 'label' | 'labelI18n' | 'ownerDorovId'> &
  Readonly<{
    /** Its slug. */
    id: string
    /** What it does; may be empty. */
    sub: string
    icon: SkillIconKind
    /** May be empty: `getSkillPrompt` reads it then. */
    prompt: string
  }>

/** From the library. */
export type SkillPreset = Skill & Pick<NativeAgentSkill, 'subI18n'>

export type CustomSkill = Skill &
  Pick<NativeAgentSkill, 'enabled' | 'schedule'> &
  Readonly<{
    autoExecute: boolean
    /** It works on mail. */
    emailSurface: boolean
  }>

/** The lists load when the first screen asks for them, and stay until `refresh`. */
export const useVelmoraSkills = () => {
  const store = useSkillsStore()
  store.loadOnce()
  return store
}

/** Whoever changes a skill calls it after the change, and again after taking it back: older answers then do not count. */
export const bumpSkillsWriteEpoch = (): void => useSkillsStore().bumpWriteEpoch()

/** Of a skill that may not be among the user's. */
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
    // A library that cannot be read comes as an empty one.
    if (library.success && library.data.length > 0) state.presets = library.data.map(toPreset)
    if (own.success) {
      state.customSkills = own.data.map(toCustomSkill)
      state.customSkillsLoaded = true
    } else if (isLatest()) state.customSkillsLoadFailed = true
  }

  return {
    ...toRefs(state),
    /** Those that the home offers. */
    visiblePresets: computed(() => state.presets),
    railCustomSkills: computed(() => {
      const presetIds = new Set(state.presets.map(({ id }) => id))
      return state.customSkills.filter(({ id }) => !presetIds.has(id))
    }),
    refresh,
    loadOnce: (): void => void (hasLoad || refresh()),
    /** Reads the lists again if one could not be read. */
    async loadMissing(): Promise<void> {
      const isWhole = state.presets.length > 0 && state.customSkillsLoaded && !state.customSkillsLoadFailed
      if (!isWhole && !state.loading) await refresh()
    },
    bumpWriteEpoch: (): void => void writeEpoch++,

    /** The whole text of a skill. Empty when it cannot be read. */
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
