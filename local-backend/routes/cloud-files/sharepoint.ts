/*
 * Answers SharePoint browsing for the mail client from the sample data kept in the user's store.
 * The lookups go downwards: a search gives site ids, a site gives its drives, and a drive or
 * folder gives its items, whose ids can then be exchanged for a file address. Each route answers
 * with the same refusal unless the SharePoint service is connected.
 */
import { z } from 'zod'
import { connectedTools } from '../../agent/connectors.ts'
import { ok, refusal } from '../../answers.ts'
import { answerPrivateCopy, cloudDrives, connectorRefusal } from '../../mail/cloud-drives.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const PATH = '/api/microsoft/sharepoint'

const Search = z.object({ keyword: z.string().min(1) })
const OfSite = z.object({ site_id: z.string() })
const OfDrive = z.object({ drive_id: z.string(), item_id: z.string().optional() })
const Picked = z.object({ driveId: z.string(), itemId: z.string(), mimeType: z.string() })

const isConnected = (store: UserStore): boolean => store.of(connectedTools).services.has('sharepoint')

const notConnected = connectorRefusal('SharePoint is not connected')

/**
 * Sites, drives and items share this one address scheme, built from the bare id.
 */
const webUrlOf = (id: string): string => `https://ellison-partner.sharepoint.example/${id}`

export default [
  userRoute(`GET ${PATH}/search_sites`, (request, store) => {
    if (!isConnected(store)) return notConnected
    const keyword = request.readQuery(Search).keyword.toLowerCase()
    // A lone `*` lists every site; other keywords match any part of the name, ignoring case.
    const found = store
      .of(cloudDrives)
      .sites.filter(({ name }) => keyword === '*' || name.toLowerCase().includes(keyword))
    return ok({ data: found.map(({ id, name }) => ({ id, displayName: name, webUrl: webUrlOf(id) })) })
  }),

  userRoute(`GET ${PATH}/list_drives`, (request, store) => {
    if (!isConnected(store)) return notConnected
    const { site_id: siteId } = request.readQuery(OfSite)
    const site = store.of(cloudDrives).sites.find(({ id }) => id === siteId)
    if (!site) return refusal(404, 'site_not_found', 'There is no such site')
    return ok({ data: site.drives.map(({ id, name }) => ({ id, name, webUrl: webUrlOf(id) })) })
  }),

  userRoute(`GET ${PATH}/list_items`, (request, store) => {
    if (!isConnected(store)) return notConnected
    // Without `item_id` the drive's own id serves as the folder, because items at the top of a
    // drive have the drive as their `parentId`.
    const { drive_id: driveId, item_id: folderId = driveId } = request.readQuery(OfDrive)
    // Gives direct children only. An unknown folder yields an empty list rather than a 404, unlike
    // an unknown site.
    const items = store.of(cloudDrives).sharePoint.filter(({ parentId }) => parentId === folderId)
    return ok({
      items: items.map(({ id, name, isFolder, file, modifiedAt }) => ({
        id,
        name,
        size: file?.size ?? 0,
        lastModifiedDateTime: new Date(modifiedAt).toISOString(),
        webUrl: webUrlOf(id),
        ...(isFolder ? { folder: {} } : { file: { mimeType: file?.mimeType } }),
      })),
    })
  }),

  userRoute(`POST ${PATH}/get_file_url`, (request, store) => {
    // `itemId` alone picks the file; the schema still demands the other two fields.
    const { itemId } = request.readBody(Picked)
    return isConnected(store)
      ? answerPrivateCopy(store, store.of(cloudDrives).sharePoint, itemId)
      : notConnected
  }),
]
