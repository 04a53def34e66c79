/*
 * Accepts a feedback form with pictures and an optional log archive, and keeps it under a new id.
 * Pictures arrive inside the JSON as data URLs, go to the upload store, and only their ids stay in
 * the record.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { ok, refusal } from '../answers.ts'
import { findStoredFile } from '../mail/files.ts'
import { userRoute } from '../router.ts'
import { keptRecords } from '../store/kept.ts'

const PICTURE_PREFIX = 'data:image/jpeg;base64,'

const Item = z.object({
  content: z.string().min(1),
  images: z.array(z.string().startsWith(PICTURE_PREFIX)),
  feedback_type: z.enum(['support', 'bug_report']),
  source: z.literal('vedovud'),
  url: z.string().startsWith('vedovud://'),
  log_blob_path: z.string().optional(),
})

type Feedback = Omit<z.infer<typeof Item>, 'images'> &
  Readonly<{
    /** The ids of the uploaded pictures. */
    images: readonly string[]
  }>

/** The user's feedback by its id. It is only stored here and sent to nobody. */
export const feedback = keptRecords<Feedback>('feedback')

export default [
  userRoute(
    'POST /api/feedback',
    async (request, store) => {
      const { images, ...item } = request.readBody(Item)
      // Checked before any picture is stored, so a refused form leaves no uploads behind.
      if (item.log_blob_path && !findStoredFile(store, item.log_blob_path))
        return refusal(400, 'file_not_found', 'There is no such archive')
      const id = randomUUID()
      const uploads = images.map(image =>
        store.uploads.add(Buffer.from(image.slice(PICTURE_PREFIX.length), 'base64')),
      )
      // `Promise.all` keeps the order of the pictures, and the record is written only once all of
      // them are stored.
      store.of(feedback).set(id, { ...item, images: await Promise.all(uploads) })
      return ok({ data: { feedback_id: id } })
    },
    { maxBodyBytes: 64 * 2 ** 20 },
  ),
]
