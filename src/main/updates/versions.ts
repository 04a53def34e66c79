// Compares versions such as 1.10.0 and 1.2.3-beta. Any other text is neither newer nor older than a version.

export type Version = Readonly<{ numbers: readonly number[]; isPreRelease: boolean }>

const FORM = /^(\d+(?:\.\d+)*)(-[A-Za-z\d-]+)?$/

export const parseVersion = (text: string): Version | undefined => {
  const [, numbers, suffix] = FORM.exec(text) ?? []
  if (numbers === undefined) return undefined
  return { numbers: numbers.split('.').map(Number), isPreRelease: suffix !== undefined }
}

/** Does not compare the suffixes of two pre-releases. */
export const isVersionNewer = (candidate: string, than: string): boolean => {
  const [one, other] = [parseVersion(candidate), parseVersion(than)]
  if (!one || !other) return false
  const length = Math.max(one.numbers.length, other.numbers.length)
  for (let place = 0; place < length; place += 1) {
    const difference = (one.numbers[place] ?? 0) - (other.numbers[place] ?? 0)
    if (difference !== 0) return difference > 0
  }
  return other.isPreRelease && !one.isPreRelease
}
