// Opens, saves and closes the editor of a booking link.

import { computed, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { GOOGLE_EVENT_COLORS } from '#shared/calendar/constants.ts'
import type {
  SchedulingEventType,
  SchedulingEventTypeInput,
  SchedulingHost,
} from '#shared/types/scheduling.ts'
import { isSameMailbox } from '../availability/mailbox-choice.ts'
import type { PanelContext } from '../panel-context.ts'
import type { panelRefresh } from '../panel-refresh.ts'
import { normalizeSchedulingWindowType } from './booking-window.ts'
import {
  changesSince,
  type EventTypeDraft,
  eventTypeDraftError,
  fromEventTypeDraft,
  hasAdvancedSettings,
  isAlwaysShown,
  toEventTypeDraft,
} from './event-type-draft.ts'
import { collectiveGateErrors } from './link-states.ts'
import { storedLinks } from './stored-links.ts'

type Saved = Readonly<{
  link: SchedulingEventType
  /** The hosts just before saving. */
  hostsBefore: readonly SchedulingHost[]
}>

const KEYS = 'calendar.scheduling'

export const eventTypeActions = (panel: PanelContext<typeof panelRefresh>) => {
  const { state, editor, roster, actions } = panel
  const { t } = i18n.global
  const stored = storedLinks(panel)
  /** A new link whose creation was not answered, so that the server may have it already. */
  let unanswered: Readonly<{ name: string | undefined; knownIds: ReadonlySet<string> }> | undefined
  /** The stored link on which the draft is based, without fields that have been changed and sent since. */
  let opened: Partial<EventTypeDraft> | undefined

  /** The server's version of the edited link. */
  const editedType = computed(() => state.eventTypes.find(({ id }) => id === editor.editingTypeId))
  const editedHosts = computed(() => (editedType.value ? panel.problems.hostsFor(editedType.value) : []))
  /** True even for a link that was given further hosts elsewhere. */
  const showHostsEditor = computed(
    () => editor.draft.assignmentMode === 'collective' || editedHosts.value.length > 1,
  )

  /**
   * Chooses the calendar for bookings. A new link uses the first one that works. For a stored link, the server's
   * spelling of the id is replaced by ours.
   */
  const bindCalendar = (): void => {
    const accounts = panel.calendarAccounts.value
    const { draft, editingTypeId } = editor
    const firstAble = accounts.find(({ needsSignIn }) => !needsSignIn) ?? accounts[0]
    if (!editingTypeId) draft.calendarId ||= firstAble?.id ?? ''
    draft.calendarId = accounts.find(({ id }) => isSameMailbox(id, draft.calendarId))?.id ?? draft.calendarId
  }

  const openEditor = (eventType?: SchedulingEventType): void => {
    if (state.savingType || state.savingSchedule || state.hostMutationBusy) return
    roster.reset()
    state.rosterLoadFailed = false
    unanswered = undefined
    opened = eventType && toEventTypeDraft(eventType)
    editor.isEditorOpen = true
    editor.editingTypeId = eventType?.id ?? null
    editor.originalSlug = eventType?.slug ?? ''
    editor.draft = toEventTypeDraft(eventType, { color: GOOGLE_EVENT_COLORS[0].color })
    // Until the schedules are loaded, it is not known whether the link's own still exists.
    const isListed = state.schedules.some(({ id }) => id === editor.draft.availabilityScheduleId)
    if (state.schedulesLoaded && !isListed) editor.draft.availabilityScheduleId = ''
    bindCalendar()
    editor.showAdvanced = eventType !== undefined && hasAdvancedSettings(eventType)
    state.error = ''
    editor.markPristine()
  }

  /** Closes the editor and discards its content. */
  const closeEditor = (): void => {
    editor.reset()
    roster.reset()
  }

  const dismissEditor = async (): Promise<void> => {
    if (!(await editor.confirmDiscard(roster.isDirty))) return
    closeEditor()
    // The error concerned what has just been discarded.
    state.error = ''
  }

  /** Combines the typed draft with the newest link: fields that the user has not changed come from the link. */
  const withChangesFromElsewhere = (typed: EventTypeDraft, newest: SchedulingEventType): EventTypeDraft => {
    if (!opened) return typed
    const changes = changesSince(opened, typed)
    // The server may receive the changes even if its answer is lost. Returning to the old value then counts as a
    // change too.
    opened = Object.fromEntries(Object.entries(opened).filter(([field]) => !(field in changes)))
    return { ...toEventTypeDraft(newest), ...changes }
  }

  const update = async (id: string, typed: EventTypeDraft, cohostV2: boolean): Promise<Saved> => {
    const before = await stored.read(id)
    if (before.status === 'active' && collectiveGateErrors(before, cohostV2).configuration)
      panel.fail(`${KEYS}.hosting.validation`)
    const input = fromEventTypeDraft(withChangesFromElsewhere(typed, before), cohostV2)
    // These fields have their own controls.
    const { status: _, assignmentMode: __, availabilityMode: ___, ...changes } = input
    const slugBefore = editor.originalSlug
    const link = await stored.update(id, { ...changes, schedulingWindowType: windowTypeFor(input, before) })
    track('calendar_booking_event_type_updated', {
      ...usageOf(input),
      slug_changed: link.slug !== slugBefore,
    })
    return { link, hostsBefore: before.hosts ?? [] }
  }

  const create = async (input: SchedulingEventTypeInput, hasOwnSlug: boolean): Promise<Saved> => {
    unanswered = { name: input.name, knownIds: new Set(state.eventTypes.map(({ id }) => id)) }
    const link = await panel.requestLinkOrFail(
      main => main.calendar?.createSchedulingEventType(input),
      `${KEYS}.createFailed`,
    )
    unanswered = undefined
    state.eventTypes = [...state.eventTypes, link]
    actions.applyHostUpdate(link)
    const hosting = { assignment_mode: link.assignmentMode ?? 'single', host_count: link.hosts?.length ?? 1 }
    track('calendar_booking_event_type_created', {
      ...hosting,
      ...usageOf(input),
      slug_customised: hasOwnSlug,
    })
    track('scheduling_event_type_created', hosting)
    return { link, hostsBefore: [] }
  }

  const findUnanswered = async (): Promise<string | undefined> => {
    const sent = unanswered
    if (!sent) return undefined
    await actions.refresh({ quiet: true })
    return state.eventTypes.find(({ id, name }) => name === sent.name && !sent.knownIds.has(id))?.id
  }

  /** Keeps the new link in the editor as an existing one, since saving it again must not create a second one. */
  const continueWith = (link: SchedulingEventType): void => {
    editor.editingTypeId = link.id
    editor.draft = toEventTypeDraft(link)
    editor.markPristine()
  }

  /** Saves the changed hosts. Returns whether all changes were saved; if not, the rows show why. */
  const saveRoster = async ({ link, hostsBefore }: Saved): Promise<boolean> => {
    const { kind, eventType } = await roster.commit({
      eventTypeId: link.id,
      hosts: hostsToPlanAgainst(link.hosts ?? [], hostsBefore, editedHosts.value),
      mode: link.assignmentMode ?? 'single',
    })
    if (eventType) actions.applyHostUpdate(eventType)
    if (kind !== 'clean')
      panel.log.warn(`Cohost roster save incomplete event_type_id:${link.id} outcome:${kind}`)
    return kind === 'clean'
  }

  /** The validation error that is currently shown. */
  let shownFault = ''
  watch(
    [() => eventTypeDraftError(editor.draft), () => editor.draft.slug],
    () => {
      if (state.error === shownFault) state.error = ''
    },
    // The form completes the address just before saving, and an error shown after that must stay.
    { flush: 'sync' },
  )

  const saveType = async (continueToHosts = false): Promise<void> => {
    if (state.savingType || state.hostMutationBusy) return
    const invalid = eventTypeDraftError(editor.draft)
    if (invalid) {
      shownFault = t(`${KEYS}.validation.${invalid}`)
      state.error = shownFault
      editor.showAdvanced ||= !isAlwaysShown(invalid)
      return
    }
    const hasHosts = showHostsEditor.value
    const cohostV2 = panel.cohostV2.value
    if (hasHosts && cohostV2 === undefined) return

    const { failure } = await panel.run('savingType', async tell => {
      bindCalendar()
      // A copy: whatever is typed from now on has not been validated.
      const draft: EventTypeDraft = JSON.parse(JSON.stringify(editor.draft))
      const isNew = !editor.editingTypeId
      const id = editor.editingTypeId ?? (await findUnanswered())
      const saved = id
        ? await update(id, draft, cohostV2 === true)
        : await create(fromEventTypeDraft(draft, cohostV2), draft.slugTouched)
      const savesRoster = hasHosts && cohostV2 === true
      const staysOpen = isNew && (savesRoster || (continueToHosts && !cohostV2))
      editor.draft.slug = saved.link.slug
      editor.originalSlug = saved.link.slug
      if (staysOpen) continueWith(saved.link)
      else editor.markPristine()

      if (savesRoster ? await saveRoster(saved) : !staysOpen) {
        closeEditor()
        const key = `${KEYS}.editor.savedToast`
        tell({ tone: 'success', text: t(key), logKey: key })
      }
      await actions.refresh()
    })
    if (failure !== 'scheduling_conflict' && failure !== 'scheduling_not_found') return
    unanswered = undefined
    const refusal = state.error
    // The conflicting link may be new: created elsewhere, or by a save whose answer was lost.
    await actions.refresh({ quiet: true })
    if (state.savingType) return
    shownFault = isAddressTaken() ? t(`${KEYS}.validation.slugTaken`) : ''
    state.error = shownFault || refusal
    if (editor.editingTypeId && !editedType.value) continueAsNew()
  }

  /** The link was deleted elsewhere. The user's draft can still be saved as a new link. */
  const continueAsNew = (): void => {
    editor.editingTypeId = null
    editor.originalSlug = ''
    opened = undefined
  }

  /** Two links with the same slug would have the same address. */
  const isAddressTaken = (): boolean =>
    state.eventTypes.some(({ id, slug }) => id !== editor.editingTypeId && slug === editor.draft.slug)

  return { editedType, editedHosts, showHostsEditor, openEditor, closeEditor, dismissEditor, saveType }
}

/** The server has two names for a window without an end. The link keeps the one that it has. */
const windowTypeFor = (
  { schedulingWindowType }: SchedulingEventTypeInput,
  stored: SchedulingEventType,
): string | null => {
  const isSame =
    normalizeSchedulingWindowType(schedulingWindowType) ===
    normalizeSchedulingWindowType(stored.schedulingWindowType)
  return isSame ? stored.schedulingWindowType : (schedulingWindowType ?? null)
}

/** Changes of hosts must be planned against a list that says who has joined, and against the newest such list. */
const hostsToPlanAgainst = (
  saved: readonly SchedulingHost[],
  before: readonly SchedulingHost[],
  onScreen: readonly SchedulingHost[],
): readonly SchedulingHost[] =>
  [saved, before].find(hosts => hosts[0]?.cohost) ?? (saved.length > 0 ? saved : onScreen)

const usageOf = (input: SchedulingEventTypeInput) => ({
  duration_minutes: input.durationMinutes,
  location_type: input.locationType,
  has_questions: (input.customQuestions ?? []).length > 0,
  window_type: input.schedulingWindowType,
})
