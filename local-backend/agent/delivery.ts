import { extname } from 'node:path/posix'
import { mimeTypeOf } from '../sample/attachments.ts'
import type { SampleAttachment } from '../sample/records.ts'
import type { ProjectFile } from './project-records.ts'

/** A file that the agent hands over: a text, or one of the sample files. */
export type Delivery = Readonly<{
  path: string
  description?: string
  content: string | SampleAttachment
  /** Set for a single slide of a deck. Lists of files leave it out. */
  slide?: ProjectFile['slide']
}>

export const nameOf = (path: string): string => path.split('/').at(-1) ?? path
export const kindOf = (path: string): string => extname(path).slice(1).toLowerCase() || 'txt'

export const toProjectFile = ({ content, ...delivery }: Delivery, modifiedAt: string): ProjectFile => ({
  ...delivery,
  modifiedAt,
  content: typeof content === 'string' ? textFile(delivery.path, content) : content,
})

const textFile = (path: string, text: string): SampleAttachment => ({
  id: path,
  filename: nameOf(path),
  mimeType: mimeTypeOf(path),
  size: Buffer.byteLength(text),
  text,
})
