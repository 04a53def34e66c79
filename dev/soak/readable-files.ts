// Checks the files that a killed application has left. Must run before the next start, which repairs or
// deletes unreadable ones.

import { copyFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { messageOf } from '#shared/outside-values.ts'

/** Chromium's own files, which are not checked. */
const BROWSER_FOLDER = 'browser'

/** Throws an error that names every database and JSON file that cannot be read. */
export const checkFiles = (userDataFolder: string): void => {
  const files = readdirSync(userDataFolder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(({ parentPath, name }) => relative(userDataFolder, join(parentPath, name)))
    .filter(file => !file.startsWith(BROWSER_FOLDER))
  const faults = files.flatMap(file => {
    const path = join(userDataFolder, file)
    try {
      if (file.endsWith('.json')) JSON.parse(readFileSync(path, 'utf8'))
      if (file.endsWith('.db')) checkDatabase(path, `${userDataFolder}-copy.db`)
      return []
    } catch (error) {
      return [`${file}: ${messageOf(error)}`]
    }
  })
  if (faults.length > 0) throw new Error(`Unreadable files:\n${faults.join('\n')}`)
}

/** Checks a copy, because opening a database writes the content of its log into it. */
const checkDatabase = (path: string, copy: string): void => {
  for (const ending of ['', '-wal']) {
    rmSync(copy + ending, { force: true })
    if (existsSync(path + ending)) copyFileSync(path + ending, copy + ending)
  }
  using connection = new DatabaseSync(copy)
  const rows = connection.prepare('PRAGMA integrity_check').all() as { integrity_check: string }[]
  const problems = rows.map(({ integrity_check: problem }) => problem).join(', ')
  if (problems !== 'ok') throw new Error(problems)
}
