// The transcript is rebuilt for each word of an answer. What is derived from a record is made only once: that saves work, and
// a card that gets the same objects again is not redrawn.

/** Remembers the value last derived from a source, for as long as the other inputs stay the same. */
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
