// Keeps objects whose content has not changed. The main process answers with new objects each time, and Vue draws
// everything again that shows a new object.

type Fields = Readonly<Record<string, unknown>>

/** Returns a copy of `after` in which each part that equals the one before is still the same object. */
export const keepUnchanged = <Value>(before: Value | undefined, after: Value): Value =>
  createComparison()(before, after) as Value

/** Wraps a record whose fields are replaced, never changed in place. Writing an equal value changes nothing. */
export const keepUnchangedFields = <State extends object>(state: State): State =>
  new Proxy(state, {
    set: (fields, name, value) => Reflect.set(fields, name, keepUnchanged(Reflect.get(fields, name), value)),
  })

/**
 * Lets `compare` see each pair of lists once. Parts can share a list, as each line of an open conversation has all its
 * messages, and what was shared still is. The result holds for one call, as lists may change later.
 */
const memoizeByPair = <Result>(compare: (before: unknown, after: unknown) => Result) => {
  const compared = new Map<unknown, Readonly<{ before: unknown; result: Result }>>()
  return (before: unknown, after: unknown): Result => {
    if (!Array.isArray(after) || before === after) return compare(before, after)
    const known = compared.get(after)
    if (known && known.before === before) return known.result
    const result = compare(before, after)
    compared.set(after, { before, result })
    return result
  }
}

const createComparison = () => {
  /** The order of a map counts too: its owner may drop the oldest entry first. */
  const isEqual = memoizeByPair((one, other): boolean => {
    if (one === other) return true
    if (Array.isArray(one) && Array.isArray(other))
      return one.length === other.length && one.every((item, index) => isEqual(item, other[index]))
    if ((one instanceof Map && other instanceof Map) || (one instanceof Set && other instanceof Set))
      return one.size === other.size && isEqual([...one], [...other])
    if (!isPlainRecord(one) || !isPlainRecord(other)) return false
    const names = Object.keys(one)
    return (
      names.length === Object.keys(other).length &&
      names.every(name => name in other && isEqual(one[name], other[name]))
    )
  })

  const keepPart = memoizeByPair((before, after): unknown => {
    if (isEqual(before, after)) return before
    if (Array.isArray(before) && Array.isArray(after)) return keepItems(before, after)
    if (before instanceof Map && after instanceof Map)
      return new Map([...after].map(([key, value]) => [key, keepPart(before.get(key), value)]))
    if (isPlainRecord(before) && isPlainRecord(after))
      return Object.fromEntries(
        Object.entries(after).map(([name, part]) => [name, keepPart(before[name], part)]),
      )
    return after
  })

  /** A record is found again by its name: below a line that has gone all others have moved. */
  const keepItems = (before: readonly unknown[], after: readonly unknown[]): readonly unknown[] => {
    const known = new Map(before.map((item, index) => [nameOf(item, index), item]))
    return after.map((item, index) => keepPart(known.get(nameOf(item, index)), item))
  }

  return keepPart
}

const nameOf = (item: unknown, index: number): unknown =>
  isPlainRecord(item) ? (item.key ?? item.id ?? index) : index

const isPlainRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
