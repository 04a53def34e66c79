/*
 * Flattens a folder tree into rows, each parent before its children, and filters only after the
 * walk, so a matching child is listed even where its parent is not.
 */
import { containsTyped } from '#shared/text/plain-letters.ts'
import type { Folder } from '#shared/types/account.ts'

export type PickerRow = Readonly<{ folder: Folder; depth: number; label: string }>

type LabelOf = (folder: Folder) => string

/** Lists the whole tree, or for a search text the matching folders, each with its full path. */
export const listPickerRows = (
  folders: readonly Folder[],
  searchText: string,
  labelOf: LabelOf,
): readonly PickerRow[] => {
  const wanted = searchText.trim()
  const walk = (level: readonly Folder[], ancestors: readonly string[]): readonly PickerRow[] =>
    level.flatMap(folder => {
      const label = labelOf(folder)
      const path = [...ancestors, label]
      // A search result stands without its parents, so the label carries the path: "2024" under
      // "Work" becomes "Work/2024" at depth 0, and a search for "Work" finds it too.
      const row = wanted
        ? { folder, depth: 0, label: path.join('/') }
        : { folder, depth: ancestors.length, label }
      return [row, ...walk(folder.children ?? [], path)]
    })
  return walk(folders, []).filter(({ folder, label }) =>
    [folder.name, label].some(text => containsTyped(text, wanted)),
  )
}
