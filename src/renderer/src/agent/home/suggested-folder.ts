/*
 * Flattens the tree of folders into paths and tries four ways of matching in turn. The first way
 * that finds anything decides, and if it finds two folders, no looser way is tried.
 */
import { folderKeyOf } from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'

type Place = Readonly<{ folder: Folder; path: string }>

/** Finds a folder by name, because the assistant knows only names. Returns null if none or more than one matches. */
export const matchSuggestedFolder = (suggested: string, folders: readonly Folder[]): Folder | null => {
  const name = suggested.trim()
  const wanted = name.toLowerCase()
  if (!wanted) return null
  const places = listPlaces(folders, '')
  const ways: readonly ((place: Place) => boolean)[] = [
    ({ path }) => path === name,
    ({ path }) => path.toLowerCase() === wanted,
    ({ folder }) => folderKeyOf(folder) === wanted,
    ({ path }) => path.toLowerCase().endsWith(`/${wanted}`),
  ]
  // "TRIPS" equals no path exactly, but the second way finds "Trips" and "trips", so `other` is
  // set and the result is null.
  const [found, other] = ways.map(way => places.filter(way)).find(({ length }) => length > 0) ?? []
  return found && !other ? found.folder : null
}

const listPlaces = (folders: readonly Folder[], parent: string): readonly Place[] =>
  folders.flatMap(folder => {
    const path = parent + folder.name
    return [{ folder, path }, ...listPlaces(folder.children ?? [], `${path}/`)]
  })
