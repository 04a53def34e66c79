import { randomUUID } from 'node:crypto'
import { rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

type WriteOptions = Readonly<{ isPrivate?: boolean }>

/** Writes a file completely or not at all, for example when the disk is full. */
export const writeWholeFile = async (
  path: string,
  bytes: Uint8Array,
  { isPrivate = false }: WriteOptions = {},
): Promise<void> => {
  const temporary = join(dirname(path), `.${randomUUID()}.part`)
  try {
    await writeFile(temporary, bytes, { flag: 'wx', mode: isPrivate ? 0o600 : 0o666 })
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined)
    throw error
  }
}
