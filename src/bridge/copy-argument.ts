const isBytes = (value: unknown): boolean => value instanceof ArrayBuffer || ArrayBuffer.isView(value)

/** Copies what JSON keeps of a value, except that bytes stay bytes. */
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

/** Whether all members are texts. A copy of such a record shares them, which saves time with long ones. */
const isFlatRecord = (value: object): boolean =>
  Object.getPrototypeOf(value) === Object.prototype &&
  Object.values(value).every(member => typeof member === 'string')

/**
 * Copies an argument that leaves the page. The UI's reactive records, some with the bytes of attachments, refuse a
 * structured copy. What cannot be copied at all is passed on as it is, and fails when it leaves the page.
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
