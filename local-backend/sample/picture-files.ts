// The illustrations in `pictures/`, drawn for this project.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SampleAttachment } from './records.ts'

export const readPicture = (name: string): Buffer => readFileSync(join(import.meta.dirname, 'pictures', name))

export const attachedPicture = (picture: string, filename = picture): SampleAttachment => ({
  id: picture.replace('.', '-'),
  filename,
  mimeType: 'image/jpeg',
  size: readPicture(picture).length,
  picture,
})

/** Creates an inline picture, which the body shows by its `contentId`. */
export const embeddedPicture = (picture: string): SampleAttachment => ({
  ...attachedPicture(picture),
  contentId: `${picture}@sample.example`,
  isInline: true,
})
