import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'

/** The oldest version that can draw the windows: it was the first with `Temporal`. */
export const OLDEST_BROWSER_VERSION = 144

export class NoBrowserError extends Error {}

const NAMES_ON_PATH = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
]

const LONGEST_SCRIPT = 64 * 1024

const USUAL_PLACES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    .filter(folder => folder !== undefined)
    .flatMap(folder => [
      join(folder, 'Google/Chrome/Application/chrome.exe'),
      join(folder, 'Chromium/Application/chrome.exe'),
      join(folder, 'Microsoft/Edge/Application/msedge.exe'),
    ]),
}

const isProgram = (path: string): boolean => {
  try {
    accessSync(path, constants.X_OK)
    // A folder of that name would pass as well.
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * Whether a browser is a snap, which cannot read our hidden folder and opens no window. Its command is a link to the
 * program `snap`, and Ubuntu's package of a browser is only a script that starts that command.
 */
const isSnap = (path: string): boolean => {
  const program = realpathSync(path)
  if (basename(program) === 'snap') return true
  return statSync(program).size < LONGEST_SCRIPT && readFileSync(program, 'latin1').includes('/snap/bin/')
}

/**
 * Lists the browsers that can draw the windows: the one named in `VEDOVUD_BROWSER`, else those in the usual places, the
 * best first.
 */
export const findBrowsers = (): readonly string[] => {
  const chosen = process.env.VEDOVUD_BROWSER
  if (chosen) return isProgram(chosen) ? [chosen] : []
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const onPath =
    process.platform === 'win32'
      ? []
      : NAMES_ON_PATH.flatMap(name => folders.map(folder => join(folder, name)))
  return [...onPath, ...(USUAL_PLACES[process.platform] ?? [])].filter(
    path => isProgram(path) && !isSnap(path),
  )
}

export const findBrowser = (): string | undefined => findBrowsers()[0]
