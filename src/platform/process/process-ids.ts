import { readdirSync } from 'node:fs'

/**
 * Lists the ids of all running processes. Reads only names: `globSync` also asks for their kinds, and finds nothing at
 * all if a process ends at that moment.
 */
export const listProcessIds = (): readonly string[] => readdirSync('/proc').filter(name => /^\d+$/.test(name))
