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
  /**
   * How long the toast shows, in milliseconds. 0 keeps it until someone closes it. By default it depends on the tone.
   */
  duration?: number
  /** Counts only beside a secondary action: there must be a way out. */
  hideClose?: boolean
  /** The message key of its text, which tells in the log what was shown. */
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

/** The visible toasts, newest first. */
const shown = shallowRef<readonly AppToast[]>([])
const timers = new Map<string, ReturnType<typeof setTimeout>>()
let lastNumber = 0

export const showToast = ({ logKey, hideClose, ...spec }: ToastSpec): string => {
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
  for (const { id } of shown.value.slice(MAX_VISIBLE - 1)) stopTimer(id)
  shown.value = [toast, ...shown.value.slice(0, MAX_VISIBLE - 1)]
  startTimer(toast)
  return toast.id
}

/** Changes a toast, if it is still shown. */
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
