// Folders and files that carry a user's id as their name. The id comes from outside: an account number or an address.

const NO_PLAIN_FOLDER_NAME = /^\.{0,2}$|[/\\:\u0000-\u001f\u007f]/

/** For files that lie beside those of other users. */
export const userFileName = (userId: string): string => userId.replace(/[^A-Za-z0-9_-]/g, '_') || 'default'

/** A plain id names the folder as it is, an address too: so the files of earlier versions are found. */
export const userFolderName = (userId: string): string =>
  NO_PLAIN_FOLDER_NAME.test(userId) ? userFileName(userId) : userId
