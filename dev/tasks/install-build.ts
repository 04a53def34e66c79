import {
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'

const HOUR_MS = 3_600_000

/** What the last build has brought. */
const LIST = 'built-files.json'
/** A build or check that is interrupted leaves its own folder. */
const LEFT_BEHIND = '{staging,page-scripts}-*'

const isPart = (file: string): boolean => file.startsWith(join('ui', 'assets'))

/**
 * File by file: an application that starts meanwhile finds each of them, also when several builds end together. A page
 * loads many of its parts only when it needs them, so those of an earlier build stay for an hour after it was replaced, and
 * the new ones are there before the page that names them.
 */
export const installBuild = (staging: string, buildFolder: string): void => {
  const files = globSync('*/**/*.*', { cwd: staging }).sort((a, b) => Number(isPart(b)) - Number(isPart(a)))
  const list = join(buildFolder, LIST)
  const replaced: readonly string[] = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : []
  const now = new Date()
  for (const path of replaced.map(file => join(buildFolder, file)))
    if (existsSync(path)) utimesSync(path, now, now)

  for (const file of files) {
    mkdirSync(dirname(join(buildFolder, file)), { recursive: true })
    renameSync(join(staging, file), join(buildFolder, file))
  }
  for (const file of globSync(['{ui,bridge}/**/*.*', LEFT_BEHIND], { cwd: buildFolder })) {
    const path = join(buildFolder, file)
    const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (!files.includes(file) && now.getTime() - writtenAt > HOUR_MS)
      rmSync(path, { recursive: true, force: true })
  }
  // In one step, for another build that reads it meanwhile.
  writeFileSync(join(staging, LIST), JSON.stringify(files))
  renameSync(join(staging, LIST), list)
}
