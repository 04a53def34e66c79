/*
 * Writes what happens in a session to the main log, under one tag and with separate facts.
 */
import { getLogger } from '#main/foundation/logger.ts'
import type { Log, LogFacts } from '#shared/types/log.ts'

export const SESSION_TAG = '[AgentSession]'

const log = getLogger('main')

export const logSession = (level: keyof Log, event: string, facts: LogFacts = {}): void =>
  log[level](`${SESSION_TAG} ${event}`, facts)
