// Lets the calendar open the booking pages, and ask them whether they may close.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'

type BookingSettingsRequest = Readonly<{
  /** "cohost" opens the invitations of one event type. */
  tab: 'cohost' | undefined
  eventTypeId: string | undefined
  /** Rises with each request, so that asking for the same settings twice counts as two requests. */
  nonce: number
}>

type BookingLink = {
  bookingSettingsRequest: BookingSettingsRequest | null
  /** Asks the open booking pages whether they may close. Null while they are closed. */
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
