// Versions such as 1.10.0 and 1.2.3-beta. What has another form is older and newer than nothing.

export type Version = Readonly<{ numbers: readonly number[]; isPreRelease: boolean }>

const FORM = /^(\d+(?:\.\d+)*)(-[A-Za-z\d-]+)?$/

export const parseVersion = (text: string): Version | undefined => {
  const [, numbers, suffix] = FORM.exec(text) ?? []
  if (numbers === undefined) return undefined
  return { numbers: numbers.split('.').map(Number), isPreRelease: suffix !== undefined }
}

/** The suffixes of two pre-releases are not compared. */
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
