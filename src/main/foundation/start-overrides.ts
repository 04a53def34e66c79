import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { appFacts, type ChangeableAppFacts } from '#platform/process/app-facts.ts'
import { messageOf } from '#shared/outside-values.ts'

type Variables = Readonly<Record<string, string | undefined>>
type MovableApp = Pick<ChangeableAppFacts, 'isPackaged' | 'moveFolders'>

/**
 * Moves the user data and logs for this launch, before anything reads them. Returns the new folder, or null if they
 * were not moved.
 */
export const applyUserDataOverride = (
  app: MovableApp = appFacts,
  variables: Variables = process.env,
): string | null => {
  const wanted = variables.VEDOVUD_USER_DATA_DIR
  if (!wanted) return null
  if (app.isPackaged && variables.VEDOVUD_ALLOW_USER_DATA_OVERRIDE !== '1') return null
  const userDataFolder = resolve(wanted)
  app.moveFolders({ userDataFolder, logsFolder: join(userDataFolder, 'logs') })
  return userDataFolder
}

/** Writes a file that tells the program that has started the application that it is ready for use. */
export const writeBootSmokeMarker = (
  payload: Readonly<Record<string, unknown>>,
  variables: Variables = process.env,
): boolean => {
  const path = variables.VEDOVUD_BOOT_MARKER
  if (!path) return false
  const marker = { bootComplete: true, pid: process.pid, at: new Date().toISOString(), ...payload }
  try {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(`${path}.tmp`, `${JSON.stringify(marker)}\n`)
    renameSync(`${path}.tmp`, path)
    return true
  } catch (error) {
    const reason = messageOf(error)
    console.error(`[BootSmoke] marker_write_failed path:${path} reason:${reason}`)
    return false
  }
}
