import { getLogger } from '#main/foundation/logger.ts'
import type { Log } from '#shared/types/log.ts'

export const SESSION_TAG = '[AgentSession]'

const log = getLogger('main')

/** One line of a session: the event, then its words. An absent value reads "-". */
export const logSession = (
  level: keyof Log,
  event: string,
  words: Readonly<Record<string, string | number | undefined>> = {},
): void => {
  const pairs = Object.entries(words).map(([name, value]) => ` ${name}:${value || value === 0 ? value : '-'}`)
  log[level](`${SESSION_TAG} ${event}${pairs.join('')}`)
}
