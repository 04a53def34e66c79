// The preference "add an online meeting to new events with guests", which this device keeps, and the rule that applies
// it.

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
  /** The user has switched the preference on. */
  enabled: boolean
  isCreate: boolean
  /** The form offers a switch for an online meeting. */
  rowShown: boolean
  /** The user has changed that switch by hand, so it stays as it is. */
  userOwnsSwitch: boolean
  /** The suggestion or event that opened the form already decided whether there is a meeting. */
  sourceDecided: boolean
  /** The chosen account can add an online meeting. */
  canAdd: boolean
  attendeeCount: number
}>

/** Returns the new state of the form's online-meeting switch, or null to leave the switch as it is. */
export const shouldAutoAddOnlineMeeting = (form: EventForm): boolean | null => {
  if (!form.enabled || !form.isCreate || !form.rowShown || form.userOwnsSwitch || form.sourceDecided)
    return null
  return form.canAdd && form.attendeeCount > 0
}
