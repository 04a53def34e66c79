const MAX_LENGTH = 60

/**
 * Normalises the last part of a link's address while the user types it. A dash may stay at the end, since more can
 * follow.
 */
export const normalizeTypedSlug = (typed: string): string =>
  typed
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-/, '')
    .slice(0, MAX_LENGTH)

/** The last part of a link's address. Empty when the name has no letter or digit that can be used. */
export const slugFromName = (name: string): string => normalizeTypedSlug(name).replace(/-$/, '')
