const MAX_LENGTH = 60

/** What the user types as the end of the link's address. A dash may stay at the end: more can follow. */
export const normalizeTypedSlug = (typed: string): string =>
  typed
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-/, '')
    .slice(0, MAX_LENGTH)

/** The end of the link's address. Empty when the name has no letter or digit for it. */
export const slugFromName = (name: string): string => normalizeTypedSlug(name).replace(/-$/, '')
