// What this device remembers about a conversation, also after a sign-out. The scope is the id of the conversation's project:
// before there is one, nothing is stored.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

/** The scope follows it. */
type Prefix = 'vedovud.rule.saved:' | 'vedovud.inboxRules:'

const log = getLogger('Agent')

/** Whoever reads it has to check its form. Null when nothing readable is stored. */
export const readForScope = (prefix: Prefix, scope: string): unknown => {
  try {
    return scope ? JSON.parse(localStorage.getItem(prefix + scope) ?? 'null') : null
  } catch (error) {
    log.warn(`[Rules] stored record unreadable key:${prefix} reason:${messageOf(error)}`)
    return null
  }
}

/** What cannot be stored is only logged: the server has the rule all the same. */
export const storeForScope = (prefix: Prefix, scope: string, value: object): void => {
  try {
    if (scope) localStorage.setItem(prefix + scope, JSON.stringify(value))
  } catch (error) {
    log.warn(`[Rules] record not stored key:${prefix} reason:${messageOf(error)}`)
  }
}

export const forgetForScope = (prefix: Prefix, scope: string): void => {
  try {
    localStorage.removeItem(prefix + scope)
  } catch (error) {
    log.warn(`[Rules] record not removed key:${prefix} reason:${messageOf(error)}`)
  }
}
