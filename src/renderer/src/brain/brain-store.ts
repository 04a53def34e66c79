// What the assistant has learned about the user, with the categories and skills that the user gives it. The main
// process keeps the persona and does all the work; while a screen has attached the store, the store follows its events.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  BrainRebuildPhase,
  BrainRebuildState,
  BrainRefreshState,
  CategorySnapshot,
  EmailSkill,
  InboxCategory,
  PersonaEnvelope,
} from '#shared/types/email-brain.ts'
import { askBrain, brainCalls, fixError, type RequestOf } from './brain-calls.ts'
import { useCachedCopy } from './cached-copy.ts'
import { type BrainProfile, readProfile } from './persona/brain-profile.ts'
import { parsePersonaMarkdown } from './persona/persona-markdown.ts'

type BrainState = {
  persona: PersonaEnvelope | null
  /** Milliseconds since 1970. */
  fetchedAt: number | null
  cacheLoaded: boolean
  refreshing: boolean
  /** The error of the last refresh, only where an earlier persona still shows. */
  refreshError: string | null
  rebuilding: boolean
  rebuildPhase: BrainRebuildPhase | null
  rebuildPercent: number | null
  rebuildError: string | null
}

const CATEGORIES_SECTION_ID = 'todo-classification'

const log = getLogger('Brain')

