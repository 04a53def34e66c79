import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'

/** Switches off everything that a browser would add to a page. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { custom_chrome_frame: false },
  credentials_enable_autosignin: false,
  credentials_enable_service: false,
  // A window's title can be the subject of a message.
  history: { saving_disabled: true },
  // 2 is "never". Otherwise a message connects to its sender's host in spite of the frame's policy: for a `preconnect`,
  // for a frame, and when a link is pressed.
  net: { network_prediction_options: 2 },
  search: { suggest_enabled: false },
  signin: { allowed: false },
  translate: { enabled: false },
}

/**
 * The choices of the print preview, which it keeps as one text. On paper our own addresses mean nothing, but colours
 * do.
 */
const PRINT_CHOICES = { version: 2, isHeaderFooterEnabled: false, isCssBackgroundEnabled: true }

/**
 * Folders in which the browser keeps titles and addresses of windows, to open them again. No preference prevents that.
 */
const SESSION_FOLDERS = ['Sessions', 'Sessions_Encrypted']
const VISITS = ['History', ...SESSION_FOLDERS]

type Preferences = Readonly<Record<string, unknown>>

export type ProfileOptions = Readonly<{
  /** Codes such as "en-GB" or "de". Without them the browser keeps those of its last start. */
  spellCheckerLanguages?: readonly string[]
  log?: Pick<Log, 'warn'>
}>

/**
 * Prepares the browser's own folder for a start and returns it. What else the browser has stored there stays.
 * Synchronous, because nothing else at the start of the application takes as long as the browser that waits for this.
 */
export const prepareProfile = (
  userDataFolder: string,
  { spellCheckerLanguages: dictionaries, log }: ProfileOptions,
): string => {
  const profile = join(userDataFolder, 'browser')
  removeForeignLock(profile)
  removeVisits(profile)
  try {
    writePreferences(join(profile, 'Default'), {
      ...PREFERENCES,
      ...(dictionaries && { spellcheck: { dictionaries } }),
    })
  } catch (error) {
    // On a full disk stored mail can still be read.
    log?.warn('[Browser] Preferences not written, those of the last start hold', error)
  }
  preventSessionFolders(profile)
  return profile
}

/** Prevents these folders: where a file has the name, the browser makes no folder and goes on without one. */
const preventSessionFolders = (profile: string): void => {
  for (const name of SESSION_FOLDERS) {
    try {
      writeFileSync(join(profile, 'Default', name), '')
    } catch {
      // The folder could not be removed.
    }
  }
}

/**
 * Removes what the browser has stored about windows. Call it while no browser uses the profile. What cannot be removed
 * is gone after the next start.
 */
export const removeVisits = (profile: string): void => {
  for (const name of VISITS) {
    try {
      rmSync(join(profile, 'Default', name), { recursive: true, force: true })
    } catch {
      // Another program is reading it.
    }
  }
}

/** Writes the preferences, which the browser reads only when it starts. */
const writePreferences = (folder: string, preferences: Preferences): void => {
  const file = join(folder, 'Preferences')
  mkdirSync(folder, { recursive: true })
  const stored = readPreferences(file)
  const printing = { print_preview_sticky_settings: { appState: choosePrinting(stored) } }
  writeFileSync(`${file}.new`, JSON.stringify(mergePreferences(stored, { ...preferences, printing })))
  renameSync(`${file}.new`, file)
}

/** Returns the choices for printing. Others, such as the printer, stay as the user has left them. */
const choosePrinting = (stored: unknown): string => {
  const settings = recordOf(recordOf(recordOf(stored).printing).print_preview_sticky_settings)
  return JSON.stringify({ ...recordOf(parseJson(textOf(settings.appState))), ...PRINT_CHOICES })
}

/**
 * Reads the stored preferences. At the first start there are none, and a damaged file would be replaced by the browser
 * too.
 */
const readPreferences = (file: string): unknown => {
  try {
    return parseJson(readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}

const mergePreferences = (stored: unknown, wanted: unknown): unknown => {
  if (!isRecord(stored) || !isRecord(wanted)) return wanted
  const merged = Object.entries(wanted).map(([name, value]) => [name, mergePreferences(stored[name], value)])
  return { ...stored, ...Object.fromEntries(merged) }
}

/**
 * Removes a lock of another host name. After a crash the browser takes over its own old lock, but it believes that one
 * with another host name belongs to a second computer, and refuses to start. Notebooks change their name with the
 * network.
 */
const removeForeignLock = (profile: string): void => {
  const owner = readLock(profile)
  if (!owner || owner.startsWith(`${hostname()}-`)) return
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true })
  }
}

const readLock = (profile: string): string | undefined => {
  try {
    return readlinkSync(join(profile, 'SingletonLock'))
  } catch {
    return undefined
  }
}
