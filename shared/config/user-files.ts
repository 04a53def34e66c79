// Names of folders and files that belong to a user. The user's id comes from outside: an account number or
// an address.

const NO_PLAIN_FOLDER_NAME = /^\.{0,2}$|[/\\:\u0000-\u001f\u007f]/

/** Returns a file name that differs from those of other users. */
export const userFileName = (userId: string): string => userId.replace(/[^A-Za-z0-9_-]/g, '_') || 'default'

/**
 * Returns the name of a user's folder. A plain id or address stays as it is, so that the files of earlier
 * versions are found.
 */
export const userFolderName = (userId: string): string =>
  NO_PLAIN_FOLDER_NAME.test(userId) ? userFileName(userId) : userId
