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

/** The list of files from the last build. */
const LIST = 'built-files.json'
/** Folders that interrupted builds and checks have left. */
const LEFT_BEHIND = '{staging,page-scripts}-*'

const isPart = (file: string): boolean => file.startsWith(join('ui', 'assets'))

/**
 * Moves a build into place file by file, so that an application that starts meanwhile finds every file, even
 * when several builds end together. Pages load many of their parts later. Therefore new parts are moved
 * before the page that names them, and those of an earlier build are kept for an hour.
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
  // The list is replaced in one step, because another build may be reading it.
  writeFileSync(join(staging, LIST), JSON.stringify(files))
  renameSync(join(staging, LIST), list)
}
