// The files in `files/`, one of each kind that the client previews, made for this project.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { mimeTypeOf } from './attachments.ts'
import type { SampleAttachment } from './records.ts'

export const readSampleFile = (name: string): Buffer => readFileSync(join(import.meta.dirname, 'files', name))

export const attachedFile = (file: string): SampleAttachment => ({
  id: file.replace(/\W+/g, '-'),
  filename: file,
  mimeType: mimeTypeOf(file),
  size: readSampleFile(file).length,
  file,
})
