// The transcript is made anew for each word of an answer. What follows from a record is made once: that saves the work,
// and a card that gets the same objects again is not drawn anew.

/** Remembers what was last made of a source, for as long as the other inputs stay the same. */
export const deriveOnce = <Source extends object, Others extends readonly unknown[], Value>(
  derive: (source: Source, ...others: Others) => Value,
): ((source: Source, ...others: Others) => Value) => {
  const latest = new WeakMap<Source, Readonly<{ others: Others; value: Value }>>()
  return (source, ...others) => {
    const known = latest.get(source)
    if (
      known?.others.length === others.length &&
      others.every((other, index) => other === known.others[index])
    )
      return known.value
    const value = derive(source, ...others)
    latest.set(source, { others, value })
    return value
  }
}
