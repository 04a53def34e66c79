import { mkdir, open, rm } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { safeFileName } from '#main/foundation/safe-file-name.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { SavedAgentFile } from '#shared/types/agent-home.ts'

const MAX_COLLISION_SUFFIX = 999
const UNNAMED_FILE = 'file'

/** Never touches a file that is there already, also when many are saved at once. */
export const saveAgentFileToDir = async (
  folder: string,
  fileName: string,
  bytes: Uint8Array,
): Promise<SavedAgentFile> => {
  const { name, ext } = parse(safeFileName(fileName) || UNNAMED_FILE)
  await mkdir(folder, { recursive: true })
  for (let suffix = 0; suffix <= MAX_COLLISION_SUFFIX; suffix++) {
    const path = join(folder, suffix === 0 ? name + ext : `${name} (${suffix})${ext}`)
    if (await writeNewFile(path, bytes)) return { path, renamed: suffix > 0 }
  }
  throw new Error(`saveAgentFileToDir: no free name after ${MAX_COLLISION_SUFFIX} attempts`)
}

/** False when there is such a file. One that could not be written whole does not stay. */
const writeNewFile = async (path: string, bytes: Uint8Array): Promise<boolean> => {
  const file = await open(path, 'wx').catch((error: unknown) => {
    if (recordOf(error).code === 'EEXIST') return undefined
    throw error
  })
  if (!file) return false
  try {
    await file.writeFile(bytes)
    return true
  } catch (error) {
    await rm(path, { force: true })
    throw error
  } finally {
    await file.close()
  }
}
