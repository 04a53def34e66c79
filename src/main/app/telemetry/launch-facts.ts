// Logs what has started the application, for cases in which it runs although nobody has opened it.

import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { redactLink } from '#main/session/links/redact-link.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { AppFacts } from '#platform/process/app-facts.ts'

const log = getLogger('main')

/**
 * The two entries have separate try blocks, so a failed probe costs one entry and a warning, and
 * does not stop the start.
 */
export const logLaunchFacts = (facts: Pick<AppFacts, 'arguments' | 'homeFolder'>): void => {
  try {
    log.info(provenanceOf(facts.arguments))
  } catch (error) {
    log.warn('[Boot] Launch provenance probe failed', { reason: safeMessageOf(error) })
  }
  try {
    // An empty list joins to an empty string, which ?? would keep, so || is needed to get "none".
    const plists = launchPlists(facts.homeFolder).join(',') || 'none'
    const service = process.env.XPC_SERVICE_NAME ?? '-'
    log.info('[Boot] Launch environment openAtLogin:- wasOpenedAtLogin:-', {
      xpcService: service,
      launchdPlists: plists,
    })
  } catch (error) {
    log.warn('[Boot] Launch environment probe failed', { reason: safeMessageOf(error) })
  }
}

/** Removes secrets from the arguments, because one can be a link that signs somebody in. */
const provenanceOf = (words: readonly string[]): string => {
  const parent = process.platform === 'darwin' ? parentCommand() : '?'
  // Redacts word by word before joining, so that a link is still a separate argument when it is
  // examined.
  const argv = words.map(redactLink).join(' ') || '-'
  return `[Boot] Launch provenance pid:${process.pid} ppid:${process.ppid} parent:${parent} argv:${argv}`
}

/**
 * Blocks the process while ps runs, for about a second at most. A timeout, a missing program or
 * empty output gives "?", so the rest of the entry is still logged.
 */
const parentCommand = (): string => {
  try {
    // The empty header after "comm=" keeps ps from printing a title line, which leaves just the
    // command of the parent.
    const words = ['-p', String(process.ppid), '-o', 'comm=']
    return execFileSync('ps', words, { timeout: 1000, encoding: 'utf8' }).trim() || '?'
  } catch {
    return '?'
  }
}

const launchPlists = (homeFolder: string): readonly string[] => {
  // The folders below belong to launchd, which exists only on macOS.
  if (process.platform !== 'darwin') return []
  const folders = [
    join(homeFolder, 'Library/LaunchAgents'),
    '/Library/LaunchAgents',
    '/Library/LaunchDaemons',
  ]
  // Matches the file name alone, in upper or lower case, and does not open the files. The full
  // path is returned, so the log shows whether an entry belongs to the user or to the whole
  // machine.
  return folders.flatMap(folder =>
    listFolder(folder)
      .filter(name => /viriroro\.mail|vedovud/i.test(name))
      .map(name => join(folder, name)),
  )
}

/**
 * A folder that is missing or cannot be read counts as empty, so the other folders are still
 * searched.
 */
const listFolder = (folder: string): readonly string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
