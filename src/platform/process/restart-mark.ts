// The file with which an application that ends asks its launcher to start it again, in the version that is installed
// then.

import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const markIn = (userDataFolder: string): string => join(userDataFolder, 'launcher', 'restart')

export const askForRestart = (userDataFolder: string): void => {
  const mark = markIn(userDataFolder)
  mkdirSync(dirname(mark), { recursive: true, mode: 0o700 })
  writeFileSync(mark, '')
}

export const isRestartWanted = (userDataFolder: string): boolean => existsSync(markIn(userDataFolder))

export const forgetRestart = (userDataFolder: string): void => rmSync(markIn(userDataFolder), { force: true })
