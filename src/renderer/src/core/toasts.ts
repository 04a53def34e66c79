// Short notices at the edge of the window: something has happened, and perhaps can be undone. Callers bring messages that
// are already translated.

import { type ComputedRef, computed, shallowRef } from 'vue'
import type { IconName } from './icons.ts'
import { getLogger } from './logger.ts'

export type ToastTone = 'info' | 'success' | 'warn' | 'error'

/** A click also closes the toast. */
export type ToastAction = Readonly<{ label: string; onClick: () => unknown; icon?: IconName }>

export type ToastSpec = Readonly<{
  tone?: ToastTone
  text: string
  subtext?: string
  /** How many lines the subtext may take before it is cut. */
  subtextLines?: 3 | 4
  /** A short text of its own beside the headline, such as the seconds that are left. */
  countdown?: string
  action?: ToastAction
  secondaryAction?: ToastAction
  actionsBelow?: boolean
  /** In milliseconds; 0 keeps the toast until someone closes it. The tone decides when it is missing. */
  duration?: number
  /** Counts only beside a secondary action: there must be a way out. */
  hideClose?: boolean
  /** Something is lost with it, so no newer one takes its place. */
  mustStay?: boolean
  /** Of a failure: what was tried, and with what. It goes with the next one of the same, or with `withdrawFailure`. */
  attempt?: string
  /** Tells in the log which notice was shown: the key of its text. */
  logKey?: string
}>

export type AppToast = Omit<ToastSpec, 'logKey'> &
  Readonly<{ id: string; tone: ToastTone; duration: number; createdAt: number }>

export type ToastPatch = Pick<ToastSpec, 'tone' | 'countdown' | 'duration' | 'logKey'> &
  Readonly<{ text?: string }>

const DEFAULT_DURATION_BY_TONE: Readonly<Record<ToastTone, number>> = {
  info: 4000,
  success: 4000,
  warn: 6000,
  error: 0,
}
const MAX_VISIBLE = 4

const log = getLogger('Toast')

/** Newest first. */
const shown = shallowRef<readonly AppToast[]>([])
const timers = new Map<string, ReturnType<typeof setTimeout>>()
let lastNumber = 0

export const showToast = ({ logKey, hideClose, ...spec }: ToastSpec): string => {
  if (spec.attempt) withdrawFailure(spec.attempt)
  const tone = spec.tone ?? 'info'
  const toast: AppToast = {
    ...spec,
    id: `toast_${++lastNumber}`,
    tone,
    duration: spec.duration ?? DEFAULT_DURATION_BY_TONE[tone],
    createdAt: Date.now(),
    hideClose: hideClose && spec.secondaryAction !== undefined,
  }
  log.info(`[Toast] show id:${toast.id} tone:${tone} key:${logKey ?? '-'} duration:${toast.duration}`)
  const pushedOut = selectToPushOut(shown.value.filter(({ mustStay }) => !mustStay))
  for (const { id } of pushedOut) stopTimer(id)
  shown.value = [toast, ...shown.value.filter(other => !pushedOut.includes(other))]
  startTimer(toast)
  return toast.id
}

/** Whoever works fast gets one short notice after the other. They make room before one that waits to be read. */
const selectToPushOut = (toasts: readonly AppToast[]): readonly AppToast[] => {
  const [waiting, passing] = [toasts.filter(isKept), toasts.filter(toast => !isKept(toast))]
  return [...waiting, ...passing].slice(MAX_VISIBLE - 1)
}
const isKept = ({ duration }: AppToast): boolean => duration === 0

/** Nothing happens when the toast is gone. */
export const updateToast = (id: string, patch: ToastPatch): void => {
  const toast = shown.value.find(other => other.id === id)
  if (!toast) return
  const { logKey, ...changes } = patch
  const given = Object.entries(changes).filter(([, value]) => value !== undefined)
  const updated: AppToast = { ...toast, ...Object.fromEntries(given) }
  shown.value = shown.value.map(other => (other === toast ? updated : other))
  // A countdown changes every second: alone it is not worth a line.
  if (logKey !== undefined || given.some(([field]) => field !== 'countdown'))
    log.info(`[Toast] update id:${id} tone:${updated.tone} key:${logKey ?? '-'}`)
  if (patch.duration !== undefined) startTimer(updated)
}

export const dismissToast = (id: string): void => {
  stopTimer(id)
  shown.value = shown.value.filter(toast => toast.id !== id)
}

/** The user tries the same again: what has failed before would stand beside the success. */
export const withdrawFailure = (attempt: string): void => {
  for (const toast of shown.value) if (toast.attempt === attempt) dismissToast(toast.id)
}

export const dismissAllToasts = (): void => {
  for (const { id } of shown.value) dismissToast(id)
}

type ToastService = Readonly<{
  toasts: ComputedRef<readonly AppToast[]>
  show: typeof showToast
  update: typeof updateToast
  dismiss: typeof dismissToast
  dismissAll: typeof dismissAllToasts
}>

export const useAppToast = (): ToastService => ({
  toasts: computed(() => shown.value),
  show: showToast,
  update: updateToast,
  dismiss: dismissToast,
  dismissAll: dismissAllToasts,
})

const startTimer = ({ id, duration }: AppToast): void => {
  stopTimer(id)
  if (duration > 0) timers.set(id, setTimeout(dismissToast, duration, id))
}

const stopTimer = (id: string): void => {
  clearTimeout(timers.get(id))
  timers.delete(id)
}
