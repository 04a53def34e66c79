// Where something that must stay secret can be read.

import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'

export type WrittenText = Readonly<{ place: string; text: string }>

/** All files below the folder. Each byte is one character. */
export const readFiles = (folder: string): readonly WrittenText[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .map(path => ({ place: relative(folder, path), text: readFileSync(path, 'latin1') }))

/** Such as "hunter2 in logs/app.log". The browser also writes two bytes for each character. */
export const findSecrets = (texts: readonly WrittenText[], secrets: readonly string[]): readonly string[] =>
  texts.flatMap(({ place, text }) =>
    secrets
      .filter(secret => text.includes(secret) || text.includes([...secret].join('\0')))
      .map(secret => `${secret} in ${place}`),
  )
