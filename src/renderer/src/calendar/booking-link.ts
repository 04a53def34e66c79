// How the rest of the calendar and the booking pages reach each other.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'

type BookingSettingsRequest = Readonly<{
  /** The invitations of one event type. */
  tab: 'cohost' | undefined
  eventTypeId: string | undefined
  /** A new one is a new request, also for the same settings. */
  nonce: number
}>

type BookingLink = {
  bookingSettingsRequest: BookingSettingsRequest | null
  /** Of the booking pages, while they are open: whether they may close. */
  leaveQuestion: (() => Promise<boolean>) | null
}

export const useBookingLink = defineStore('bookingLink', () => {
  const state = useUserScope().state(
    (): BookingLink => ({ bookingSettingsRequest: null, leaveQuestion: null }),
  )
  let lastNonce = 0

  return {
    ...toRefs(state),
    requestBookingSettings(tab: BookingSettingsRequest['tab'], eventTypeId: string | undefined): void {
      lastNonce++
      state.bookingSettingsRequest = { tab, eventTypeId, nonce: lastNonce }
    },
    confirmSchedulingLeave: async (): Promise<boolean> => (await state.leaveQuestion?.()) ?? true,
  }
})
