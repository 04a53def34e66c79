/*
 * Builds the folder list of a sample mailbox and translates a message's place into folder ids of
 * that provider's form. foldersOf chooses the builder for the provider, and the builder turns the
 * same kind of list of own folders into Gmail labels, Outlook folders or IMAP paths. The returned
 * plan holds on to the random source: each "filed" call picks a folder anew, while the other
 * places give the same result every time.
 */
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { SAMPLE_GROUP } from './identities.ts'
import type { Random } from './random.ts'
import type { SampleFolder, SampleMailbox } from './records.ts'

/** Where a message is, in terms that apply to every provider. */
export type Place = 'inbox' | 'archive' | 'sent' | 'drafts' | 'spam' | 'trash' | 'filed'

export type FolderPlan = Readonly<{
  folders: readonly SampleFolder[]
  /** The folders of a message at this place; "filed" picks one that the user made. */
  placeIn(place: Place): readonly string[]
}>

/** Folders that the user has created. */
export type OwnFolders = readonly (readonly [name: string, parent: string | null])[]

const OWN_FOLDERS: OwnFolders = [
  ['Clients', null],
  ['Nordkai', 'Clients'],
  ['Lumen & Sons', 'Clients'],
  ['Rechnungen / Steuer', null],
  ['Reisen ✈️', null],
  ['家族', null],
  ['أرشيف العائلة', null],
]

const GMAIL_LABELS = [
  ['INBOX', 'inbox'],
  ['STARRED', 'starred'],
  ['IMPORTANT', 'important'],
  ['SENT', 'sent'],
  ['DRAFT', 'drafts'],
  ['SPAM', 'spam'],
  ['TRASH', 'trash'],
] as const

const gmailFolders = (random: Random, ownFolders: OwnFolders): FolderPlan => {
  // Labels have no parent here, so the nesting is in the name: a child of "Clients" is named
  // "Clients/…" and its parentId stays null. The id counts from 1 in list order, so reordering the
  // list changes the ids.
  const own = ownFolders.map(([name, parent], index) => ({
    id: `Label_${index + 1}`,
    name: parent ? `${parent}/${name}` : name,
    wellKnownName: null,
    parentId: null,
  }))
  const places: Record<Exclude<Place, 'filed'>, readonly string[]> = {
    inbox: ['INBOX'],
    archive: [],
    sent: ['SENT'],
    drafts: ['DRAFT'],
    spam: ['SPAM'],
    trash: ['TRASH'],
  }
  const system = GMAIL_LABELS.map(([id, wellKnownName]) => ({ id, name: id, wellKnownName, parentId: null }))
  return {
    folders: [...system, ...own],
    // An archived message gets an empty list, since in Gmail archiving only means that INBOX is
    // absent. Callers must not expect at least one id.
    placeIn: place => (place === 'filed' ? [random.pick(own).id] : places[place]),
  }
}

const OUTLOOK_FOLDERS = [
  ['inbox', 'Inbox', 'inbox'],
  ['archive', 'Archive', 'archive'],
  ['sent', 'Sent Items', 'sentitems'],
  ['drafts', 'Drafts', 'drafts'],
  ['spam', 'Junk Email', 'junkemail'],
  ['trash', 'Deleted Items', 'deleteditems'],
] as const

export const GROUP_FOLDER: SampleFolder = {
  id: GROUP_FOLDER_PREFIX + SAMPLE_GROUP.id,
  name: SAMPLE_GROUP.name,
  wellKnownName: null,
  parentId: null,
}

const outlookFolders = (random: Random, ownFolders: OwnFolders): FolderPlan => {
  const root = random.hex(56)
  // All ids exist before any folder is built, so a child can name its parent wherever that stands
  // in the list. Own folders share this map with the system keys: their names must be unique and
  // differ from keys such as "inbox", or the later entry replaces the earlier id.
  const idOf = new Map([...OUTLOOK_FOLDERS, ...ownFolders].map(([key]) => [key, `${root}${random.hex(8)}=`]))
  const id = (key: string) => idOf.get(key) ?? ''
  const own = ownFolders.map(([name, parent]) => ({
    id: id(name),
    name,
    wellKnownName: null,
    parentId: parent && id(parent),
  }))
  const system = OUTLOOK_FOLDERS.map(([key, name, wellKnownName]) => ({
    id: id(key),
    name,
    wellKnownName,
    parentId: null,
  }))
  // The group's folder is listed but is not among the own folders, so placeIn never returns it.
  return {
    folders: [...system, ...own, GROUP_FOLDER],
    placeIn: place => [place === 'filed' ? random.pick(own).id : id(place)],
  }
}

const IMAP_FOLDERS = {
  inbox: ['INBOX', 'inbox'],
  archive: ['Archive', 'archive'],
  sent: ['Sent', 'sentitems'],
  drafts: ['Drafts', 'drafts'],
  spam: ['Junk', 'junkemail'],
  trash: ['Trash', 'deleteditems'],
} as const

/** Creates the folders of the IMAP mailbox, where the path is the id. */
const imapFolders = (random: Random, ownFolders: OwnFolders): FolderPlan => {
  // "/" separates the levels of a path, so the top-level "Rechnungen / Steuer" gets the id
  // "Rechnungen - Steuer" and keeps its name. A parent's name is used directly as its id, so a
  // parent must be at the top level and have no slash in its name.
  const own = ownFolders.map(([name, parentId]) => ({
    id: parentId ? `${parentId}/${name}` : name.replaceAll('/', '-'),
    name,
    wellKnownName: null,
    parentId,
  }))
  const system = Object.values(IMAP_FOLDERS).map(([id, wellKnownName]) => ({
    id,
    name: id,
    wellKnownName,
    parentId: null,
  }))
  return {
    folders: [...system, ...own],
    placeIn: place => [place === 'filed' ? random.pick(own).id : IMAP_FOLDERS[place][0]],
  }
}

const PLANS = { gmail: gmailFolders, outlook: outlookFolders, imap: imapFolders } as const

/**
 * A list passed as ownFolders needs at least one entry if messages are to be "filed", because that
 * place picks from this list alone.
 */
export const foldersOf = (
  provider: SampleMailbox['provider'],
  random: Random,
  ownFolders = OWN_FOLDERS,
): FolderPlan => PLANS[provider](random, ownFolders)
