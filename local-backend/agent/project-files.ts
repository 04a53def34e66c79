// What the agent has delivered into its conversations.

import { extname } from 'node:path/posix'
import { mimeTypeOf } from '../sample/attachments.ts'
import type { SampleAttachment } from '../sample/records.ts'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

export type ProjectFile = Readonly<{
  /** Inside the project. */
  path: string
  description?: string | undefined
  modifiedAt: string
  content: SampleAttachment
  /** One slide of a deck, which no list of files shows. */
  slide?: Readonly<{ deck: string; index: number }>
}>

/** A text, or one of the files that the sample brings along. */
export type Delivery = Readonly<{ path: string; description?: string; content: string | SampleAttachment }>

const fileRecords = keptRecords<readonly ProjectFile[]>('agent-files')

export const nameOf = (path: string): string => path.split('/').at(-1) ?? path
export const kindOf = (path: string): string => extname(path).slice(1).toLowerCase() || 'txt'

/** By the project's id. */
export const projectFiles = (store: UserStore) => {
  const records = store.of(fileRecords)
  const all = (projectId: string): readonly ProjectFile[] => records.get(projectId) ?? []
  return {
    all,
    find: (projectId: string, path: string) => all(projectId).find(file => file.path === path),
    delete: records.delete,

    /** A path that is there already gets the new content. */
    put(projectId: string, { path, description, content }: Delivery, slide?: ProjectFile['slide']): void {
      const file: ProjectFile = {
        path,
        description,
        modifiedAt: new Date().toISOString(),
        content: typeof content === 'string' ? textFile(path, content) : content,
        ...(slide && { slide }),
      }
      records.set(projectId, [...all(projectId).filter(other => other.path !== path), file])
    },
  }
}

const textFile = (path: string, text: string): SampleAttachment => ({
  id: path,
  filename: nameOf(path),
  mimeType: mimeTypeOf(path),
  size: Buffer.byteLength(text),
  text,
})
