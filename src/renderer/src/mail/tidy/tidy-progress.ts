// Tracks the progress of a tidy-up. The assistant reports in steps of a whole request. In between the number rises
// slowly, so that the wait does not look like a standstill.

import { useIntervalFn } from '@vueuse/core'
import { computed, reactive, shallowReactive } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { TIDY_MAX_EMAILS_PER_REQUEST as BATCH, type TidyProgressEvent } from '#shared/mail/tidy.ts'
import { keyInPlan } from './tidy-review.ts'

const TICK_MS = 100

/** The next number to show. It catches up with `done`, and otherwise approaches the next step without reaching it. */
export const advanceProgress = (shown: number, done: number, total: number): number => {
  if (shown < done) return Math.min(done, shown + Math.max(1, Math.ceil((done - shown) / 4)))
  const ceiling = Math.min(total - 1, done + 0.9 * Math.min(total - done, 3 * BATCH))
  return Math.max(shown, Math.min(ceiling, shown + Math.max(0.2, 0.012 * (ceiling - shown))))
}

type Progress = Readonly<{ done: number; total: number }>

export const usePlanProgress = () => {
  const state = shallowReactive({ shown: 0, expected: 0 })
  const progressByRequest = reactive(new Map<string, Progress>())
  const sumOf = (field: keyof Progress): number =>
    [...progressByRequest.values()].reduce((sum, progress) => sum + progress[field], 0)
  const total = computed(() => Math.max(state.expected, sumOf('total')))

  const ticker = useIntervalFn(
    () => {
      state.shown = advanceProgress(state.shown, sumOf('done'), total.value)
    },
    TICK_MS,
    { immediate: false },
  )

  return {
    total,
    shown: computed(() => Math.floor(state.shown)),

    /** `expected` is the total until the main process has read the mail and reports its own. */
    start(requestIds: readonly string[], expected: number): void {
      Object.assign(state, { shown: 0, expected })
      progressByRequest.clear()
      for (const id of requestIds) progressByRequest.set(id, { done: 0, total: 0 })
      ticker.resume()
    },
    stop(): void {
      ticker.pause()
      progressByRequest.clear()
    },
    onProgress({ requestId, phase, done, total }: TidyProgressEvent): void {
      if (phase === 'classifying' && progressByRequest.has(requestId))
        progressByRequest.set(requestId, { done, total })
    },
  }
}

export type GroupStatus = Readonly<{
  state: 'moving' | 'moved' | 'failed'
  moved: number
  failed: number
  pending: number
}>

const STILL_MOVING: GroupStatus = { state: 'moving', moved: 0, failed: 0, pending: 0 }

export const useMoveProgress = () => {
  const statuses = reactive(new Map<string, GroupStatus>())
  let currentRequestId = ''

  return {
    start(requestId: string, groupKeys: readonly string[]): void {
      currentRequestId = requestId
      statuses.clear()
      for (const key of groupKeys) statuses.set(key, STILL_MOVING)
    },
    clear(): void {
      currentRequestId = ''
      statuses.clear()
    },
    onProgress(event: TidyProgressEvent): void {
      if (event.phase !== 'moving' || event.requestId !== currentRequestId) return
      const { planId, folderId, moved, failed, pending } = event
      const state = failed > 0 ? 'failed' : moved + pending > 0 ? 'moved' : 'moving'
      statuses.set(keyInPlan(planId, folderId), { state, moved, failed, pending })
    },
    /** The progress of a group, by its key. Undefined for a group without mail to move. */
    statusOf: (groupKey: string): GroupStatus | undefined => statuses.get(groupKey),
  }
}

export const groupStatusText = ({ state, moved, failed, pending }: GroupStatus): string => {
  const { t } = i18n.global
  if (state === 'moving') return t('mail.tidy.groupMoving')
  if (state === 'failed') return t('mail.tidy.groupFailed', { n: failed }, failed)
  if (pending > 0) return t('mail.tidy.groupSyncing', { n: pending }, pending)
  return t('mail.tidy.groupMoved', { n: moved }, moved)
}