export const useEmailBrainStore = defineStore('emailBrain', () => {
  const user = useUserScope()
  const state = keepUnchangedFields(
    user.state<BrainState>(() => ({
      persona: null,
      fetchedAt: null,
      cacheLoaded: false,
      refreshing: false,
      refreshError: null,
      rebuilding: false,
      rebuildPhase: null,
      rebuildPercent: null,
      rebuildError: null,
    })),
  )
  const categories = useCachedCopy<CategorySnapshot>(user, {
    fetch: () => askBrain(brain => brain.getCategories()),
    copy: ({ categories, isDefault, defaultCategories }) => ({
      categories: copyRecords(categories),
      isDefault,
      defaultCategories: copyRecords(defaultCategories),
    }),
  })
  const skills = useCachedCopy<readonly EmailSkill[]>(user, {
    fetch: () => askBrain(brain => brain.getSkills()),
    copy: skills =>
      skills.map(skill => (skill.schedule ? { ...skill, schedule: { ...skill.schedule } } : { ...skill })),
  })
  let stopListening: readonly (() => void)[] = []

  const resolved = computed(() => resolveProfile(state.persona))
  const liveProfile = computed(() => resolved.value.profile && withoutHiddenSections(resolved.value.profile))
  const liveProfileIsStructured = computed(() => resolved.value.isStructured)

  const applyRebuild = (rebuild: BrainRebuildState | null): void => {
    state.rebuilding = rebuild?.rebuilding ?? false
    state.rebuildPhase = rebuild?.phase ?? null
    state.rebuildPercent = rebuild?.percent ?? null
    state.rebuildError = rebuild?.error ?? null
  }
  /** Makes all earlier requests about the rebuild outdated. */
  const fenceRebuild = () => user.fenceLatest('rebuild')

  const loadCached = async (): Promise<void> => {
    const isLatest = user.fenceLatest('persona')
    const isRebuildCurrent = fenceRebuild()
    const cached = await askBrain(brain => brain.getCached())
    if (!isLatest()) return
    state.persona = cached.persona
    state.fetchedAt = cached.fetchedAt
    state.cacheLoaded = true
    // While no screen was open, the store was not told how the rebuild ended.
    if (state.rebuilding && isRebuildCurrent()) applyRebuild(cached.rebuild)
  }

  /** Starts a rebuild. Rejects if that has failed; the caller then ends the rebuild that shows already. */
  const rebuild = async (): Promise<void> => {
    fenceRebuild()
    applyRebuild({ rebuilding: true, phase: 'rebuilding', percent: null, error: null })
    await askBrain(brain => brain.rebuild())
  }

  const followUpdate = async (): Promise<void> => {
    try {
      await loadCached()
    } catch (error) {
      log.warn(`[Brain] Update not read reason:${messageOf(error)}`)
    }
  }

  const detach = (): void => {
    for (const stop of stopListening) stop()
    stopListening = []
  }

  /** Follows the events of the main process, for one screen at a time. */
  const attach = (): (() => void) => {
    detach()
    stopListening = [
      user.listen(main => main.emailBrain?.onUpdated(() => void followUpdate())),
      user.listen(main =>
        main.emailBrain?.onRefreshState(({ refreshing, error }: BrainRefreshState) => {
          state.refreshing = refreshing
          state.refreshError = refreshing ? null : error
        }),
      ),
      user.listen(main =>
        main.emailBrain?.onRebuildState(pushed => {
          fenceRebuild()
          applyRebuild(pushed)
        }),
      ),
    ]
    return detach
  }

  /** Tells the agent's home that the categories have changed, since it sorts its to-dos into them. */
  const notifyHome = () => void callMain(main => main.nativeAgent?.homeRefreshTaxonomy())

  /** Follows a correction on the page of what was learned, which can concern the categories too. */
  const followCorrection = ({ sectionId }: Readonly<{ sectionId: string }>): void => {
    if (sectionId !== CATEGORIES_SECTION_ID) return
    categories.drop()
    notifyHome()
  }
  const fixItem = async (request: RequestOf<'fixItem'>): Promise<void> => {
    await brainCalls.fixItem(request)
    followCorrection(request)
  }
  const forgetItem = async (item: RequestOf<'forgetItem'>): Promise<void> => {
    await brainCalls.forgetItem(item)
    followCorrection(item)
  }

  /** Replaces the whole list and returns it as stored. */
  const saveCategories = async (request: RequestOf<'saveCategories'>): Promise<readonly InboxCategory[]> => {
    const isSameUser = user.fence()
    const saved = await askBrain(brain => brain.saveCategories(request))
    if (!isSameUser()) return saved
    const defaultCategories = categories.value.value?.defaultCategories ?? saved
    categories.write({ categories: saved, isDefault: false, defaultCategories })
    notifyHome()
    return saved
  }

  /** Rewrites a category by an instruction of the user. The server has stored it already. */
  const fixCategory = async (request: RequestOf<'fixCategory'>) => {
    const isSameUser = user.fence()
    const answer = await askBrain(brain => brain.fixCategory(request), fixError)
    if (!isSameUser()) return answer
    notifyHome()
    const snapshot = categories.value.value
    if (snapshot?.categories.some(({ id }) => id !== '' && id === request.itemId))
      categories.write({
        ...snapshot,
        categories: snapshot.categories.map(category =>
          category.id === request.itemId
            ? { ...category, ...answer.category, id: answer.category.id || category.id }
            : category,
        ),
      })
    return answer
  }

  /** Changes the copy of a skill after the server has confirmed that. */
  const updateCachedSkill = (slug: string, patch: Partial<EmailSkill>): void => {
    const cached = skills.value.value
    if (cached?.some(skill => skill.slug === slug))
      skills.write(cached.map(skill => (skill.slug === slug ? { ...skill, ...patch } : skill)))
  }

  const removeCachedSkill = (slug: string): void => {
    const cached = skills.value.value
    if (cached?.some(skill => skill.slug === slug)) skills.write(cached.filter(skill => skill.slug !== slug))
  }

  return {
    ...toRefs(state),
    liveProfile,
    liveProfileIsStructured,
    ...brainCalls,
    fixItem,
    forgetItem,
    loadCached,
    rebuild,
    attach,
    detach,
    fence: user.fence,
    prepareFailure: user.prepareFailure,
    reset: user.end,

    categoriesCache: categories.value,
    categoriesCacheEpoch: categories.epoch,
    getCategories: categories.load,
    refreshCategoriesCache: categories.refresh,
    saveCategories,
    fixCategory,

    skillsCache: skills.value,
    skillsCacheEpoch: skills.epoch,
    getSkills: skills.load,
    refreshSkillsCache: skills.refresh,
    updateCachedSkill,
    removeCachedSkill,
  }
})

const copyRecords = <One extends object>(records: readonly One[]): readonly One[] =>
  records.map(record => ({ ...record }))

type ResolvedProfile = Readonly<{ profile: BrainProfile | null; isStructured: boolean }>

/** Returns the server's own sections, or those in its Markdown. */
const resolveProfile = (persona: PersonaEnvelope | null): ResolvedProfile => {
  const structured = persona?.profile ? readProfile(persona.profile) : null
  if (!structured?.sections.length) {
    const parsed = parsePersonaMarkdown(persona?.bodyMd)
    if (parsed.sections.length > 0) return { profile: parsed, isStructured: false }
  }
  return { profile: structured, isStructured: structured !== null }
}

/** The titles of sections that serve the assistant alone. */
const HIDDEN_TITLE = /^(?:stale signal|inbox priorit|favored senders$)/

const withoutHiddenSections = (profile: BrainProfile): BrainProfile => ({
  ...profile,
  sections: profile.sections.filter(({ title }) => !HIDDEN_TITLE.test(title.trim().toLowerCase())),
})
