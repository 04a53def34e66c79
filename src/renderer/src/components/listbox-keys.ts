// Finds the option of a listbox to which a key leads. Disabled options are passed over.

export type ListboxOption = Readonly<{
  /** Unique within the list. */
  value: string
  /** The text in which type-ahead searches. */
  label: string
  disabled?: boolean
  separatorBefore?: boolean
  /** The name of the group that begins here. */
  headingBefore?: string | undefined
}>

/** Finds the option to which a key moves. The arrows wrap around. Undefined for a key that does not move. */
export const findOptionForKey = <Option extends ListboxOption>(
  options: readonly Option[],
  activeValue: string | undefined,
  key: string,
): Option | undefined => {
  const enabled = options.filter(({ disabled }) => !disabled)
  const active = enabled.findIndex(({ value }) => value === activeValue)
  const index = { ArrowDown: active + 1, ArrowUp: Math.max(active, 0) - 1, Home: 0, End: -1 }[key]
  return index === undefined ? undefined : enabled.at(index % enabled.length)
}

/**
 * Finds the nearest option whose label begins with what was typed, whatever its case and accents. One letter, typed
 * again and again, goes through the options that begin with it.
 */
export const findOptionByTyping = <Option extends ListboxOption>(
  options: readonly Option[],
  activeValue: string | undefined,
  typed: string,
): Option | undefined => {
  const enabled = options.filter(({ disabled }) => !disabled)
  const active = enabled.findIndex(({ value }) => value === activeValue)
  const findFrom = (start: number, prefix: string) =>
    [...enabled.slice(start), ...enabled.slice(0, start)].find(({ label }) =>
      foldLabel(label).startsWith(prefix),
    )

  const prefix = foldLabel(typed)
  const [letter, ...otherLetters] = new Set(prefix)
  if (letter === undefined) return undefined
  const longerMatch = prefix === letter ? undefined : findFrom(Math.max(active, 0), prefix)
  return longerMatch ?? (otherLetters.length === 0 ? findFrom(active + 1, letter) : undefined)
}

/** Returns a label in the form in which it is searched: without case and accents. */
export const foldLabel = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
