// The state of a booking link's editor: its draft, whether that has changed, and the question whether to discard
// changes.

import { computed, reactive, ref, watch } from 'vue'
import { type EventTypeDraft, toEventTypeDraft } from './event-type-draft.ts'
import { slugFromName } from './slug.ts'

/** Equal drafts have equal fingerprints. `slugTouched` is left out, since it does not change the link. */
const eventTypeDraftFingerprint = ({ slugTouched: _, ...fields }: EventTypeDraft): string =>
  JSON.stringify(Object.fromEntries(Object.entries(fields).sort(([one], [other]) => (one < other ? -1 : 1))))

/** Only keeps the state: the caller shows the editor and saves. */
export const useEventTypeEditor = () => {
  /** Null for a new link. */
  const editingTypeId = ref<string | null>(null)
  const isEditorOpen = ref(false)
  const draft = ref(toEventTypeDraft())
  const showAdvanced = ref(false)
  /** The stored slug. Empty for a new link. */
  const originalSlug = ref('')
  /** The editor is hidden while the user creates a schedule for the link. */
  const detouring = ref(false)
  const discardPromptOpen = ref(false)

  const baseline = ref<string | null>(null)
  const isDirty = computed(
    () => baseline.value !== null && baseline.value !== eventTypeDraftFingerprint(draft.value),
  )
  const hasSession = computed(() => isEditorOpen.value || detouring.value)

  // Synchronous: whoever replaces the draft marks it as unchanged right afterwards, and that must include the slug.
  watch(
    () => draft.value.name,
    name => {
      if (!draft.value.slugTouched) draft.value.slug = slugFromName(name)
    },
    { flush: 'sync' },
  )

  const markPristine = (): void => {
    baseline.value = eventTypeDraftFingerprint(draft.value)
  }

  /** Applies changes made on the user's behalf, which do not count as unsaved. */
  const patchBaseline = (patch: Partial<EventTypeDraft>): void => {
    if (baseline.value !== null)
      baseline.value = eventTypeDraftFingerprint({ ...JSON.parse(baseline.value), ...patch })
  }

  let question: PromiseWithResolvers<boolean> | undefined

  /** Asks whether unsaved changes may be discarded: those of the draft, and those that the caller keeps elsewhere. */
  const confirmDiscard = async (hasOtherChanges = false): Promise<boolean> => {
    if (!isDirty.value && !hasOtherChanges) return true
    discardPromptOpen.value = true
    question ??= Promise.withResolvers()
    return question.promise
  }

  const answerDiscardPrompt = (dropsChanges: boolean): void => {
    discardPromptOpen.value = false
    question?.resolve(dropsChanges)
    question = undefined
  }

  const reset = (): void => {
    isEditorOpen.value = false
    detouring.value = false
    editingTypeId.value = null
    showAdvanced.value = false
    draft.value = toEventTypeDraft()
    originalSlug.value = ''
    baseline.value = null
    answerDiscardPrompt(false)
  }

  const beginDetour = (): void => {
    if (!isEditorOpen.value) return
    detouring.value = true
    isEditorOpen.value = false
  }

  /** Returns to the editor. Without an id, the link keeps its schedule. */
  const endDetour = (scheduleId?: string | null): void => {
    if (!detouring.value) return
    detouring.value = false
    isEditorOpen.value = true
    if (scheduleId) draft.value.availabilityScheduleId = scheduleId
  }

  return reactive({
    editingTypeId,
    isEditorOpen,
    draft,
    showAdvanced,
    originalSlug,
    detouring,
    discardPromptOpen,
    isDirty,
    hasSession,
    markPristine,
    patchBaseline,
    confirmDiscard,
    answerDiscardPrompt,
    reset,
    beginDetour,
    endDetour,
  })
}

export type EventTypeEditor = ReturnType<typeof useEventTypeEditor>
