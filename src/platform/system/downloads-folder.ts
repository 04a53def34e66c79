import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

type Machine = Readonly<{
  platform: NodeJS.Platform
  homeFolder: string
  variables: Readonly<Record<string, string | undefined>>
}>

const thisMachine = (): Machine => ({
  platform: process.platform,
  homeFolder: homedir(),
  variables: process.env,
})

/** Returns the folder in which browsers save too. It may not exist yet. */
export const readDownloadsFolder = ({ platform, homeFolder, variables } = thisMachine()): string => {
  const usual = join(homeFolder, 'Downloads')
  if (platform !== 'linux') return usual
  const settings = join(variables.XDG_CONFIG_HOME || join(homeFolder, '.config'), 'user-dirs.dirs')
  const [, written = ''] = /^XDG_DOWNLOAD_DIR="(.*)"/m.exec(readIfThere(settings)) ?? []
  const chosen = written.replace(/^\$HOME(?=\/|$)/, () => homeFolder).replace(/\\(.)/g, '$1')
  // Desktops write the home folder if the user wants no such folder.
  return isAbsolute(chosen) && join(chosen, '/') !== join(homeFolder, '/') ? chosen : usual
}

const readIfThere = (file: string): string => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
