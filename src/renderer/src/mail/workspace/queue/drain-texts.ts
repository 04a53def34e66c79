// Chooses the texts about the changes of one type that the queue has finished. The message keys are built here, from
// the most exact one down to `mail.toast.drain.generic`, which has a message for every class of error.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { DEFAULT_LOCALE } from '#shared/locales/registry.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type { OpErrorClass } from '#shared/types/op-queue.ts'

/** How much a change matters to the user: a mark, the place of a message, a send. */
export const feedbackTier = (opType: OpType): 1 | 2 | 3 | 'draft' => {
  if (opType === 'mark-read' || opType === 'star') return 1
  if (opType === 'send') return 3
  return opType === 'draft-upsert' ? 'draft' : 2
}

export const describeDrainGroup = (opType: OpType, errorClass: OpErrorClass, n: number): string => {
  const tier = feedbackTier(opType)
  if (tier !== 'draft') {
    const fallback = `mail.toast.tier${tier}.generic.${errorClass}`
    const text = i18nKeyWithFallback(`mail.toast.tier${tier}.${opType}.${errorClass}`, fallback, { n })
    if (text !== fallback) return text
  }
  const fallback = `mail.toast.drain.generic.${errorClass}`
  return i18nKeyWithFallback(`mail.toast.drain.${opType}.${errorClass}`, fallback, { n })
}

export const describeDrainGroupSuccess = (opType: OpType, n: number): string => {
  const area = `mail.toast.tier${feedbackTier(opType)}`
  return i18nKeyWithFallback(`${area}.${opType}.success`, `${area}.generic.success`, { n })
}

/** Returns the fallback key itself when neither key has a message. Checked in English, which has every message. */
const i18nKeyWithFallback = (key: string, fallback: string, values: Record<string, number>): string => {
  const known = [key, fallback].find(candidate => i18n.global.te(candidate, DEFAULT_LOCALE))
  return known ? i18n.global.t(known, values) : fallback
}
