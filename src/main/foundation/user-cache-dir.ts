import { join } from 'node:path'
import { userFolderName } from '#shared/config/user-files.ts'

/** The folder with the database, attachments and signatures of one user, inside the application's user data folder. */
export const userCacheDir = (userDataFolder: string, userId: string): string =>
  join(userDataFolder, 'cache', userFolderName(userId))
