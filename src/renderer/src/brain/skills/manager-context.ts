// What the rows of the skills manager and their editors share: the skills, the one write that runs, the failure that shows,
// and the question before an unsaved schedule is dropped.

import { tryOnScopeDispose, until } from '@vueuse/core'
import { computed, type InjectionKey, inject, provide, shallowReactive } from 'vue'
import { bumpSkillsWriteEpoch, useVelmoraSkills } from '#renderer/agent/skills-store.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { SkillSchedule } from '#shared/types/agent-home.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import { EmailBrainSkillsError } from '../brain-errors.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import { buildUnifiedSkillsList, type UnifiedSkillRow } from '../skill-rows.ts'
import { skillErrorText } from './skill-error-text.ts'

type ManagerState = {
  /** Of the write that runs: the key of its row or card, or "import:" and the name of a file. */
  busyKey: string | null
  rowError: Readonly<{ rowKey: string; msg: string }> | null
  /** The user has removed it, and the server has not answered yet. */
  removedSlug: string | null
  isRefreshing: boolean
  scheduleEditorRow: string | null
  triggerEditorRow: string | null
  /** The row whose open schedule editor holds what is not saved. */
  unsavedScheduleRow: string | null
  /** Waits until the user has decided about the unsaved schedule. */
  guardedAction: (() => void) | null
}

type RowKey = Pick<UnifiedSkillRow, 'rowKey'>

export type SkillChange = Partial<
  Pick<EmailSkill, 'autoExecute' | 'triggerSummary' | 'triggerSummaryStatus' | 'triggerSummarySource'> &
    Readonly<{ schedule: SkillSchedule | null }>
>

/** How a write ends. After a sign-out the lists belong to somebody else, and stay as they are. */
export type SkillWrite = Readonly<{
  /** To be asked before a further step. */
  isSameUser(): boolean
  /** What the server has confirmed shows at once, in the manager and everywhere else. */
  apply(row: UnifiedSkillRow, change: SkillChange): void
  remove(row: UnifiedSkillRow): void
  /** Tells why it did not work, below what was written. */
  fail(error: unknown, fallbackKey: string): void
}>

export type SkillsManager = ReturnType<typeof createSkillsManager>

const KEY: InjectionKey<SkillsManager> = Symbol('skillsManager')
const log = getLogger('Brain')

/** For whatever stands in the manager. */
export const useSkillsManager = (): SkillsManager => {
  const manager = inject(KEY)
  if (!manager) throw new Error('There is no skills manager around this component')
  return manager
}

export const provideSkillsManager = (): SkillsManager => {
  const manager = createSkillsManager()
  provide(KEY, manager)
  return manager
}

