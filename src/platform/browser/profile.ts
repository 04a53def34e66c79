import { mkdir, readFile, readlink, rename, rm, writeFile } from 'node:fs/promises'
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

/** The browser's own folder, ready for a start. What the user changes later, such as a window's place, stays. */
export const prepareProfile = async (
  userDataFolder: string,
  spellCheckerLanguages?: readonly string[],
): Promise<string> => {
  const profile = join(userDataFolder, 'browser')
  await mkdir(join(profile, 'Default'), { recursive: true })
  await removeForeignLock(profile)
  await writePreferences(join(profile, 'Default', 'Preferences'), spellCheckerLanguages)
  return profile
}

/** The browser reads them when it starts, and only then. */
const writePreferences = async (file: string, languages: readonly string[] | undefined): Promise<void> => {
  const preferences = parsePreferences(await readFile(file, 'utf8').catch(() => ''))
  if (languages) preferences.spellcheck = { ...preferences.spellcheck, dictionaries: languages }
  await writeFile(`${file}.new`, JSON.stringify(preferences))
  await rename(`${file}.new`, file)
}

type Preferences = Record<string, unknown> & { spellcheck?: object }

/** The first start finds none, and a damaged file the browser would replace too. */
const parsePreferences = (text: string): Preferences => {
  try {
    return JSON.parse(text)
  } catch {
    return { ...PREFERENCES }
  }
}

/**
 * After a crash the browser takes over its own old lock, but one with another host name it takes for a second
 * computer's, and refuses to start. Notebooks change their name with the network.
 */
const removeForeignLock = async (profile: string): Promise<void> => {
  const owner = await readlink(join(profile, 'SingletonLock')).catch(() => undefined)
  if (!owner || owner.startsWith(`${hostname()}-`)) return
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    await rm(join(profile, name), { force: true })
  }
}
