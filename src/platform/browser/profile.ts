import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/** A window of the application offers none of what a browser would add to a page. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { custom_chrome_frame: false },
  credentials_enable_autosignin: false,
  credentials_enable_service: false,
  search: { suggest_enabled: false },
  signin: { allowed: false },
  translate: { enabled: false },
}

/**
 * The browser's own folder, ready for a start. What the user changes later, such as a window's place, stays. All at
 * once, because nothing else at the start of the application takes as long as the browser that waits for this.
 */
export const prepareProfile = (userDataFolder: string, spellCheckerLanguages?: readonly string[]): string => {
  const profile = join(userDataFolder, 'browser')
  mkdirSync(join(profile, 'Default'), { recursive: true })
  removeForeignLock(profile)
  writePreferences(join(profile, 'Default', 'Preferences'), spellCheckerLanguages)
  return profile
}

/** The browser reads them when it starts, and only then. */
const writePreferences = (file: string, languages: readonly string[] | undefined): void => {
  const preferences = readPreferences(file)
  if (languages) preferences.spellcheck = { ...preferences.spellcheck, dictionaries: languages }
  writeFileSync(`${file}.new`, JSON.stringify(preferences))
  renameSync(`${file}.new`, file)
}

type Preferences = Record<string, unknown> & { spellcheck?: object }

/** The first start finds none, and a damaged file the browser would replace too. */
const readPreferences = (file: string): Preferences => {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return { ...PREFERENCES }
  }
}

/**
 * After a crash the browser takes over its own old lock, but one with another host name it takes for a second
 * computer's, and refuses to start. Notebooks change their name with the network.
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
