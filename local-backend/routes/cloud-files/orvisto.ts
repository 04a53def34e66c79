/*
 * Lists folders of the Orvisto drive and hands out temporary links to its files. Both routes turn
 * a path into an id by walking down from the root. A link is made by storing a copy of the file's
 * record under a new random id, which then forms the end of the address.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { ok, Refusal } from '../../answers.ts'
import { cloudDrives, findPickedFile } from '../../mail/cloud-drives.ts'
import { FILE_WRAPPER_PATH, storedFiles } from '../../mail/files.ts'
import { userRoute } from '../../router.ts'
import { type DriveItem, ORVISTO_ROOT } from '../../sample/cloud-drives.ts'

/**
 * One hour, or 3,600,000 milliseconds.
 */
const LINK_LIFETIME_MS = 60 * 60_000

const Listing = z.object({ sort_by: z.literal('modified_desc'), limit: z.coerce.number().int().positive() })
const Picked = z.object({ f_id: z.string().optional() })

/** Returns the id of the folder or file at a path. */
const followPath = (items: readonly DriveItem[], path: string): string =>
  path
    .split('/')
    .filter(Boolean)
    .reduce((parentId, name) => {
      // A name is looked up only within the folder reached so far, so equal names in different
      // folders do not clash. Empty parts were dropped before, so "/a//b/" is the same as "a/b",
      // and an empty path yields the root.
      const next = items.find(item => item.parentId === parentId && item.name === name)
      if (!next) throw new Refusal(404, 'path_not_found', `There is no "${name}" in this folder`)
      return next.id
    }, ORVISTO_ROOT)

/**
 * Climbs from the item through its parents and joins the names on the way back: "x.pdf" in the
 * folder "Docs" gives "/Docs/x.pdf". It ends at an item whose parent is not in the list, so the
 * parents must not form a circle.
 */
const pathOf = (items: readonly DriveItem[], { parentId, name }: DriveItem): string => {
  const parent = items.find(({ id }) => id === parentId)
  return `${parent ? pathOf(items, parent) : ''}/${name}`
}

export default [
  userRoute('GET /api/orvisto/ls/files/{...path}', (request, store) => {
    const { limit } = request.readQuery(Listing)
    const { orvisto } = store.of(cloudDrives)
    // A path to a file is followed as well; nothing has a file as its parent, so the list is then
    // empty.
    const folderId = followPath(orvisto, request.parameters.path)
    const items = orvisto
      .filter(({ parentId }) => parentId === folderId)
      .sort((one, other) => other.modifiedAt - one.modifiedAt)
      .slice(0, limit)
      .map(item => ({
        id: item.id,
        name: item.name,
        type: item.isFolder ? 'directory' : 'file',
        path: pathOf(orvisto, item),
        size: item.file?.size,
        mime_type: item.file?.mimeType,
        modified_time: new Date(item.modifiedAt).toISOString(),
      }))
    return ok({ items })
  }),

  userRoute('GET /api/orvisto/file_wrapper_url/files/{...path}', (request, store) => {
    const { orvisto } = store.of(cloudDrives)
    // If the request names a file id, the path is not followed and cannot cause a 404.
    const fileId = request.readQuery(Picked).f_id ?? followPath(orvisto, request.parameters.path)
    const id = randomUUID()
    const file = findPickedFile(orvisto, fileId)
    // The new id stands after the spread so that it replaces any id of the file itself. Each
    // request stores a new record, so every link has its own end.
    store.of(storedFiles).set(id, { ...file, id, linkEndsAt: Date.now() + LINK_LIFETIME_MS })
    return ok({ url: `http://${request.headers.host}${FILE_WRAPPER_PATH}${id}` })
  }),
]
