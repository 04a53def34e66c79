// What the rows of the skills manager and their editors share: the skills, the one write that runs, the failure that
// shows, and the question before an unsaved schedule is dropped.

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
  /** What the running write changes: the key of its row or card, or "import:" and the name of a file. */
  busyKey: string | null
  rowError: Readonly<{ rowKey: string; msg: string }> | null
  /** A skill that the user has removed while the server has not answered yet. */
  removedSlug: string | null
  isRefreshing: boolean
  scheduleEditorRow: string | null
  triggerEditorRow: string | null
  /** The row whose open schedule editor holds what is not saved. */
  unsavedScheduleRow: string | null
  /** The action that waits until the user has decided about the unsaved schedule. */
  guardedAction: (() => void) | null
}

type RowKey = Pick<UnifiedSkillRow, 'rowKey'>

export type SkillChange = Partial<
  Pick<EmailSkill, 'autoExecute' | 'triggerSummary' | 'triggerSummaryStatus' | 'triggerSummarySource'> &
    Readonly<{ schedule: SkillSchedule | null }>
>

/** What a write can do with its result. After a sign-out the lists belong to somebody else, and stay as they are. */
export type SkillWrite = Readonly<{
  /** Has to be checked before a further step. */
  isSameUser(): boolean
  /** Shows at once what the server has confirmed, in the manager and everywhere else. */
  apply(row: UnifiedSkillRow, change: SkillChange): void
  remove(row: UnifiedSkillRow): void
  /** Shows below the row why the write has failed. */
  fail(error: unknown, fallbackKey: string): void
}>

export type SkillsManager = ReturnType<typeof createSkillsManager>

const KEY: InjectionKey<SkillsManager> = Symbol('skillsManager')
const log = getLogger('Brain')

/** Returns the manager around the calling component. */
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
      // An answer does not count if a skill was changed meanwhile, or an older answer has arrived.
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

  /** Removes a skill from both lists, since it can be in both. */
  const removeFromLists = ({ slug }: UnifiedSkillRow): void => {
    brain.removeCachedSkill(slug)
    skills.customSkills = skills.customSkills.filter(({ id }) => id !== slug)
    bumpSkillsWriteEpoch()
  }

  /** Runs one write at a time. Others are ignored meanwhile. */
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
          // The user no longer sees the row.
          if (hasLeftScreen) tellFailure(fallbackKey, msg)
        },
      })
    } finally {
      state.busyKey = null
    }
    // The server may have made the change even so, if only its answer was lost.
    if (!hasFailed || !isSameUser()) return
    void refreshInBackground()
    bumpSkillsWriteEpoch()
    void skills.refresh()
  }

  const closeScheduleEditor = ({ rowKey }: RowKey): void => {
    if (state.scheduleEditorRow !== rowKey) return
    state.scheduleEditorRow = null
    // The schedule was saved while the user was being asked about it.
    const action = state.guardedAction
    state.guardedAction = null
    action?.()
  }
  const closeTriggerEditor = ({ rowKey }: RowKey): void => {
    if (state.triggerEditorRow === rowKey) state.triggerEditorRow = null
  }

  /** Runs an action. Asks the user first if it would drop an unsaved schedule. */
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
    /** Read-only; the functions below change it. */
    state: state as Readonly<ManagerState>,
    rows,
    isDirty,
    refreshInBackground,
    write,

    guard,
    /** Drops the unsaved schedule and runs the waiting action. */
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
    /** Tells whether the open editor has an unsaved schedule. The editor calls it at each change. */
    markSchedule({ rowKey }: RowKey, isUnsaved: boolean): void {
      if (isUnsaved) state.unsavedScheduleRow = rowKey
      else if (state.unsavedScheduleRow === rowKey) state.unsavedScheduleRow = null
    },
    openTriggerEditor,
    closeTriggerEditor,

    /** Hides a row at once. `null` shows it again, unless the lists have lost it by then. */
    hideRow(slug: string | null): void {
      state.removedSlug = slug
    },
  }
}
