// The user's schedules. One of them is on screen and can be edited. A new one can also be created from the editor of a
// booking link, or for somebody else's link; this is called a detour.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { SchedulingSchedule, SchedulingScheduleInput } from '#shared/types/scheduling.ts'
import type { CohostingCard } from '../cohosting/cohosting-cards.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelNavigation } from '../panel-navigation.ts'
import type { panelRefresh } from '../panel-refresh.ts'
import { areSameMailboxes, hoursForServer, newScheduleDraft, type ScheduleDraft } from './schedule-draft.ts'

const KEYS = 'calendar.scheduling'
const SAVE_FAILED = `${KEYS}.saveScheduleFailed`
const SWITCH_BLOCKED = `${KEYS}.switchBlocked`

export const scheduleActions = (panel: PanelContext<typeof panelRefresh | typeof panelNavigation>) => {
  const { state, editor, cohosting, hours, activeSchedule, syncScheduleDraft, actions } = panel
  const { t } = i18n.global
  /** A new schedule whose creation was not answered, so that the server may have it already. */
  let unanswered: Readonly<{ name: string | undefined; knownIds: ReadonlySet<string> }> | undefined

  /** Saved hours whose request was not answered, so that the server may have them already. Keyed by schedule id. */
  const unansweredHours = new Map<string, readonly ScheduleDraft[]>()

  const newName = (): string =>
    state.schedules.length > 0
      ? t(`${KEYS}.newScheduleName`, { n: state.schedules.length + 1 })
      : t(`${KEYS}.workingHours`)

  /** Shows an error and returns true if the action would lose the user's unsaved hours. */
  const isBlockedByEdits = (): boolean => {
    if (hours.isDirty.value) state.error = t(SWITCH_BLOCKED)
    return hours.isDirty.value
  }

  watch(hours.isDirty, () => {
    if (state.error === t(SWITCH_BLOCKED)) state.error = ''
  })
  // The question whether to delete a schedule must not move on to another one, even when the first was deleted on
  // another device.
  watch(
    () => activeSchedule.value?.id,
    () => {
      state.pendingScheduleDelete = false
    },
    { flush: 'sync' },
  )

  const putSchedule = (saved: SchedulingSchedule): void => {
    const isKnown = state.schedules.some(({ id }) => id === saved.id)
    state.schedules = isKnown
      ? state.schedules.map(known => (known.id === saved.id ? saved : known))
      : [...state.schedules, saved]
  }

  /** Shows the saved schedule even if the lists cannot be read afterwards, or do not contain it yet. */
  const showSaved = async (saved: SchedulingSchedule): Promise<void> => {
    putSchedule(saved)
    state.selectedScheduleId = saved.id
    await actions.refresh()
    if (state.schedules.every(({ id }) => id !== saved.id)) putSchedule(saved)
    syncScheduleDraft({ force: true })
  }

  const create = (input: SchedulingScheduleInput): Promise<SchedulingSchedule> =>
    panel.requestOrFail(main => main.calendar?.createSchedulingSchedule(input), SAVE_FAILED)

  const update = (id: string, input: SchedulingScheduleInput): Promise<SchedulingSchedule> =>
    panel.requestOrFail(main => main.calendar?.updateSchedulingSchedule(id, input), SAVE_FAILED)

  const findListed = (): SchedulingSchedule | undefined =>
    state.schedules.find(({ id, name }) => name === unanswered?.name && !unanswered.knownIds.has(id))

  const findUnanswered = async (): Promise<SchedulingSchedule | undefined> => {
    if (unanswered) await actions.refresh({ quiet: true })
    return findListed()
  }

  /** Creates the schedule only once, however often the user has to save it. */
  const createOnce = async (input: SchedulingScheduleInput): Promise<SchedulingSchedule> => {
    const made = await findUnanswered()
    if (!made) unanswered = { name: input.name, knownIds: new Set(state.schedules.map(({ id }) => id)) }
    const saved = await (made ? update(made.id, { ...input, isDefault: made.isDefault }) : create(input))
    unanswered = undefined
    return saved
  }

  /** Reads the server's version of a schedule, or returns the known one if that fails. */
  const readNewest = async (schedule: SchedulingSchedule): Promise<SchedulingSchedule> => {
    const answer = await callMain(main => main.calendar?.listSchedulingSchedules())
    return (answer.success && answer.data.find(({ id }) => id === schedule.id)) || schedule
  }

  /** The changed choice of mailboxes. Without this key, the server keeps its own. */
  const mailboxChange = (
    before: readonly string[] | null,
    { busyAccountIds } = hours.draft.value,
  ): Pick<SchedulingScheduleInput, 'busyAccountIds'> => {
    if (areSameMailboxes(before, busyAccountIds)) return {}
    return { busyAccountIds: busyAccountIds && [...busyAccountIds] }
  }

  const reportMailboxes = ({ busyAccountIds }: SchedulingScheduleInput): void => {
    if (busyAccountIds !== undefined)
      track('calendar_booking_schedule_mailboxes_changed', { mode: busyAccountIds ? 'some' : 'all' })
  }

  const beginDetour = (): void => {
    unanswered = undefined
    state.creatingSchedule = true
    state.pendingScheduleDelete = false
    state.error = ''
    hours.show(newScheduleDraft(newName()))
    actions.showTab('availability')
  }

  const canDetour = (): boolean => {
    if (state.hostMutationBusy || state.savingSchedule || state.savingType || !state.schedulesLoaded)
      return false
    if (!hours.isDirty.value) return true
    panel.notify({ tone: 'warn', text: t(SWITCH_BLOCKED), logKey: SWITCH_BLOCKED })
    return false
  }

  /** Returns to where the user came from. An empty id means the default schedule. */
  const endDetour = (madeSchedule?: Readonly<{ id: string }>): void => {
    const card = state.cohostDetour
    unanswered = undefined
    state.creatingSchedule = false
    state.cohostDetour = null
    actions.showTab(card ? 'invites' : 'types')
    if (!card) editor.endDetour(madeSchedule?.id)
    else if (madeSchedule) void chooseForCohosting(card.item.eventTypeId, madeSchedule.id || null)
  }

  const chooseForCohosting = async (eventTypeId: string, scheduleId: string | null): Promise<void> => {
    const findCard = (): CohostingCard | undefined =>
      cohosting.cards.find(({ item }) => item.eventTypeId === eventTypeId)
    if (!findCard()) await cohosting.load()
    const card = findCard()
    if (card?.showAvailabilityRow) await cohosting.setSchedule(card, scheduleId, { isNew: true })
  }

  const createScheduleFromEditor = async (): Promise<void> => {
    if (state.savingSchedule || !hours.isValid.value) return
    await panel.run('savingSchedule', async tell => {
      const isDefault = state.schedules.length === 0
      const name = hours.draft.value.name.trim() || newName()
      const input = { name, isDefault, ...hoursForServer(hours.draft.value), ...mailboxChange(null) }
      const made = await createOnce(input)
      track('calendar_booking_schedule_created', { additional: !isDefault, source: 'event_type_editor' })
      state.creatingSchedule = false
      await showSaved(made)
      // A link that follows the default schedule stores no id.
      endDetour({ id: made.isDefault ? '' : made.id })
      const key = `${KEYS}.editor.scheduleCreatedToast`
      tell({ tone: 'success', text: t(key, { name: made.name || name }), logKey: key })
    })
  }

  /** Saves the edited hours as a new schedule, because theirs was deleted elsewhere. */
  const saveAsNew = async (gone: SchedulingSchedule): Promise<void> => {
    await panel.run('savingSchedule', async () => {
      const others = state.schedules.filter(({ id }) => id !== gone.id)
      const { draft } = hours
      const made = await create({
        name: draft.value.name.trim() || gone.name,
        isDefault: others.length === 0,
        ...hoursForServer(draft.value),
        ...mailboxChange(null),
      })
      state.schedules = others
      await showSaved(made)
    })
  }

  return {
    createScheduleFromEditor,

    selectSchedule(id: string): void {
      if (id === activeSchedule.value?.id || isBlockedByEdits()) return
      state.error = ''
      state.selectedScheduleId = id
      syncScheduleDraft({ force: true })
    },

    /** With `additional`, creates a further schedule beside the existing ones. */
    async createSchedule({ additional = false } = {}): Promise<void> {
      const isAdditional = additional && state.schedules.length > 0
      if (state.savingSchedule || (isAdditional && isBlockedByEdits())) return
      await panel.run('savingSchedule', async () => {
        const name = isAdditional ? newName() : t(`${KEYS}.workingHours`)
        // The schedule is already in the list, so the user wants another one.
        if (findListed()) unanswered = undefined
        const made = await createOnce({
          name,
          isDefault: !isAdditional,
          ...hoursForServer(newScheduleDraft(name)),
        })
        track('calendar_booking_schedule_created', { additional: isAdditional })
        await showSaved(made)
      })
    },

    async saveSchedule(): Promise<void> {
      if (state.creatingSchedule) return createScheduleFromEditor()
      const schedule = activeSchedule.value
      if (!schedule || state.savingSchedule || !hours.isValid.value) return
      const { failure } = await panel.run('savingSchedule', async () => {
        const newest = await readNewest(schedule)
        const sent = unansweredHours.get(schedule.id) ?? []
        const draft = hours.mergeWithNewest(newest, sent)
        const { name, weekly, overrides } = draft
        const changes = {
          name: name.trim() || newest.name,
          ...hoursForServer(draft),
          ...mailboxChange(newest.busyAccountIds, draft),
        }
        unansweredHours.set(schedule.id, [...sent, hours.copy()])
        const saved = await update(schedule.id, changes)
        unansweredHours.delete(schedule.id)
        reportMailboxes(changes)
        track('calendar_booking_schedule_saved', {
          enabled_days: weekly.filter(({ enabled }) => enabled).length,
          overrides: overrides.length,
        })
        await showSaved(saved)
      })
      if (failure === 'scheduling_not_found') await saveAsNew(schedule)
    },

    async makeScheduleDefault(): Promise<void> {
      const schedule = activeSchedule.value
      if (!schedule || schedule.isDefault || state.savingSchedule || isBlockedByEdits()) return
      await panel.run('savingSchedule', async () => {
        const { timezone } = await readNewest(schedule)
        const saved = await update(schedule.id, { isDefault: true, timezone: timezone || systemTimeZone() })
        track('calendar_booking_schedule_default_set')
        // There can be only one default schedule.
        state.schedules = state.schedules.map(other => ({ ...other, isDefault: false }))
        await showSaved(saved)
      })
    },

    async deleteSchedule(): Promise<void> {
      const schedule = activeSchedule.value
      if (!schedule || state.schedules.length <= 1 || state.savingSchedule) return
      if (schedule.isDefault) {
        state.error = t(`${KEYS}.deleteDefaultBlocked`)
        state.pendingScheduleDelete = false
        return
      }
      const { failure } = await panel.run('savingSchedule', async () => {
        const { id } = schedule
        await panel.requestOrFail(
          main => main.calendar?.deleteSchedulingSchedule(id),
          `${KEYS}.deleteScheduleFailed`,
        )
        track('calendar_booking_schedule_deleted')
        state.selectedScheduleId = null
        state.schedules = state.schedules.filter(other => other !== schedule)
        syncScheduleDraft({ force: true })
        await actions.refresh()
      })
      // The schedule has already been deleted elsewhere.
      if (failure !== 'scheduling_not_found') return
      state.pendingScheduleDelete = false
      await actions.refresh({ quiet: true })
    },

    startScheduleFromEditor(): void {
      if (!editor.isEditorOpen || !canDetour()) return
      editor.beginDetour()
      beginDetour()
    },

    startScheduleFromCohosting(card: CohostingCard): void {
      if (editor.hasSession || !canDetour()) return
      state.cohostDetour = card
      beginDetour()
    },

    abandonScheduleFromEditor(): void {
      if (state.savingSchedule) return
      state.creatingSchedule = false
      state.error = ''
      syncScheduleDraft({ force: true })
      endDetour()
    },
  }
}
