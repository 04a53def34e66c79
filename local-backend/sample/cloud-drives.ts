// The sample user's cloud drives, written as trees. A number is the size of a file in kilobytes.

import { attachmentNamed } from './attachments.ts'
import { attachedPicture } from './picture-files.ts'
import { Random } from './random.ts'
import type { SampleAttachment } from './records.ts'

/** Google's own documents have no bytes. Those that can be exported become files with these endings. */
const GOOGLE_EXPORTS = { document: 'docx', spreadsheet: 'xlsx', form: undefined } as const

type GoogleKind = keyof typeof GOOGLE_EXPORTS
/**
 * The type of a value tells what it is: a number is a file of that many kilobytes, a string one of
 * Google's own documents, and an object either a finished attachment or a further folder.
 */
type Folder = { readonly [name: string]: Folder | SampleAttachment | GoogleKind | number }

export type DriveItem = Readonly<{
  id: string
  /** The id of the parent folder or of the drive. */
  parentId: string
  name: string
  modifiedAt: number
  isFolder: boolean
  googleKind?: GoogleKind
  /** The file as an attachment. Absent for folders and forms. */
  file?: SampleAttachment | undefined
}>

export type SharePointSite = Readonly<{
  id: string
  name: string
  drives: readonly Readonly<{ id: string; name: string }>[]
}>

/**
 * The root ids appear only as `parentId` of the topmost items; the roots themselves are not listed
 * as items.
 */
export const ORVISTO_ROOT = 'orvisto'
export const GOOGLE_ROOT = 'root'
export const GOOGLE_SHARED = 'shared-with-me'

const ORVISTO: Folder = {
  'Harbour footbridge': {
    Drawings: { 'Footbridge, sheets 1–9.pdf': 238, 'Railing detail.pdf': 64 },
    'Site visit #2': {
      'Evening view.jpg': attachedPicture('footbridge.jpg', 'Evening view.jpg'),
      'Quay, north side.jpg': attachedPicture('harbour-houses.jpg', 'Quay, north side.jpg'),
    },
    'Load tables, span B.xlsx': 86,
  },
  'Open questions?': { 'Panel, round 1.docx': 34 },
  'Letter of engagement.docx': 41,
  'Lighthouse.jpg': attachedPicture('lighthouse.jpg', 'Lighthouse.jpg'),
}

/**
 * The photo sizes repeat after 40 files: `IMG_2001.jpg` and `IMG_2041.jpg` both have 12 KB, and
 * the last, `IMG_2250.jpg`, has 12 + 249 % 40 = 21 KB.
 */
const GOOGLE: Folder = {
  // More files than one page of the listing shows.
  'Site photos': Object.fromEntries(
    Array.from({ length: 250 }, (_, index) => [`IMG_${2001 + index}.jpg`, 12 + (index % 40)]),
  ),
  Invoices: { 'Invoice 2041.pdf': 22, 'Invoice 2042.pdf': 23 },
  'Client survey': 'form',
  'Fee estimate': 'spreadsheet',
  'Meeting notes': 'document',
  'Contractors.xlsx': 28,
}

const SHARED_ON_GOOGLE: Folder = {
  'Larch samples': { 'Prices by the metre.pdf': 31, 'Delivery dates.xlsx': 18 },
  'Ferry terminal, brief.pdf': 310,
  Programme: 'spreadsheet',
}

/**
 * The outer keys are sites, the next ones their drives, and below these lie the trees of files.
 */
const SHAREPOINT: Readonly<Record<string, Readonly<Record<string, Folder>>>> = {
  'Ellison & Partner': {
    Documents: {
      'Office handbook': { 'Holidays.docx': 26, 'Who keeps which key.xlsx': 14 },
      'Fee scale 2026.pdf': 57,
    },
    Tenders: { 'Town library': { 'Bid, final.pdf': 420, 'Photos.zip': 530 } },
  },
  'Harbour Trust': { Documents: { 'Minutes, spring meeting.docx': 38 } },
}

/**
 * One random source serves all trees, with SharePoint drawn first, so an added item changes which
 * draws the later ones receive.
 */
export const createSampleDrives = (now: number) => {
  const random = new Random(1)
  // Flattens a tree with each folder ahead of its contents. The folder's id must be drawn before
  // the recursion, which hands it to the children as `parentId`.
  const itemsOf = (folder: Folder, parentId: string): DriveItem[] =>
    Object.entries(folder).flatMap(([name, content]) => {
      const id = random.hex(32)
      const modifiedAt = now - random.below(200 * 24 * 60) * 60_000
      const item = { id, parentId, name, modifiedAt, isFolder: false }
      // The size after the spread replaces the random one: 238 becomes 243,712 bytes.
      if (typeof content === 'number')
        return [{ ...item, file: { ...attachmentNamed(name, random), size: content * 1024 } }]
      if (typeof content === 'string') {
        const ending = GOOGLE_EXPORTS[content]
        // A form has no ending and so gets no file. `Meeting notes` keeps its name as an item,
        // while its file is called `Meeting notes.docx`.
        const file = ending && { ...attachmentNamed(`${name}.${ending}`, random), size: 16 * 1024 }
        return [{ ...item, googleKind: content, file }]
      }
      if (isFile(content)) return [{ ...item, file: content }]
      return [{ ...item, isFolder: true }, ...itemsOf(content, id)]
    })

  // Filled as a side effect while `sites` is built, so it must not be read before that.
  const sharePoint: DriveItem[] = []
  const sites = Object.entries(SHAREPOINT).map(([name, drives]): SharePointSite => {
    const ownDrives = Object.entries(drives).map(([driveName, folder]) => {
      const id = random.hex(32)
      sharePoint.push(...itemsOf(folder, id))
      return { id, name: driveName }
    })
    return { id: random.hex(16), name, drives: ownDrives }
  })
  return {
    orvisto: itemsOf(ORVISTO, ORVISTO_ROOT),
    google: [...itemsOf(GOOGLE, GOOGLE_ROOT), ...itemsOf(SHARED_ON_GOOGLE, GOOGLE_SHARED)],
    sharePoint,
    sites,
  }
}

/**
 * Looks only at `mimeType`, so no folder may contain a Google document of that name: its string
 * value would make the folder pass for a file.
 */
const isFile = (content: Folder | SampleAttachment): content is SampleAttachment =>
  typeof content.mimeType === 'string'