export const createSkillsManager = () => {
  const brain = useEmailBrainStore()
  const skills = useVelmoraSkills()
  const state = shallowReactive<ManagerState>({
    busyKey: null,
    rowError: null,
    removedSlug: null,
    isRefreshing: false,
    scheduleEditorRow: null,
    triggerEditorRow: null,
    unsavedScheduleRow: null,
    guardedAction: null,
  })

  let hasLeftScreen = false
  tryOnScopeDispose(() => {
    hasLeftScreen = true
  })

  const rows = computed(() =>
    buildUnifiedSkillsList(brain.skillsCache ?? [], skills.customSkills).filter(
      ({ slug }) => slug !== state.removedSlug,
    ),
  )
  const isDirty = computed(
    () => state.scheduleEditorRow !== null && state.unsavedScheduleRow === state.scheduleEditorRow,
  )

  const refreshInBackground = async (): Promise<void> => {
    const isSameUser = brain.fence()
    let skillsRead: readonly EmailSkill[] | null = null
    state.isRefreshing = true
    try {
      // An answer does not count where a skill has been changed meanwhile, or an older answer has come in.
      while (!skillsRead && isSameUser()) {
        await until(() => state.busyKey).toBe(null)
        skillsRead = await brain.refreshSkillsCache()
      }
    } catch (error) {
      log.warn(`[Brain] Skills not refreshed reason:${messageOf(error)}`)
    } finally {
      state.isRefreshing = false
    }
  }

  const applyChange = ({ source, slug }: UnifiedSkillRow, change: SkillChange): void => {
    if (source === 'email') {
      const { schedule, ...others } = change
      brain.updateCachedSkill(
        slug,
        schedule === undefined ? others : { ...others, schedule: schedule ?? undefined },
      )
    } else {
      skills.customSkills = skills.customSkills.map(skill =>
        skill.id === slug ? { ...skill, ...change } : skill,
      )
      bumpSkillsWriteEpoch()
    }
  }

  /** Also from the user's own: a skill can be in both lists. */
  const removeFromLists = ({ slug }: UnifiedSkillRow): void => {
    brain.removeCachedSkill(slug)
    skills.customSkills = skills.customSkills.filter(({ id }) => id !== slug)
    bumpSkillsWriteEpoch()
  }

  /** Runs one write at a time: what is asked for meanwhile is not done. */
  const write = async (key: string, act: (write: SkillWrite) => Promise<void>): Promise<void> => {
    if (state.busyKey !== null) return
    const isSameUser = brain.fence()
    const tellFailure = brain.prepareFailure()
    let hasFailed = false
    state.busyKey = key
    state.rowError = null
    try {
      await act({
        isSameUser,
        apply: (row, change) => {
          if (isSameUser()) applyChange(row, change)
        },
        remove(row) {
          if (isSameUser()) removeFromLists(row)
        },
        fail(error, fallbackKey) {
          hasFailed = true
          const code = error instanceof EmailBrainSkillsError ? error.code : undefined
          log.warn(`[Brain] Skill not changed code:${code ?? 'unknown'}`)
          const msg = skillErrorText(code, fallbackKey)
          state.rowError = { rowKey: key, msg }
          // Nobody sees the row any more.
          if (hasLeftScreen) tellFailure(fallbackKey, msg)
        },
      })
    } finally {
      state.busyKey = null
    }
    // The server may have done it all the same, and only its answer was lost.
    if (!hasFailed || !isSameUser()) return
    void refreshInBackground()
    bumpSkillsWriteEpoch()
    void skills.refresh()
  }

  const closeScheduleEditor = ({ rowKey }: RowKey): void => {
    if (state.scheduleEditorRow !== rowKey) return
    state.scheduleEditorRow = null
    // It was saved while the user was being asked about it.
    const action = state.guardedAction
    state.guardedAction = null
    action?.()
  }
  const closeTriggerEditor = ({ rowKey }: RowKey): void => {
    if (state.triggerEditorRow === rowKey) state.triggerEditorRow = null
  }

  /** Asks the user first where the action would drop an unsaved schedule. */
  const guard = (action: () => void): void => {
    if (isDirty.value) state.guardedAction = action
    else action()
  }

  const openScheduleEditor = (row: RowKey): void => {
    if (state.busyKey !== null || state.scheduleEditorRow === row.rowKey) return
    guard(() => {
      closeTriggerEditor(row)
      state.rowError = null
      state.scheduleEditorRow = row.rowKey
    })
  }

  const openTriggerEditor = (row: RowKey): void =>
    guard(() => {
      closeScheduleEditor(row)
      state.triggerEditorRow = row.rowKey
    })

  return {
    /** For reading; the functions below change it. */
    state: state as Readonly<ManagerState>,
    rows,
    isDirty,
    refreshInBackground,
    write,

    guard,
    /** The user gives the unsaved schedule up. */
    discardSchedule(): void {
      const action = state.guardedAction
      state.scheduleEditorRow = null
      state.guardedAction = null
      action?.()
    },
    dismissGuard(): void {
      state.guardedAction = null
    },

    openScheduleEditor,
    closeScheduleEditor,
    /** Called by the open schedule editor whenever that changes. */
    markSchedule({ rowKey }: RowKey, isUnsaved: boolean): void {
      if (isUnsaved) state.unsavedScheduleRow = rowKey
      else if (state.unsavedScheduleRow === rowKey) state.unsavedScheduleRow = null
    },
    openTriggerEditor,
    closeTriggerEditor,

    /** The row goes at once. It comes back with `null`, unless the lists have lost it by then. */
    hideRow(slug: string | null): void {
      state.removedSlug = slug
    },
  }
}
