import { getLogger } from '#main/foundation/logger.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

const log = getLogger('renderer')
const writers = new Map(Object.entries({ info: log.info, warn: log.warn, error: log.error }))

export const logHandlers = {
  forward: (_window, { level, tag, message }) =>
    // Most lines already begin with the tag of their logger.
    answer(() => writers.get(level)?.(message.startsWith(tag) ? message : `${tag} ${message}`)),
} satisfies HandlersOf<'log'>
