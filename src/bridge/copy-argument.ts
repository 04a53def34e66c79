const isBytes = (value: unknown): boolean => value instanceof ArrayBuffer || ArrayBuffer.isView(value)

/** What JSON keeps of a value, except that bytes stay bytes. */
const copyLikeJson = (value: unknown): unknown => {
  if (isBytes(value)) return structuredClone(value)
  if (Array.isArray(value)) return value.map(item => copyLikeJson(item) ?? null)
  if (typeof value === 'object' && value !== null && !('toJSON' in value)) {
    const members = Object.entries(value).map(([name, member]) => [name, copyLikeJson(member)] as const)
    return Object.fromEntries(members.filter(([, member]) => member !== undefined))
  }
  const text: string | undefined = JSON.stringify(value)
  return text === undefined ? undefined : JSON.parse(text)
}

/** Its copy shares the texts, which can be long. */
const isFlatRecord = (value: object): boolean =>
  Object.getPrototypeOf(value) === Object.prototype &&
  Object.values(value).every(member => typeof member === 'string')

/**
 * The copy of an argument that leaves the page. Reactive records of the UI refuse a structured copy, and
 * they carry the bytes of attachments; what no copy can take goes as it is and fails at the border.
 */
export const copyArgument = (argument: unknown): unknown => {
  if (argument === null || (typeof argument !== 'object' && typeof argument !== 'function')) return argument
  try {
    return isFlatRecord(argument) ? { ...argument } : structuredClone(argument)
  } catch {
    try {
      return copyLikeJson(argument) ?? argument
    } catch {
      return argument
    }
  }
}
