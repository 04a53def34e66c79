// The rule that a conversation has made, as this device remembers it: so a second confirmation changes that rule instead of
// making another, also after a restart. The record outlives a sign-out. Its key ends with the conversation's scope, the id of
// its project: before there is one, nothing is stored.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import { filledText, wordOf } from '#shared/read-fields.ts'
import { RULE_RUN_MODES, type RuleRunMode } from '#shared/types/email-rules.ts'

export type SavedRuleRecord = Readonly<{
  slug: string
  revision: string
  runMode: RuleRunMode
  /** Of the draft that was committed. Empty while nobody knows whether it was. */
  draftKey: string
  /** The server has not confirmed the commit. */
  unconfirmed?: boolean
}>

const STORAGE_PREFIX = 'vedovud.rule.saved:'
const PENDING_PREFIX = 'vedovud.rule.pending:'

const log = getLogger('Rules')

/** Null when nothing readable is stored. */
export const readSavedRule = (scope: string): SavedRuleRecord | null => {
  try {
    const stored = scope && localStorage.getItem(STORAGE_PREFIX + scope)
    return stored ? parseRecord(JSON.parse(stored)) : null
  } catch (error) {
    log.warn(`[Rules] saved rule not read reason:${messageOf(error)}`)
    return null
  }
}

/** Where the storage is full, the window still knows the rule until it closes, and the server has it all the same. */
export const rememberSavedRule = (scope: string, record: SavedRuleRecord): void => {
  if (!scope) return
  try {
    localStorage.setItem(STORAGE_PREFIX + scope, JSON.stringify(record))
  } catch (error) {
    log.warn(`[Rules] saved rule not stored reason:${messageOf(error)}`)
  }
}

export const forgetSavedRule = (scope: string): void => {
  try {
    localStorage.removeItem(STORAGE_PREFIX + scope)
  } catch (error) {
    log.warn(`[Rules] saved rule not removed reason:${messageOf(error)}`)
  }
}

/** The request id of a commit of which nobody knows whether it was carried out: the next one settles it. */
export const readPendingCommit = (scope: string): string | undefined => {
  try {
    return (scope && localStorage.getItem(PENDING_PREFIX + scope)) || undefined
  } catch (error) {
    log.warn(`[Rules] pending commit not read reason:${messageOf(error)}`)
    return undefined
  }
}

/** Null once it is settled. */
export const rememberPendingCommit = (scope: string, requestId: string | null): void => {
  if (!scope) return
  try {
    if (requestId) localStorage.setItem(PENDING_PREFIX + scope, requestId)
    else localStorage.removeItem(PENDING_PREFIX + scope)
  } catch (error) {
    log.warn(`[Rules] pending commit not stored reason:${messageOf(error)}`)
  }
}

const parseRecord = (value: unknown): SavedRuleRecord | null => {
  const { slug: name, revision, runMode: mode, draftKey, unconfirmed } = recordOf(value)
  const slug = filledText(name)
  const runMode = wordOf(RULE_RUN_MODES, mode)
  if (!slug || !runMode || typeof revision !== 'string' || typeof draftKey !== 'string') return null
  return { slug, revision, runMode, draftKey, ...(unconfirmed === true && { unconfirmed }) }
}
