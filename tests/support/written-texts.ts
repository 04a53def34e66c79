// Looks for secrets in files and other texts.

import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'

export type WrittenText = Readonly<{ place: string; text: string }>

/** Reads all files in a folder. Each byte becomes one character. */
export const readFiles = (folder: string): readonly WrittenText[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .map(path => ({ place: relative(folder, path), text: readFileSync(path, 'latin1') }))

/**
 * Returns lines such as "hunter2 in logs/app.log". Also finds secrets with two bytes for each character, as the browser
 * writes them.
 */
export const findSecrets = (texts: readonly WrittenText[], secrets: readonly string[]): readonly string[] =>
  texts.flatMap(({ place, text }) =>
    secrets
      .filter(secret => text.includes(secret) || text.includes([...secret].join('\0')))
      .map(secret => `${secret} in ${place}`),
  )
