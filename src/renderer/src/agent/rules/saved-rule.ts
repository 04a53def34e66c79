// Remembers the rule that a conversation has created, so that a second confirmation changes that rule instead of creating
// another one, even after a restart. The record survives a sign-out. It is stored by the conversation's scope, which is the
// id of its project, so nothing is stored while there is none.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import { filledText, wordOf } from '#shared/read-fields.ts'
import { RULE_RUN_MODES, type RuleRunMode } from '#shared/types/email-rules.ts'

export type SavedRuleRecord = Readonly<{
  slug: string
  revision: string
  runMode: RuleRunMode
  /** Identifies the draft that was saved. Empty while it is unknown whether it was. */
  draftKey: string
  /** The server has not confirmed the save. */
  unconfirmed?: boolean
}>

const STORAGE_PREFIX = 'vedovud.rule.saved:'
const PENDING_PREFIX = 'vedovud.rule.pending:'

const log = getLogger('Rules')

/** Returns null when no valid record is stored. */
export const readSavedRule = (scope: string): SavedRuleRecord | null => {
  try {
    const stored = scope && localStorage.getItem(STORAGE_PREFIX + scope)
    return stored ? parseRecord(JSON.parse(stored)) : null
  } catch (error) {
    log.warn(`[Rules] saved rule not read reason:${messageOf(error)}`)
    return null
  }
}

/** If the storage is full, the window remembers the rule until it closes. The server has it anyway. */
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

/** Returns the id of a save with an unknown outcome. The next save uses the same id to find out. */
export const readPendingCommit = (scope: string): string | undefined => {
  try {
    return (scope && localStorage.getItem(PENDING_PREFIX + scope)) || undefined
  } catch (error) {
    log.warn(`[Rules] pending commit not read reason:${messageOf(error)}`)
    return undefined
  }
}

/** Pass null once the outcome is known. */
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
