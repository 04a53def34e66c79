// Stores the bytes of a user's files by an id. Their names and types are stored as records.

import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

export type Uploads = Readonly<{
  /** Returns the id of the new file once all of it is stored. */
  add(bytes: Uint8Array): Promise<string>
  /** Returns undefined for anything but an id of this user. The id may come from outside. */
  read(id: string): Promise<Buffer | undefined>
  delete(id: string): Promise<void>
}>

const ID_FORM = /^[0-9a-f-]{36}$/

export const uploadsInMemory = (): Uploads => {
  const files = new Map<string, Buffer>()
  return {
    async add(bytes) {
      const id = randomUUID()
      files.set(id, Buffer.from(bytes))
      return id
    },
    read: async id => files.get(id),
    delete: async id => void files.delete(id),
  }
}

export const uploadsInFolder = (folder: string): Uploads => ({
  async add(bytes) {
    const id = randomUUID()
    try {
      await writeFile(join(folder, id), bytes, { mode: 0o600, flush: true })
    } catch (error) {
      await rm(join(folder, id), { force: true })
      throw error
    }
    return id
  },

  async read(id) {
    if (!ID_FORM.test(id)) return undefined
    try {
      return await readFile(join(folder, id))
    } catch (error) {
      if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined
      throw error
    }
  },

  async delete(id) {
    if (ID_FORM.test(id)) await rm(join(folder, id), { force: true })
  },
})
