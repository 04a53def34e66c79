import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES_ON_PATH = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
]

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
    // A folder of that name passes as well.
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** The browser that draws the windows: the one named in `VEDOVUD_BROWSER`, else the first in the usual places. */
export const findBrowser = (): string | undefined => {
  const chosen = process.env.VEDOVUD_BROWSER
  if (chosen) return isProgram(chosen) ? chosen : undefined
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const onPath =
    process.platform === 'win32'
      ? []
      : NAMES_ON_PATH.flatMap(name => folders.map(folder => join(folder, name)))
  return [...onPath, ...(USUAL_PLACES[process.platform] ?? [])].find(isProgram)
}
