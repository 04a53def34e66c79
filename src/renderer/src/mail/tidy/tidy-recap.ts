// Keeps the result of the last tidy-up for the banner above the list. A sign-out clears it and closes its toasts.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { TidyRecap } from '../list/list-types.ts'
import { type AppliedPlan, mergeDestinations, type TidySummary } from './tidy-result.ts'

export const useTidyRecap = defineStore('tidyRecap', () => {
  const { state: createState, fence, showToast, prepareFailure } = useUserScope()
  const state = createState<{ recap: TidyRecap | null; undosRunning: number }>(() => ({
    recap: null,
    undosRunning: 0,
  }))

  const setTidyRecap = (recap: TidyRecap): void => {
    state.recap = recap
  }
  const clearTidyRecap = (): void => {
    state.recap = null
  }

  return {
    ...toRefs(state),
    setTidyRecap,
    clearTidyRecap,

    /** Replaces the last result, also when nothing was moved. */
    publishRecap(applied: readonly AppliedPlan[], { planIds, moved, pending }: TidySummary): void {
      const [accountId = null, ...others] = new Set(applied.map(({ plan }) => plan.accountId))
      const recap = {
        destinations: mergeDestinations(applied),
        planIds,
        count: moved + pending,
        accountId: others.length === 0 ? accountId : null,
      }
      if (planIds.length > 0) setTidyRecap(recap)
      else clearTidyRecap()
    },

    fence,
    showToast,
    prepareFailure,
  }
})
