import { randomUUID } from 'node:crypto'
import { constants, copyFile, link, mkdir, rm, writeFile } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { safeFileName } from '#main/foundation/safe-file-name.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { SavedAgentFile } from '#shared/types/agent-home.ts'

const MAX_COLLISION_SUFFIX = 999
const UNNAMED_FILE = 'file'

/**
 * Saves a file without replacing an existing one, even if many are saved at once. The file gets its name only when it
 * is complete, because the application can be killed and the disk can be full.
 */
export const saveAgentFileToDir = async (
  folder: string,
  fileName: string,
  bytes: Uint8Array,
): Promise<SavedAgentFile> => {
  const { name, ext } = parse(safeFileName(fileName) || UNNAMED_FILE)
  await mkdir(folder, { recursive: true })
  const temporary = join(folder, `.${randomUUID()}.part`)
  try {
    await writeFile(temporary, bytes, { flag: 'wx' })
    for (let suffix = 0; suffix <= MAX_COLLISION_SUFFIX; suffix++) {
      const path = join(folder, suffix === 0 ? name + ext : `${name} (${suffix})${ext}`)
      if (await nameNewFile(temporary, path)) return { path, renamed: suffix > 0 }
    }
  } finally {
    await rm(temporary, { force: true })
  }
  throw new Error(`saveAgentFileToDir: no free name after ${MAX_COLLISION_SUFFIX} attempts`)
}

/** Returns false when a file with this name exists. */
const nameNewFile = async (file: string, path: string): Promise<boolean> => {
  const isTaken = (error: unknown) => recordOf(error).code === 'EEXIST'
  try {
    await link(file, path).catch(error => {
      if (isTaken(error)) throw error
      // Some file systems, as on memory sticks, have no links.
      return copyFile(file, path, constants.COPYFILE_EXCL)
    })
    return true
  } catch (error) {
    if (isTaken(error)) return false
    throw error
  }
}
