// A booking link while it is written: its draft, whether that has changed, and the question what becomes of changes.

import { computed, reactive, ref, watch } from 'vue'
import { type EventTypeDraft, toEventTypeDraft } from './event-type-draft.ts'
import { slugFromName } from './slug.ts'

/** Equal drafts give equal texts. Who has chosen the slug is no change of the link. */
const eventTypeDraftFingerprint = ({ slugTouched: _, ...fields }: EventTypeDraft): string =>
  JSON.stringify(Object.fromEntries(Object.entries(fields).sort(([one], [other]) => (one < other ? -1 : 1))))

/** Its owner shows the editor and saves; this only keeps the state. */
export const useEventTypeEditor = () => {
  /** Null for a new link. */
  const editingTypeId = ref<string | null>(null)
  const isEditorOpen = ref(false)
  const draft = ref(toEventTypeDraft())
  const showAdvanced = ref(false)
  /** As stored; empty for a new link. */
  const originalSlug = ref('')
  /** The editor is hidden while the user makes a schedule for the link. */
  const detouring = ref(false)
  const discardPromptOpen = ref(false)

  const baseline = ref<string | null>(null)
  const isDirty = computed(
    () => baseline.value !== null && baseline.value !== eventTypeDraftFingerprint(draft.value),
  )
  const hasSession = computed(() => isEditorOpen.value || detouring.value)

  // At once: whoever replaces the draft then declares it unchanged, and means the slug too.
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

  /** For what was changed on the user's behalf: it counts as unchanged. */
  const patchBaseline = (patch: Partial<EventTypeDraft>): void => {
    if (baseline.value !== null)
      baseline.value = eventTypeDraftFingerprint({ ...JSON.parse(baseline.value), ...patch })
  }

  let question: PromiseWithResolvers<boolean> | undefined

  /** Whether unsaved changes may be dropped: those of the draft, and those that the caller keeps elsewhere. */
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

  /** Without an id the link keeps its schedule. */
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
