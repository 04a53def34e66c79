// New events with guests get an online meeting by themselves, if the user wants that on this device.

import { type DeepReadonly, type Ref, readonly, ref } from 'vue'
import { readStoredValue, storeValue } from './stored-values.ts'

const STORED_NAME = 'autoOnlineMeeting'

const autoOnlineMeeting = ref(readStoredValue(STORED_NAME) === 1)

const setAutoOnlineMeeting = (next: boolean): void => {
  if (next === autoOnlineMeeting.value) return
  autoOnlineMeeting.value = next
  storeValue(STORED_NAME, next)
}

export const useAutoOnlineMeeting = (): Readonly<{
  autoOnlineMeeting: DeepReadonly<Ref<boolean>>
  setAutoOnlineMeeting: (next: boolean) => void
}> => ({ autoOnlineMeeting: readonly(autoOnlineMeeting), setAutoOnlineMeeting })

type EventForm = Readonly<{
  /** The preference above. */
  enabled: boolean
  isCreate: boolean
  /** The form offers an online meeting. */
  rowShown: boolean
  /** The user has set its switch. */
  userOwnsSwitch: boolean
  /** What the form was opened from has decided. */
  sourceDecided: boolean
  /** The chosen account can add one. */
  canAdd: boolean
  attendeeCount: number
}>

/** What the switch of the form becomes. Null leaves it alone. */
export const shouldAutoAddOnlineMeeting = (form: EventForm): boolean | null => {
  if (!form.enabled || !form.isCreate || !form.rowShown || form.userOwnsSwitch || form.sourceDecided)
    return null
  return form.canAdd && form.attendeeCount > 0
}
